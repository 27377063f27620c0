import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type CodexHome, createCodexHome } from "../../../test/support/codexHome.ts";
import { CodexAppServerClient } from "../agent/codex/client.ts";
import { type TemporaryRepository, temporaryRepository } from "../store/testing.ts";
import type { WithCodex } from "./context.ts";
import { InstallerManager } from "./installerManager.ts";

let store: TemporaryRepository;
let home: CodexHome;

beforeEach(() => {
  store = temporaryRepository();
  home = createCodexHome("http://127.0.0.1:1");
  // Codex as it is installed, with its maker's own models and accounts.
  writeFileSync(join(home.path, "config.toml"), 'cli_auth_credentials_store = "file"\n');
  for (const [name, value] of Object.entries(home.env)) vi.stubEnv(name, value);
  vi.stubEnv("OPENAI_API_KEY", undefined);
});

afterEach(async () => {
  vi.unstubAllEnvs();
  await store.remove();
  home.remove();
});

function program(name: string, text: string): string {
  const path = join(store.userData, name);
  writeFileSync(path, text);
  chmodSync(path, 0o755);
  return path;
}

test("reads the Codex account and signs out of it", async () => {
  const installer = new InstallerManager({ repository: store.repository });
  expect(await installer.getCodexAuthStatus()).toEqual({
    authenticated: false,
    requiresOpenaiAuth: true,
    message: "Codex account sign-in is required.",
  });
  expect(await installer.logoutCodex()).toMatchObject({ ok: true, alreadyLoggedOut: true });

  writeFileSync(join(home.path, "auth.json"), JSON.stringify({ auth_mode: "apikey", OPENAI_API_KEY: "sk-test" }));
  expect(await installer.getCodexAuthStatus()).toMatchObject({ authenticated: true, accountType: "apiKey" });
  expect(await installer.loginCodex()).toMatchObject({ ok: true, alreadyAuthenticated: true });
  expect(await installer.logoutCodex()).toEqual({ ok: true, message: "Signed out of Codex." });
  expect(await installer.getCodexAuthStatus()).toMatchObject({ authenticated: false });
});

/** Stands in for the vendor's side of a sign-in, which is over the moment its address is known. */
const signInServer = (completion: object, authenticatedAfterwards: boolean) => `#!${process.execPath}
let signedIn = false;
const send = (message) => console.log(JSON.stringify(message));
require("node:readline").createInterface({ input: process.stdin }).on("line", (line) => {
  const { id, method } = JSON.parse(line);
  if (method === "account/login/start") {
    send({ id, result: { type: "chatgpt", authUrl: "https://sign.in/here", loginId: "one" } });
    signedIn = ${authenticatedAfterwards};
    setTimeout(() => send({ method: "account/login/completed", params: { loginId: "one", ...${JSON.stringify(completion)} } }), 50);
  } else if (method === "account/read") {
    send({ id, result: { requiresOpenaiAuth: true, account: signedIn ? { type: "chatgpt", email: "a@b.c" } : null } });
  } else if (id !== undefined) send({ id, result: {} });
});
`;

test.skipIf(process.platform === "win32").each([
  [
    "a quick one",
    { success: true },
    true,
    { ok: true, authUrl: "https://sign.in/here", message: "Signed in to Codex." },
  ],
  ["a refused one", { success: false, error: "denied" }, false, { ok: false, message: "denied" }],
  ["a failed one", { success: false }, false, { ok: false, message: "Codex sign-in did not complete." }],
  [
    "one without effect",
    { success: true },
    false,
    { ok: false, message: "Codex sign-in callback finished, but account is still unauthenticated." },
  ],
])("signs in to Codex: %s", async (_, completion, authenticated, answer) => {
  const executablePath = program("codex-sign-in.cjs", signInServer(completion, authenticated));
  const withCodex: WithCodex = async (task) => {
    const client = new CodexAppServerClient({ executablePath, threadId: "test" });
    await client.connect();
    return task(client).finally(() => client.close());
  };
  const installer = new InstallerManager({ repository: store.repository, withCodex });
  const opened: string[] = [];
  const result = await installer.loginCodex(async (url) => {
    opened.push(url);
    // The browser takes longer to come back than the sign-in to complete.
    await new Promise((resolve) => setTimeout(resolve, 200));
  });
  expect(result).toEqual(answer);
  expect(opened).toEqual(["https://sign.in/here"]);
});

const openCode = (listing: string, code = 0) =>
  program(
    "opencode",
    `#!/bin/sh
case "$*" in
  "auth list") cat <<'END'
${listing}
END
  exit ${code} ;;
  models) printf 'anthropic/Claude-Sonnet-4-6\\nopencode/gpt-5.4\\n' ;;
esac
`,
  );

test.skipIf(process.platform === "win32")(
  "signs out of OpenCode in a terminal, and only when there is something to remove",
  async () => {
    const installer = new InstallerManager({ repository: store.repository });
    const launched: unknown[] = [];
    const request = { cwd: "/somewhere", launchCommand: (...all: unknown[]) => launched.push(all) };
    const logout = (binaryOverride: string) =>
      installer.logoutOpenCode({ ...request, binaryOverride, providerLabel: "OpenAI" });

    expect((await logout(openCode("no such command", 1))).message).toBe("No saved OpenCode credentials were found.");
    expect((await logout(openCode("Environment\nGoogle GEMINI_API_KEY"))).message).toMatch(
      /^OpenCode is configured via/,
    );
    expect(launched).toEqual([]);

    const path = openCode("┌  Credentials ~/auth.json\n●  OpenAI api\n└  1 credentials");
    expect(await logout(path)).toEqual({
      ok: true,
      launched: true,
      message: "Opened OpenCode auth logout in your terminal. Select OpenAI if prompted.",
    });
    expect(launched).toEqual([[path, ["auth", "logout"], "/somewhere"]]);
  },
);

test.skipIf(process.platform === "win32")("lists the models of the harnesses that answer", async () => {
  const installer = new InstallerManager({ repository: store.repository });
  const missing = "/no/such/program";
  const models = await installer.getAvailableModels({
    opencodeBinaryOverride: openCode(""),
    geminiBinaryOverride: missing,
    cursorBinaryOverride: missing,
  });
  expect(Object.keys(models)).toEqual(["codex", "opencode"]);
  expect(models.codex?.length).toBeGreaterThan(0);
  expect(models.opencode).toEqual(["opencode/gpt-5.4", "opencode/claude-sonnet-4-6"]);
});
