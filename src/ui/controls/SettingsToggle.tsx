import { classes } from "./classes.ts";
import "./settings-toggle.css";

interface SettingsToggleProps {
  enabled: boolean;
  onToggle(enabled: boolean): void;
  /** "settings-toggle-btn-compact" makes the small one for rows. */
  className?: string;
  onLabel?: string;
  offLabel?: string;
  /** The accessible name, where no caption stands beside the switch. */
  label?: string;
  disabled?: boolean;
}

/** An on/off switch that says which of the two it is. */
export function SettingsToggle(props: SettingsToggleProps) {
  const { enabled, onToggle, className, onLabel = "On", offLabel = "Off", label, disabled } = props;
  return (
    <button
      type="button"
      role="switch"
      aria-checked={enabled}
      aria-label={label}
      disabled={disabled}
      className={classes("settings-toggle-btn", enabled && "is-enabled", className)}
      onClick={() => onToggle(!enabled)}
    >
      <span className="settings-toggle-knob" aria-hidden="true" />
      <span>{enabled ? onLabel : offLabel}</span>
    </button>
  );
}
