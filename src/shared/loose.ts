// Readers for values that came from JSON, an agent or a page and may be anything.

/** Text with something in it, trimmed; else nothing. */
export function asString(value: unknown): string | undefined {
  return typeof value === "string" ? value.trim() || undefined : undefined;
}

/** A record or a list, unchanged; else nothing. */
export function asRecord(value: unknown): Record<string, unknown> | undefined {
  return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : undefined;
}

/** A record that is no list; else nothing. */
export function asObject(value: unknown): Record<string, unknown> | undefined {
  return Array.isArray(value) ? undefined : asRecord(value);
}

export function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function asNumber(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}

/** The parsed value, or undefined when the text is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
