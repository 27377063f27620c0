/*
 * Tells that an update is available and offers to install it or put it off. Both answers work
 * through the readiness store: "Later" sets a flag in it, and the install goes to the readiness
 * controller, with `report` taking its failure.
 */
import { useStore } from "zustand";
import { Button, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";

export function UpdatePrompt() {
  const { readiness, report, stores } = useApp();
  // Dismissing removes the two buttons but not the notice, which stays as long as there is an
  // `updateVersion`. While `updatePending` is set, "Later" is disabled, so an install under way
  // cannot be dismissed.
  const { updateVersion, updateDismissed, updatePending } = useStore(stores.readiness.api);
  if (!updateVersion) return null;
  return (
    <>
      <span className="update-notice">Update {updateVersion} available.</span>
      {!updateDismissed && (
        <>
          <Button
            kind="primary"
            busy={updatePending}
            aria-label="Install available update"
            {...tooltip("Install Update", "Download and install the available update.")}
            onClick={() => void report("Update install failed: ", readiness.installUpdate())}
          >
            {updatePending ? "Installing..." : "Install now"}
          </Button>
          <Button
            kind="quiet"
            disabled={updatePending}
            aria-label="Remind me later about update"
            {...tooltip("Later", "Dismiss this update prompt until next launch.")}
            onClick={() => stores.readiness.set({ updateDismissed: true })}
          >
            Later
          </Button>
        </>
      )}
    </>
  );
}
