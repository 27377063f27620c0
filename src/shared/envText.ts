/** One "KEY=value" per line, nothing quoted. */
export function formatEnvVars(variables: Readonly<Record<string, string>>): string {
  return Object.entries(variables)
    .map(([key, value]) => `${key}=${value}`)
    .join("\n");
}

/** Reads such a text; blank lines, "#" comments and a leading "export" are fine. Throws an error that names the line. */
export function parseEnvText(text: string): Record<string, string> {
  const variables = new Map<string, string>();
  for (const [index, raw] of text.split(/\r?\n/).entries()) {
    const line = raw
      .trim()
      .replace(/^export /, "")
      .trim();
    if (!line || raw.trim().startsWith("#")) continue;
    const equals = line.indexOf("=");
    if (equals <= 0) throw new Error(`Line ${index + 1}: expected KEY=value`);
    const key = line.slice(0, equals).trim();
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(key)) throw new Error(`Line ${index + 1}: invalid key "${key}"`);
    variables.set(key, line.slice(equals + 1));
  }
  return Object.fromEntries(variables);
}

/** The variables after editing. An untouched text keeps the stored ones, whose values may hold line breaks. */
export function readEditedEnvText(text: string, stored: Readonly<Record<string, string>>): Record<string, string> {
  return text === formatEnvVars(stored) ? { ...stored } : parseEnvText(text);
}
