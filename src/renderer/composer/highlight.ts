import type { Mention } from "./prompt.ts";

/** Beyond this a letter would wait for the layer: the text shows without its chips. */
const MOST_LETTERS = 20_000;

/**
 * Draws the text with its mentions as chips into the layer that lies behind the text box, whose own letters are then
 * clear. Without mentions the layer is empty and the text box shows itself.
 */
export function paintMentions(layer: HTMLElement, text: string, mentions: Mention[]): void {
  const isDrawn = mentions.length > 0 && text.length <= MOST_LETTERS;
  layer.parentElement!.classList.toggle("has-mentions", isDrawn);
  if (!isDrawn) {
    if (layer.firstChild) layer.replaceChildren();
    return;
  }
  const parts: (string | Node)[] = [];
  let end = 0;
  for (const mention of mentions) {
    const chip = document.createElement("mark");
    chip.textContent = text.slice(mention.start, mention.end);
    parts.push(text.slice(end, mention.start), chip);
    end = mention.end;
  }
  layer.replaceChildren(...parts, text.slice(end));
}
