/*
 * Puts a native checkbox input and a drawn box inside one label, and hands each change to the
 * caller as a plain boolean.
 */
import { Check } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { classes } from "./classes.ts";
import "./checkbox.css";

interface CheckboxProps extends Omit<ComponentProps<"input">, "type" | "checked" | "onChange"> {
  checked: boolean;
  onChange(checked: boolean): void;
  /** The label, part of the surface to press. */
  children?: ReactNode;
}

export function Checkbox({ onChange, children, className, ...rest }: CheckboxProps) {
  // `className` goes to the label; the other props reach the input itself.
  return (
    <label className={classes("checkbox", className)}>
      <input type="checkbox" {...rest} onChange={(event) => onChange(event.target.checked)} />
      <span className="checkbox-box" aria-hidden="true">
        <Check />
      </span>
      {children}
    </label>
  );
}
