import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, resolve, sep } from "node:path";

export interface CodexHome {
  path: string;
  /**
   * Lay it over the environment of the program that starts codex, or of the core itself. The home folder is part of it:
   * what the user's own shell start-up files print would end up in the output of the agent's commands.
   */
  env: { CODEX_HOME: string; HOME: string; NO_PROXY: string; no_proxy: string };
  remove(): void;
}

/**
 * A home of its own for the real codex program, which then talks to the model at `modelAddress` and needs no account.
 * `config` adds settings, as lines of `config.toml`.
 */
export function createCodexHome(modelAddress: string, config = ""): CodexHome {
  const path = mkdtempSync(join(baseFolder(), "home-"));
  writeFileSync(
    join(path, "config.toml"),
    `${config}
model_provider = "test"
suppress_unstable_features_warning = true

[features]
apply_patch_freeform = true

[model_providers.test]
name = "test"
base_url = "${modelAddress}"
wire_api = "responses"
request_max_retries = 0
stream_max_retries = 0
`,
  );
  writeFileSync(join(path, ".gitconfig"), "[user]\nname = Tester\nemail = tester@example.com\n");
  const direct = "127.0.0.1,localhost";
  return {
    path,
    env: { CODEX_HOME: path, HOME: path, NO_PROXY: direct, no_proxy: direct },
    remove: () => rmSync(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 }),
  };
}

/** Codex works only half in a home under the system's temporary folder. */
function baseFolder(): string {
  const modules = resolve(import.meta.dirname, "../../node_modules");
  const inTemporary = (folder: string) => `${folder}${sep}`.startsWith(`${resolve(tmpdir())}${sep}`);
  const base = existsSync(modules) && !inTemporary(modules) ? join(modules, ".cache") : join(homedir(), ".cache");
  const folder = join(base, "codex-tests");
  mkdirSync(folder, { recursive: true });
  return folder;
}
