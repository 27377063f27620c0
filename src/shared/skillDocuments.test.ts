/*
 * Checks two sides of skill documents: quoting a front matter description without touching other
 * lines, and matching a document's path to its project. The path cases depend on ignoring case and
 * slash direction.
 */
import { expect, test } from "vitest";
import type { SkillInfo } from "./records/index.ts";
import { findSkillOwner, quoteFrontMatterDescription, skillsOfProject } from "./skillDocuments.ts";

test("a description that YAML would misread is put in quotes, and reads back as written", () => {
  const quoted = [
    ["a: b", '"a: b"'],
    ['  say: "hi" to C:\\x  ', '  "say: \\"hi\\" to C:\\\\x"'],
    ["https://example.com # note", '"https://example.com # note"'],
  ];
  for (const [value, expected] of quoted) {
    // The byte order mark counts as white space for `trim`, so the first marker is still
    // recognised. The description behind the second marker is body text and stays unquoted.
    const text = `\uFEFF--- \r\nname: x\r\n\tdescription:${value}\r\n---\r\ndescription: c: d\r\n`;
    const content = `\uFEFF--- \nname: x\n\tdescription:${expected}\n---\ndescription: c: d\n`;
    expect(quoteFrontMatterDescription(text)).toEqual({ content, changed: true });
  }
  for (const line of [
    "description: plain",
    "description: 'a: b",
    'description: "a: b',
    "Description: a: b",
    "description :a: b",
    "description:",
  ]) {
    // The first line stands before any marker and "----" is no marker, so only `line` is in the
    // front matter.
    const content = `description: a: b\n---\n${line}\n----`;
    expect(quoteFrontMatterDescription(content)).toEqual({ content, changed: false });
  }
});

test("a project's skills are those of its repository and of its own skill folder", () => {
  const skill = (path: string, scope: SkillInfo["scope"] = "user") => ({
    name: path,
    path,
    description: "",
    enabled: true,
    scope,
  });
  const own = skill("C:\\Code\\App\\.agents\\skills\\a\\SKILL.md");
  const repo = skill("/elsewhere/SKILL.md", "repo");
  const home = skill("/home/ada/.agents/skills/b/SKILL.md");
  expect(skillsOfProject([own, repo, home], "c:/code/app")).toEqual([own, repo]);
  // "c:/code/ap" is a prefix of the path as text, but the slash added before comparing rules it
  // out.
  expect(skillsOfProject([own, repo, home], "c:/code/ap")).toEqual([repo]);
  // A project whose folder isn't known owns no files, though every path begins with nothing.
  expect(skillsOfProject([own, repo, home], "")).toEqual([repo]);
  const [outer, inner] = [{ path: "/code" }, { path: "/code/app" }];
  // Both folders contain the document; the longer path wins, 9 characters against 5.
  expect(findSkillOwner([outer, inner], "/code/app/.agents/skills/a/SKILL.md")).toBe(inner);
  expect(findSkillOwner([outer, inner], "/code/app/notes.md")).toBeUndefined();
});
