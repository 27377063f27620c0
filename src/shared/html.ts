const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };

/** For values in markup and in attributes. */
export function escapeHtml(value: string): string {
  return value.replace(/[&<>"']/g, (character) => entities[character]!);
}

/** A value as a literal inside a page's script: no text in it can end the script. */
export function toScriptLiteral(value: unknown): string {
  return JSON.stringify(value ?? null).replaceAll("<", "\\u003c");
}
