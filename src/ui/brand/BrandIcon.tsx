import type { HarnessDescriptor } from "../../shared/records/index.ts";
import { classes } from "../controls/classes.ts";
import { harnessBadgeIcons, providerIcons } from "./icons.ts";
import "./brand-icon.css";

/** Draws a one-colour picture in the colour of the text around it; without one, an empty circle of the same size. */
function BrandIcon({ image, className }: { image?: string; className?: string }) {
  return (
    <span
      aria-hidden="true"
      className={classes("brand-icon", !image && "brand-icon-none", className)}
      style={image ? { maskImage: `url("${image}")` } : undefined}
    />
  );
}

interface HarnessBadgeProps {
  harness: Pick<HarnessDescriptor, "label" | "badge">;
  /** Without its label the badge says nothing by itself: name the control around it. */
  showLabel?: boolean;
  className?: string;
}

/** Names a harness by its mark and label. */
export function HarnessBadge({ harness, showLabel = true, className }: HarnessBadgeProps) {
  return (
    <span className={classes("harness-badge", className)}>
      <span className="harness-badge-icon-shell" aria-hidden="true">
        <BrandIcon image={harnessBadgeIcons[harness.badge.icon]} className="harness-badge-icon" />
      </span>
      {showLabel && <span className="harness-badge-label">{harness.label}</span>}
    </span>
  );
}

/** The mark of a model's maker. */
export function ModelProviderIcon({ providerId }: { providerId: string }) {
  return <BrandIcon image={providerIcons[providerId]} />;
}
