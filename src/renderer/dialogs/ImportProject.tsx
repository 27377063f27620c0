/*
 * Finds git repositories through the desktop API, filters them as the user types, and makes a
 * project from a chosen one or from a pasted address. The one text field serves both purposes: its
 * text is the filter and, if it reads as a git URL, also the address to clone. Scanning, cloning
 * and importing all go through the same `useWork`, which supplies the busy state and the error to
 * show. A successful clone or import closes the dialog; a scan does not.
 */
import { GitBranch, RefreshCw, Search } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { isGitRemoteUrl } from "../../shared/projectNames.ts";
import type { DiscoveredRepository } from "../../shared/records/index.ts";
import { Button, Spinner, TextField, VirtualList } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import { FormDialog } from "./FormDialog.tsx";
import { useWork } from "./useWork.ts";
import "./import-project.css";

/**
 * Names under which work is run and looked up. An import uses the repository's path as its name
 * instead, so that only its own row shows progress.
 */
const SCAN = "scan";
const CLONE = "clone";

/**
 * Matches any part of the name, path or remote address, whatever the case: " Acme " finds
 * "/src/acme-web". A blank query becomes the empty string, which each text includes, so the full
 * list stays.
 */
function matching(repositories: DiscoveredRepository[], query: string): DiscoveredRepository[] {
  const wanted = query.trim().toLowerCase();
  return repositories.filter(({ name, path, remoteUrl = "" }) =>
    [name, path, remoteUrl].some((text) => text.toLowerCase().includes(wanted)),
  );
}

/** Makes a project of a repository on this computer, or of one that is cloned first. */
export function ImportProject({ onClose }: { onClose(): void }) {
  const { api, projects, stores } = useApp();
  const directory = useSlice(stores.settings, ({ current }) => current.defaultProjectDirectory);
  const { busy, isRunning, error, run } = useWork();
  const [scanning, cloning] = [isRunning(SCAN), isRunning(CLONE)];
  const [query, setQuery] = useState("");
  const [found, setFound] = useState<DiscoveredRepository[]>([]);
  const shown = matching(found, query);
  // The list takes a single height for all rows, so one repository with a remote makes each row 66
  // high. It is judged by `found` and not by `shown`, which keeps rows from changing height as the
  // filter narrows.
  const rowHeight = found.some(({ remoteUrl }) => remoteUrl) ? 66 : 48;
  const isAddress = isGitRemoteUrl(query);

  // Memoized because the effect below depends on it: a new function in each render would start a
  // scan each time.
  const scan = useCallback(
    () => run(SCAN, "Load import candidates failed: ", async () => setFound(await api.projects.listGitRepositories())),
    [api, run],
  );
  // `void` drops the promise, since React takes what an effect returns for its cleanup function.
  useEffect(() => void scan(), [scan]);

  // `run` resolves to something truthy when the work failed, so the dialog closes on a falsy
  // result and otherwise stays with the error.
  async function add(name: string, prefix: string, work: () => Promise<void>) {
    if (!(await run(name, prefix, work))) onClose();
  }
  const clone = () => add(CLONE, "Clone project failed: ", () => projects.cloneFromUrl(query));

  return (
    <FormDialog title="Import Project" className="import-project" error={error} onClose={() => busy || onClose()}>
      <p className="form-note">
        Search local git repos in <code>{directory}</code> or paste a git URL to clone.
      </p>
      <div className="form-row">
        <TextField
          autoFocus
          icon={<Search />}
          aria-label="Repository"
          placeholder="Search local repos or paste git URL"
          value={query}
          onChange={setQuery}
          onKeyDown={(event) => {
            // During composition, Enter confirms the characters of an input method and must not
            // start a clone. Text that is no git URL is only a filter, so Enter does nothing for
            // it.
            if (event.key !== "Enter" || event.nativeEvent.isComposing || !isAddress) return;
            event.preventDefault();
            if (!cloning) void clone();
          }}
        />
        <Button size="large" disabled={busy && !scanning} busy={scanning} onClick={scan}>
          {!scanning && <RefreshCw />}
          Refresh
        </Button>
        <Button size="large" kind="primary" busy={cloning} disabled={busy || !isAddress} onClick={clone}>
          {cloning ? "Cloning..." : "Clone URL"}
        </Button>
      </div>
      {scanning || shown.length === 0 ? (
        <p className="import-list import-list-note">
          {scanning && <Spinner />}
          {scanning ? "Scanning repositories..." : "No git repositories found for this search."}
        </p>
      ) : (
        <VirtualList
          className="import-list"
          count={shown.length}
          rowHeight={rowHeight}
          renderRow={(index) => {
            // The index stays below `count`, which is the length of this same array, so the entry
            // exists.
            const repository = shown[index]!;
            const { path } = repository;
            return (
              <RepositoryRow
                key={path}
                {...repository}
                height={rowHeight}
                importing={isRunning(path)}
                disabled={busy}
                onImport={() => add(path, "Import project failed: ", () => projects.importFromPath(path))}
              />
            );
          }}
        />
      )}
    </FormDialog>
  );
}

/**
 * The repository's own fields are spread into the row; these add what the dialog knows about
 * layout and running work.
 */
interface RepositoryRowProps extends DiscoveredRepository {
  height: number;
  importing: boolean;
  disabled: boolean;
  onImport(): void;
}

function RepositoryRow(props: RepositoryRowProps) {
  const { stores } = useApp();
  const { name, path, remoteUrl, height, importing, disabled, onImport } = props;
  // Looks for a project with exactly the same path. This changes just the label to "Open"; the
  // button calls the same import either way.
  const known = useSlice(stores.catalog, ({ projects }) => projects.some((project) => project.path === path));
  return (
    <div className="import-row" style={{ height }}>
      <GitBranch />
      <span className="import-row-text">
        <strong className="one-line">{name}</strong>
        <code className="one-line" title={path}>
          {path}
        </code>
        {remoteUrl && (
          <code className="one-line" title={remoteUrl}>
            {remoteUrl}
          </code>
        )}
      </span>
      <Button size="small" busy={importing} disabled={disabled} onClick={onImport}>
        {importing ? "Importing..." : known ? "Open" : "Import"}
      </Button>
    </div>
  );
}
