import { asList, asNumber, asRecord, asString } from "./loose.ts";
import type { MessageAttachment } from "./records/index.ts";

export const DEFAULT_TEXT_ATTACHMENT_MIME = "text/plain";

/** `data:`, perhaps a media type, perhaps `;base64`, a comma; other parameters are refused. */
const dataUrlHead = /^data:([^;,]*)(;base64)?,/i;
const imageUrlHead = /^data:image\/[A-Za-z0-9.+-]+;base64,/;

const sizeOf = (value: unknown): number => Math.max(0, asNumber(value) ?? 0);

/** The rule for attachments in the conversation log, applied on every write and read; undefined when none is left. */
export function normalizeMessageAttachments(value: unknown): MessageAttachment[] | undefined {
  const kept = asList(value).flatMap((entry): MessageAttachment[] => {
    const record = asRecord(entry);
    const name = asString(record?.name);
    const mimeType = asString(record?.mimeType);
    const dataUrl = asString(record?.dataUrl);
    if (!name || !mimeType || !dataUrl || !dataUrlHead.test(dataUrl)) return [];
    return [{ name, mimeType, dataUrl, size: sizeOf(record?.size) }];
  });
  return kept.length > 0 ? kept : undefined;
}

/** The images among a message's attachments, ready to be shown. */
export function normalizeImageAttachments(value: unknown): MessageAttachment[] {
  return asList(value).flatMap((entry, index): MessageAttachment[] => {
    const record = asRecord(entry);
    const mimeType = asString(record?.mimeType);
    const dataUrl = asString(record?.dataUrl);
    if (!mimeType?.startsWith("image/") || !dataUrl || !imageUrlHead.test(dataUrl)) return [];
    const name = asString(record?.name) ?? `image-${index + 1}.png`;
    return [{ name, mimeType, dataUrl, size: sizeOf(record?.size) }];
  });
}

/** The media type and the bytes of a data URL; nothing when it is malformed or holds no bytes. */
export function parseDataUrlPayload(value: unknown): { mimeType: string; bytes: Uint8Array } | undefined {
  const text = asString(value);
  const head = text && dataUrlHead.exec(text);
  if (!head) return undefined;
  const payload = text.slice(head[0].length);
  const bytes = head[2] ? decodeBase64(payload) : decodePercent(payload);
  if (!bytes?.length) return undefined;
  return { mimeType: head[1]!.trim().toLowerCase() || DEFAULT_TEXT_ATTACHMENT_MIME, bytes };
}

function decodeBase64(payload: string): Uint8Array | undefined {
  try {
    const binary = atob(payload.replace(/\s+/g, ""));
    const bytes = new Uint8Array(binary.length);
    for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
    return bytes;
  } catch {
    return undefined;
  }
}

function decodePercent(payload: string): Uint8Array | undefined {
  try {
    return new TextEncoder().encode(decodeURIComponent(payload));
  } catch {
    return undefined;
  }
}
