/*
 * Shows a proposed plan as a card with buttons to copy, view and build it. A draft has the text
 * alone, without buttons. Whether the plan still waits for an answer only changes how strongly
 * "Build now" stands out; it can be pressed either way.
 */
import { Eye, Hammer, Map as MapIcon } from "lucide-react";
import { Button, CopyButton, Markdown } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import "./cards.css";

/** A plan that waits for the person: to be read here, and built with one press. */
export function PlanCard({ planId, markdown, isDraft }: { planId: string; markdown: string; isDraft?: boolean }) {
  const { conversation, composer, log, panes, report, stores } = useApp();
  // It waits for the person until they say something else.
  const isWaiting = useSlice(stores.conversation, ({ messages }) => {
    // With a prompt, an answer, a prompt and an answer, the last prompt is at 2 and the slice
    // starts at 3. With no prompt, -1 + 1 = 0 takes all.
    const answers = messages.slice(messages.findLastIndex(({ role }) => role === "user") + 1);
    // The closing colon keeps the id "m7" from matching a plan of "m71".
    return answers.some(({ id }) => planId.startsWith(`proposed:${id}:`));
  });
  return (
    <section className="card">
      <header className="card-header">
        <MapIcon />
        <h3>Proposed Plan</h3>
        {!isDraft && (
          <span className="card-actions">
            <CopyButton
              size="small"
              label="Copy plan"
              text={markdown}
              onError={(error) => log(`Copy plan failed: ${error}`)}
            />
            <Button size="small" kind="quiet" onClick={() => conversation.openPlanViewer(planId)}>
              <Eye /> View plan
            </Button>
            <Button
              size="small"
              kind={isWaiting ? "primary" : "outline"}
              onClick={() => void report("Build now failed: ", () => composer.buildPlan(planId))}
            >
              <Hammer /> Build now
            </Button>
          </span>
        )}
      </header>
      <Markdown className="card-text" content={markdown || "Plan ready"} onOpenLink={panes.openExternal} />
    </section>
  );
}
