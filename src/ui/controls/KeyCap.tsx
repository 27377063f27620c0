/*
 * Splits a shortcut string at its plus signs and draws each part as a kbd.
 */
import { Fragment } from "react";
import "./key-cap.css";

/** A shortcut as keys: "Ctrl+Shift+P". */
export function KeyCap({ keys }: { keys: string }) {
  // A plus at the very start is no separator, so "+" alone stays one key.
  return (
    <span className="key-caps">
      {keys.split(/(?<=.)\+/).map((key, index) => (
        <Fragment key={index}>
          {index > 0 && <span className="key-cap-plus">+</span>}
          <kbd className="key-cap">{key}</kbd>
        </Fragment>
      ))}
    </span>
  );
}
