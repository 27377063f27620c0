import { CircleAlert } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { classes, Modal } from "../../ui/index.ts";
import "./form-dialog.css";

/** A dialog to type in: its buttons alone close it, and what went wrong stands right above them. */
export function FormDialog({ error, children, ...rest }: ComponentProps<typeof Modal> & { error?: string | null }) {
  return (
    <Modal {...rest} closeOnPress={false} closeOnEscape={false}>
      {children}
      {error && (
        <p className="form-dialog-error" role="alert">
          <CircleAlert />
          <span>{error}</span>
        </p>
      )}
    </Modal>
  );
}

/** Controls under one caption. */
export function Section({ title, className, children }: { title: string; className?: string; children: ReactNode }) {
  return (
    <section className={classes("form-section", className)}>
      <h3>{title}</h3>
      {children}
    </section>
  );
}
