// Files ("@name") and skills ("$name" or "/name") that a prompt mentions.
import type { SkillInfo, SkillReference } from "./records/index.ts";
import { lastPathSegment } from "./text.ts";

export interface MentionMatch {
  /** Where the marker stands, and the caret: the range that a chosen entry replaces. */
  start: number;
  end: number;
  marker: string;
  query: string;
}

/** Looks back from the caret for a marker at the start of a word. */
function findMention(text: string, caret: number, markers: string, forbidden: string): MentionMatch | undefined {
  const end = Math.max(0, Math.min(caret, text.length));
  for (let start = end - 1; start >= 0; start--) {
    const character = text[start]!;
    if (markers.includes(character)) {
      const opens = start === 0 || /[\s([{"']/.test(text[start - 1]!);
      return opens ? { start, end, marker: character, query: text.slice(start + 1, end) } : undefined;
    }
    if (forbidden.includes(character) || /\s/.test(character)) return undefined;
  }
  return undefined;
}

export const findFileMentionAtCursor = (text: string, caret: number) => findMention(text, caret, "@", "");
export const findSkillMentionAtCursor = (text: string, caret: number) => findMention(text, caret, "$/", "@");

/** Takes the mentions of enabled skills out of a prompt, each with one of the gaps beside it; all else stays as typed. */
export function extractSkillMentions(
  text: string,
  skills: readonly SkillInfo[],
): { remainder: string; skills: SkillReference[] } {
  const byName = new Map<string, SkillInfo>();
  for (const skill of skills) {
    const name = skill.name.trim().toLowerCase();
    if (skill.enabled && name && !byName.has(name)) byName.set(name, skill);
  }
  const found = new Map<string, SkillReference>();
  let remainder = "";
  let gap = "";
  // Words stand at the even places, what separates them at the odd ones.
  const parts = text.trim().split(/([ \t\r\n]+)/);
  for (let at = 0; at < parts.length; at += 2) {
    const word = parts[at]!;
    const after = parts[at + 1] ?? "";
    const skill = byName.get(/^[/$]([A-Za-z0-9._-]+)$/.exec(word)?.[1]?.toLowerCase() ?? "");
    if (!skill) {
      remainder += gap + word;
      gap = after;
      continue;
    }
    if (!found.has(skill.path)) found.set(skill.path, { name: skill.name, path: skill.path });
    if (remainder === "") continue;
    if (after.includes("\n")) gap = gap.slice(0, Math.max(0, gap.lastIndexOf("\n"))) + after;
    else if (!gap.includes("\n")) gap = after;
  }
  return { remainder, skills: [...found.values()] };
}

/** File names that occur more than once among the paths. */
export function duplicateBaseNames(paths: readonly string[]): Set<string> {
  const seen = new Set<string>();
  const duplicates = new Set<string>();
  for (const name of paths.map(lastPathSegment)) (seen.has(name) ? duplicates : seen).add(name);
  return duplicates;
}

/** The file's name, or its whole path where the name alone is ambiguous. */
export function mentionDisplayName(path: string, duplicates: ReadonlySet<string>): string {
  const name = lastPathSegment(path);
  return duplicates.has(name) ? path : name;
}

/** Adds the list of mentioned files to a prompt. */
export function appendReferencedFiles(text: string, paths: readonly string[]): string {
  if (paths.length === 0) return text;
  const block = ["Referenced files:", ...paths.map((path) => `- ${path}`)].join("\n");
  return text ? `${text}\n\n${block}` : block;
}

/** Takes the list of mentioned files off a prompt again. */
export function splitReferencedFiles(prompt: string): { text: string; paths: string[] } {
  const start = prompt.lastIndexOf("Referenced files:\n- ");
  const lines = start < 0 ? [] : prompt.slice(start).trimEnd().split("\n").slice(1);
  const isList = lines.every((line) => line.startsWith("- ")) && (start === 0 || prompt[start - 1] === "\n");
  if (lines.length === 0 || !isList) return { text: prompt, paths: [] };
  return { text: prompt.slice(0, start).trimEnd(), paths: lines.map((line) => line.slice(2)) };
}
