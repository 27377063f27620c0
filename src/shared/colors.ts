import { DEFAULT_COLOR } from "./defaults.ts";

export const threadColorPalette: readonly string[] = ["#2563eb", "#059669", "#d97706", "#dc2626", "#7c3aed"];
/** For projects and workspaces, which always have a colour. */
export const workspaceColorPalette: readonly string[] = [DEFAULT_COLOR, ...threadColorPalette];

/** Red, green and blue of "#rgb" or "#rrggbb", with or without the "#"; nothing for anything else. */
export function parseHexColor(color: string | null | undefined): [number, number, number] | undefined {
  const digits = (color ?? "").trim().replace(/^#/, "");
  const full = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits;
  if (!/^[0-9a-f]{6}$/i.test(full)) return undefined;
  const value = Number.parseInt(full, 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/** A tint, or an empty text for no tint when the colour can't be read. */
export function hexToRgbaOrEmpty(color: string | null | undefined, alpha: number): string {
  const parts = parseHexColor(color);
  return parts ? `rgba(${parts.join(", ")}, ${alpha})` : "";
}

/** A tint that is always there: slate grey when the colour can't be read. */
export function hexToRgba(color: string | null | undefined, alpha: number): string {
  return hexToRgbaOrEmpty(color, alpha) || hexToRgbaOrEmpty(DEFAULT_COLOR, alpha);
}

export const resolveProjectColor = (project: { color?: string }): string => project.color?.trim() || DEFAULT_COLOR;

export const isSameColor = (a: string | undefined, b: string | undefined): boolean =>
  a?.toLowerCase() === b?.toLowerCase();
