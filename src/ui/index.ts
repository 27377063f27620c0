// Everything that the desktop UI and the web client build their pages from. Controls hold no value of their own: they
// show the one they are given and answer `onChange` with the next.

export { HarnessBadge, ModelProviderIcon } from "./brand/BrandIcon.tsx";
export { CopyButton, copyText } from "./content/copy.tsx";
export { DiffBlock } from "./content/DiffBlock.tsx";
export { DurationLabel } from "./content/DurationLabel.tsx";
export { Markdown } from "./content/Markdown.tsx";
export { ShellCommandTokens } from "./content/ShellCommandTokens.tsx";
export { Badge, Dot, LineCounts, type Tone } from "./controls/Badge.tsx";
export { Button, type ButtonProps, IconButton, type IconButtonProps } from "./controls/Button.tsx";
export { Checkbox } from "./controls/Checkbox.tsx";
export { ColorSwatchRow } from "./controls/ColorSwatchRow.tsx";
export { classes } from "./controls/classes.ts";
export { EmptyState } from "./controls/EmptyState.tsx";
export { FoldCard } from "./controls/FoldCard.tsx";
export { KeyCap } from "./controls/KeyCap.tsx";
export { ResizeHandle } from "./controls/ResizeHandle.tsx";
export { Select, type SelectOption } from "./controls/Select.tsx";
export { SettingsToggle } from "./controls/SettingsToggle.tsx";
export { Spinner } from "./controls/Spinner.tsx";
export { type Tab, Tabs } from "./controls/Tabs.tsx";
export { Field, TextArea, TextField } from "./controls/TextField.tsx";
export { VirtualList } from "./controls/VirtualList.tsx";
export { AppIcon } from "./icon/AppIcon.tsx";
export { askConfirm, askText } from "./overlay/ask.tsx";
export { contextMenuPoint, Menu, MenuHeading, MenuItem, MenuSeparator } from "./overlay/Menu.tsx";
export { Modal } from "./overlay/Modal.tsx";
export { type Point, Popover } from "./overlay/Popover.tsx";
export { installTooltips, tooltip } from "./overlay/tooltip.ts";
export { applyTheme } from "./theme/theme.ts";
