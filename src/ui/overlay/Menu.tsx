import { Check } from "lucide-react";
import { createContext, type KeyboardEvent, type MouseEvent, type ReactNode, use, useRef } from "react";
import { classes } from "../controls/classes.ts";
import { type Point, Popover, type PopoverProps } from "./Popover.tsx";
import "./menu.css";

const MenuContext = createContext<{ close(): void; option: boolean }>({ close() {}, option: false });

const items = "button:not(:disabled)";

interface MenuProps extends Omit<PopoverProps, "role"> {
  /** What it offers, for assistive technology. */
  label: string;
  /** "listbox" for the choices of one value. */
  role?: "menu" | "listbox";
}

/** A list of things to do at a button, or at a point as a context menu. Arrows, Home, End and letters move in it. */
export function Menu({ label, role = "menu", className, children, ...rest }: MenuProps) {
  const typed = useRef({ text: "", time: 0 });

  function move(event: KeyboardEvent<HTMLDivElement>) {
    const { key, currentTarget: box, timeStamp } = event;
    // Keys of a list that opened from this one come by as well.
    if (!box.contains(event.target as Node)) return;
    if (event.ctrlKey || event.metaKey || event.altKey || event.target instanceof HTMLInputElement) return;
    if (key === "Tab") return rest.onClose();
    const all = Array.from(box.querySelectorAll<HTMLElement>(items));
    const at = all.indexOf(box.ownerDocument.activeElement as HTMLElement);
    let next: HTMLElement | undefined;
    if (key === "ArrowDown") next = all[(at + 1) % all.length];
    else if (key === "ArrowUp") next = all.at(at < 0 ? -1 : at - 1);
    else if (key === "Home") next = all[0];
    else if (key === "End") next = all.at(-1);
    else if (key.length === 1 && key !== " ") {
      const text = timeStamp - typed.current.time < 700 ? typed.current.text + key.toLowerCase() : key.toLowerCase();
      typed.current = { text, time: timeStamp };
      // A single letter goes on to the next match, more of them narrow the one at hand.
      const from = text.length === 1 ? at + 1 : Math.max(at, 0);
      const inTurn = [...all.slice(from), ...all.slice(0, from)];
      next = inTurn.find((item) => item.textContent?.trim().toLowerCase().startsWith(text));
    } else return;
    event.preventDefault();
    next?.focus();
  }

  return (
    <MenuContext value={{ close: rest.onClose, option: role === "listbox" }}>
      <Popover {...rest} role={role} aria-label={label} className={classes("menu", className)} onKeyDown={move}>
        {children}
      </Popover>
    </MenuContext>
  );
}

interface MenuItemProps {
  onSelect(): void;
  icon?: ReactNode;
  /** At the end of the line: a shortcut or a count. */
  hint?: ReactNode;
  /** A second, quieter line. */
  description?: ReactNode;
  /** Given for one of several choices: whether it is the current one. */
  checked?: boolean;
  disabled?: boolean;
  danger?: boolean;
  children: ReactNode;
}

export function MenuItem({ onSelect, icon, hint, description, checked, disabled, danger, children }: MenuItemProps) {
  const { close, option } = use(MenuContext);
  const state = option ? { "aria-selected": Boolean(checked) } : { "aria-checked": checked };
  return (
    <button
      type="button"
      role={option ? "option" : checked === undefined ? "menuitem" : "menuitemradio"}
      {...state}
      tabIndex={-1}
      disabled={disabled}
      className={classes("menu-item", danger && "is-danger", checked && "is-active")}
      onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
      onClick={() => {
        onSelect();
        close();
      }}
    >
      {icon}
      <span className="menu-item-text">
        <span className="menu-item-label one-line">{children}</span>
        {description && <span className="menu-item-description">{description}</span>}
      </span>
      {hint && <span className="menu-item-hint">{hint}</span>}
      {checked !== undefined && <Check className="menu-item-check" />}
    </button>
  );
}

export function MenuSeparator() {
  return <hr className="menu-separator" />;
}

/** Where the menu of a `contextmenu` event belongs: at the pointer, or under the element when a key asked for it. */
export function contextMenuPoint(event: MouseEvent): Point {
  event.preventDefault();
  event.stopPropagation();
  if (event.clientX > 0 || event.clientY > 0) return { x: event.clientX, y: event.clientY };
  const { left, bottom } = event.currentTarget.getBoundingClientRect();
  return { x: left + 8, y: bottom };
}
