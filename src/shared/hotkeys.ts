// A hotkey is a text such as "Mod+Alt+Shift+K". "Mod" is Cmd on macOS and Ctrl elsewhere.

const keyNames = new Map([
  ["esc", "Escape"],
  ...["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight", "Enter", "Tab", "Home", "End", "PageUp", "PageDown"].map(
    (name) => [name.toLowerCase(), name] as const,
  ),
  ["insert", "Insert"],
  ["delete", "Delete"],
  ["backspace", "Backspace"],
  ["+", "Plus"],
  ["-", "Minus"],
  ["=", "Equal"],
  [",", "Comma"],
  [".", "Period"],
  ["/", "Slash"],
  ["\\", "Backslash"],
  [";", "Semicolon"],
  ["'", "Quote"],
  ["`", "Backquote"],
  ["[", "BracketLeft"],
  ["]", "BracketRight"],
]);

const modifierKeys = new Set(["Meta", "Control", "Shift", "Alt"]);

export interface KeyPress {
  key: string;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

/** The one name of a key, from a key event or from a stored text; empty for a blank. */
export function normalizeHotkeyKey(key: string): string {
  if (key === " ") return "Space";
  const name = key.trim();
  const known = keyNames.get(name.toLowerCase());
  if (known) return known;
  if (/^f([1-9]|1\d|2[0-4])$/i.test(name)) return name.toUpperCase();
  return name.slice(0, 1).toUpperCase() + name.slice(1);
}

const join = (mod: boolean, alt: boolean, shift: boolean, key: string): string =>
  [mod && "Mod", alt && "Alt", shift && "Shift", key].filter(Boolean).join("+");

/** The text of any pressed combination, named keys alone included; empty for plain typing. */
export function formatHotkey({ key, metaKey, ctrlKey, altKey, shiftKey }: KeyPress): string {
  const name = normalizeHotkeyKey(key);
  const mod = metaKey || ctrlKey;
  if (!name || modifierKeys.has(name)) return "";
  return !mod && !altKey && !shiftKey && name.length === 1 ? "" : join(mod, altKey, shiftKey, name);
}

/** The hotkey that a key press makes; without Cmd or Ctrl there is none. */
export function hotkeyFromEvent(press: KeyPress): string | undefined {
  return press.metaKey || press.ctrlKey ? formatHotkey(press) || undefined : undefined;
}

/** A typed or stored hotkey in its one form; empty when it is none. */
export function normalizeHotkey(text: string): string {
  const parts = text
    .split("+")
    .map((part) => part.trim())
    .filter(Boolean);
  const press = { key: "", metaKey: false, ctrlKey: false, altKey: false, shiftKey: false };
  for (const part of parts) {
    const name = part.toLowerCase();
    if (["mod", "cmd", "command", "ctrl", "control", "meta"].includes(name)) press.ctrlKey = true;
    else if (name === "alt" || name === "option") press.altKey = true;
    else if (name === "shift") press.shiftKey = true;
    else press.key = part;
  }
  return hotkeyFromEvent(press) ?? "";
}

/** A tooltip's lines: what it is, more about it, and its shortcut. */
export function formatTooltipText(title: string, subtitle?: string, shortcut?: string): string {
  return [title, subtitle, shortcut && `Shortcut: ${shortcut}`].filter(Boolean).join("\n");
}
