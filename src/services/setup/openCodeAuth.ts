/*
 * Turns OpenCode's printed credential listing into a status. The parser goes through the lines
 * while remembering the section it is in, `methodOf` splits an entry into provider and qualifier,
 * and `openCodeAuthStatus` sorts the entries by source and sums them up. The last one is also used
 * directly, with an empty list and a message, when no listing could be had.
 */
import type { OpenCodeAuthMethod, OpenCodeAuthStatus } from "../../shared/records/index.ts";
import { stripAnsi } from "../../shared/terminalText.ts";

/** Bars and corners with which the listing is drawn. */
const DRAWING = /^[\s|●│┃┆╎├└┌┐╭╰─┬┴┼]+/;
/**
 * Matches the closing line of a section, such as "3 credentials" or "1 environment variable",
 * which would otherwise be read as an entry.
 */
const COUNT_LINE = /^\d+\s+(credentials?|environment variables?)$/i;

/** Reads what `opencode auth list` prints: a section of stored credentials and one of environment variables. */
export function parseOpenCodeAuthList(output: string): OpenCodeAuthStatus {
  const methods: OpenCodeAuthMethod[] = [];
  // Stays undefined until the first heading, so that lines printed before it are dropped.
  let section: OpenCodeAuthMethod["source"] | undefined;
  // Colour codes have to go first: `DRAWING` matches only at the start of a line, and a code in
  // front of a bar would keep the bar in the text.
  for (const rawLine of stripAnsi(output).replaceAll("\r", "").split("\n")) {
    const line = rawLine.replace(DRAWING, "").trim();
    // Headings are tested before entries and only by how they begin, since a file path may follow
    // the word "Credentials".
    if (/^credentials/i.test(line)) section = "credential";
    else if (/^environment/i.test(line)) section = "environment";
    else if (line && section && !COUNT_LINE.test(line)) methods.push(methodOf(section, line));
  }
  return openCodeAuthStatus(methods);
}

function methodOf(source: OpenCodeAuthMethod["source"], line: string): OpenCodeAuthMethod {
  // A stored credential may end only in "oauth" or "api"; for the environment, any closing word of
  // letters, digits and underscores that starts with a letter is the variable. "Google
  // GEMINI_API_KEY" splits into "Google" and "GEMINI_API_KEY".
  const qualifier = source === "credential" ? /^(.*\S)\s+(oauth|api)$/i : /^(.*\S)\s+([a-z][a-z0-9_]+)$/i;
  // Without a match the label falls back to the whole line and `word` is undefined. "GitHub
  // Copilot" thus becomes "credential:github copilot:" and gets no `authKind`.
  const [, providerLabel = line, word] = line.match(qualifier) ?? [];
  return {
    id: `${source}:${providerLabel.toLowerCase()}:${(word ?? "").toLowerCase()}`,
    source,
    providerLabel,
    ...(word && (source === "credential" ? { authKind: word.toLowerCase() } : { envVarName: word })),
    removable: source === "credential",
    rawLabel: line,
  };
}

/** The status for these ways of being signed in; without any, `message` says why there are none. */
export function openCodeAuthStatus(
  methods: OpenCodeAuthMethod[],
  message = "No OpenCode providers configured.",
): OpenCodeAuthStatus {
  const credentialMethods = methods.filter(({ source }) => source === "credential");
  const environmentMethods = methods.filter(({ source }) => source === "environment");
  // Gives a list of one text or of none, so that a source without entries leaves no stray
  // separator in the message.
  const listed = (title: string, ofSource: OpenCodeAuthMethod[]) =>
    ofSource.length > 0 ? [`${title}: ${ofSource.map(({ rawLabel }) => rawLabel).join(", ")}`] : [];
  // Credentials come before environment variables in `methods`, whatever order they were listed
  // in. The given `message` appears only when both groups are empty.
  return {
    authenticated: methods.length > 0,
    hasStoredCredentials: credentialMethods.length > 0,
    methods: [...credentialMethods, ...environmentMethods],
    credentialMethods,
    environmentMethods,
    credentialProviders: credentialMethods.map(({ providerLabel }) => providerLabel),
    environmentProviders: environmentMethods.map(({ providerLabel }) => providerLabel),
    message:
      [...listed("Stored credentials", credentialMethods), ...listed("Environment auth", environmentMethods)].join(
        " | ",
      ) || message,
  };
}
