/*
 * Shows the version as a button and opens the release notes in a popover attached to it. The
 * newest note comes first in the list, and the rest follow on request.
 */
import { useState } from "react";
import { Button, Popover, tooltip } from "../../ui/index.ts";
import { releaseNotes, version } from "./releaseNotes.ts";

/** The running version; it opens what is new in it. */
export function VersionButton({ notes = releaseNotes }: { notes?: readonly string[] }) {
  // Does two jobs: the element places the popover, and null means closed. A second click therefore
  // closes it.
  const [anchor, setAnchor] = useState<Element | null>(null);
  return (
    <>
      <button
        type="button"
        className="badge version-button"
        aria-label={`What's new in ${version}`}
        aria-expanded={Boolean(anchor)}
        {...tooltip("What's New", `Open release notes for ${version}.`)}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        {version}
      </button>
      {anchor && (
        <Popover anchor={anchor} aria-label="Release notes" className="release-notes" onClose={() => setAnchor(null)}>
          <ReleaseNotes notes={notes} />
        </Popover>
      )}
    </>
  );
}

function ReleaseNotes({ notes }: { notes: readonly string[] }) {
  // This component exists only while the popover is open, so the notes start out short again at
  // the next opening.
  const [showAll, setShowAll] = useState(false);
  return (
    <>
      <h3>What's New in {version}</h3>
      <ul>
        {notes.slice(0, showAll ? undefined : 1).map((note) => (
          <li key={note}>{note}</li>
        ))}
      </ul>
      {notes.length > 1 && (
        <Button kind="quiet" onClick={() => setShowAll(!showAll)}>
          {showAll ? "Show recent version only" : "Show changelog history"}
        </Button>
      )}
    </>
  );
}
