import { IconButton, type IconButtonProps } from "../../ui/index.ts";
import { useApp } from "../app.ts";

interface RowActionProps extends Omit<IconButtonProps, "onClick"> {
  run(): Promise<unknown>;
  /** Begins the line of the log when that fails. */
  failure: string;
}

/** A small button at the end of a row. */
export function RowAction({ run, failure, ...rest }: RowActionProps) {
  const { report } = useApp();
  return <IconButton size="small" {...rest} onClick={() => void report(failure, run)} />;
}
