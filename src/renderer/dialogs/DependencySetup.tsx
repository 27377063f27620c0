/*
 * Shows the state of the core tools and of each harness, as the readiness store holds it, and
 * starts checks and installation through the readiness controller. The controller's results come
 * back by way of the store: check details, the running flag and the output lines are all read from
 * there. Only the approval tick is local to the dialog, and the install button stays disabled
 * without it. While an installation runs, the dialog refuses to close.
 */
import { useEffect, useRef, useState } from "react";
import { coreDependencyKeys, dependencyLabels } from "../../shared/defaults.ts";
import { HARNESS_DESCRIPTORS } from "../../shared/harness/catalogue.ts";
import { Button, Checkbox, HarnessBadge, Modal } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { DependencyLine } from "../notices/DependencyLine.tsx";
import { useSlice } from "../state/store.ts";
import { Section } from "./FormDialog.tsx";
import "./dependency-setup.css";

const SHOWN_LINES = 60;

/** What agents need on this computer, and a way to install the missing tools with their output in sight. */
export function DependencySetup({ onClose }: { onClose(): void }) {
  const { readiness, report, stores } = useApp();
  const install = useSlice(stores.readiness, (state) => state.install);
  const installing = useSlice(stores.readiness, (state) => state.setupInstalling);
  // Held in the component and not in a store, so consent starts out unticked each time the dialog
  // is mounted.
  const [approved, setApproved] = useState(false);
  // Before the first status is in the store there is nothing to list. The return stands after the
  // hooks because React needs the same hooks to run in each render.
  if (!install) return null;

  // Closes only on a truthy result. Otherwise the dialog stays, with the output still there to
  // read.
  async function installMissing() {
    if (await readiness.installDependencies()) onClose();
  }

  return (
    <Modal
      title="Dependency Setup"
      closeOnPress={false}
      onClose={() => !installing && onClose()}
      footer={
        <>
          <Button
            size="large"
            disabled={installing}
            onClick={() => void report("Refresh setup status failed: ", readiness.refreshInstall())}
          >
            Refresh Status
          </Button>
          <Button
            size="large"
            kind="primary"
            busy={installing}
            disabled={!approved}
            onClick={() => void installMissing()}
          >
            {installing ? "Installing..." : "Install Missing Dependencies"}
          </Button>
        </>
      }
    >
      <p className="modal-message">
        Install the shared tooling once, then make at least one harness available. Codex is bundled with the app.
        OpenCode and Gemini can be installed separately. Cursor CLI is a separate manual install.
      </p>
      <Section title="Core Dependencies">
        <ul className="dependency-lines">
          {install.details
            .filter(({ key }) => coreDependencyKeys.has(key))
            .map((check) => (
              <DependencyLine key={check.key} name={dependencyLabels[check.key]} check={check} />
            ))}
        </ul>
      </Section>
      <Section title="Harnesses">
        <ul className="dependency-lines">
          {HARNESS_DESCRIPTORS.map((harness) => {
            // Stays undefined when the details have no entry for this harness; the button then
            // reads "Setup", just as it does for a check that is not ok.
            const check = install.details.find(({ key }) => key === harness.id);
            return (
              <DependencyLine key={harness.id} name={<HarnessBadge harness={harness} />} check={check}>
                <Button size="small" disabled={installing} onClick={() => void readiness.checkHarness(harness.id)}>
                  {check?.ok ? "Verify" : "Setup"}
                </Button>
              </DependencyLine>
            );
          })}
        </ul>
      </Section>
      <InstallOutput />
      <Checkbox className="setup-approval" checked={approved} disabled={installing} onChange={setApproved}>
        I approve running package manager install commands on this computer.
      </Checkbox>
    </Modal>
  );
}

/** The end of what the installation wrote; it stays until the next one. */
function InstallOutput() {
  const { stores } = useApp();
  const lines = useSlice(stores.readiness, (state) => state.setupLines);
  const output = useRef<HTMLPreElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: follows new lines
  useEffect(() => {
    // Runs after the new text is in the page, so `scrollHeight` already includes it. Without any
    // lines the `pre` is not rendered and the ref is null, which the optional call passes over.
    output.current?.scrollTo(0, output.current.scrollHeight);
  }, [lines]);
  if (lines.length === 0) return null;
  return (
    <Section title="Install Output" className="install-output">
      <pre ref={output}>{lines.slice(-SHOWN_LINES).join("\n")}</pre>
    </Section>
  );
}
