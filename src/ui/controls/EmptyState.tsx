import type { ReactNode } from "react";
import "./empty-state.css";

/** Says why a place is empty and what to do next. */
export function EmptyState(props: { icon?: ReactNode; title: string; children?: ReactNode; action?: ReactNode }) {
  return (
    <div className="empty-state">
      {props.icon && <span className="empty-state-icon">{props.icon}</span>}
      <strong>{props.title}</strong>
      {props.children && <p>{props.children}</p>}
      {props.action}
    </div>
  );
}
