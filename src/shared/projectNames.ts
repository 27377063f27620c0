// Three rules for three kinds of names: what people type, folders of cloned repositories, npm packages.
import type { ProjectTemplateId } from "./records/index.ts";

/** A typed project name, which is also its folder's name, without path separators. */
export function sanitizeProjectName(name: string): string {
  return name.trim().replace(/[/\\]/g, "").replace(/\s+/g, " ");
}

/** Whether a name stays inside the folder that it is made in. */
export function isPlainFolderName(name: string): boolean {
  return name !== "" && name !== "." && name !== ".." && !/[/\\\0]/.test(name);
}

/** A folder name that every file system takes; empty when nothing usable is left. */
export function toProjectDirName(name: string): string {
  return name
    .trim()
    .replace(/[<>:"/\\|?*\x00-\x1f\s]/g, "-")
    .replace(/-+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, 96);
}

/** The folder name that a repository's address suggests. */
export function inferRepoName(url: string): string {
  const path = url.trim().split("/").findLast(Boolean) ?? "";
  const name = path.slice(path.lastIndexOf(":") + 1).replace(/\.git$/i, "");
  return toProjectDirName(name) || "project";
}

export function toPackageName(name: string): string {
  const words = name.toLowerCase().match(/[a-z0-9_-]+/g) ?? [];
  return trimHyphens(words.join("-")) || "app";
}

function trimHyphens(text: string): string {
  let start = 0;
  let end = text.length;
  while (text[start] === "-") start++;
  while (end > start && text[end - 1] === "-") end--;
  return text.slice(start, end);
}

/** An address that git can clone: a web, ssh or git address, or user@host:path. */
export function isGitRemoteUrl(text: string): boolean {
  const url = text.trim();
  return /^(?:https?:\/\/|ssh:\/\/|git@|git:\/\/)/i.test(url) || /^[^/\s@]+@[^:\s]+:./.test(url);
}

export interface ProjectTemplate {
  id: ProjectTemplateId;
  label: string;
  description: string;
  language: string;
}

/** What a new project can start from. */
export const projectTemplates: readonly ProjectTemplate[] = [
  {
    id: "nextjs",
    label: "Next.js",
    description: "App Router, TypeScript, and ESLint defaults.",
    language: "TypeScript",
  },
  { id: "electron", label: "Electron", description: "Electron + Vite + TypeScript starter.", language: "TypeScript" },
];

export const isProjectTemplateId = (id: string): id is ProjectTemplateId =>
  projectTemplates.some((template) => template.id === id);
