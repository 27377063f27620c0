import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startApplication } from "../test/support/application.ts";
import { emptyAppWindow } from "./host.bench.ts";
import type { Report } from "./run.ts";

const ROUNDS = 9;
const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;

/** From the start of the core to the moment when the main window shows its contents and takes clicks. */
export default async function measure(report: Report): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), "shell-bench-"));
  const app = await startApplication();
  const empty: number[] = [];
  const usable: number[] = [];
  // The first round only warms up both profiles.
  for (let round = 0; round <= ROUNDS; round++) {
    await app.quit();
    const plain = await emptyAppWindow(folder);
    const start = Date.now();
    // Nobody looks in before the window stands: that would slow it down.
    await app.reopen({ lookAfterMs: 1500 });
    const stood = await app.page.evaluate(
      () => performance.timeOrigin + performance.getEntriesByName("usable")[0]!.startTime,
    );
    if (round === 0) continue;
    empty.push(plain);
    usable.push(stood - start);
  }
  await app.close();
  rmSync(folder, { recursive: true, force: true });
  report({
    name: "main window usable",
    value: median(usable),
    unit: "ms",
    limit: "1.5 times",
    comparedWith: "for an empty app window of the same browser",
    baseline: median(empty),
    ok: median(usable) <= 1.5 * median(empty),
  });
}
