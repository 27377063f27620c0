import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { IconButton, type IconButtonProps } from "../controls/Button.tsx";

/** Puts text on the clipboard, also on pages that come over plain http, where browsers hide the clipboard object. */
export async function copyText(text: string): Promise<void> {
  if (navigator.clipboard) return navigator.clipboard.writeText(text);
  const area = document.createElement("textarea");
  area.value = text;
  area.style.position = "fixed";
  document.body.append(area);
  area.select();
  const copied = document.execCommand("copy");
  area.remove();
  if (!copied) throw new Error("The browser refused to copy");
}

export interface CopyButtonProps extends Omit<IconButtonProps, "label" | "onClick"> {
  text: string | (() => string);
  label?: string;
  onError?(error: unknown): void;
}

/** Copies and shows a tick for a second. */
export function CopyButton({ text, label = "Copy", onError, ...rest }: CopyButtonProps) {
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), 1000);
    return () => clearTimeout(timer);
  }, [copied]);
  return (
    <IconButton
      {...rest}
      label={label}
      onClick={() => copyText(typeof text === "string" ? text : text()).then(() => setCopied(true), onError)}
    >
      {copied ? <Check /> : <Copy />}
    </IconButton>
  );
}
