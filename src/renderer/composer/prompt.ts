// From what stands in the composer to what the agent gets.
import { appendReferencedFiles, extractSkillMentions } from "../../shared/mentions.ts";
import type { ProjectFileEntry, SkillInfo } from "../../shared/records/index.ts";
import type { Plan } from "../app.ts";
import type { ComposerDraft, QueuedPrompt } from "../state/stores.ts";

/** What a person can mention in one thread. */
export interface Mentionable {
  skills: readonly SkillInfo[];
  /** The project's files, as far as they are known. */
  files: readonly ProjectFileEntry[];
  /** Files picked from the list, which may have gone from it since. */
  picked: readonly string[];
}

/** A place in the text that counts as a mention. */
export interface Mention {
  start: number;
  end: number;
  /** The file's path; absent for a skill. */
  file?: string;
}

const pathSets = new WeakMap<readonly ProjectFileEntry[], Set<string>>();

function pathsOf(files: readonly ProjectFileEntry[]): Set<string> {
  const paths = pathSets.get(files) ?? new Set(files.map((file) => file.path));
  pathSets.set(files, paths);
  return paths;
}

/** The known file that a text begins with: up to the next gap, without the punctuation of the sentence around it. */
function fileAt(text: string, start: number, { files, picked }: Mentionable): string | undefined {
  const spaced = picked.filter((path) => /\s/.test(path) && text.startsWith(path, start));
  if (spaced.length > 0) return spaced.reduce((longest, path) => (path.length > longest.length ? path : longest));
  const paths = pathsOf(files);
  for (let word = /\S*/.exec(text.slice(start, start + 1000))![0]; word; word = word.slice(0, -1)) {
    if (paths.has(word) || picked.includes(word)) return word;
    if (!/[^\w/-]$/.test(word)) return undefined;
  }
  return undefined;
}

/** Files after "@" and skills after "$" or "/", in their order in the text. Words that name neither are left out. */
export function findMentions(text: string, mentionable: Mentionable): Mention[] {
  const names = new Set(mentionable.skills.map((skill) => skill.name.trim().toLowerCase()));
  const mentions: Mention[] = [];
  for (const { index: start, 0: found, 1: skill } of text.matchAll(
    /(?<![^\s([{"'])@|(?<![^ \t\r\n])[/$]([A-Za-z0-9._-]+)(?![^ \t\r\n])/g,
  )) {
    if (skill) {
      if (names.has(skill.toLowerCase())) mentions.push({ start, end: start + found.length });
      continue;
    }
    const file = fileAt(text, start + 1, mentionable);
    if (file) mentions.push({ start, end: start + 1 + file.length, file });
  }
  return mentions;
}

/** `words` are the person's own, for a title; `input` goes to the agent and names the mentioned files once more. */
export function writePrompt({ text, attachments }: ComposerDraft, mentionable: Mentionable) {
  const { remainder: words, skills } = extractSkillMentions(text, mentionable.skills);
  const files = new Set(findMentions(text, mentionable).flatMap(({ file }) => file ?? []));
  const prompt: Omit<QueuedPrompt, "options"> = {
    id: crypto.randomUUID(),
    input: appendReferencedFiles(words, [...files]),
    attachments: attachments.map(({ name, mimeType, dataUrl, size }) => ({ name, mimeType, dataUrl, size })),
    skills,
  };
  return { words, prompt };
}

/** By its first line the timeline knows that the prompt repeats a plan that stands above it. */
export const PLAN_PROMPT_START = "Implement this plan now in coding mode.";

export function planPrompt({ markdown, summary }: Plan): string {
  const text = markdown || summary;
  // A plan may hold code of its own.
  const fence = "`".repeat(Math.max(3, ...(text.match(/`+/g) ?? []).map((run) => run.length + 1)));
  return [
    PLAN_PROMPT_START,
    "Execute end-to-end, run relevant validation/tests, and summarize exactly what changed.",
    "",
    "Plan:",
    `${fence}markdown`,
    text,
    fence,
  ].join("\n");
}
