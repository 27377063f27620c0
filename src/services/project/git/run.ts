import { loginEnvironment } from "../../../utils/loginEnvironment.ts";
import { run } from "../../../utils/run.ts";
import type { Environment } from "../../../utils/searchPath.ts";
import { argumentsForLooking, SETTINGS_FOR_LOOKING, withoutOwnFilters } from "./looking.ts";

export interface GitRunResult {
  ok: boolean;
  /** The exit code; 1 when git could not be started or was killed. */
  code: number;
  /** Trimmed, like `stderr`. */
  stdout: string;
  stderr: string;
}

export interface GitRunOptions {
  /**
   * The command only looks: it takes no locks that an agent's own git could trip over, prints for a parser, and starts no
   * program that the repository names.
   */
  read?: boolean;
  /** Paths are names, not patterns: "[id].tsx" never means "i.tsx". Not for commands that run hooks: they inherit it. */
  literalPaths?: boolean;
  /** Output of which the caller needs no more characters than this: git is ended then, and has succeeded. */
  enoughOutput?: number;
}

/**
 * Runs git to its end, with the environment of the user's login shell. Never fails: whatever goes wrong is in the
 * result.
 */
export async function runGit(cwd: string, args: readonly string[], options: GitRunOptions = {}): Promise<GitRunResult> {
  const enough = new AbortController();
  let length = 0;
  let env = environmentFor(options, await loginEnvironment());
  if (options.read) env = withSettings(env, await withoutOwnFilters(cwd, args, env));
  const { code, stdout, stderr, failure } = await run("git", options.read ? argumentsForLooking(args) : args, {
    cwd,
    env,
    ...(options.enoughOutput && {
      signal: enough.signal,
      onData: (text: string) => {
        length += text.length;
        if (length > options.enoughOutput!) enough.abort();
      },
    }),
  });
  if (enough.signal.aborted) return { ok: true, code: 0, stdout: stdout.trim(), stderr: stderr.trim() };
  return { ok: code === 0, code: code ?? 1, stdout: stdout.trim(), stderr: (failure ?? stderr).trim() };
}

/** Settings that decorate or arrange output for people; a parser would stumble over them. */
const PLAIN_OUTPUT = {
  "color.ui": "never",
  "color.diff": "never",
  "column.ui": "never",
  "log.decorate": "no",
  "log.showSignature": "false",
};

function environmentFor({ read, literalPaths }: GitRunOptions, login: Environment): Environment {
  // Nobody sits at a terminal to answer: a missing password is a failure, unless a dialog can ask for it.
  const env: Environment = { ...login, GIT_TERMINAL_PROMPT: "0", SSH_ASKPASS_REQUIRE: "force" };
  if (literalPaths) env.GIT_LITERAL_PATHSPECS = "1";
  if (!read) return env;
  // An empty list would count as none on some systems. What a partial clone lacks is fetched when the user fetches.
  const looking = { ...env, GIT_OPTIONAL_LOCKS: "0", GIT_ALLOW_PROTOCOL: "none" };
  return withSettings(looking, { ...PLAIN_OUTPUT, ...SETTINGS_FOR_LOOKING });
}

/** Settings in the environment win over those of every file. */
function withSettings(env: Environment, settings: Record<string, string>): Environment {
  const first = Number(env.GIT_CONFIG_COUNT) || 0;
  const entries = Object.entries(settings);
  const variables = entries.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${first + index}`, key],
    [`GIT_CONFIG_VALUE_${first + index}`, value],
  ]);
  return { ...env, ...Object.fromEntries(variables), GIT_CONFIG_COUNT: String(first + entries.length) };
}
