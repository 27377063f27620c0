import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { parseDataUrlPayload } from "../../shared/attachments.ts";
import { asList, asNumber, asRecord, asString } from "../../shared/loose.ts";
import type { MessageAttachment } from "../../shared/records/index.ts";

/** An attachment of a prompt as a file that the agent can open. */
export interface StoredPromptAttachment {
  kind: "image" | "text";
  name: string;
  mimeType: string;
  size: number;
  path: string;
}

const IMAGE_EXTENSIONS: Record<string, string> = {
  "image/png": "png",
  "image/jpeg": "jpg",
  "image/webp": "webp",
  "image/gif": "gif",
  "image/bmp": "bmp",
  "image/tiff": "tiff",
  "image/heic": "heic",
  "image/heif": "heif",
};

interface ReadAttachment extends MessageAttachment {
  /** From 1, counting those that could not be read. */
  position: number;
  bytes: Uint8Array;
}

/** Attachments come from pages and over HTTP: what can't be read is left out. */
export function readPromptAttachments(attachments: unknown): ReadAttachment[] {
  return asList(attachments).flatMap((given, index): ReadAttachment[] => {
    const record = asRecord(given);
    const payload = parseDataUrlPayload(record?.dataUrl);
    if (!record || !payload) return [];
    const { mimeType, bytes } = payload;
    const name = asString(record.name) ?? `attachment-${index + 1}`;
    const size = asNumber(record.size) ?? bytes.length;
    return [{ position: index + 1, name, mimeType, dataUrl: asString(record.dataUrl)!, size, bytes }];
  });
}

/** The attachments as the conversation log keeps them. */
export function toMessageAttachments(attachments: ReadAttachment[]): MessageAttachment[] | undefined {
  if (attachments.length === 0) return undefined;
  return attachments.map(({ name, mimeType, dataUrl, size }) => ({ name, mimeType, dataUrl, size }));
}

export async function writePromptAttachments(
  folder: string,
  attachments: ReadAttachment[],
): Promise<StoredPromptAttachment[]> {
  await mkdir(folder, { recursive: true });
  return Promise.all(
    attachments.map(async ({ position, name, mimeType, size, bytes }) => {
      const kind = mimeType.startsWith("image/") ? "image" : "text";
      const path = join(folder, `${Date.now()}-${position}-${fileName(kind, name, mimeType)}`);
      await writeFile(path, bytes);
      return { kind, name, mimeType, size, path } as const;
    }),
  );
}

function fileName(kind: "image" | "text", name: string, mimeType: string): string {
  // A file system takes 255 bytes a name, and the stamp needs some.
  const safe = name.replace(/[^A-Za-z0-9._-]/g, "_").slice(-180);
  if (kind === "text") return safe.includes(".") ? safe : `${safe || "attachment"}.txt`;
  return `${safe.replace(/\.[A-Za-z0-9]+$/, "") || "image"}.${IMAGE_EXTENSIONS[mimeType] ?? "png"}`;
}

/** Makes the project's hidden folder for attachments, which git passes over. */
export async function attachmentsFolder(projectPath: string, threadId: string): Promise<string> {
  const hidden = join(projectPath, ".tamsel");
  await mkdir(hidden, { recursive: true });
  await writeFile(join(hidden, ".gitignore"), "*\n", { flag: "wx" }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== "EEXIST") throw error;
  });
  return join(hidden, "attachments", threadId);
}
