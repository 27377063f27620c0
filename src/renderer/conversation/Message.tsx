/*
 * Draws one message. An answer is split into segments, and each goes to the component for its
 * kind: a plan, a sub-thread proposal, results or plain Markdown. A prompt is split into its words
 * and the files it refers to, and is drawn as a bubble with its images, unless its content is a
 * report of finished sub-threads. Long words and images keep their own opened state here.
 */
import { GitBranch } from "lucide-react";
import { useState } from "react";
import { duplicateBaseNames, mentionDisplayName, splitReferencedFiles } from "../../shared/mentions.ts";
import type { MessageAttachment, MessageEvent } from "../../shared/records/index.ts";
import { parseOrchestrationCompletion } from "../../shared/subthreads.ts";
import type { AssistantContentSegment } from "../../shared/timeline/segments.ts";
import { Button, classes, IconButton, Markdown, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { PLAN_PROMPT_START } from "../composer/prompt.ts";
import { isStored } from "./entries.ts";
import { PlanCard } from "./PlanCard.tsx";
import { segmentsOf } from "./plans.ts";
import { ProposalCard, ResultsCard } from "./SubthreadCards.tsx";
import { useSurroundings } from "./surroundings.ts";
import "./messages.css";

/**
 * Any role but "assistant" is drawn as a prompt, which has no draft form.
 */
export function Message({ message, isDraft }: { message: MessageEvent; isDraft?: boolean }) {
  return message.role === "assistant" ? <Answer message={message} isDraft={isDraft} /> : <Prompt message={message} />;
}

/**
 * Segments are keyed by position, so a draft that grows at its end keeps the earlier ones mounted.
 */
function Answer({ message, isDraft }: { message: MessageEvent; isDraft?: boolean }) {
  return (
    <div className="answer">
      {segmentsOf(message).map((segment, index) => (
        <Segment key={index} segment={segment} isDraft={isDraft} />
      ))}
    </div>
  );
}

function Segment({ segment, isDraft }: { segment: AssistantContentSegment; isDraft?: boolean }) {
  const { panes } = useApp();
  switch (segment.kind) {
    case "plan":
      return <PlanCard planId={segment.planId} markdown={segment.content} isDraft={isDraft} />;
    case "subthread_proposal":
      return <ProposalCard proposal={segment.proposal} />;
    case "orchestration_completion":
      return <ResultsCard completion={segment.orchestrationCompletion} />;
    case "markdown":
      // A blank segment yields an empty string, for which React draws nothing.
      return segment.content.trim() && <Markdown content={segment.content} onOpenLink={panes.openExternal} />;
  }
}

/** What a person said, or the core in their name when sub-threads have ended. */
function Prompt({ message }: { message: MessageEvent }) {
  const { conversation } = useApp();
  const { canFork } = useSurroundings();
  const completion = parseOrchestrationCompletion(message.content);
  // Leaves before the bubble, so a report has no fork button either.
  if (completion) return <ResultsCard completion={completion} />;
  const { attachments = [] } = message;
  const { text, paths } = splitReferencedFiles(message.content);
  const unnamed = paths.filter((path) => !text.includes(`@${path}`));
  return (
    <div className="prompt">
      {canFork && isStored(message) && (
        <IconButton
          size="small"
          className="prompt-fork"
          label="Fork from this prompt"
          onClick={() => void conversation.forkFrom(message)}
        >
          <GitBranch />
        </IconButton>
      )}
      <div className="prompt-bubble">
        {text && <PromptWords text={text} />}
        {attachments.length > 0 && <Images images={attachments} />}
        {unnamed.length > 0 && <Files paths={unnamed} />}
      </div>
    </div>
  );
}

/** Long ones are mostly pasted: their beginning says enough until somebody wants the rest. */
const longPrompt = { lines: 16, characters: 1500 };

function PromptWords({ text }: { text: string }) {
  const [whole, setWhole] = useState(false);
  const isPlan = text.startsWith(PLAN_PROMPT_START);
  // Both limits are inclusive: 16 lines or 1500 characters are still shown whole, 17 lines are
  // cut. A plan counts as long at any length, since its folded form is only the opening words.
  const isLong = isPlan || text.length > longPrompt.characters || text.split("\n").length > longPrompt.lines;
  return (
    <>
      <p className={classes(isLong && !whole && "is-cut")}>{isPlan && !whole ? PLAN_PROMPT_START : text}</p>
      {isLong && (
        <Button size="small" kind="quiet" onClick={() => setWhole(!whole)}>
          {whole ? "Show less" : "Show all"}
        </Button>
      )}
    </>
  );
}

function Files({ paths }: { paths: string[] }) {
  // Worked out over the whole list, because whether a base name is enough depends on the other
  // files. The full path stays in the tooltip.
  const duplicates = duplicateBaseNames(paths);
  return (
    <div className="prompt-files">
      {paths.map((path) => (
        <span key={path} {...tooltip(path)}>
          @{mentionDisplayName(path, duplicates)}
        </span>
      ))}
    </div>
  );
}

/** Small ones of equal height; a click shows one whole. */
function Images({ images }: { images: MessageAttachment[] }) {
  // The index of the one opened image; -1 matches none. Opening another closes the first, and a
  // second click closes it again.
  const [opened, setOpened] = useState(-1);
  return (
    <div className="prompt-images">
      {images.map(({ name, dataUrl }, index) => (
        <button
          key={`${name}-${index}`}
          type="button"
          aria-expanded={index === opened}
          onClick={() => setOpened(index === opened ? -1 : index)}
        >
          <img src={dataUrl} alt={name} />
        </button>
      ))}
    </div>
  );
}
