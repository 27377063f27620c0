// Everything that the desktop UI and the web client build their pages from. Controls hold no value of their own: they
// show the one they are given and answer `onChange` with the next. Icons come from lucide-react and take their size from
// the style sheet. `gallery.tsx` shows every piece in use.

// Harnesses and makers of models by their marks.
export { HarnessBadge, ModelProviderIcon } from "./brand/BrandIcon.tsx";
// What agents write and do.
export { CopyButton } from "./content/copy.tsx";
export { DiffBlock } from "./content/DiffBlock.tsx";
export { DurationLabel } from "./content/DurationLabel.tsx";
export { Markdown } from "./content/Markdown.tsx";
export { ShellCommandTokens } from "./content/ShellCommandTokens.tsx";
// What stands on a page: things to press, to fill in and to see at a glance.
export { Badge, Dot, LineCounts, type Tone } from "./controls/Badge.tsx";
export { Button, type ButtonProps, IconButton, type IconButtonProps } from "./controls/Button.tsx";
export { Checkbox } from "./controls/Checkbox.tsx";
export { ColorSwatchRow } from "./controls/ColorSwatchRow.tsx";
export { classes } from "./controls/classes.ts";
export { EmptyState } from "./controls/EmptyState.tsx";
export { KeyCap } from "./controls/KeyCap.tsx";
export { ResizeHandle } from "./controls/ResizeHandle.tsx";
export { Select } from "./controls/Select.tsx";
export { SettingsToggle } from "./controls/SettingsToggle.tsx";
export { Spinner } from "./controls/Spinner.tsx";
export { type Tab, Tabs } from "./controls/Tabs.tsx";
export { Field, TextArea, TextField } from "./controls/TextField.tsx";
export { VirtualList } from "./controls/VirtualList.tsx";
export { AppIcon } from "./icon/AppIcon.tsx";
// What opens over a page.
export { askConfirm, askText } from "./overlay/ask.tsx";
export { contextMenuPoint, Menu, MenuItem, MenuSeparator } from "./overlay/Menu.tsx";
export { Modal } from "./overlay/Modal.tsx";
export { type Point, Popover } from "./overlay/Popover.tsx";
export { installTooltips, tooltip } from "./overlay/tooltip.ts";
// The five themes, the fonts and the base styles: importing it brings them in.
export { applyTheme } from "./theme/theme.ts";
