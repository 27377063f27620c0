import { classes } from "./classes.ts";
import "./spinner.css";

/** Says that work is under way: a ring, or a turtle for those who chose it in the settings. */
export function Spinner({ turtle, className }: { turtle?: boolean; className?: string }) {
  return <span className={classes("spinner", turtle && "turtle-spinner", className)} aria-hidden="true" />;
}
