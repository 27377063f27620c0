/*
 * Measures from the text of each theme's stylesheet whether its colours contrast enough, without a
 * browser. Custom properties become a map of roles, roles become colours, and pairs of colours
 * become ratios held against a least value. A second test compares the role names with those of
 * one reference theme.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { themeOptions } from "../../shared/defaults.ts";

type Color = [red: number, green: number, blue: number, alpha: number];

/**
 * Only six lower-case hex digits or the spaced rgb form with an alpha are understood; a stylesheet
 * that spells a checked role otherwise fails here.
 */
function parseColor(text: string): Color {
  const hex = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/.exec(text);
  if (hex) return [parseInt(hex[1]!, 16), parseInt(hex[2]!, 16), parseInt(hex[3]!, 16), 1];
  const rgb = /^rgb\((\d+) (\d+) (\d+) \/ ([\d.]+)\)$/.exec(text);
  if (rgb) return [Number(rgb[1]), Number(rgb[2]), Number(rgb[3]), Number(rgb[4])];
  throw new Error(`Not a colour: ${text}`);
}

/**
 * The ground has to be opaque, as the result is: 255 at alpha 0.2 over 55 gives 51 + 44 = 95.
 */
function over(top: Color, ground: Color): Color {
  const mix = (index: 0 | 1 | 2) => top[index] * top[3] + ground[index] * (1 - top[3]);
  return [mix(0), mix(1), mix(2), 1];
}

function luminance(color: Color): number {
  // 3294.6 is 255 × 12.92: the linear part scales and divides in one step.
  const linear = (value: number) => (value / 255 <= 0.04045 ? value / 3294.6 : ((value / 255 + 0.055) / 1.055) ** 2.4);
  return 0.2126 * linear(color[0]) + 0.7152 * linear(color[1]) + 0.0722 * linear(color[2]);
}

/**
 * Sorting makes the order of the arguments irrelevant; white and black give 1.05 / 0.05 = 21.
 * Alpha is ignored, so a translucent colour goes through over() first.
 */
function contrast(first: Color, second: Color): number {
  const [light, dark] = [luminance(first), luminance(second)].sort((a, b) => b - a);
  return (light! + 0.05) / (dark! + 0.05);
}

function readRoles(theme: string): Map<string, string> {
  const css = readFileSync(join(import.meta.dirname, `${theme}.css`), "utf8");
  return new Map(Array.from(css.matchAll(/--([\w-]+): ([^;]+);/g), (match) => [match[1]!, match[2]!]));
}

const texts = ["text", "text-soft", "text-faint", "accent", "ok", "warn", "bad"];
const codeTexts = ["command", "flag", "path", "string", "variable", "operator"].map((kind) => `code-${kind}`);
const surfaces = ["background", "panel", "raised", "hover"];

describe.each(themeOptions.map((theme) => theme.value))("theme %s", (theme) => {
  const roles = readRoles(theme);
  // A missing role ends in parseColor's error, which then names the role.
  const color = (role: string) => parseColor(roles.get(role) ?? `${role} is missing`);

  test("every text can be read on every surface", () => {
    // Gathered first and asserted once, so that one failure lists all the weak pairs of a theme.
    const faults: string[] = [];
    const check = (what: string, text: Color, ground: Color, least: number) => {
      const ratio = contrast(text, ground);
      if (ratio < least) faults.push(`${what}: ${ratio.toFixed(2)}`);
    };
    for (const surface of surfaces) {
      const ground = color(surface);
      for (const text of [...texts, ...codeTexts]) check(`${text} on ${surface}`, color(text), ground, 4.5);
      for (const tone of ["accent", "ok", "warn", "bad"]) {
        if (surface === "hover") continue;
        check(`${tone} on its faint ground on ${surface}`, color(tone), over(color(`${tone}-faint`), ground), 4.5);
      }
      if (surface !== "hover") check(`mark on ${surface}`, color("mark"), ground, 3);
    }
    check("on-accent on accent", color("on-accent"), color("accent"), 4.5);
    expect(faults).toEqual([]);
  });

  test("has the same roles as every other theme", () => {
    // Compared as arrays, so the order of the roles counts too.
    expect([...roles.keys()]).toEqual([...readRoles("midnight").keys()]);
  });
});
