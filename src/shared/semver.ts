export interface ParsedVersion {
  major: number;
  minor: number;
  patch: number;
  prerelease: string[];
}

/** Reads "v1.2.3-beta.1" and the like; what follows is ignored. */
export function parseSemver(text: string): ParsedVersion | undefined {
  const parts = /^v?(\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.-]+))?/i.exec(text.trim());
  if (!parts) return undefined;
  const prerelease = parts[4]?.split(".").filter(Boolean) ?? [];
  return { major: Number(parts[1]), minor: Number(parts[2]), patch: Number(parts[3]), prerelease };
}

/** Precedence of pre-releases: a release ranks highest, numbers below words, a shorter list below a longer one. */
export function comparePrerelease(a: readonly string[], b: readonly string[]): number {
  if (a.length === 0 || b.length === 0) return b.length - a.length;
  for (const [index, left] of a.entries()) {
    const right = b[index];
    if (right === undefined) return 1;
    if (left === right) continue;
    const leftIsNumber = /^\d+$/.test(left);
    if (leftIsNumber !== /^\d+$/.test(right)) return leftIsNumber ? -1 : 1;
    const order = leftIsNumber ? Number(left) - Number(right) : left < right ? -1 : 1;
    if (order !== 0) return order;
  }
  return a.length - b.length;
}

/** Texts that are no versions count as newer as soon as they differ. */
export function isVersionNewer(candidate: string, current: string): boolean {
  const a = parseSemver(candidate);
  const b = parseSemver(current);
  if (!a || !b) return candidate !== current;
  const order = a.major - b.major || a.minor - b.minor || a.patch - b.patch;
  return (order || comparePrerelease(a.prerelease, b.prerelease)) > 0;
}
