import type { ComponentProps, MouseEvent } from "react";
import { type TooltipSide, tooltip } from "../overlay/tooltip.ts";
import { classes } from "./classes.ts";
import { Spinner } from "./Spinner.tsx";
import "./button.css";

export interface ButtonProps extends ComponentProps<"button"> {
  kind?: "primary" | "outline" | "quiet" | "danger";
  /** 24, 28 or 32 pixels high. */
  size?: "small" | "normal" | "large";
  /** Stays lit, for instance while the pane that it opens is shown. */
  active?: boolean;
  /** Work is under way: the button turns a spinner and can't be pressed. */
  busy?: boolean;
}

export function Button({ kind = "outline", size = "normal", active, busy, className, children, ...rest }: ButtonProps) {
  // Not disabled: that would take the focus from whoever has just pressed it.
  const atWork = busy && { "aria-busy": true, "aria-disabled": true, onClick: ignorePress };
  return (
    <button
      type="button"
      {...rest}
      {...atWork}
      className={classes(
        "button",
        `button-${kind}`,
        size !== "normal" && `button-${size}`,
        active && "is-active",
        className,
      )}
    >
      {busy && <Spinner />}
      {children}
    </button>
  );
}

const ignorePress = (event: MouseEvent) => event.preventDefault();

export interface IconButtonProps extends Omit<ButtonProps, "title"> {
  /** The accessible name, shown as the tooltip's title. */
  label: string;
  description?: string;
  shortcut?: string;
  tooltipSide?: TooltipSide;
}

/** A square button with an icon and a tooltip that names it. */
export function IconButton(props: IconButtonProps) {
  const { label, description, shortcut, tooltipSide, kind = "quiet", busy, className, children, ...rest } = props;
  return (
    <Button
      aria-label={label}
      {...tooltip(label, description, shortcut, tooltipSide)}
      {...rest}
      kind={kind}
      busy={busy}
      className={classes("button-icon", className)}
    >
      {!busy && children}
    </Button>
  );
}
