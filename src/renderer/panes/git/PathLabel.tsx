import { unquotePath } from "../../../shared/git.ts";
import "./git.css";

/** A file by its real name. Where there is no room for all of it, the folder gives way. */
export function PathLabel({ path }: { path: string }) {
  const real = unquotePath(path);
  const nameStart = real.lastIndexOf("/", real.length - 2) + 1;
  return (
    <span className="git-path" title={real}>
      <span className="git-path-folder">{real.slice(0, nameStart)}</span>
      <span className="git-path-name">{real.slice(nameStart)}</span>
    </span>
  );
}
