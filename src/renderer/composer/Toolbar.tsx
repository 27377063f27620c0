/*
 * Draws the composer's option buttons and the menus they open. The harness picked by the selection
 * decides through its capabilities which controls exist, and the options the composer holds for
 * the thread decide what each one shows as chosen. One piece of state names the open menu and the
 * element it hangs on, so no two are open together. After a render the row is measured and the
 * controls that wrapped are marked inert; the last menu reads that mark from the DOM and lists
 * those controls instead. Choices go back through the composer rather than into state of the
 * toolbar.
 */
import { ChevronDown, Ellipsis, FoldVertical, Paperclip, ScanSearch, Zap } from "lucide-react";
import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react";
import {
  findHarnessDescriptor,
  harnessHasCapability,
  harnessSupportsFastMode,
  modelDisplayName,
} from "../../shared/harness/lookups.ts";
import { fastModeLabels } from "../../shared/harness/options.ts";
import type { ComposerOptions } from "../../shared/records/index.ts";
import { Button, classes, HarnessBadge, IconButton, Menu, MenuItem, MenuSeparator, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { confirmFullAccess } from "./fullAccess.ts";
import { ModelMenu } from "./ModelMenu.tsx";
import { type AgentOption, approvalOption, chosenLabel, toolbarOptions } from "./options.tsx";

/**
 * The anchor is kept beside the kind because an option's list can hang on its own button or, when
 * reached through the last menu, on that menu's button.
 */
type OpenMenu = { kind: "model" | "more" | AgentOption["key"]; anchor: Element };

/** How the thread's agent will work on the next prompt. What doesn't fit in the row moves into its last menu. */
export function Toolbar({ threadId }: { threadId: string | null }) {
  const app = useApp();
  const { composer, stores } = app;
  const row = useRef<HTMLDivElement>(null);
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  // What `optionsOf` answers from.
  useSlice(stores.settings, (settings) => settings.current);
  // The result is dropped on purpose, as with the settings above: the call is there to render
  // again when the draft's options change, so that `optionsOf` is asked anew.
  useRecord(stores.drafts, threadId, (draft) => draft.options);
  const harnessId = useSlice(stores.catalog, () => app.selection.harnessId());
  const isRunning = useRecord(stores.threads, threadId, ({ runStatus }) => runStatus === "running");
  const options = composer.optionsOf(threadId);
  // The harness id must have a descriptor: the tooltip and badge of the model button read it
  // without a check.
  const harness = findHarnessDescriptor(harnessId)!;
  const has = (capability: AgentOption["capability"]) => harnessHasCapability(harnessId, capability);
  // Filtering keeps the list's order, which matters because the row wraps from its end.
  const own = toolbarOptions.filter((option) => has(option.capability));
  // A list of none or one, so that it can be spread into the lookups and the last menu. The
  // approval option is not drawn in the row at any width.
  const approval = has(approvalOption.capability) ? [approvalOption] : [];
  useWrappedHidden(row);

  // The same kind on the same anchor closes; anything else replaces what is open. Choosing
  // "Sandbox Mode" in the last menu thus turns "more" into "sandboxMode" on the same anchor, and
  // the list appears where the menu was.
  const toggle = (kind: OpenMenu["kind"], anchor: Element) =>
    setMenu((open) => (open?.kind === kind && open.anchor === anchor ? null : { kind, anchor }));
  // Closes only its own kind. When one menu has already been replaced by another, a late close
  // from the first finds a different kind and leaves the new one open.
  const close = (kind: OpenMenu["kind"]) => () => setMenu((open) => (open?.kind === kind ? null : open));

  // Full access is written only after the person has agreed. A refusal returns early, so the
  // earlier option stays as it was. The cast is needed because a computed key tells the type
  // checker nothing about which field is set.
  async function choose(option: AgentOption, value: string) {
    if (value === "danger-full-access" && !(await confirmFullAccess())) return;
    composer.setOptions({ [option.key]: value } as ComposerOptions);
    composer.focus();
  }

  // `data-option` has to equal the kind, since `isHidden` finds the button by it. The tooltip's
  // properties are spread last and would win over any of the same name above them.
  const trigger = (kind: OpenMenu["kind"], help: ReturnType<typeof tooltip>, label: string, children: ReactNode) => (
    <Button
      key={kind}
      kind="quiet"
      className="option-button"
      data-option={kind}
      aria-label={label}
      aria-haspopup="true"
      aria-expanded={menu?.kind === kind}
      disabled={!threadId}
      onClick={(event) => toggle(kind, event.currentTarget)}
      {...help}
    >
      {children}
    </Button>
  );

  // Undefined for "model" and "more", which have their own branches below, and also for an option
  // that the present harness doesn't have, so its list isn't drawn.
  const shown = [...own, ...approval].find((option) => option.key === menu?.kind);
  // Reads what `useWrappedHidden` left on the row after an earlier render. Before the row is
  // mounted the answer is undefined, which counts as showing.
  const isHidden = (key: string) => row.current?.querySelector(`[data-option="${key}"]`)?.hasAttribute("inert");
  // Undefined leaves the control out altogether; a harness that has fast mode but a model without
  // it still gets the button, disabled.
  const fast = has("fast_mode") ? fastMode(harnessId, options) : undefined;
  // True when the last menu has no entries of its own and could list only what the row has cut
  // off.
  const isMoreSpare = !approval.length && !has("thread_compact") && !has("review");

  return (
    <>
      {has("attachments") && <AttachButton disabled={!threadId} />}
      <div ref={row} className="option-row">
        {trigger(
          "model",
          tooltip("Model", `Choose which model handles this request. ${harness.label} runs it.`, undefined, "above"),
          "Choose model",
          <>
            <HarnessBadge harness={harness} showLabel={false} />
            <span className="option-text">{modelDisplayName(harnessId, options.model?.trim() || "gpt-5.4")}</span>
            <ChevronDown />
          </>,
        )}
        {own.map((option) =>
          trigger(
            option.key,
            tooltip(option.title, option.description, option.shortcut, "above"),
            option.label,
            <>
              {option.icon}
              {chosenLabel(option, options)}
            </>,
          ),
        )}
        {fast && (
          <Button
            kind="quiet"
            className="option-button"
            data-option="modelFastMode"
            aria-label="Toggle fast mode"
            aria-pressed={fast.isOn}
            disabled={!threadId || !fast.isOffered}
            onClick={() => composer.setOptions({ modelFastMode: !fast.isOn })}
            {...tooltip("Fast Mode", fast.description, undefined, "above")}
          >
            <Zap />
            {fast.label}
          </Button>
        )}
      </div>
      <IconButton
        className={classes("more-options", isMoreSpare && "is-spare")}
        label="More options"
        tooltipSide="above"
        disabled={!threadId}
        aria-haspopup="true"
        aria-expanded={menu?.kind === "more"}
        onClick={(event) => toggle("more", event.currentTarget)}
      >
        <Ellipsis />
      </IconButton>

      {menu?.kind === "model" && <ModelMenu anchor={menu.anchor} options={options} onClose={close("model")} />}
      {menu && shown && (
        <Menu label={shown.title} role="listbox" anchor={menu.anchor} side="above" onClose={close(shown.key)}>
          {shown.choices.map(({ value, label, dropdownLabel }) => (
            <MenuItem
              key={value}
              checked={value === options[shown.key]}
              description={shown.meanings?.[value]}
              onSelect={() => void choose(shown, value)}
            >
              {dropdownLabel ?? label}
            </MenuItem>
          ))}
        </Menu>
      )}
      {menu?.kind === "more" && (
        <Menu label="More options" anchor={menu.anchor} side="above" onClose={close("more")}>
          {[...own.filter((option) => isHidden(option.key)), ...approval].map((option) => (
            <MenuItem
              key={option.key}
              icon={option.icon}
              hint={chosenLabel(option, options)}
              onSelect={() => toggle(option.key, menu.anchor)}
            >
              {option.title}
            </MenuItem>
          ))}
          {fast && isHidden("modelFastMode") && (
            <MenuItem
              icon={<Zap />}
              hint={fast.label}
              disabled={!fast.isOffered}
              onSelect={() => composer.setOptions({ modelFastMode: !fast.isOn })}
            >
              Fast Mode
            </MenuItem>
          )}
          {approval.length > 0 && has("review") && <MenuSeparator />}
          {has("thread_compact") && (
            <MenuItem
              icon={<FoldVertical />}
              description="Summarize older thread history to reduce context size."
              onSelect={() => void composer.summarize()}
            >
              Summarize
            </MenuItem>
          )}
          {has("review") && (
            <MenuItem
              icon={<ScanSearch />}
              description="Run a review on the current chat thread."
              disabled={isRunning}
              onSelect={() => void composer.review()}
            >
              Review
            </MenuItem>
          )}
        </Menu>
      )}
    </>
  );
}

/**
 * The visible button clicks a hidden file input, as only such an input opens the system's file
 * dialog here. `accept` merely filters that dialog, and the chosen files are handed on without a
 * check of type or number.
 */
function AttachButton({ disabled }: { disabled: boolean }) {
  const app = useApp();
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={chooser}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={(event) => {
          // Copied into an array before the input is cleared, because clearing it empties its
          // selection. A missing list becomes an empty array.
          const files = [...(event.target.files ?? [])];
          // The same file can be chosen again.
          event.target.value = "";
          void app.report("Image attach failed: ", app.composer.attach(files));
        }}
      />
      <IconButton
        label="Attach images"
        {...tooltip("Attach Images", "Add up to 4 images to this prompt.", undefined, "above")}
        disabled={disabled}
        onClick={() => chooser.current!.click()}
      >
        <Paperclip />
      </IconButton>
    </>
  );
}

/**
 * A stored `modelFastMode` of true counts only while the model offers the variant. With a model
 * that doesn't, `isOn` is false and the label reads as off, yet the stored value stays and shows
 * again after a change to a model that does.
 */
function fastMode(harnessId: string, { model, modelFastMode }: ComposerOptions) {
  const isOffered = harnessSupportsFastMode(harnessId, model);
  const isOn = isOffered && Boolean(modelFastMode);
  return {
    isOffered,
    isOn,
    label: isOn ? fastModeLabels.on : fastModeLabels.off,
    description: isOffered
      ? "Use Cursor's lower-latency fast variant when the selected model supports it."
      : "The selected Cursor model does not expose a fast variant.",
  };
}

/**
 * Controls that the row has no room for wrap out of its sight. The keyboard must not find them there, and the button
 * behind the row moves up to the last one that shows.
 */
function useWrappedHidden(row: RefObject<HTMLDivElement | null>) {
  // Has no dependency list, so it runs after every render and before the browser paints: changed
  // labels or controls are measured anew without a flash of the old state. The cleanup drops the
  // observer of the previous run first.
  useLayoutEffect(() => {
    const box = row.current!;
    const controls = [...box.children] as HTMLElement[];
    function mark() {
      const { top, right, height } = box.getBoundingClientRect();
      // Starts at the right edge, so a row in which nothing shows has no unused width. With the
      // edge at 600 and the last visible control ending at 520, `--unused` becomes 80px.
      let end = right;
      let hasHidden = false;
      for (const control of controls) {
        const bounds = control.getBoundingClientRect();
        // A control on a further line begins at or below the box's lower edge. For a box at 100
        // with a height of 32, a control at 100 shows and one at 132 is hidden.
        const isHidden = bounds.top >= top + height;
        control.toggleAttribute("inert", isHidden);
        if (isHidden) hasHidden = true;
        else end = bounds.right;
      }
      // The flag goes on the row itself, but the width goes on its parent: the button behind the
      // row is a sibling and could not inherit a property set on the row.
      box.toggleAttribute("data-cut", hasHidden);
      box.parentElement!.style.setProperty("--unused", `${right - end}px`);
    }
    mark();
    const sizes = new ResizeObserver(mark);
    // The controls are watched as well as the box, since one of them can change its width while
    // the box keeps its own.
    for (const element of [box, ...controls]) sizes.observe(element);
    return () => sizes.disconnect();
  });
}
