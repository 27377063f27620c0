import { ChevronDown } from "lucide-react";
import { type ReactNode, useState } from "react";
import { classes, DurationLabel } from "../../ui/index.ts";
import "./work.css";

interface WorkLineProps {
  icon: ReactNode;
  title: ReactNode;
  /** Follows the title: a state, counts. */
  extra?: ReactNode;
  /** How long it took; nothing is said of less than a second. */
  ms?: number;
  /** Stands open as long as this holds, unless the person chooses otherwise. */
  isNews?: boolean;
  /** Built once the line is opened, which makes a card of it. */
  children?: ReactNode;
}

/** One thing that the agent did: a quiet line until somebody opens it. */
export function WorkLine({ icon, title, extra, ms = 0, isNews = false, children }: WorkLineProps) {
  const [chosen, choose] = useState<boolean>();
  const open = chosen ?? isNews;
  const heading = (
    <>
      {icon}
      <span className="work-title">{title}</span>
      {extra}
      <span className="work-end">
        {ms >= 1000 && <DurationLabel ms={ms} />}
        {children && <ChevronDown className="work-chevron" />}
      </span>
    </>
  );
  if (!children) return <div className="work-line work-heading">{heading}</div>;
  return (
    <div className={classes("work-line", open && "is-open", isNews && chosen === undefined && "is-news")}>
      <button type="button" className="work-heading" aria-expanded={open} onClick={() => choose(!open)}>
        {heading}
      </button>
      {open && <div className="work-body">{children}</div>}
    </div>
  );
}
