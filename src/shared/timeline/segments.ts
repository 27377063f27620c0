// The parts of an agent's answer: markdown, proposed plans and sub-thread proposals.
import type { SubthreadProposal } from "../records/index.ts";
import {
  type OrchestrationCompletion,
  parseOrchestrationCompletion,
  parseSubthreadProposalJson,
  SUBTHREAD_PROPOSAL_TAG,
} from "../subthreads.ts";
import { cleanConversationText } from "../terminalText.ts";

export type AssistantContentSegment =
  | { kind: "markdown"; content: string }
  | { kind: "plan"; content: string; planId: string }
  | { kind: "subthread_proposal"; content: string; proposal: SubthreadProposal }
  | { kind: "orchestration_completion"; content: string; orchestrationCompletion: OrchestrationCompletion };

/**
 * The offsets start and end take in the tags, so that an unreadable block can be cut out whole;
 * inner is the trimmed text between them.
 */
interface Block {
  isPlan: boolean;
  start: number;
  end: number;
  inner: string;
}

const tags = new RegExp(`<(/?)(proposed_plan|${SUBTHREAD_PROPOSAL_TAG})>`, "gi");

/** Blocks from left to right; each ends at the first closing tag of its kind, and what is inside it is its text. */
function findBlocks(text: string): Block[] {
  const found = [...text.matchAll(tags)].map((match) => ({
    closes: match[1] === "/",
    isPlan: match[2]!.toLowerCase() === "proposed_plan",
    start: match.index,
    end: match.index + match[0].length,
  }));
  const blocks: Block[] = [];
  // Kinds with no closing tag left. Once a search for one has run to the end, later openings of
  // that kind can't succeed either, and skipping them keeps long text with many unclosed tags from
  // being scanned over and over.
  const exhausted = new Set<boolean>();
  for (let index = 0; index < found.length; index++) {
    const { closes, isPlan, start, end } = found[index]!;
    if (closes || exhausted.has(isPlan)) continue;
    let closing = index + 1;
    // Passes over tags of the other kind and further openings, so a proposal inside a plan remains
    // part of the plan's text.
    while (closing < found.length && !(found[closing]!.closes && found[closing]!.isPlan === isPlan)) closing++;
    if (closing === found.length) {
      exhausted.add(isPlan);
      continue;
    }
    blocks.push({ isPlan, start, end: found[closing]!.end, inner: text.slice(end, found[closing]!.start).trim() });
    // Goes on behind the closing tag, which keeps blocks from overlapping.
    index = closing;
  }
  return blocks;
}

/** Never empty. A block that can't be read stays in the text as it was written. */
export function splitAssistantContent(text: string | undefined, messageId: string): AssistantContentSegment[] {
  const content = text ?? "";
  // Comes first because a completion claims the whole message, and no blocks are looked for in it.
  const orchestrationCompletion = parseOrchestrationCompletion(content);
  if (orchestrationCompletion) return [{ kind: "orchestration_completion", content, orchestrationCompletion }];
  const segments: AssistantContentSegment[] = [];
  let position = 0;
  let plans = 0;
  for (const { isPlan, start, end, inner } of findBlocks(content)) {
    if (start > position) segments.push({ kind: "markdown", content: content.slice(position, start) });
    const proposal = isPlan ? undefined : parseSubthreadProposalJson(inner);
    // Numbered by plans alone, so the id depends on the message and on how many plans precede this
    // one, not on the markdown or proposals between them.
    if (isPlan) segments.push({ kind: "plan", content: inner, planId: `proposed:${messageId}:${plans++}` });
    else if (proposal) segments.push({ kind: "subthread_proposal", content: inner, proposal });
    else segments.push({ kind: "markdown", content: content.slice(start, end) });
    position = end;
  }
  // The second condition gives empty text its one empty markdown segment.
  if (position < content.length || segments.length === 0)
    segments.push({ kind: "markdown", content: content.slice(position) });
  return segments;
}

/** A plan in one line: its heading and what it begins with. */
export function summarizePlanText(text: string): string {
  const lines = cleanConversationText(text)
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  if (lines.length === 0) return "Plan ready";
  const heading = lines.find((line) => line.startsWith("#"))?.replace(/^#+\s*/, "");
  // Code inside a fence can be the lead, since just the fence lines are passed over.
  const lead = lines.find((line) => !line.startsWith("#") && !line.startsWith("```"))?.replace(/^[-*]\s+/, "");
  if (heading && lead) return `${heading}: ${lead.slice(0, 180)}`;
  // With a heading but no lead, the first line is returned as written, so "## Only" keeps its
  // marks.
  return (lead ?? lines[0]!).slice(0, 220);
}
