// What the pickers offer for the letters behind a marker.
import type { MentionMatch } from "../../shared/mentions.ts";
import type { ProjectFileEntry, SkillInfo } from "../../shared/records/index.ts";

/** A file by its path, or a skill. */
export type Mentioned = string | SkillInfo;

/** What is written behind the marker. */
export const mentionName = (match: Mentioned): string => (typeof match === "string" ? match : match.name);

interface IndexedFile {
  path: string;
  lowerPath: string;
  nameAt: number;
}

const indexes = new WeakMap<readonly ProjectFileEntry[], IndexedFile[]>();

function indexOf(files: readonly ProjectFileEntry[]): IndexedFile[] {
  let index = indexes.get(files);
  if (!index) {
    index = files.map(({ path }) => ({ path, lowerPath: path.toLowerCase(), nameAt: path.lastIndexOf("/") + 1 }));
    indexes.set(files, index);
  }
  return index;
}

/** Paths that hold the letters: first where a name begins with them, then within names, then elsewhere; newest first. */
function matchFiles(files: readonly ProjectFileEntry[], query: string): string[] {
  const letters = query.toLowerCase();
  const ranks: string[][] = [[], [], []];
  for (const { path, lowerPath, nameAt } of indexOf(files)) {
    const inName = lowerPath.indexOf(letters, nameAt);
    if (inName === nameAt) ranks[0]!.push(path);
    else if (inName >= 0) ranks[1]!.push(path);
    else if (lowerPath.includes(letters)) ranks[2]!.push(path);
  }
  return ranks.flat();
}

/** Skills with the letters in name, description or path; those whose name begins with them come first. */
function matchSkills(skills: readonly SkillInfo[], query: string): SkillInfo[] {
  const letters = query.toLowerCase();
  const later = ({ name }: SkillInfo) => Number(!name.toLowerCase().startsWith(letters));
  return skills
    .filter((skill) => [skill.name, skill.description, skill.path].some((text) => text.toLowerCase().includes(letters)))
    .sort((a, b) => later(a) - later(b) || a.name.localeCompare(b.name));
}

interface Matches {
  matches: readonly Mentioned[];
  /** Stands in their place when there are none. */
  note?: string;
}

export const NO_MATCHES: Matches = { matches: [] };

export function findMatches(
  { marker, query }: MentionMatch,
  files: readonly ProjectFileEntry[] | undefined,
  skills: readonly SkillInfo[],
): Matches {
  const matches = marker === "@" ? matchFiles(files ?? [], query) : matchSkills(skills, query);
  // Written out already: Enter sends.
  if (matches.length === 1 && mentionName(matches[0]!).toLowerCase() === query.toLowerCase()) return NO_MATCHES;
  // With a slash begin paths too, and files may still be on their way.
  if (matches.length > 0 || marker === "/" || (marker === "@" && !files)) return { matches };
  return { matches, note: marker === "@" ? "No matching files in this project." : "No matching enabled skills." };
}
