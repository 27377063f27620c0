// Runs the measurements, all of them or those named: `npm run bench -- store`. Ends with 1 when a limit is missed.
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";

export interface Row {
  name: string;
  value: number;
  unit: string;
  /** What the value stands beside, measured in the same run. */
  comparedWith?: string;
  baseline?: number;
  /** For readers; `ok` tells whether it holds. */
  limit?: string;
  ok?: boolean;
}

export type Report = (row: Row) => void;

const wanted = process.argv.slice(2);
/**
 * Without arguments every `.bench.ts` file in this folder runs. A name counts with or without the
 * ending, so `store` and `store.bench.ts` choose the same file.
 */
const files = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith(".bench.ts"))
  .filter((file) => wanted.length === 0 || wanted.some((name) => file === `${name}.bench.ts` || file === name));
if (files.length === 0) {
  console.error(`No measurement is named ${wanted.join(", ")}.`);
  process.exit(2);
}

/**
 * Rounds to three significant digits, without thousands separators: 1234.5 ms prints as `1230 ms`,
 * 0.01234 as `0.0123`.
 */
const figure = (value: number, unit: string) =>
  `${value.toLocaleString("en", { maximumSignificantDigits: 3, useGrouping: false })} ${unit}`;

function print(rows: Row[]): void {
  const table = rows.map((row) => [
    row.ok === false ? "MISSED" : row.ok ? "ok" : "",
    row.name,
    figure(row.value, row.unit),
    row.limit ? `limit ${row.limit}` : "",
    row.comparedWith
      ? `${row.baseline === undefined ? "" : `${figure(row.baseline, row.unit)} `}${row.comparedWith}`
      : "",
  ]);
  // Each column is as wide as its longest cell. A measurement that threw before its first report
  // has no rows, hence the fallback to an empty list.
  const widths = table[0]?.map((_, column) => Math.max(...table.map((cells) => cells[column]!.length))) ?? [];
  for (const cells of table) {
    console.log(`  ${cells.map((cell, column) => cell.padEnd(widths[column]!)).join("  ")}`.trimEnd());
  }
}

let failed = false;
for (const file of files) {
  console.log(file.replace(".bench.ts", ""));
  const rows: Row[] = [];
  try {
    const { default: measure } = await import(pathToFileURL(join(import.meta.dirname, file)).href);
    await measure((row: Row) => rows.push(row));
  } catch (error) {
    // One failing measurement doesn't stop the others, and the rows it reported before the error
    // are still printed below.
    failed = true;
    console.error(error);
  }
  print(rows);
  // Only an explicit `false` counts as missed; rows without `ok` are there for information.
  failed ||= rows.some((row) => row.ok === false);
}
process.exit(failed ? 1 : 0);
