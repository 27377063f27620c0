import type { ReactNode } from "react";
import type { HealthCheckResult } from "../../shared/records/index.ts";
import { Dot } from "../../ui/index.ts";
import "./dependency-line.css";

interface DependencyLineProps {
  name: ReactNode;
  /** Absent: it was never looked for. */
  check: HealthCheckResult | undefined;
  /** At its end. */
  children?: ReactNode;
}

/** A program that agents need, and whether it is there. */
export function DependencyLine({ name, check, children }: DependencyLineProps) {
  return (
    <li className="dependency-line">
      <Dot tone={check?.ok ? "ok" : "warn"} />
      <div>
        <strong>{name}</strong>
        <p>{statusOf(check)}</p>
      </div>
      {children}
    </li>
  );
}

function statusOf(check: HealthCheckResult | undefined): string {
  if (!check) return "Not configured";
  if (!check.ok) return check.message;
  return check.version ? `Ready (${check.version})` : "Ready";
}
