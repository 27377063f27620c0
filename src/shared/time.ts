const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

// `locale` is left out in use: the user's own one holds.

/** Milliseconds since the epoch; 0 for a time that is missing or can't be read. */
export function parseTimeOrZero(time: string | null | undefined): number {
  return (time && Date.parse(time)) || 0;
}

const isStoredTime = (time: string): boolean => time.length === 24 && time.endsWith("Z");

/** For sorting, latest first. Stored times are all written alike and compare as texts, which long lists need. */
export function compareTimesNewestFirst(a: string, b: string): number {
  if (a === b) return 0;
  if (isStoredTime(a) && isStoredTime(b)) return a < b ? 1 : -1;
  return parseTimeOrZero(b) - parseTimeOrZero(a);
}

/** "now", "5m", "3h", "12d": rounded down, for narrow columns. */
export function formatRelativeTimeShort(time: string | null | undefined, now = Date.now()): string {
  if (!time) return "";
  const minutes = Math.floor((now - Date.parse(time)) / MINUTE);
  if (!(minutes >= 1)) return "now";
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h` : `${Math.floor(hours / 24)}d`;
}

/** "5 minutes ago" in the user's language, rounded to the nearest; a text that is no time comes back as it is. */
export function formatRelativeTime(time: string, now = Date.now(), locale?: string): string {
  const difference = Date.parse(time) - now;
  if (Number.isNaN(difference)) return time;
  const wording = new Intl.RelativeTimeFormat(locale, { numeric: "auto" });
  const minutes = Math.round(difference / MINUTE) || 0;
  if (Math.abs(minutes) < 60) return wording.format(minutes, "minute");
  const hours = Math.round(minutes / 60);
  return Math.abs(hours) < 48 ? wording.format(hours, "hour") : wording.format(Math.round(hours / 24), "day");
}

/** The web client's short form of the same: "5m", "3h", "12d" in English, the full wording elsewhere. */
export function webFormatRelativeTimeShort(time: string, now = Date.now(), locale?: string): string {
  return formatRelativeTime(time, now, locale).replace(/ (month|[mhdwy])[a-z]* ago/, (_, unit: string) =>
    unit === "month" ? "mo" : unit,
  );
}

/** "Mar 5, 3:07 PM" in the user's language; a text that is no time comes back as it is. */
export function formatDateTimeLabel(time: string): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return time;
  return date.toLocaleString(undefined, { month: "short", day: "numeric", hour: "numeric", minute: "2-digit" });
}

/** Today the time of day, then "Yesterday", the weekday, and after a week the date. */
export function formatDayRelativeTime(timeMs: number, nowMs = Date.now(), locale?: string): string {
  const then = new Date(timeMs);
  if (Number.isNaN(then.getTime())) return "";
  const now = new Date(nowMs);
  const days = Math.round((startOfDay(now) - startOfDay(then)) / DAY);
  if (days <= 0) return then.toLocaleTimeString(locale, { hour: "numeric", minute: "2-digit", hour12: true });
  if (days === 1) return "Yesterday";
  if (days < 7) return then.toLocaleDateString(locale, { weekday: "long" });
  const year = then.getFullYear() === now.getFullYear() ? undefined : "numeric";
  return then.toLocaleDateString(locale, { month: "short", day: "numeric", year });
}

function startOfDay(date: Date): number {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
}

/** "340ms", "12s", "3m", "3m 20s": rounded down, without an hour unit. */
export function formatDuration(milliseconds: number): string {
  if (milliseconds > 0 && milliseconds < 1000) return `${milliseconds}ms`;
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds}s`;
  return seconds % 60 === 0 ? `${minutes}m` : `${minutes}m ${seconds % 60}s`;
}
