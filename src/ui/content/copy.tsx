import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { IconButton, type IconButtonProps } from "../controls/Button.tsx";

/**
 * Puts text on the clipboard, also on pages that come over plain http, where browsers hide the clipboard object. Only
 * the window that has the focus may do it, so it takes the document that the button stands in.
 */
async function copyText(text: string, page: Document): Promise<void> {
  const { clipboard } = page.defaultView!.navigator;
  if (clipboard) return clipboard.writeText(text);
  const area = page.createElement("textarea");
  area.value = text;
  area.style.position = "fixed";
  page.body.append(area);
  area.select();
  const copied = page.execCommand("copy");
  area.remove();
  if (!copied) throw new Error("The browser refused to copy");
}

interface CopyButtonProps extends Omit<IconButtonProps, "label" | "onClick"> {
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
      onClick={({ currentTarget }) =>
        copyText(typeof text === "string" ? text : text(), currentTarget.ownerDocument).then(
          () => setCopied(true),
          onError,
        )
      }
    >
      {copied ? <Check /> : <Copy />}
    </IconButton>
  );
}
