// Questions that answer a promise, in place of the browser's own dialogs, which would stop the page.
import { type ReactNode, useState } from "react";
import { createRoot } from "react-dom/client";
import { Button } from "../controls/Button.tsx";
import { Field, TextField } from "../controls/TextField.tsx";
import { Modal } from "./Modal.tsx";

function ask<Answer>(render: (answer: (value: Answer) => void) => ReactNode): Promise<Answer> {
  return new Promise((resolve) => {
    const place = document.body.appendChild(document.createElement("div"));
    const root = createRoot(place);
    root.render(
      render((value) => {
        root.unmount();
        place.remove();
        resolve(value);
      }),
    );
  });
}

interface ConfirmQuestion {
  title: string;
  /** What will happen, and what can't be taken back. */
  message?: ReactNode;
  /** What the button does: "Delete", not "OK". */
  confirmLabel?: string;
  /** For what can't be undone: Enter alone then leaves everything as it is. */
  danger?: boolean;
}

/** True when the person agrees; false for every other way out. */
export function askConfirm({ title, message, confirmLabel = "Continue", danger }: ConfirmQuestion): Promise<boolean> {
  return ask((answer) => (
    <Modal
      title={title}
      size="small"
      onClose={() => answer(false)}
      onSubmit={() => answer(true)}
      footer={
        <>
          <Button size="large" autoFocus={danger} onClick={() => answer(false)}>
            Cancel
          </Button>
          <Button size="large" kind={danger ? "danger" : "primary"} type="submit" autoFocus={!danger}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      {message && <p className="modal-message">{message}</p>}
    </Modal>
  ));
}

interface TextQuestion {
  title: string;
  label: string;
  value?: string;
  placeholder?: string;
  confirmLabel?: string;
}

/** The text as typed, or null when the person leaves without an answer. */
export function askText(question: TextQuestion): Promise<string | null> {
  return ask((answer) => <TextDialog question={question} answer={answer} />);
}

function TextDialog({ question, answer }: { question: TextQuestion; answer(value: string | null): void }) {
  const [text, setText] = useState(question.value ?? "");
  return (
    <Modal
      title={question.title}
      size="small"
      closeOnPress={false}
      onClose={() => answer(null)}
      onSubmit={() => answer(text)}
      footer={
        <>
          <Button size="large" onClick={() => answer(null)}>
            Cancel
          </Button>
          <Button size="large" kind="primary" type="submit">
            {question.confirmLabel ?? "Save"}
          </Button>
        </>
      }
    >
      <Field label={question.label}>
        <TextField
          autoFocus
          placeholder={question.placeholder}
          value={text}
          onChange={setText}
          onFocus={(event) => event.target.select()}
        />
      </Field>
    </Modal>
  );
}
