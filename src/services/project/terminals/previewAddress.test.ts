/*
 * Feeds `PreviewAddressReader` raw output in pieces and checks which address it hands out, and
 * when.
 */
import { expect, test } from "vitest";
import { PreviewAddressReader } from "./previewAddress.ts";

test.each([
  ["coloured", "\x1b[32m➜\x1b[0m Local: \x1b[36mhttp://localhost:\x1b[1m5173\x1b[22m/\x1b[39m\r\nready\r\n"],
  ["a hyperlink", "at \x1b]8;;http://localhost:9/x\x1b\\http://localhost:5173/\x1b]8;;\x1b\\ now\r\n"],
])("reads an address that is %s, wherever the output is cut", (_, output) => {
  // The first and last cuts leave one piece empty. Wherever the cut falls, the address must come
  // out exactly once, early or late.
  for (let cut = 0; cut <= output.length; cut++) {
    const reader = new PreviewAddressReader();
    reader.read(output.slice(0, cut));
    const early = reader.take();
    reader.read(output.slice(cut));
    expect([early, reader.take()].filter(Boolean), `cut at ${cut}`).toEqual(["http://localhost:5173/"]);
  }
});

test("takes an unfinished line as it stands only when asked, and announces it once", () => {
  const reader = new PreviewAddressReader();
  reader.read("Listening on http://localhost:51");
  expect(reader.take()).toBeUndefined();
  reader.readOpenLine();
  expect(reader.take()).toBe("http://localhost:51");
  reader.readOpenLine();
  expect(reader.take()).toBeUndefined();
  // The line break completes the line, and its full address differs from the shorter one already
  // announced.
  reader.read("73\n");
  expect(reader.take()).toBe("http://localhost:5173");
});
