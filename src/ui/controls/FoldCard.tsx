import { ChevronDown } from "lucide-react";
import type { ReactNode } from "react";
import { classes } from "./classes.ts";
import "./fold-card.css";

export interface FoldCardProps {
  icon?: ReactNode;
  title: ReactNode;
  /** Follows the title: counts, a badge. */
  extra?: ReactNode;
  open: boolean;
  onToggle(open: boolean): void;
  className?: string;
  /** Built only while the card is open. */
  children: ReactNode;
}

/** A framed block whose heading opens and closes it. */
export function FoldCard({ icon, title, extra, open, onToggle, className, children }: FoldCardProps) {
  return (
    <div className={classes("fold-card", open && "is-open", className)}>
      <button type="button" aria-expanded={open} className="fold-card-heading" onClick={() => onToggle(!open)}>
        {icon}
        <span className="fold-card-title one-line">{title}</span>
        {extra}
        <ChevronDown className="fold-card-chevron" />
      </button>
      {open && <div className="fold-card-body">{children}</div>}
    </div>
  );
}
