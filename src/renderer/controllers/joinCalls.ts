/** While a call is under way, the same call again joins it: a double click does its work once. */
export function joinCalls<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result> {
  const running = new Map<string, Promise<Result>>();
  return (...args) => {
    const key = JSON.stringify(args);
    const started = running.get(key) ?? work(...args).finally(() => running.delete(key));
    running.set(key, started);
    return started;
  };
}
