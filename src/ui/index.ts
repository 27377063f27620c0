// Everything that the desktop UI and the web client build their pages from. Controls hold no value of their own: they
// show the one they are given and answer `onChange` with the next.

export { Badge, Dot, LineCounts, type Tone } from "./controls/Badge.tsx";
export { Button, type ButtonProps, IconButton, type IconButtonProps } from "./controls/Button.tsx";
export { Checkbox } from "./controls/Checkbox.tsx";
export { classes } from "./controls/classes.ts";
export { EmptyState } from "./controls/EmptyState.tsx";
export { KeyCap } from "./controls/KeyCap.tsx";
export { SettingsToggle } from "./controls/SettingsToggle.tsx";
export { Spinner } from "./controls/Spinner.tsx";
export { type Tab, Tabs } from "./controls/Tabs.tsx";
export { Field, TextArea, TextField } from "./controls/TextField.tsx";
export { formatTooltipText, installTooltips, tooltip } from "./overlay/tooltip.ts";
export { applyTheme } from "./theme/theme.ts";
