import { createHash } from "node:crypto";
import { lstatSync, realpathSync } from "node:fs";
import { join, parse, resolve } from "node:path";
import type {
  PermissionEvaluation,
  PermissionMode,
  PermissionRequest,
  RiskLevel,
  SandboxMode,
} from "../../shared/records/index.ts";
import { isPathInside } from "../project/files/paths.ts";
import type { Repository } from "../store/repository.ts";
import type { ApprovalRequest } from "./codex/types.ts";

// Anywhere in the command, whatever stands around them: a risky part decides about the whole chain.
const highRisk =
  /rm\s+-rf|git\s+reset\s+--hard|drop\s+database|truncate\s+table|chmod\s+-r|chown\s+-r|apt\s+remove|brew\s+uninstall/;
const mediumRisk = /git\s+push\s+--force|git\s+branch\s+-d|migrate\s+up|terraform\s+apply/;
const readOnly = /cat|ls|pwd|rg|grep|find|git status|git log/;

interface RiskAssessment {
  riskLevel: RiskLevel;
  reason: string[];
}

/** Rates a command by its text alone. */
export function classifyRisk(command: string): RiskAssessment {
  const text = command.trim().toLowerCase();
  if (highRisk.test(text)) return { riskLevel: "high", reason: ["Matches high-risk destructive command pattern."] };
  if (mediumRisk.test(text)) return { riskLevel: "medium", reason: ["Matches medium-risk mutation pattern."] };
  const reason = readOnly.test(text) ? "Looks read-only." : "No explicit high-risk pattern matched.";
  return { riskLevel: "low", reason: [reason] };
}

function hashCommand(cwd: string, command: string): string {
  return createHash("sha1").update(`${cwd}:${command}`).digest("hex");
}

/** Decides what agents may do unasked. Approvals last as long as one runtime of a thread. */
export class PermissionEngine {
  readonly #repository: Pick<Repository, "savePermissionDecision">;
  readonly #approvals = new Map<string, Set<string>>();
  #mode: PermissionMode;

  constructor(repository: Pick<Repository, "savePermissionDecision">, mode: PermissionMode) {
    this.#repository = repository;
    this.#mode = mode;
  }

  getMode(): PermissionMode {
    return this.#mode;
  }

  setMode(mode: PermissionMode): void {
    this.#mode = mode;
  }

  clearThreadApprovals(threadId: string): void {
    this.#approvals.delete(threadId);
  }

  evaluate({ command, cwd, threadId, approve }: PermissionRequest): PermissionEvaluation {
    const { riskLevel, reason } = classifyRisk(command);
    const commandHash = hashCommand(cwd, command);
    if (approve && threadId) {
      const approved = this.#approvals.get(threadId) ?? new Set();
      this.#approvals.set(threadId, approved.add(commandHash));
      this.#repository.savePermissionDecision({ threadId, commandHash, riskLevel, approved: true });
    }
    const approved = Boolean(threadId && this.#approvals.get(threadId)?.has(commandHash));
    const covered = approved || (this.#mode !== "always_ask" && riskLevel === "low");
    return { command, cwd, riskLevel, requiresPrompt: this.#mode !== "auto_allow" && !covered, reason, approved };
  }

  /**
   * Whether an agent that asks for leave may go on. What can't be rated is refused unless everything is allowed: a
   * command that isn't named, changes to files outside the folder that the agent works in, and whatever a read-only
   * agent asks for: what only reads needs no leave.
   */
  allows({ kind, command, cwd, files, threadId }: ApprovalRequest, sandboxMode: SandboxMode): boolean {
    if (sandboxMode === "read-only" && this.#mode !== "auto_allow") return false;
    const rated =
      kind === "command" ? command !== "" : files.length > 0 && files.every((file) => leadsInside(cwd, file));
    return (rated || this.#mode === "auto_allow") && !this.evaluate({ command, cwd, threadId }).requiresPrompt;
  }
}

/** Looks through symbolic links, by which a path inside a folder may lead out of it. */
function leadsInside(folder: string, file: string): boolean {
  return isPathInside(realPath(resolve(folder)), realPath(resolve(folder, file)));
}

/** Of a path that doesn't exist yet, the part that does is resolved. */
function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    const { root, dir, base } = parse(path);
    // A link to nothing may create a file anywhere.
    const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink();
    return path === root || isLink ? root : join(realPath(dir), base);
  }
}
