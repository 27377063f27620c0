/*
 * Runs the small Codex tasks against a scripted model server, and their answer readers alone on
 * plain values. One server, one Codex home and one temporary repository serve all tests, so
 * scripts are set right before the calls that use them. The request log is shared as well, which
 * is why tests read it from a remembered position or from its end.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type CodexHome, createCodexHome } from "../../../../test/support/codexHome.ts";
import { type ModelServer, startModelServer } from "../../../../test/support/modelServer.ts";
import { type TemporaryRepository, temporaryRepository } from "../../store/testing.ts";
import { SUBTHREAD_PROPOSAL_INSTRUCTIONS } from "../codex/params.ts";
import { readCommitSubject, suggestCommitMessage } from "./commitMessage.ts";
import { resolveMergeConflicts } from "./mergeConflicts.ts";
import { listSkills, readSkills, setSkillEnabled } from "./skills.ts";
import { generateThreadMetadata, readThreadMetadataSuggestion } from "./threadMetadata.ts";

let model: ModelServer;
let home: CodexHome;
let store: TemporaryRepository;
let folder: string;

// The order matters: the home needs the server's address, and the project folder lies inside the
// home.
beforeAll(async () => {
  model = await startModelServer();
  home = createCodexHome(model.address);
  folder = join(home.path, "project");
  mkdirSync(folder);
  store = temporaryRepository();
  // The tasks build their environment from the repository, so this is how the agent gets the
  // settings of the test home.
  store.repository.setSettings({ envVars: home.env });
});

afterAll(async () => {
  await store.remove();
  await model.close();
  home.remove();
});

/**
 * The first call creates the project and later ones reuse it, so all threads here belong to the
 * same one.
 */
function newThread(harnessId: "codex" | "gemini" = "codex") {
  const { repository } = store;
  const project = repository.listProjects()[0] ?? repository.createProject({ name: "App", path: folder });
  return repository.createThread({ projectId: project.id, title: "New thread", harnessId });
}

test("a thread is named after its first prompt, whatever the agent asks meanwhile", async () => {
  // Nobody answers during a task, so `askOnce` sends a fallback. With a single option that can
  // only be `Short`.
  const question = { id: "a", header: "A", question: "Which?", options: [{ label: "Short", description: "s" }] };
  const answer = JSON.stringify({
    title: '"Add dark mode toggle to settings"',
    description: "Theme switch in settings",
  });
  // Two model replies in turn: a question through the tool, then the JSON with words around it,
  // which `readJsonAnswer` has to cut out.
  model.script([{ call: "request_user_input", arguments: { questions: [question] } }, `Sure: ${answer} Enjoy!`]);
  const before = model.requests.length;
  // The title loses its quotes and stops after four of its six words. The description has four
  // words, within its limit of six, and stays whole.
  expect(await generateThreadMetadata(store.repository, newThread().id, " Please add a dark mode ")).toEqual({
    title: "Add dark mode toggle",
    description: "Theme switch in settings",
  });
  const [first, second] = model.requests.slice(before);
  expect(first?.prompt).toMatch(/^Generate metadata.*\n\nUser prompt:\nPlease add a dark mode$/s);
  expect(first?.body.text.format.schema.required).toEqual(["title", "description"]);
  // The second request carries the result of the question, so the turn went on without a user.
  expect(second?.toolOutputs).toEqual(['{"answers":{"a":{"answers":["Short"]}}}']);
  const said = JSON.stringify(first?.body.input);
  expect(said).toContain("`sandbox_mode` is `read-only`");
  // The options say mode `plan`, yet `askOnce` passes empty developer instructions, so the texts
  // of the modes must be absent while the read-only sandbox still applies.
  expect(said).not.toContain("Plan Mode");
  expect(said).not.toContain(SUBTHREAD_PROPOSAL_INSTRUCTIONS.slice(0, 60));
});

test("a thread without words, without Codex or with a failing agent gets no name", async () => {
  const { repository } = store;
  // One scripted failure is enough: the blank prompt and the other harness return null before the
  // model is asked, so the third call meets it.
  model.script([{ fail: "No", status: 400 }]);
  expect(await generateThreadMetadata(repository, newThread().id, "  ")).toBeNull();
  expect(await generateThreadMetadata(repository, newThread("gemini").id, "Hi")).toBeNull();
  // Unlike the commit message, this task doesn't catch a failed turn, so the model's error reaches
  // the caller.
  await expect(generateThreadMetadata(repository, newThread().id, "Hi")).rejects.toThrow("No");
});

test("staged changes get a subject line; the agent can change nothing while it thinks", async () => {
  const outputs: string[] = [];
  // The reply depends on the request: without tool outputs the model tries to write a file, and
  // once the result is back it gives its answer.
  model.script(({ toolOutputs }) => {
    outputs.push(...toolOutputs);
    if (toolOutputs.length === 0) return { call: "exec_command", arguments: { cmd: "echo x > stolen.txt" } };
    return ['`Fix buf[0x1F] in "grid"`\n\nMore words'];
  });
  const { repository } = store;
  // The closing `"` and backtick go together as one run of quote marks at the end, while the `"`
  // before `grid` stands inside the line and stays.
  expect(await suggestCommitMessage(repository, folder, [" a.ts ", ""], "+x")).toBe('Fix buf[0x1F] in "grid');
  // The refusal may come in either wording, so both are accepted.
  expect(outputs.join()).toMatch(/read-only|permission denied/i);
  expect(await suggestCommitMessage(repository, folder, [" "], "+x")).toBeNull();
  // Here a failing turn gives null instead of an error.
  model.script([{ fail: "No", status: 400 }]);
  expect(await suggestCommitMessage(repository, folder, ["a.ts"], "")).toBeNull();
});

test("conflicted files come back as the agent wrote them, to the letter", async () => {
  // Brackets, a table, an indented line and an escape sequence: file contents skip the cleaning
  // that a commit subject gets, so all of it must come through.
  const content = 'const grid = "w-[10px] [1fr]";\n\n| a |\n|---|\n        );\n\u001b[0m';
  // The empty `b.ts` is a valid result and stays; the entry without a path is dropped.
  const files = [{ path: "a.ts", content }, { path: "b.ts", content: "" }, { content: "lost" }];
  model.script([JSON.stringify({ summary: " Merged ", files })]);
  const conflict = "<<<<<<< ours\na\n=======\nb\n>>>>>>> theirs\n";
  // `c.ts` has no closing marker, so it must not reach the prompt.
  const given = [
    { path: "a.ts", content: conflict },
    { path: "c.ts", content: "<<<<<<< only" },
  ];
  expect(await resolveMergeConflicts(store.repository, folder, given)).toEqual({
    summary: "Merged",
    files: files.slice(0, 2),
  });
  expect(model.requests.at(-1)?.prompt).toContain(`<file path="a.ts">\n${conflict}\n</file>`);
  expect(model.requests.at(-1)?.prompt).not.toContain("c.ts");
  // With only `c.ts` left there is nothing to resolve.
  expect(await resolveMergeConflicts(store.repository, folder, given.slice(1))).toBeNull();
});

test("skills are listed with what the agent knows of them, and switched", async () => {
  const { repository } = store;
  // No project is given, so this lists for the working folder.
  const skill = (await listSkills(repository)).find((entry) => entry.scope === "system");
  expect(skill).toMatchObject({ name: expect.any(String), description: expect.any(String), enabled: true });
  await setSkillEnabled(repository, skill?.path ?? "", false);
  // Listed for the project's folder this time, so the switch must hold there too.
  const after = await listSkills(repository, newThread().projectId);
  expect(after.find((entry) => entry.path === skill?.path)?.enabled).toBe(false);
});

test("a skill that lacks its name, path or scope is left out", () => {
  const whole = { name: "a", path: "/a", scope: "user" };
  // Each of the others fails in one way: a blank scope, a name that is no string, no object at
  // all.
  const skills = [whole, { ...whole, scope: " " }, { ...whole, name: 1 }, null];
  expect(readSkills({ data: [{ skills }, {}, 1] })).toEqual([{ ...whole, description: "", enabled: false }]);
  expect(readSkills({ data: {} })).toEqual([]);
});

// Each row holds an answer, the title and the description; no title means null. The long title
// shows the limit of 36 characters: its first two words take 35, so the cut falls after the space,
// which is then trimmed.
test.each<[unknown, string | undefined, string?]>([
  [{ result: '{"title":"A b","summary":"C d"}' }, "A b", "C d"],
  [{ list: [{ title: "T" }, { title: "`Deep   one`", description: "D" }] }, "Deep one", "D"],
  [{ title: '""', description: "D" }, undefined],
  [
    { title: "Supercalifragilistic expialidocious words", description: "D" },
    "Supercalifragilistic expialidocious",
    "D",
  ],
  ["text", undefined],
])("the suggestion in %j is %s", (answer, title, description) => {
  expect(readThreadMetadataSuggestion(answer)).toEqual(title ? { title, description } : null);
});

// The second row is cut at 120 characters; in the third nothing remains once the quotes are gone.
test.each([
  ['\n "Fix it."\nand more', "Fix it."],
  ["x".repeat(200), "x".repeat(120)],
  [' "" ', null],
])("of %j the commit subject is the bare first line", (answer, subject) => {
  expect(readCommitSubject(answer)).toBe(subject);
});
