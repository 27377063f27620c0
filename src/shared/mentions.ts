// Files ("@name") and skills ("$name" or "/name") that a prompt mentions.
import type { SkillInfo, SkillReference } from "./records/index.ts";
import { collapseWhitespace, lastPathSegment } from "./text.ts";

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

/** Takes the mentions of enabled skills out of a prompt; other words with a marker stay. */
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
  const remainder = text.replace(
    /(^|[ \t\r\n])[/$]([A-Za-z0-9._-]+)(?=$|[ \t\r\n])/g,
    (mention, before: string, name: string) => {
      const skill = byName.get(name.toLowerCase());
      if (!skill) return mention;
      if (!found.has(skill.path)) found.set(skill.path, { name: skill.name, path: skill.path });
      return before;
    },
  );
  return { remainder: collapseWhitespace(remainder), skills: [...found.values()] };
}

/** Takes every mention of one skill out of a prompt. */
export function removeSkillMention(text: string, name: string): string {
  const literal = name.replace(/[\\^$.*+?()[\]{}|/-]/g, "\\$&");
  return collapseWhitespace(text.replace(new RegExp(`(^|[ \\t\\r\\n])[/$]${literal}(?=$|[ \\t\\r\\n])`, "gi"), "$1"));
}

export function sameSkillRefs(a: readonly SkillReference[], b: readonly SkillReference[]): boolean {
  return (
    a.length === b.length && a.every((skill, index) => skill.path === b[index]!.path && skill.name === b[index]!.name)
  );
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
