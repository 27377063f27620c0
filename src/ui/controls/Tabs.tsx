import type { KeyboardEvent, ReactNode } from "react";
import { classes } from "./classes.ts";
import "./tabs.css";

export interface Tab<Value extends string> {
  value: Value;
  label: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
}

interface TabsProps<Value extends string> {
  tabs: readonly Tab<Value>[];
  value: Value;
  onChange(value: NoInfer<Value>): void;
  /** What the choice is about, for assistive technology. */
  label: string;
  /** A segmented control, a row of underlined tabs, or a column at the side of a panel. */
  look?: "segments" | "line" | "side";
  className?: string;
}

/** One choice among a few that all stay in sight. Arrow keys move it. */
export function Tabs<Value extends string>(props: TabsProps<Value>) {
  const { tabs, value, onChange, label, look = "segments", className } = props;

  function move(event: KeyboardEvent<HTMLDivElement>) {
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const open = tabs.filter((tab) => !tab.disabled);
    const next = open.at((open.findIndex((tab) => tab.value === value) + step) % open.length);
    if (!next) return;
    onChange(next.value);
    event.currentTarget.querySelector<HTMLElement>(`[data-value="${CSS.escape(next.value)}"]`)?.focus();
  }

  return (
    <div
      role="tablist"
      aria-label={label}
      aria-orientation={look === "side" ? "vertical" : undefined}
      className={classes("tabs", `tabs-${look}`, className)}
      onKeyDown={move}
    >
      {tabs.map((tab) => (
        <button
          key={tab.value}
          type="button"
          role="tab"
          data-value={tab.value}
          aria-selected={tab.value === value}
          tabIndex={tab.value === value ? 0 : -1}
          disabled={tab.disabled}
          className={classes("tab", tab.value === value && "is-active")}
          onClick={() => onChange(tab.value)}
        >
          {tab.icon}
          {tab.label}
        </button>
      ))}
    </div>
  );
}
