import type { ReactNode } from "react";
import { Button, Spinner, TextArea, tooltip } from "../../../ui/index.ts";
import "./git.css";

interface CommitBoxProps {
  message: string;
  onChange(message: string): void;
  onCommit(): void;
  /** Nothing to commit, or git is at work. */
  disabled: boolean;
  /** Git is at work: the message can't change under it. */
  locked: boolean;
  /** The agent is writing the message that was left blank. */
  writing: boolean;
  placeholder?: string;
  turtle?: boolean;
  /** How the last commit went. */
  children?: ReactNode;
}

/** The message, which may stay blank, and the button that commits. Ctrl+Enter does so too. */
export function CommitBox(props: CommitBoxProps) {
  const { message, onChange, onCommit, disabled, locked, writing, turtle, children } = props;
  return (
    <div className="git-commit">
      <div className="git-commit-row">
        <TextArea
          grow
          rows={1}
          aria-label="Commit message"
          placeholder={props.placeholder ?? "Commit message"}
          value={message}
          disabled={locked}
          onChange={onChange}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
            event.preventDefault();
            if (!disabled) onCommit();
          }}
        />
        <Button
          kind="primary"
          size="large"
          disabled={disabled}
          {...tooltip("Commit staged changes", "Without a message the agent writes one.")}
          onClick={onCommit}
        >
          Commit
        </Button>
      </div>
      {writing && (
        <p className="git-note" role="status">
          <Spinner turtle={turtle} /> Generating AI commit name...
        </p>
      )}
      {children}
    </div>
  );
}
