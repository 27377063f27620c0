import type { ComponentProps } from "react";
import { classes } from "./classes.ts";
import "./badge.css";

export type Tone = "accent" | "ok" | "warn" | "bad";

/** A small pill: a count or version in a thin frame, or a state in its colour (passed, failed, needs input). */
export function Badge({ tone, className, ...rest }: ComponentProps<"span"> & { tone?: Tone }) {
  return <span {...rest} className={classes("badge", tone && `badge-${tone}`, className)} />;
}

/** Added and removed lines, "+18 −6". With `brief`, only what there is of them. */
export function LineCounts({ added, removed, brief }: { added: number; removed: number; brief?: boolean }) {
  return (
    <span className="line-counts">
      {(added > 0 || !brief) && <span className="line-counts-added">+{added}</span>}{" "}
      {(removed > 0 || !brief) && <span className="line-counts-removed">−{removed}</span>}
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
