import { sanitizePtyOutput } from "../../../shared/terminalText.ts";
import { detectPreviewUrlFromOutput } from "../../../shared/urls.ts";

/** More of an unfinished line than this is never kept: no printed address is that long. */
const MAX_OPEN_LINE = 4_096;

/** A terminal hyperlink encloses its text in two commands; taken out one by one, the text between them stays. */
const withoutTerminalCommands = (line: string) => line.replace(/\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)/g, "");

/**
 * Finds preview addresses in raw terminal output that arrives in pieces of any size. A line counts once it is complete,
 * so that an address cut in two by a piece's end is never taken for a shorter one.
 */
export class PreviewAddressReader {
  #openLine = "";
  #seenInOpenLine: string | undefined;
  #found: string | undefined;

  read(piece: string): void {
    const text = this.#openLine + piece;
    const end = Math.max(text.lastIndexOf("\n"), text.lastIndexOf("\r")) + 1;
    if (end > 0) {
      if (!this.#found && text.includes("://")) this.#found = this.#search(text.slice(0, end));
      this.#seenInOpenLine = undefined;
    }
    this.#openLine = text.slice(Math.max(end, text.length - MAX_OPEN_LINE));
  }

  /** Looks at the unfinished line too: for a prompt that stays, or when the output has ended. */
  readOpenLine(): void {
    const address = this.#search(this.#openLine);
    if (!address || address === this.#seenInOpenLine) return;
    this.#seenInOpenLine = address;
    this.#found ??= address;
  }

  /** The first address found since the last call. */
  take(): string | undefined {
    const found = this.#found;
    this.#found = undefined;
    return found;
  }

  #search(text: string): string | undefined {
    for (const line of text.split(/[\r\n]+/)) {
      if (!line.includes("://")) continue;
      const address = detectPreviewUrlFromOutput(sanitizePtyOutput(withoutTerminalCommands(line)));
      if (address && address !== this.#seenInOpenLine) return address;
    }
    return undefined;
  }
}
