// Skills are markdown documents: a front matter with name and description between two "---" lines, then the text.
import type { Project, SkillInfo } from "./records/index.ts";

const comparable = (path: string): string => path.replaceAll("\\", "/").toLowerCase();

export const isSamePath = (a: string, b: string): boolean => comparable(a) === comparable(b);

/** Where a project keeps a skill of this name; undefined when the name has neither letters nor numbers. */
export function projectSkillFile(projectPath: string, name: string): { slug: string; path: string } | undefined {
  const slug = (name.toLowerCase().match(/[a-z0-9]+/g) ?? []).join("-");
  return slug ? { slug, path: `${projectPath.replace(/[/\\]+$/, "")}/.agents/skills/${slug}/SKILL.md` } : undefined;
}

/** The skills that belong to a project: those of its repository, and any whose document lies in its skill folder. */
export function skillsOfProject(skills: readonly SkillInfo[], projectPath: string): SkillInfo[] {
  const folder = comparable(projectPath);
  return skills.filter(({ scope, path }) => {
    const document = comparable(path);
    return scope === "repo" || (folder && document.startsWith(`${folder}/`) && document.includes("/.agents/skills/"));
  });
}

/** The project in whose skill folder a document lies; of projects inside each other, the inner one. */
export function findSkillOwner<P extends Pick<Project, "path">>(projects: readonly P[], path: string): P | undefined {
  const document = comparable(path);
  if (!document.includes("/.agents/skills/")) return undefined;
  return projects
    .filter((project) => project.path && document.startsWith(`${comparable(project.path)}/`))
    .sort((a, b) => b.path.length - a.path.length)[0];
}

/** What a project's skill list will say of a document. */
export function describeSkill(path: string, content: string): SkillInfo {
  const read = (key: string) => {
    const line = content.split("\n").find((one) => one.trim().toLowerCase().startsWith(`${key}:`)) ?? "";
    const value = line.slice(line.indexOf(":") + 1).trim();
    return value.replace(/^(["'])(.*)\1$/, "$2");
  };
  const folder = path.split(/[/\\]/).at(-2);
  return {
    name: read("name") || folder || "skill",
    path,
    description: read("description"),
    enabled: true,
    scope: "repo",
  };
}

export const newSkillDocument = (slug: string): string => `---
name: ${slug}
description: "TODO: short description"
---

# ${slug}

## Purpose
TODO: Describe what this skill does.

## When To Use
- TODO: Trigger condition 1
- TODO: Trigger condition 2

## Instructions
1. TODO: First action
2. TODO: Second action
`;

/**
 * In YAML, a plain value must not hold ": ". Puts each such description of the front matter in quotes, so that agents can
 * read the document. Line breaks become line feeds.
 */
export function quoteFrontMatterDescription(text: string): { content: string; changed: boolean } {
  let markers = 0;
  let changed = false;
  const lines = text.split(/\r?\n/).map((line) => {
    if (line.trim() === "---") markers++;
    const [, start, rest] = (markers === 1 && /^(\s*description:\s*)(.*)$/.exec(line)) || [];
    const value = rest?.trim();
    if (!value?.includes(":") || /^["']/.test(value)) return line;
    changed = true;
    return `${start}"${value.replace(/["\\]/g, "\\$&")}"`;
  });
  return { content: lines.join("\n"), changed };
}
