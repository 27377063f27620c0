/*
 * Feeds the parser listings as a terminal would receive them, with colours, drawn bars and a
 * carriage return, and checks the methods and the summary made from them. No OpenCode is run.
 */
import { expect, test } from "vitest";
import { parseOpenCodeAuthList } from "./openCodeAuth.ts";

test("reads the listing of OpenCode's credentials", () => {
  // The first line stands before any heading and must be ignored, as must the empty bar and the
  // two lines that count entries.
  const status = parseOpenCodeAuthList(
    [
      "before any heading",
      "\x1b[90m┌\x1b[39m  Credentials \x1b[90m~/.local/share/opencode/auth.json\x1b[39m\r",
      "\x1b[90m│\x1b[39m",
      "\x1b[34m●\x1b[39m  Anthropic \x1b[90moauth\x1b[39m",
      "●  OpenAI API",
      "●  GitHub Copilot",
      "└  3 credentials",
      "┌  Environment",
      "●  Google GEMINI_API_KEY",
      "└  1 environment variable",
    ].join("\n"),
  );
  // Copilot's line ends in neither "oauth" nor "api", so the whole line is its label and the last
  // part of the id stays empty.
  expect(status.methods.map(({ id }) => id)).toEqual([
    "credential:anthropic:oauth",
    "credential:openai:api",
    "credential:github copilot:",
    "environment:google:gemini_api_key",
  ]);
  // The closing "API" moves from the label into `authKind` in lower case, while `rawLabel` keeps
  // the line as printed.
  expect(status.methods[1]).toEqual({
    id: "credential:openai:api",
    source: "credential",
    providerLabel: "OpenAI",
    authKind: "api",
    removable: true,
    rawLabel: "OpenAI API",
  });
  expect(status).toMatchObject({
    authenticated: true,
    hasStoredCredentials: true,
    environmentProviders: ["Google"],
    message:
      "Stored credentials: Anthropic oauth, OpenAI API, GitHub Copilot | Environment auth: Google GEMINI_API_KEY",
  });
  // The variable's name keeps its capitals here; only the id is in lower case.
  expect(status.environmentMethods[0]).toMatchObject({ envVarName: "GEMINI_API_KEY", removable: false });
});

test("a listing without entries is no sign-in", () => {
  // The count line must not be taken for a credential, or an empty listing would look like a
  // sign-in.
  expect(parseOpenCodeAuthList("┌  Credentials\n└  0 credentials\n")).toMatchObject({
    authenticated: false,
    methods: [],
    message: "No OpenCode providers configured.",
  });
});
