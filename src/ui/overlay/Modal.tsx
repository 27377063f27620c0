import { X } from "lucide-react";
import { type ReactNode, useId, useRef } from "react";
import { createPortal } from "react-dom";
import { IconButton } from "../controls/Button.tsx";
import { classes } from "../controls/classes.ts";
import { insideOnly, useLayer } from "./layers.ts";
import "./modal.css";

interface ModalProps {
  title: ReactNode;
  /** Asked for by the close button, Escape and a press outside. */
  onClose(): void;
  /** Makes the dialog a form: Enter in a field and its button of type "submit" end here. */
  onSubmit?(): void;
  /** Buttons at the lower right; what stands in `footerStart` goes to the left. */
  footer?: ReactNode;
  footerStart?: ReactNode;
  size?: "small" | "normal" | "large";
  /** Keeps a press outside from closing a dialog in which somebody may have typed. */
  closeOnPress?: boolean;
  /** Keeps Escape from doing so. */
  closeOnEscape?: boolean;
  className?: string;
  children?: ReactNode;
}

/** A dialog over the window, open while it is rendered. Give the first field `autoFocus`. */
export function Modal(props: ModalProps) {
  const { title, onClose, onSubmit, footer, footerStart, size = "normal", className, children } = props;
  const { closeOnPress, closeOnEscape } = props;
  const box = useRef<HTMLDivElement>(null);
  const heading = useId();
  useLayer(box, { modal: true, closeOnPress, closeOnEscape, onClose });

  const content = (
    <>
      <header className="modal-header">
        <h2 id={heading}>{title}</h2>
        <IconButton label="Close" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <div className="modal-body">{children}</div>
      {(footer || footerStart) && (
        <footer className="modal-footer">
          {footerStart}
          <span className="modal-footer-space" />
          {footer}
        </footer>
      )}
    </>
  );
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the dialog leaves the focus where it is
    <div
      {...insideOnly}
      className="modal-backdrop"
      onMouseDown={(event) => event.target === event.currentTarget && event.preventDefault()}
    >
      <div
        ref={box}
        role="dialog"
        aria-modal="true"
        aria-labelledby={heading}
        tabIndex={-1}
        className={classes("modal", `modal-${size}`, className)}
      >
        {onSubmit ? (
          <form
            onSubmit={(event) => {
              event.preventDefault();
              event.stopPropagation();
              onSubmit();
            }}
          >
            {content}
          </form>
        ) : (
          content
        )}
      </div>
    </div>,
    document.body,
  );
}
