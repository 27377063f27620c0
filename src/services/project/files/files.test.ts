/*
 * Checks the project's file operations: the path guard, exact reading and writing, renaming and
 * deleting, the file index, folder listings and skill documents. The two path tables compare text
 * and touch no disk; the later tests fill a temporary folder, call the operations and compare the
 * answer or what is then on disk. Refusals are matched by message, so rewording an error fails
 * tests here. The skill document test also changes environment variables, which it has to put
 * back.
 */
import { existsSync, linkSync, mkdirSync, readFileSync, statSync, symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder, writeFiles } from "../../../../test/support/repositories.ts";
import { run } from "../../../utils/run.ts";
import { readProjectFile, writeProjectFile } from "./content.ts";
import { createProjectFolder, deleteProjectPath, renameProjectPath } from "./entries.ts";
import { listProjectDirectory, listProjectFiles } from "./listing.ts";
import { isPathInside, resolveProjectRelativePath } from "./paths.ts";
import { readSkillDocument, writeSkillDocument } from "./skillDocuments.ts";

const MIB = 1024 * 1024;

// Backslashes become slashes before the check for absolute paths, so "\etc" is refused like
// "/etc". Only a first segment of exactly ".." counts as outside, which lets "..env" through.
// "a/.." leads to the project folder itself, leaves an empty relative path and gets a message of
// its own.
test.each([
  ["src\\app\\main.ts ", "src/app/main.ts"],
  ["a/./b/../c.ts", "a/c.ts"],
  ["..env", "..env"],
  [" ", "File path is required."],
  ["/etc/passwd", "File path must be project-relative."],
  ["\\etc", "File path must be project-relative."],
  ["a/../../other/x", "File path is outside project root."],
  ["..", "File path is outside project root."],
  ["a/..", "Invalid file path."],
  [".", "Invalid file path."],
])("the path guard answers %j with %j", (path, expected) => {
  let answer: string;
  try {
    const { absolutePath, normalizedRelative } = resolveProjectRelativePath("/work/project", path);
    // A failure here lands in the catch below, but its message then differs from the expected
    // answer, so the test still fails.
    expect(absolutePath).toBe(`/work/project/${normalizedRelative}`);
    answer = normalizedRelative;
  } catch (error) {
    answer = (error as Error).message;
  }
  expect(answer).toBe(expected);
});

// The relative path from "/p" to "/pa" is "../pa", so a shared prefix of letters is not enough.
// "/p/..notes" does lie below the root but counts as outside, because any relative path that
// begins with two dots is refused; the path guard is finer there.
test.each([
  ["/p", "/p", true],
  ["/p", "/p/a/b", true],
  ["/p", "/pa", false],
  ["/p", "/", false],
  ["/p", "/p/..notes", false],
])("isPathInside(%s, %s) is %s", (root, candidate, inside) => {
  expect(isPathInside(root, candidate)).toBe(inside);
});

test("a saved file keeps every byte: byte-order mark, line ends, no last line break", async () => {
  const folder = temporaryFolder();
  // These are 15 bytes for 11 characters: the mark takes three bytes, "ü" and "ß" two each. A
  // decoder that dropped the mark would save only 12.
  const bytes = Buffer.from("\uFEFFgrüße\r\nend");
  writeFiles(folder, { "a.txt": bytes });
  const { content, mtimeMs, path } = await readProjectFile(folder, "./a.txt");
  expect([path, mtimeMs]).toEqual(["a.txt", statSync(join(folder, "a.txt")).mtimeMs]);
  await writeProjectFile(folder, "a.txt", content);
  expect(readFileSync(join(folder, "a.txt"))).toEqual(bytes);
});

test("what the editor could not save back is not opened", async () => {
  const folder = temporaryFolder();
  writeFiles(folder, {
    "latin1.txt": Buffer.from("gr\xfc\xdfe", "latin1"),
    "nul.txt": "text\0text",
    "largest.txt": "x".repeat(MIB),
    "larger.txt": "x".repeat(MIB + 1),
  });
  // The bytes fc and df are no valid UTF-8 here. The zero byte in the next file is valid UTF-8, so
  // it needs a check of its own.
  await expect(readProjectFile(folder, "latin1.txt")).rejects.toThrow("Binary files are not supported.");
  await expect(readProjectFile(folder, "nul.txt")).rejects.toThrow("Binary files are not supported.");
  await expect(readProjectFile(folder, "larger.txt")).rejects.toThrow("File is too large to open in editor.");
  await expect(readProjectFile(folder, "missing.txt")).rejects.toThrow("ENOENT");
  expect((await readProjectFile(folder, "largest.txt")).content).toHaveLength(MIB);
  mkdirSync(join(folder, "folder"));
  await expect(readProjectFile(folder, "folder")).rejects.toThrow("File path is not a file.");
  // The limit counts bytes, not characters: 524,289 letters of two bytes make 1,048,578, two more
  // than a mebibyte.
  await expect(writeProjectFile(folder, "a.txt", "ü".repeat(MIB / 2 + 1))).rejects.toThrow(
    "File is too large to save.",
  );
  expect(existsSync(join(folder, "a.txt"))).toBe(false);
});

test("overlapping writes of one file end with the last one whole, and a reader never sees half a file", async () => {
  const folder = temporaryFolder();
  // Each text is 40,000 characters shorter than the one before, the last being 288,576 long, so a
  // leftover tail of an earlier write would show.
  const texts = Array.from({ length: 20 }, (_, i) => String(i % 10).repeat(MIB - i * 40_000));
  // Nothing is awaited between the calls, so the writes overlap and the order of asking decides
  // which text stays.
  const writes = texts.map((text) => writeProjectFile(folder, "deep/a.txt", text));
  const read = await readProjectFile(folder, "deep/a.txt");
  await Promise.all(writes);
  // Comparing to a boolean keeps a failure from printing texts of hundreds of thousands of
  // characters.
  expect(read.content === texts.at(-1)).toBe(true);
  expect(readFileSync(join(folder, "deep/a.txt"), "utf8") === texts.at(-1)).toBe(true);
});

test("a new file never replaces what is there, and a failed write does not hold up the next", async () => {
  const folder = temporaryFolder();
  writeFiles(folder, { "taken.txt": "old" });
  await expect(writeProjectFile(folder, "taken.txt", "", { createOnly: true })).rejects.toThrow("already exists");
  expect(readFileSync(join(folder, "taken.txt"), "utf8")).toBe("old");
  // The write refused just before was for the same path; its failure must not be handed on to this
  // one.
  await writeProjectFile(folder, "taken.txt", "new");
  await writeProjectFile(folder, "sub/fresh.txt", "fresh", { createOnly: true });
  expect(readFileSync(join(folder, "taken.txt"), "utf8")).toBe("new");
  expect(readFileSync(join(folder, "sub/fresh.txt"), "utf8")).toBe("fresh");
});

test.skipIf(process.platform === "win32")("a save that the disk has no room for keeps the old file", async () => {
  const folder = temporaryFolder();
  writeFiles(folder, { "a.txt": "old" });
  // The save runs in a process of its own, because the size limit would otherwise also bind the
  // test runner. The new text has 40,000 bytes, far above the limit, while the three old bytes
  // still fit when they are put back.
  const script = `import { writeProjectFile } from ${JSON.stringify(join(import.meta.dirname, "content.ts"))};
    await writeProjectFile(process.argv[1], "a.txt", "new ".repeat(10_000));`;
  const node = [process.execPath, "--input-type=module", "-e", script, folder];
  // No file may grow beyond a few kilobytes there.
  const { code, stderr } = await run("sh", ["-c", 'ulimit -f 8; exec "$0" "$@"', ...node]);
  // The rejected top-level await ends the child with code 1 and prints the error; `exec` makes
  // that code the shell's own.
  expect([code, stderr]).toEqual([1, expect.stringContaining("EFBIG")]);
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("old");
});

test("renaming moves files and folders, but never onto another entry", async () => {
  const folder = temporaryFolder();
  writeFiles(folder, { "a.txt": "a", "b.txt": "b", "dir/c.txt": "c" });
  await expect(renameProjectPath(folder, "a.txt", "b.txt")).rejects.toThrow('"b.txt" already exists.');
  await expect(renameProjectPath(folder, "a.txt", "dir")).rejects.toThrow("already exists");
  await expect(renameProjectPath(folder, "gone.txt", "x/y.txt")).rejects.toThrow("ENOENT");
  // A rename that fails for want of its source must not leave the target's parent folder behind.
  expect(existsSync(join(folder, "x"))).toBe(false);
  // Two names of one file are still two entries.
  linkSync(join(folder, "a.txt"), join(folder, "link.txt"));
  await expect(renameProjectPath(folder, "a.txt", "link.txt")).rejects.toThrow("already exists");

  await renameProjectPath(folder, "dir", "new/place");
  // Where the file system ignores case, the target already exists as the source itself. This
  // rename has to pass all the same, though the hard link above, also the same file, is refused.
  await renameProjectPath(folder, "a.txt", "A.txt");
  expect((await listProjectFiles(folder)).map((file) => file.path).sort()).toEqual([
    "A.txt",
    "b.txt",
    "link.txt",
    "new/place/c.txt",
  ]);
  expect(readFileSync(join(folder, "b.txt"), "utf8")).toBe("b");
});

test("folders are created with their parents, and deleted with everything in them", async () => {
  const folder = temporaryFolder();
  await createProjectFolder(folder, "a/b/c");
  await createProjectFolder(folder, "a/b/c");
  writeFiles(folder, { "a/b/file.txt": "x" });
  await expect(createProjectFolder(folder, "a/b/file.txt")).rejects.toThrow("EEXIST");
  await deleteProjectPath(folder, "a");
  expect(existsSync(join(folder, "a"))).toBe(false);
  await expect(deleteProjectPath(folder, "a")).rejects.toThrow("ENOENT");
  // The path leads to the project folder, so the guard refuses it before anything is deleted,
  // whether or not "a" exists.
  await expect(deleteProjectPath(folder, "a/..")).rejects.toThrow("Invalid file path.");
  expect(existsSync(folder)).toBe(true);
});

test("the index holds the newest files first, without links and generated folders", async () => {
  const folder = temporaryFolder();
  writeFiles(folder, {
    "old.ts": "",
    "src/b.ts": "",
    "src/a.ts": "",
    "src/new.ts": "",
    ".hidden/x": "",
    build: "a file of that name",
    "src/node_modules/lib/index.js": "",
    ".git/HEAD": "",
  });
  // A link's entry is neither file nor folder to the walk, so the files below "src" appear once
  // and not again under "linked".
  symlinkSync(join(folder, "src"), join(folder, "linked"));
  const at = (path: string, seconds: number) => utimesSync(join(folder, path), seconds, seconds);
  at("src/new.ts", 9000);
  // Equal times leave the order to the comparison of paths. "build" is listed because the ignored
  // names apply to folders only.
  for (const path of ["build", "src/b.ts", "src/a.ts", ".hidden/x"]) at(path, 5000);
  at("old.ts", 1000);
  const index = await listProjectFiles(folder);
  expect(index.map((file) => file.path)).toEqual([
    "src/new.ts",
    ".hidden/x",
    "build",
    "src/a.ts",
    "src/b.ts",
    "old.ts",
  ]);
  expect(index[0]!.updatedAtMs).toBe(9_000_000);
});

test("the index ends at its limit", async () => {
  const folder = temporaryFolder();
  // Numbers divisible by three go to "f", 2,700 files; the others spread over twenty folders of
  // 270. "f" is walked last, so the limit of 8,000 cuts inside it, after 5,400 files and 2,600
  // more.
  const many = Array.from({ length: 8100 }, (_, i) => [`f${i % 3 ? i % 30 : ""}/${i}`, ""] as const);
  writeFiles(folder, Object.fromEntries(many));
  const lengths = [0, -5, 2.7, undefined, Number.NaN, 10_000].map(
    async (limit) => (await listProjectFiles(folder, limit)).length,
  );
  // Limits are rounded down and held between 1 and 8,000; undefined and NaN take the default of
  // 3,000.
  expect(await Promise.all(lengths)).toEqual([1, 1, 2, 3000, 3000, 8000]);
  expect(await listProjectFiles(join(folder, "missing"))).toEqual([]);
});

test("a listing shows folders first and leaves out generated ones", async () => {
  const folder = temporaryFolder();
  writeFiles(folder, { "src/z/1": "", "src/b.ts": "", "src/A.ts": "", "src/dist/x": "", "src/out": "" });
  const folderEntry = { name: "z", path: "src/z", kind: "folder" };
  const listing = await listProjectDirectory(folder, "src\\");
  expect(listing[0]).toEqual(folderEntry);
  expect(listing.map((entry) => entry.name)).toEqual(["z", "A.ts", "b.ts", "out"]);
  // A blank path means the project folder, but "." goes through the guard and is refused below.
  expect(await listProjectDirectory(folder, " ")).toEqual([{ name: "src", path: "src", kind: "folder" }]);
  await expect(listProjectDirectory(folder, "src/b.ts")).rejects.toThrow("Path is not a directory.");
  await expect(listProjectDirectory(folder, ".")).rejects.toThrow("Invalid file path.");
});

test("skill documents are markdown files of skill folders and projects", async () => {
  const home = temporaryFolder();
  const project = temporaryFolder();
  // USERPROFILE is consulted before HOME, so a real one would hide the temporary home. The folders
  // are worked out on each call, which is why stubbing after the import works.
  vi.stubEnv("HOME", home).stubEnv("USERPROFILE", undefined).stubEnv("CODEX_HOME", join(home, "other"));
  try {
    for (const path of [
      join(project, "docs/new/SKILL.MD"),
      join(home, ".codex/skills/a/SKILL.md"),
      join(home, "other/skills/SKILL.md"),
    ]) {
      await writeSkillDocument(path, "# Skill", [project]);
      expect(await readSkillDocument(` ${path} `, [project])).toEqual({ content: "# Skill" });
    }
    const refusals: [string, string][] = [
      ["  ", "Skill document path is required."],
      [join(project, "a.txt"), "Only markdown skill documents are supported."],
      [join(home, ".codex/auth.md"), "Skill document path is outside allowed roots."],
      [join(project, "../a.md"), "Skill document path is outside allowed roots."],
    ];
    for (const [path, message] of refusals) {
      await expect(writeSkillDocument(path, "", [project])).rejects.toThrow(message);
    }
    // The name passes the checks on the path; only looking at the disk shows that it is a folder.
    mkdirSync(join(project, "folder.md"));
    await expect(readSkillDocument(join(project, "folder.md"), [project])).rejects.toThrow("is not a file");
    const largest = join(project, "largest.md");
    // 131,072 letters of two bytes are exactly the 262,144 bytes allowed. One more letter is
    // refused before the disk is touched, so the full document can still be read afterwards.
    await writeSkillDocument(largest, "ü".repeat(131_072), [project]);
    await expect(writeSkillDocument(largest, "ü".repeat(131_073), [project])).rejects.toThrow("too large");
    expect((await readSkillDocument(largest, [project])).content).toHaveLength(131_072);
  } finally {
    vi.unstubAllEnvs();
  }
});
