/** For tests: the shortest of a few runs in milliseconds, so that a busy machine doesn't look like a slow rule. */
export function shortestRun(run: () => unknown): number {
  let shortest = Number.POSITIVE_INFINITY;
  for (let attempt = 0; attempt < 5 && shortest >= 20; attempt++) {
    const start = Date.now();
    run();
    shortest = Math.min(shortest, Date.now() - start);
  }
  return shortest;
}
