/*
 * Edits one thread's prompt in an uncontrolled text area, with a painted layer for mentions and a
 * picker for files and skills. Typing goes from the element to the draft through the composer
 * controller; changes to the draft come back through store subscriptions and are written into the
 * element only if the text differs. Each input or caret move looks for a mention at the caret, and
 * that mention decides what the picker offers. Keys are offered to shortcuts first, then to the
 * open picker, then to paging and sending.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { findFileMentionAtCursor, findSkillMentionAtCursor, type MentionMatch } from "../../shared/mentions.ts";
import { useApp } from "../app.ts";
import { runCommandKey } from "../input/commands.ts";
import { isEditableTarget } from "../input/editable.ts";
import { isMacOS } from "../input/platform.ts";
import { threadsById } from "../state/lookups.ts";
import { useSlice } from "../state/store.ts";
import { paintMentions } from "./highlight.ts";
import { MentionPicker } from "./MentionPicker.tsx";
import { findMatches, mentionName, NO_MATCHES } from "./matches.ts";
import { mentionableIn } from "./mentionable.ts";
import { findMentions } from "./prompt.ts";
import "./prompt-text.css";

/** The mention that is being typed at the caret; the marker next to it counts. */
function mentionAt(text: string, caret: number): MentionMatch | undefined {
  // Both kinds can match at one caret, and the one that starts later is nearer to it. With a file
  // mention from 2 and a skill mention from 9, the skill wins.
  const file = findFileMentionAtCursor(text, caret);
  const skill = findSkillMentionAtCursor(text, caret);
  return file && skill ? (file.start > skill.start ? file : skill) : (file ?? skill);
}

/**
 * Compares by content, so that a newly found mention with the same values does not count as a
 * change.
 */
const isSame = (a: MentionMatch | undefined, b: MentionMatch | undefined) =>
  a === b || (a && b && a.start === b.start && a.end === b.end && a.marker === b.marker && a.query === b.query);

/** Writes over a part of the text as if it had been typed: undo brings back what was there. */
function typeOver(box: HTMLTextAreaElement, start: number, end: number, text: string) {
  // The selection has to be set first, because execCommand replaces whatever is selected.
  box.setSelectionRange(start, end);
  // execCommand works on the focused element and reports false when it did nothing. In both cases
  // setRangeText does the writing, with the caret put after the new text.
  if (document.activeElement !== box || !document.execCommand(text ? "insertText" : "delete", false, text)) {
    box.setRangeText(text, start, end, "end");
  }
}

/**
 * One thread's text box. The text lives in the element and in the thread's draft; only the picker is React's, so a letter
 * renders nothing. Give it the thread as its key.
 */
export function PromptText({ threadId, placeholder }: { threadId: string | null; placeholder: string }) {
  const app = useApp();
  const { stores } = app;
  const area = useRef<HTMLTextAreaElement>(null);
  const layer = useRef<HTMLDivElement>(null);
  const [mention, setMention] = useState<MentionMatch>();
  const [active, setActive] = useState(0);
  /** Where a mention begins whose picker was closed: it stays closed for it. */
  const closedAt = useRef(-1);
  // True while the draft is being written into the box. The input event which that causes must not
  // count as typing, or the draft would be edited with its own text and a picker could open.
  const isFilling = useRef(false);

  // A layout effect, so the draft's text and its painted mentions are in place before the browser
  // first paints the box.
  useLayoutEffect(() => {
    const box = area.current!;
    let shown: unknown[] = [];
    function show() {
      const { text } = stores.drafts.of(threadId);
      const mentionable = mentionableIn(stores, threadId);
      const { skills, files, picked } = mentionable;
      const next = [text, skills, files, picked];
      // The stores also report changes that do not matter here; unless one of the four parts is a
      // different value, nothing is written or painted.
      if (next.every((part, index) => part === shown[index])) return;
      shown = next;
      if (box.value !== text) {
        // Keeps the caret's distance from the end, and is read before the text is replaced. With
        // the caret at 3 of 5 letters and a new text of 9, it lands at 9 - (5 - 3) = 7.
        const caret = text.length - (box.value.length - box.selectionEnd);
        isFilling.current = true;
        typeOver(box, 0, box.value.length, text);
        isFilling.current = false;
        box.setSelectionRange(caret, caret);
      }
      paintMentions(layer.current!, text, findMentions(text, mentionable));
    }
    show();
    const stops = [stores.drafts, stores.projects, stores.settings].map((store) => store.subscribe(show));
    return () => {
      for (const stop of stops) stop();
    };
  }, [stores, threadId]);

  useEffect(() => {
    const box = area.current!;
    const detach = app.composer.attachView({
      focus(caret) {
        box.focus();
        if (caret === undefined) return;
        box.setSelectionRange(caret, caret);
        const scroller = box.closest(".prompt-scroll")!;
        // The wrapper does the scrolling, so a caret at the very end needs it moved to the bottom.
        if (caret === box.value.length) scroller.scrollTop = scroller.scrollHeight;
      },
    });
    const frame = requestAnimationFrame(() => {
      const { activeElement } = document;
      // A newly mounted box takes the focus only if no other editable element has it and no modal
      // dialog is open. Cleanup cancels the frame, so a box that is already gone does not ask for
      // it.
      if (!isEditableTarget(activeElement) && !document.querySelector("[aria-modal=true]")) app.composer.focus();
    });
    return () => {
      cancelAnimationFrame(frame);
      detach();
    };
  }, [app]);

  const projectId = useSlice(stores.catalog, ({ threads }) => threadsById(threads).get(threadId ?? "")?.projectId);
  const files = useSlice(stores.projects, (projects) => projects[projectId ?? ""]?.files);
  const { matches, note } = useMemo(
    () => (mention ? findMatches(mention, files, mentionableIn(stores, threadId).skills) : NO_MATCHES),
    [mention, files, stores, threadId],
  );
  // The list can shrink below the chosen row: row 4 of a list that now has 2 entries becomes 1.
  // With no matches this is -1, and the code below uses it only when there are matches.
  const activeIndex = Math.min(active, matches.length - 1);

  /** Only typing opens a picker; a caret that moves lets it follow or closes it. */
  function followCaret(isTyping: boolean) {
    const { value, selectionStart, selectionEnd } = area.current!;
    // A selected range has no single caret, so it closes the picker.
    const next = selectionStart === selectionEnd ? mentionAt(value, selectionStart) : undefined;
    // Closing holds for one mention only: once the caret is in another one, or in none, the mark
    // is forgotten.
    if (next?.start !== closedAt.current) closedAt.current = -1;
    const shown = next && closedAt.current < 0 && (isTyping || mention) ? next : undefined;
    const beginsFile = shown?.marker === "@" && mention?.marker !== "@";
    // Text that was pasted may name files as well.
    if (projectId && (beginsFile || (isTyping && !files && value.includes("@")))) {
      void app.report("File index failed: ", app.load.projectFiles(projectId));
    }
    // Without this stop, a select event that changes nothing would set the highlight back to the
    // first row.
    if (isSame(shown, mention)) return;
    setMention(shown);
    setActive(0);
  }

  function close() {
    closedAt.current = mention?.start ?? -1;
    setMention(undefined);
  }

  function pick(index: number) {
    const match = matches[index];
    const box = area.current!;
    if (!mention || !match || !threadId) return;
    if (typeof match === "string") app.composer.mentionFile(threadId, match);
    // A space is added unless white space follows already. At the end of the text nothing follows,
    // so one is added there too.
    const gap = /^\s/.test(box.value.slice(mention.end)) ? "" : " ";
    // Comes before typeOver, which can use the undoable way only while the box has the focus.
    box.focus();
    typeOver(box, mention.start, mention.end, mention.marker + mentionName(match) + gap);
  }

  /** Whether the key was for the composer, not for the text. */
  function take({ key, metaKey, ctrlKey, shiftKey, altKey, repeat }: KeyboardEvent): boolean {
    if ((isMacOS ? metaKey : ctrlKey) && !altKey) {
      // Shift makes the key arrive as a capital P, hence the lower case.
      if (shiftKey && key.toLowerCase() === "p") {
        app.composer.setOptions({ collaborationMode: "plan" });
        return true;
      }
      if (!shiftKey && !repeat && runCommandKey(app, key)) return true;
    }
    // Comes before paging and sending, so Enter picks the highlighted row while there are matches
    // and sends only when there are none.
    if (matches.length > 0) {
      // Wraps around: with three matches, down from 2 gives 0. Up from 0 counts from the length
      // instead, 3 - 1 = 2.
      if (key === "ArrowDown") setActive((activeIndex + 1) % matches.length);
      else if (key === "ArrowUp") setActive((activeIndex || matches.length) - 1);
      else if (!shiftKey && (key === "Tab" || key === "Enter")) pick(activeIndex);
      else return false;
      return true;
    }
    const page = ({ PageUp: -1, PageDown: 1 } as const)[key];
    if (page && !shiftKey) {
      const box = area.current!.closest(".prompt-scroll")!;
      // A prompt too long for its box keeps the page keys for its own scrolling; a shorter one
      // hands them to the conversation.
      if (box.scrollHeight > box.clientHeight) return false;
      app.conversation.turnPage(page);
      return true;
    }
    if (key !== "Enter" || shiftKey) return false;
    // A held Enter sends once, yet the key still counts as taken, so the repeats do not add line
    // breaks.
    if (!repeat) void app.composer.send();
    return true;
  }

  return (
    <div className="prompt-scroll">
      <div className="prompt-text">
        <div ref={layer} className="prompt-layer" aria-hidden="true" />
        <textarea
          ref={area}
          rows={1}
          aria-label="Prompt"
          placeholder={placeholder}
          disabled={!threadId}
          aria-autocomplete="list"
          aria-controls={matches.length > 0 ? "mentions" : undefined}
          aria-activedescendant={matches.length > 0 ? `mention-${activeIndex}` : undefined}
          onInput={(event) => {
            if (isFilling.current) return;
            app.composer.edit(threadId!, event.currentTarget.value);
            followCaret(true);
          }}
          onSelect={() => followCaret(false)}
          onFocus={() => {
            closedAt.current = -1;
          }}
          onKeyDown={(event) => !event.nativeEvent.isComposing && take(event) && event.preventDefault()}
          onCompositionStart={(event) => event.currentTarget.parentElement!.classList.add("is-composing")}
          onCompositionEnd={(event) => event.currentTarget.parentElement!.classList.remove("is-composing")}
          onPaste={(event) => {
            const images = [...event.clipboardData.files].filter((file) => file.type.startsWith("image/"));
            // A paste without images goes on as ordinary text.
            if (images.length === 0) return;
            event.preventDefault();
            void app.report("Paste image failed: ", app.composer.attach(images));
          }}
        />
      </div>
      {(matches.length > 0 || note) && (
        <MentionPicker
          anchor={area.current!.closest(".composer-box")!}
          note={note}
          matches={matches}
          activeIndex={activeIndex}
          onPick={pick}
          onClose={close}
        />
      )}
    </div>
  );
}
