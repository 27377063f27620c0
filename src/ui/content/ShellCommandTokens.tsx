import { memo } from "react";
import { readShellTokens } from "./shellTokens.ts";
import "./shell-command-tokens.css";

/** A command line in colours, to stand inside a code element. */
export const ShellCommandTokens = memo(function ShellCommandTokens({ command }: { command: string }) {
  return readShellTokens(command).map(({ text, kind }, index) => (
    <span key={index} className={kind === "plain" ? undefined : `cmd-token cmd-token-${kind}`}>
      {text}
    </span>
  ));
});
