/*
 * Shows the current option on a button and opens a Menu of all options hung from it. The button
 * element kept in state doubles as the open flag, with null for closed. The choice itself stays
 * with the caller: an item only reports its value through `onChange`.
 */
import { ChevronDown } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useState } from "react";
import { Menu, MenuItem } from "../overlay/Menu.tsx";
import { classes } from "./classes.ts";
import "./select.css";

export interface SelectOption<Value extends string> {
  value: Value;
  label: string;
  /** A shorter text for the closed control. */
  triggerLabel?: string;
  description?: string;
  icon?: ReactNode;
  disabled?: boolean;
}

interface SelectProps<Value extends string> {
  value: Value | undefined;
  options: readonly SelectOption<Value>[];
  /**
   * NoInfer keeps the handler out of type inference, so Value comes from `value` and `options`
   * alone.
   */
  onChange(value: NoInfer<Value>): void;
  /** The accessible name. */
  label?: string;
  disabled?: boolean;
  className?: string;
}

/** Picks one of a fixed list. A value that isn't in the list shows the first option and marks none. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { value, options, onChange, label, disabled, className } = props;
  const [anchor, setAnchor] = useState<Element | null>(null);
  // With an empty list this is undefined, hence the `?.` below and the fallback text "Select".
  const current = options.find((option) => option.value === value) ?? options[0];

  function openByKey(event: KeyboardEvent<HTMLButtonElement>) {
    // While the list is open this handler leaves the arrow keys alone, so it neither opens it
    // twice nor cancels their default action.
    if (anchor || (event.key !== "ArrowDown" && event.key !== "ArrowUp")) return;
    // Otherwise the arrow key would scroll the page as well.
    event.preventDefault();
    setAnchor(event.currentTarget);
  }

  return (
    <>
      <button
        type="button"
        aria-haspopup="listbox"
        aria-expanded={Boolean(anchor)}
        aria-label={label && `${label}: ${current?.label ?? "Select"}`}
        disabled={disabled}
        className={classes("select", className)}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
        onKeyDown={openByKey}
      >
        {current?.icon}
        <span className="select-text one-line">{current?.triggerLabel ?? current?.label ?? "Select"}</span>
        <ChevronDown className={classes("select-chevron", anchor && "is-open")} />
      </button>
      {anchor && (
        <Menu role="listbox" label={label ?? "Choices"} anchor={anchor} fit gap={4} onClose={() => setAnchor(null)}>
          {options.map((option) => (
            <MenuItem
              key={option.value}
              icon={option.icon}
              description={option.description}
              disabled={option.disabled}
              checked={option.value === value}
              onSelect={() => onChange(option.value)}
            >
              {option.label}
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  );
}
