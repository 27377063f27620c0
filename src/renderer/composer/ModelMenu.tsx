/*
 * Shows a searchable popover of models, grouped by provider, and switches the thread to the one
 * that is chosen. Store values and the given options are built into groups; the search text or the
 * chosen provider then narrows them to the rows on display. The search field keeps the focus, so
 * its key handler moves a highlight through those rows instead of moving the focus. Clicks and
 * Enter both end in the same choose function, which closes the menu before it starts the switch.
 */
import { Search } from "lucide-react";
import { type KeyboardEvent, useMemo, useRef, useState } from "react";
import { findHarnessDescriptor, harnessIdList } from "../../shared/harness/lookups.ts";
import { buildModelPickerGroups, type HarnessModelSupport, type ModelPickerRow } from "../../shared/modelPicker.ts";
import type { ComposerOptions } from "../../shared/records/index.ts";
import { classes, HarnessBadge, ModelProviderIcon, Popover, TextField, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import "./models.css";

interface ModelMenuProps {
  anchor: Element;
  options: ComposerOptions;
  onClose(): void;
}

/**
 * Looks only at the harness that the model's name button and the Enter key would choose. A row can
 * count as closed here while another of its harnesses is enabled.
 */
const isOpen = (row: ModelPickerRow) => !row.preferredHarness.disabled;

/** Every model of every agent program, by maker. Letters search through all of them. */
export function ModelMenu({ anchor, options, onClose }: ModelMenuProps) {
  const app = useApp();
  const { stores } = app;
  const canSwitch = useSlice(stores.conversation, () => app.threads.canSwitchHarness());
  const ready = useSlice(stores.readiness, ({ install }) => install?.readyHarnessIds);
  const currentHarnessId = useSlice(stores.catalog, () => app.selection.harnessId());
  const groups = useMemo(() => {
    // Stays undefined until readiness is known, and then no visibility map is passed on. That
    // differs from an empty list, which marks every harness as not visible.
    const visible = ready && harnessIdList.filter((id) => ready.includes(id));
    // Unavailable models are asked for when the thread cannot switch, or when at most one harness
    // is visible. With two ready harnesses and switching allowed the flag is false; with one it is
    // true. While readiness is unknown, the length of the full id list is counted instead.
    const all = buildModelPickerGroups({
      composerOptions: options,
      currentHarnessId,
      canSwitchHarnesses: canSwitch,
      visibleHarnesses: visible && Object.fromEntries(harnessIdList.map((id) => [id, visible.includes(id)])),
      showUnavailableModels: !canSwitch || (visible?.length ?? harnessIdList.length) <= 1,
    });
    // Puts open rows first: for a closed a and an open b the result is 1 - 0 = 1, so b moves
    // ahead. Rows of the same kind give 0 and keep their order, as the sort is stable.
    const openFirst = (a: ModelPickerRow, b: ModelPickerRow) => Number(isOpen(b)) - Number(isOpen(a));
    return all.map((group) => ({ ...group, rows: group.rows.toSorted(openFirst) }));
  }, [options, currentHarnessId, canSwitch, ready]);

  const [query, setQuery] = useState("");
  // The initializer runs only on mount: it starts at the provider of the selected model, or at the
  // first group if none is selected. Groups that change later do not move the choice.
  const [provider, setProvider] = useState(
    () => (groups.find((group) => group.rows.some((row) => row.selected)) ?? groups[0])?.id,
  );
  const [active, setActive] = useState<string | undefined>();
  const list = useRef<HTMLDivElement>(null);
  const letters = query.trim().toLowerCase();
  // A search goes through the ids of all groups and drops groups without a hit; the chosen
  // provider counts only while the search is empty. Spaces alone count as empty because of the
  // trim.
  const shown = letters
    ? groups
        .map((group) => ({ ...group, rows: group.rows.filter((row) => row.id.includes(letters)) }))
        .filter((group) => group.rows.length > 0)
    : groups.filter((group) => group.id === provider);
  const rows = shown.flatMap((group) => group.rows);
  // The arrow keys walk only through open rows, so closed ones are shown but never highlighted.
  const steps = rows.filter(isOpen);
  // The highlight is kept as an id and looked up on each render. If a search or another provider
  // hides that row, it falls back to the selected model, then to the first open row, and is
  // undefined when no row is open.
  const activeRow = steps.find((row) => row.id === active) ?? steps.find((row) => row.selected) ?? steps[0];

  function choose({ harnessId, model, disabled }: HarnessModelSupport) {
    // Closed entries are marked with aria-disabled, not disabled, so their clicks still arrive and
    // have to stop here.
    if (disabled) return;
    onClose();
    app.composer.focus();
    void app.report("Model switch failed: ", app.threads.switchHarness(harnessId, model));
  }

  function press(event: KeyboardEvent) {
    // While an input method is composing, Enter and the arrows belong to it and must not choose a
    // model.
    if (event.nativeEvent.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (event.key === "Enter" && activeRow) choose(activeRow.preferredHarness);
    else if (step && activeRow) {
      // Wraps at both ends. With three steps, down from the last gives (2 + 1) % 3 = 0, the first;
      // up from the first gives -1, which at() reads as the last.
      const next = steps.at((steps.indexOf(activeRow) + step) % steps.length)!;
      setActive(next.id);
      // The id is escaped because it goes into a selector, where a quote or a backslash would
      // break the string. Rows that are already in view do not scroll.
      list.current!.querySelector(`[data-model="${CSS.escape(next.id)}"]`)?.scrollIntoView({ block: "nearest" });
    } else return;
    // Reached only for keys that were used. The others returned above, so letters still get into
    // the search field.
    event.preventDefault();
  }

  return (
    <Popover anchor={anchor} side="above" role="dialog" aria-label="Models" className="models" onClose={onClose}>
      <TextField
        autoFocus
        icon={<Search />}
        placeholder="Search models"
        aria-label="Search models"
        value={query}
        onChange={setQuery}
        onKeyDown={press}
      />
      <div className="models-body">
        <div role="tablist" aria-label="Providers" aria-orientation="vertical" className="models-providers">
          {groups.map((group) => (
            <button
              key={group.id}
              type="button"
              role="tab"
              tabIndex={-1}
              aria-selected={!letters && group.id === provider}
              disabled={!group.rows.some((row) => row.harnesses.some((harness) => !harness.disabled))}
              className={classes("models-provider", !letters && group.id === provider && "is-active")}
              // The search keeps the focus.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => {
                // The search text outranks the provider, so it has to be emptied for the clicked
                // group to show.
                setQuery("");
                setProvider(group.id);
              }}
            >
              <ModelProviderIcon providerId={group.id} />
              <span>{group.label}</span>
              <span className="models-count">{group.rows.length}</span>
            </button>
          ))}
        </div>
        <div ref={list} className="models-list">
          {shown.map((group) => (
            <section key={group.id} aria-label={group.label}>
              {letters && <h3 className="menu-heading">{group.label}</h3>}
              {group.rows.map((row) => (
                <ModelRow key={row.id} row={row} isActive={row === activeRow} onChoose={choose} />
              ))}
            </section>
          ))}
          {rows.length === 0 && <p className="models-none">No model has this name.</p>}
        </div>
      </div>
      {!canSwitch && (
        <p className="models-note">
          This thread stays with {findHarnessDescriptor(currentHarnessId)?.label}. Other agents need a new thread.
        </p>
      )}
    </Popover>
  );
}

interface ModelRowProps {
  row: ModelPickerRow;
  isActive: boolean;
  /**
   * Is also called with a disabled harness; the receiver must turn it away.
   */
  onChoose(harness: HarnessModelSupport): void;
}

/**
 * The name chooses the preferred harness, and each badge chooses its own. The data-model attribute
 * carries the id by which the menu's key handler finds the row to scroll to, so the two must stay
 * in step.
 */
function ModelRow({ row, isActive, onChoose }: ModelRowProps) {
  const { id, displayName, selected, preferredHarness } = row;
  // Who else has the model matters only where nobody at hand has it.
  const choices = row.harnesses.filter((harness) => !harness.disabled);
  const harnesses = choices.length > 0 ? choices : row.harnesses;
  return (
    <div className={classes("model-row", isActive && "is-active", selected && "is-selected")} data-model={id}>
      <button
        type="button"
        tabIndex={-1}
        className="model-name"
        aria-current={selected || undefined}
        aria-disabled={preferredHarness.disabled || undefined}
        onClick={() => onChoose(preferredHarness)}
        {...tooltip(displayName, preferredHarness.disabled ? preferredHarness.tooltip : row.tooltip)}
      >
        {displayName}
      </button>
      {harnesses.map((harness) => (
        <button
          key={`${harness.harnessId}:${harness.model}`}
          type="button"
          tabIndex={-1}
          className="model-harness"
          aria-label={harness.tooltip}
          aria-current={harness.selected || undefined}
          aria-disabled={harness.disabled || undefined}
          onClick={() => onChoose(harness)}
          {...tooltip(harness.harnessLabel, harness.tooltip)}
        >
          <HarnessBadge harness={{ label: harness.harnessLabel, badge: harness.badge }} showLabel={false} />
        </button>
      ))}
    </div>
  );
}
