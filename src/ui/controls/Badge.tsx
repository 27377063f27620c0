import type { ComponentProps } from "react";
import { classes } from "./classes.ts";
import "./badge.css";

export type Tone = "accent" | "ok" | "warn" | "bad";

/** A small pill: a count or version in a thin frame, or a state in its colour (passed, failed, needs input). */
export function Badge({ tone, className, ...rest }: ComponentProps<"span"> & { tone?: Tone }) {
  return <span {...rest} className={classes("badge", tone && `badge-${tone}`, className)} />;
}

/** Added and removed lines, "+18 −6". */
export function LineCounts({ added, removed }: { added: number; removed: number }) {
  return (
    <span className="line-counts">
      <span className="line-counts-added">+{added}</span> <span className="line-counts-removed">−{removed}</span>
    </span>
  );
}

/** A mark in somebody's chosen colour or in a state's: round for states and workspaces, square for projects. */
export function Dot({ color, tone, square }: { color?: string; tone?: Tone; square?: boolean }) {
  return (
    <span
      className={classes("dot", tone && `dot-${tone}`, square && "dot-square")}
      style={color ? { background: color } : undefined}
      aria-hidden="true"
    />
  );
}
