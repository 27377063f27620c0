import { formatDuration } from "../../shared/time.ts";
import { classes } from "../controls/classes.ts";
import "./duration-label.css";

/** How long something took, small and at the end of its line. */
export function DurationLabel({ ms, className }: { ms: number; className?: string }) {
  return <span className={classes("duration-label", className)}>{formatDuration(ms)}</span>;
}
