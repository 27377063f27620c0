/*
 * Decides which of two warnings stand above the conversation and draws them in a shared frame.
 * Readiness, the messages and the harness in use are read from the stores, and needs.ts turns them
 * into yes or no for each warning. Buttons only start work or write to a store; the notices change
 * when the stores do. The dismissed flags live in the readiness store, so they outlast these
 * components.
 */
import { X } from "lucide-react";
import type { ReactNode } from "react";
import { coreDependencyKeys, dependencyLabels } from "../../shared/defaults.ts";
import { isHarnessId } from "../../shared/harness/lookups.ts";
import { Button, IconButton } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import { DependencyLine } from "./DependencyLine.tsx";
import { needsCodexSignIn, needsSetup } from "./needs.ts";
import "./notices.css";

/** What keeps agents from running, above the conversation. Each can be put away until it has a new cause. */
export function Notices() {
  const { selection, stores } = useApp();
  const state = useSlice(stores.readiness, (readiness) => readiness);
  // The setup notice waits for the first user message, so an empty conversation stays free of it.
  // The sign-in notice does not wait.
  const begun = useSlice(stores.conversation, ({ messages }) => messages.some(({ role }) => role === "user"));
  // Any of the three can change which harness is in use.
  useSlice(stores.catalog, selection.harnessId);
  useSlice(stores.settings, selection.harnessId);
  // Only this call's result is used; the two before it subscribe with the same selector and drop
  // theirs.
  const harnessId = useSlice(stores.selection, selection.harnessId);
  // With harness "codex", requiresOpenaiAuth true and authenticated false, this is true until
  // dismissed. With another harness the same account state gives false.
  const signIn = needsCodexSignIn(state, harnessId) && !state.signInNoticeDismissed;
  const setup = begun && needsSetup(state, harnessId) && !state.setupNoticeDismissed;
  // Stays below all the hooks, since React needs the same hooks in the same order on each render.
  if (!signIn && !setup) return null;
  return (
    <div className="notices">
      {signIn && <SignInNotice />}
      {setup && <SetupNotice />}
    </div>
  );
}

/**
 * A known email means an account is there but has to sign in again; without one the text asks for
 * a first sign-in.
 */
function SignInNotice() {
  const { readiness, report, stores } = useApp();
  const { codexAuth, codexLoginBusy } = useSlice(stores.readiness, (state) => state);
  return (
    <Notice
      title="Codex Sign-In Required"
      dismissLabel="Dismiss Codex sign-in notice"
      onDismiss={() => stores.readiness.set({ signInNoticeDismissed: true })}
      actions={
        <>
          <Button size="small" kind="primary" busy={codexLoginBusy} onClick={() => void readiness.loginCodex()}>
            {codexLoginBusy ? "Opening Sign-In..." : "Sign In to Codex"}
          </Button>
          <Button
            size="small"
            onClick={() => void report("Codex auth status refresh failed: ", readiness.refreshCodexAuth())}
          >
            Refresh Status
          </Button>
        </>
      }
    >
      <p>
        {codexAuth?.email
          ? `Current account: ${codexAuth.email}. Re-authenticate to continue using Codex.`
          : "You are not signed in to Codex. Sign in to start or continue Codex runs."}
      </p>
    </Notice>
  );
}

/**
 * Lists the checks that passed as well as those that failed, limited to core tools and harnesses.
 * A key without a label is shown as it is.
 */
function SetupNotice() {
  const { readiness, report, stores } = useApp();
  const details = useSlice(stores.readiness, ({ install }) => install?.details);
  return (
    <Notice
      title="Setup Required"
      dismissLabel="Dismiss setup required notice"
      onDismiss={() => stores.readiness.set({ setupNoticeDismissed: true })}
      actions={
        <>
          <Button size="small" kind="primary" onClick={() => stores.dialog.set({ open: { kind: "dependencySetup" } })}>
            Open Setup
          </Button>
          <Button size="small" onClick={() => void report("Refresh setup status failed: ", readiness.refreshInstall())}>
            Refresh Status
          </Button>
        </>
      }
    >
      <ul className="dependency-lines">
        {details
          ?.filter(({ key }) => coreDependencyKeys.has(key) || isHarnessId(key))
          .map((check) => (
            <DependencyLine key={check.key} name={dependencyLabels[check.key] ?? check.key} check={check} />
          ))}
      </ul>
    </Notice>
  );
}

interface NoticeProps {
  title: string;
  /**
   * Tells the two close buttons apart for screen readers, as both notices can be up at once.
   */
  dismissLabel: string;
  onDismiss(): void;
  actions: ReactNode;
  children: ReactNode;
}

function Notice({ title, dismissLabel, onDismiss, actions, children }: NoticeProps) {
  return (
    <section className="notice" aria-label={title}>
      <header>
        <h2>{title}</h2>
        {actions}
        <IconButton size="small" label="Dismiss" aria-label={dismissLabel} onClick={onDismiss}>
          <X />
        </IconButton>
      </header>
      {children}
    </section>
  );
}
