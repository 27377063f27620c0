import { spawnSync } from "node:child_process";

/**
 * Node leaves its children alive when it ends. Children that must end with the core get a process group of their own
 * (`detached: ownGroup`) and are remembered here; whatever they started ends with them.
 */
export const ownGroup = process.platform !== "win32";

const remembered = new Set<number>();
let watching = false;

/** Ends the group with the core, however the core ends short of a SIGKILL. Call the answer once the child has ended. */
export function rememberProcessGroup(pid: number): () => void {
  watchCore();
  remembered.add(pid);
  return () => void remembered.delete(pid);
}

/** Sends a signal to everything in a child's own group. False when there is no such group. */
function signalProcessGroup(pid: number, signal: NodeJS.Signals): boolean {
  if (!ownGroup) return spawnSync("taskkill", ["/pid", String(pid), "/t", "/f"], { windowsHide: true }).status === 0;
  try {
    return process.kill(-pid, signal);
  } catch {
    return false;
  }
}

/** Asks the group to end and forces it after a moment. */
export function endProcessGroup(pid: number, graceMs = 2000): void {
  const asked = signalProcessGroup(pid, "SIGTERM");
  if (!ownGroup) return;
  // A child on a pseudo-terminal doesn't lead its group yet in the moment of its start.
  if (!asked) setTimeout(() => signalProcessGroup(pid, "SIGTERM"), 50).unref();
  setTimeout(() => signalProcessGroup(pid, "SIGKILL"), graceMs).unref();
}

function endAll(): void {
  const pids = [...remembered];
  remembered.clear();
  for (const pid of pids) signalProcessGroup(pid, "SIGTERM");
  if (pids.length === 0 || !ownGroup) return;
  // The event loop no longer turns here: wait a moment so that they can tidy up, then force them.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 150);
  for (const pid of pids) signalProcessGroup(pid, "SIGKILL");
}

function watchCore(): void {
  if (watching) return;
  watching = true;
  // Uncaught errors arrive here too.
  process.on("exit", endAll);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    const onSignal = () => {
      // Somebody else decides how to quit; the end of that road is "exit".
      if (process.listenerCount(signal) > 1) return;
      endAll();
      process.off(signal, onSignal);
      process.kill(process.pid, signal);
    };
    process.on(signal, onSignal);
  }
}
