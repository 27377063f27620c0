import { isPathInside } from "./paths.ts";

const running = new Map<string, Promise<unknown>>();

/** Runs the writes of one file one after another, in the order in which they were asked for. */
export function writeInTurn<T>(absolutePath: string, write: () => Promise<T>): Promise<T> {
  const turn = (running.get(absolutePath) ?? Promise.resolve()).then(write);
  const settled = turn
    .catch(() => {})
    .then(() => {
      if (running.get(absolutePath) === settled) running.delete(absolutePath);
    });
  running.set(absolutePath, settled);
  return turn;
}

/** Waits for the writes at or below the path that are under way, so that nobody sees or moves half a file. */
export async function writesToEnd(absolutePath: string): Promise<void> {
  await Promise.all([...running].filter(([path]) => isPathInside(absolutePath, path)).map(([, settled]) => settled));
}
