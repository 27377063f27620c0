/*
 * Builds the input pieces of a turn from a prompt, its attachments and the chosen skills. A bare
 * prompt becomes a single text piece. Otherwise the text also lists the attachments and may hint
 * at the preview URL, while skills and files travel as pieces of their own around it.
 */
import type { SkillReference } from "../../shared/records/index.ts";
import type { StoredPromptAttachment } from "./attachments.ts";
import type { CodexInputItem } from "./codex/types.ts";
import { usesPlaywrightInteractiveSkill } from "./playwrightSkill.ts";

interface PromptParts {
  prompt: string;
  attachments?: StoredPromptAttachment[];
  skills?: SkillReference[];
  /** Where the project's development server answers, as far as it is known. */
  previewUrl?: string;
}

/** A prompt in the pieces that the agent takes: skills first, then the text, then the attached files. */
export function buildCodexInput({ prompt, attachments = [], skills = [], previewUrl }: PromptParts): CodexInputItem[] {
  const text = prompt.trim();
  // Returns before the default sentence applies, so a blank prompt without extras stays an empty
  // text.
  if (attachments.length === 0 && skills.length === 0) return [{ type: "text", text }];
  // Without the skill or a URL the hint is falsy, and `filter(Boolean)` below drops it, so no
  // blank paragraph is left.
  const url = usesPlaywrightInteractiveSkill(skills) ? previewUrl?.trim() : "";
  const hint = url && `Detected preview URL: ${url}\nIf you use Playwright tools, navigate to this URL first.`;
  const paragraphs = [text || "Please analyze the attached files.", listAttachments(attachments), hint];
  return [
    ...skills
      .map(({ name, path }) => ({ type: "skill", name: name.trim(), path: path.trim() }) as const)
      .filter(({ name, path }) => name && path),
    { type: "text", text: paragraphs.filter(Boolean).join("\n\n") },
    ...attachments.map(({ kind, name, path }) =>
      kind === "image" ? ({ type: "local_image", path } as const) : ({ type: "mention", name, path } as const),
    ),
  ];
}

function listAttachments(attachments: StoredPromptAttachment[]): string {
  // Empty, so that the caller's filter leaves out the whole section.
  if (attachments.length === 0) return "";
  return [
    "Attached file references:",
    ...attachments.map(
      ({ kind, name, path }, index) => `${index + 1}. [${kind === "image" ? "image" : "text/code"}] ${name} (${path})`,
    ),
    "Use these attached file references directly when answering.",
  ].join("\n");
}
