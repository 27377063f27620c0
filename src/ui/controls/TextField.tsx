import type { ComponentProps, ReactNode } from "react";
import { classes } from "./classes.ts";
import "./text-field.css";

interface TextProps {
  value: string;
  onChange(value: string): void;
  /** Set in the code font. */
  mono?: boolean;
  /** Marks the text as not acceptable. */
  invalid?: boolean;
}

interface TextFieldProps extends TextProps, Omit<ComponentProps<"input">, "value" | "onChange"> {
  /** Stands before the text: a magnifying glass, say. */
  icon?: ReactNode;
}

export function TextField({ onChange, mono, invalid, icon, className, ...rest }: TextFieldProps) {
  return (
    <span className={classes("text-field", mono && "is-mono", invalid && "is-invalid", className)}>
      {icon}
      <input
        type="text"
        spellCheck={false}
        autoComplete="off"
        aria-invalid={invalid || undefined}
        {...rest}
        onChange={(event) => onChange(event.target.value)}
      />
    </span>
  );
}

interface TextAreaProps extends TextProps, Omit<ComponentProps<"textarea">, "value" | "onChange"> {
  /** Grows with its text instead of scrolling. */
  grow?: boolean;
}

export function TextArea({ onChange, mono, invalid, grow, className, ...rest }: TextAreaProps) {
  return (
    <textarea
      spellCheck={!mono}
      aria-invalid={invalid || undefined}
      {...rest}
      className={classes(
        "text-field",
        "text-area",
        grow && "text-area-grow",
        mono && "is-mono",
        invalid && "is-invalid",
        className,
      )}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}

/** A caption over one text control, with a hint or what is wrong below it. A press on the caption focuses the control. */
export function Field(props: { label: ReactNode; hint?: ReactNode; error?: ReactNode; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control comes in as a child
    <label className="field">
      <span className="field-label">{props.label}</span>
      {props.children}
      {props.error ? (
        <span className="field-error" role="alert">
          {props.error}
        </span>
      ) : (
        props.hint && <span className="field-hint">{props.hint}</span>
      )}
    </label>
  );
}
