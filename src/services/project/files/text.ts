import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { writeInTurn, writesToEnd } from "./writes.ts";

const strict = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

/**
 * The text of a file, exactly: writing it back gives the same bytes, a byte-order mark included. Nothing when the
 * bytes are no UTF-8 text, so that a file in another encoding is never opened and saved broken.
 */
export function decodeText(bytes: Uint8Array): string | undefined {
  if (bytes.includes(0)) return undefined;
  try {
    return strict.decode(bytes);
  } catch {
    return undefined;
  }
}

/** Opens a file for editing, once nobody writes it any more. */
export async function readText(
  absolutePath: string,
  limit: { bytes: number; noFile: string; tooLarge: string },
): Promise<{ content: string; mtimeMs: number }> {
  await writesToEnd(absolutePath);
  const status = await stat(absolutePath);
  if (!status.isFile()) throw new Error(limit.noFile);
  if (status.size > limit.bytes) throw new Error(limit.tooLarge);
  const content = decodeText(await readFile(absolutePath));
  if (content === undefined) throw new Error("Binary files are not supported.");
  return { content, mtimeMs: status.mtimeMs };
}

/**
 * Replaces a file's whole content, or creates it with the folders above it. Answers the time of the change. When that
 * fails, on a full disk for one, the old content is put back.
 */
export function writeText(absolutePath: string, content: string, flag: "w" | "wx" = "w"): Promise<number> {
  return writeInTurn(absolutePath, async () => {
    await mkdir(dirname(absolutePath), { recursive: true });
    const before = flag === "w" ? await readFile(absolutePath).catch(() => undefined) : undefined;
    try {
      await writeFile(absolutePath, content, { flag });
    } catch (error) {
      if (before) await writeFile(absolutePath, before).catch(() => {});
      throw error;
    }
    return (await stat(absolutePath)).mtimeMs;
  });
}
