// A conversation as the store keeps it: prompts, answers and the steps between them.
import { formatStoredActivity } from "../../shared/activity.ts";
import { classifyCommandIntent } from "../../shared/commands.ts";
import type { FileChangeEntry, MessageEvent, SessionEventData } from "../../shared/records/index.ts";

/**
 * The text starts at the hunk header, without the `---` and `+++` lines, because the file is named
 * by `path` in the entry that carries it.
 */
const limiterDiff = `@@ -12,9 +12,14 @@ export function limiter(options: LimiterOptions) {
   const buckets = new Map<string, Bucket>()
-  const key = request.ip
+  const key = request.tenant?.id ?? request.ip
+  const bucket = buckets.get(key) ?? refill(options, now())
   if (bucket.tokens < 1) return tooMany(bucket.resetAt)
`;

/**
 * Puts a table, a numbered list and a fenced block into one answer. The backticks are escaped
 * because the text itself is a template literal.
 */
const tableAnswer = `The gateway reads its limits in three places:

| Place | What it decides | Changed |
|---|---|---|
| \`src/gateway/limiter.ts\` | which bucket a request takes from | yes |
| \`src/gateway/headers.ts\` | what the client is told | no |
| \`config/limits.json\` | sizes per plan | no |

1. A request without a tenant still counts by address.
2. Buckets of tenants that left are dropped after an hour.

\`\`\`ts
export const sizeOf = (tenant: Tenant) => limits[tenant.plan] ?? limits.free
\`\`\``;

/**
 * The plan sits between its own tags after a line of ordinary prose, so a reader of this answer
 * has to separate the two.
 */
const planAnswer = `I have read the code and the tickets. This is how I would do it:

<proposed_plan>
# Move sessions to SQLite

- Add a \`sessions\` table with an index on the expiry
- Read from both stores for one release
- Write to the new one only

## Risks
The cleanup job holds a lock for up to two seconds on large stores.
</proposed_plan>`;

/** Writes a log entry by entry, a few seconds apart, so that it ends at the given time. */
class Log {
  /**
   * Grows only through `#add`, so the entry at index i has `streamSeq` i + 1.
   */
  readonly entries: MessageEvent[] = [];
  readonly #threadId: string;
  /**
   * Milliseconds since the epoch. It moves forward before an entry is written, so the first entry
   * is later than `start`.
   */
  #time: number;

  constructor(threadId: string, start: number) {
    this.#threadId = threadId;
    this.#time = start;
  }

  /**
   * Every other method ends here. The clock advances first and the number comes from the length,
   * so a first prompt is stamped 90 s after `start` and gets number 1.
   */
  #add(role: MessageEvent["role"], content: string, seconds: number): this {
    this.#time += seconds * 1000;
    const streamSeq = this.entries.length + 1;
    const ts = new Date(this.#time).toISOString();
    this.entries.push({ id: `${this.#threadId}-${streamSeq}`, threadId: this.#threadId, role, content, ts, streamSeq });
    return this;
  }

  prompt = (text: string) => this.#add("user", text, 90);
  answer = (text: string) => this.#add("assistant", text, 3);

  /**
   * The formatted activity carries a time of its own. It is worked out here with the same sum that
   * `#add` will use, so that both times agree; `#add` moves the clock only afterwards.
   */
  step(payload: string, data: SessionEventData, seconds = 2): this {
    const ts = new Date(this.#time + seconds * 1000).toISOString();
    return this.#add("system", formatStoredActivity({ type: "progress", payload, ts, data }), seconds);
  }

  think = (text: string) =>
    this.step(text, { category: "reasoning", text, itemType: "reasoning", eventType: "item.completed" });

  /**
   * Writes two entries, a start after 1 s and an end after `seconds` more, so the default command
   * takes 5 s. The preview is the last line of the output, such as `Tests: 1 failed, 17 passed`.
   */
  command(command: string, output: string, exitCode = 0, seconds = 4): this {
    const commandIntent = classifyCommandIntent(command);
    // Taken once, before the first step lengthens the log, so that start and end share it. A
    // command right after the first prompt gets `item_1`.
    const itemId = `item_${this.entries.length}`;
    // The category follows the intent, while `itemType` stays the same for reads and other
    // commands.
    const data: SessionEventData = {
      category: commandIntent === "read" ? "file_read" : "command",
      itemType: "command_execution",
      itemId,
      command,
      commandIntent,
    };
    this.step(`Running command: ${command}`, { ...data, eventType: "item.started", status: "in_progress" }, 1);
    return this.step(
      `Command ${exitCode === 0 ? "completed" : "failed"}: ${command}`,
      {
        ...data,
        eventType: "item.completed",
        status: exitCode === 0 ? "completed" : "failed",
        outputPreview: output.split("\n").at(-1),
        outputTail: output,
        exitCode,
      },
      seconds,
    );
  }

  /**
   * Writes one finished entry for all files together, with no start before it.
   */
  edit = (...files: FileChangeEntry[]) =>
    this.step(`Updated ${files.length} ${files.length === 1 ? "file" : "files"}`, {
      category: "file_change",
      itemType: "file_change",
      itemId: `item_${this.entries.length}`,
      eventType: "item.completed",
      status: "completed",
      files,
    });
}

/** Everything a timeline can show, with enough older prompts to scroll back through. */
export function sampleConversation(threadId: string, end: number, olderPrompts = 12): MessageEvent[] {
  // An older turn takes 90 + 5 + 3 = 98 s of its 130 s, and the closing part 231 s of its 600 s,
  // so no entry is dated after `end`.
  const log = new Log(threadId, end - olderPrompts * 130_000 - 600_000);
  for (let turn = 1; turn <= olderPrompts; turn++) {
    // Each turn adds four entries, since the command counts twice. The output and the answer use
    // the same line number, 36 for turn 3.
    log
      .prompt(`Look at limit case ${turn} from the ticket and tell me whether it is covered.`)
      .command(`rg -n "case ${turn}" test/gateway`, `test/gateway/limiter.test.ts:${turn * 12}: case ${turn}`)
      .answer(`Yes. \`limiter.test.ts\` covers case ${turn} in line ${turn * 12}.`);
  }
  log
    .prompt("Where are the limits read? Show me the places before you change anything.")
    .think("The limits may come from the configuration as well as from the gateway.")
    .command("rg -n 'limits' src config", "src/gateway/limiter.ts:14\nsrc/gateway/headers.ts:3\nconfig/limits.json:1")
    .command("sed -n 1,80p src/gateway/limiter.ts", "export function limiter(options: LimiterOptions) {")
    .answer(tableAnswer)
    .prompt("Limit requests per tenant, not per address. Keep the old header names.");
  // Twelve steps in a row with no prompt or answer between them. The 0 is passed only to reach the
  // last parameter, the seconds.
  for (const file of ["limiter.ts", "headers.ts", "tenant.ts", "bucket.ts", "index.ts", "errors.ts"]) {
    log.command(`cat src/gateway/${file}`, `// ${file}`, 0, 1);
  }
  return log
    .command(
      "npm test -- limiter",
      "FAIL test/gateway/limiter.test.ts\n  expected 429, got 200\nTests: 1 failed, 17 passed",
      1,
    )
    .edit(
      {
        path: "src/gateway/limiter.ts",
        kind: "update",
        diff: limiterDiff,
        diffSource: "git_diff_worktree",
        diffStats: { added: 18, removed: 6 },
      },
      { path: "src/gateway/old-limiter.ts", kind: "delete", diffError: "The file is gone." },
    )
    .command("npm test -- limiter", "PASS test/gateway/limiter.test.ts\nTests: 18 passed", 0, 11)
    .step("Plan updated (2/3)", {
      category: "plan",
      itemType: "todo_list",
      todos: [
        { text: "Count by tenant", completed: true },
        { text: "Keep the header names", completed: true },
        { text: "Write the changelog entry", completed: false },
      ],
    })
    .answer(
      "Limits now follow the tenant; requests without one still count by address.\n\n" +
        "- `X-RateLimit-*` keep their names and now describe the tenant's bucket.\n" +
        "- A tenant that changes plan gets its new size at the next refill.",
    ).entries;
}

/**
 * Ends with the plan and no later prompt, which suits a thread that waits for its user.
 */
export const samplePlanConversation = (threadId: string, end: number): MessageEvent[] =>
  new Log(threadId, end - 200_000)
    .prompt("Plan how to move the sessions to SQLite.")
    .command("rg -l sessionStore src", "src/auth/session.ts\nsrc/jobs/cleanup.ts")
    .answer(planAnswer).entries;

/**
 * The entries take 98 s, so the last one falls 2 s before `end`. The command prints nothing, which
 * leaves its preview empty.
 */
export const sampleShortConversation = (threadId: string, end: number, prompt: string): MessageEvent[] =>
  new Log(threadId, end - 100_000).prompt(prompt).command("git status --short", "").answer("Done.").entries;
