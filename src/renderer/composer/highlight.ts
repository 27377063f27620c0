import type { Mention } from "./prompt.ts";

/** Draws the text with its mentions as chips into the layer that lies behind the text box. */
export function paintMentions(layer: HTMLElement, text: string, mentions: Mention[]): void {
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
