/*
 * Checks the placement arithmetic on plain numbers, with no DOM: a window of 1000 × 700 and an
 * anchor of 100 × 30 go in, and the coordinates that come out are compared.
 */
import { expect, test } from "vitest";
import { placeAtAnchor, placeAtPoint } from "./placement.ts";

const view = { width: 1000, height: 700 };
const anchor = (left: number, top: number) => ({ left, top, right: left + 100, bottom: top + 30 });

test.each([
  ["hangs below its anchor", anchor(300, 40), {}, { left: 300, top: 76 }],
  ["lines up at the end", anchor(300, 40), { align: "end" }, { left: 200, top: 76 }],
  ["flips where only above has the room", anchor(300, 600), {}, { left: 300, bottom: 106 }],
  ["flips where only below has the room", anchor(300, 40), { side: "above" }, { left: 300, top: 76 }],
  ["stays inside at the right", anchor(950, 40), {}, { left: 792, top: 76 }],
  ["stays inside at the left", anchor(20, 40), { align: "end" }, { left: 8, top: 76 }],
] as const)("a popover of 200 × 300 %s", (_, box, options, expected) => {
  // `toMatchObject` leaves `maxHeight` unchecked here. For the anchor at top 600, below has 700 -
  // 630 - 6 - 8 = 56 pixels and above 586, so the box flips to bottom 700 - 600 + 6 = 106.
  expect(placeAtAnchor(box, { width: 200, height: 300 }, view, options)).toMatchObject(expected);
});

test("a popover that fits on neither side takes the larger one and is cut to it", () => {
  // Above has 400 - 6 - 8 = 386 pixels and below 256, both short of 900, so the larger becomes
  // `maxHeight`.
  const placement = placeAtAnchor(anchor(300, 400), { width: 200, height: 900 }, view);
  expect(placement).toEqual({ left: 300, bottom: 306, maxHeight: 386 });
});

test.each([
  [
    { x: 990, y: 690 },
    { left: 796, top: 514 },
  ],
  [
    { x: 3, y: 20 },
    { left: 8, top: 20 },
  ],
  [
    { x: 300, y: 44 },
    { left: 300, top: 44 },
  ],
])("a context menu opened at %o is pulled into the window", (point, expected) => {
  expect(placeAtPoint(point, { width: 196, height: 178 }, view)).toMatchObject(expected);
});
