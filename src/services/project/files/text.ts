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
