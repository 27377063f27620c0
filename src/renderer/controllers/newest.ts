/**
 * Answers can overtake each other. Hands an answer on unless one to a later request of the same key was there first.
 */
export function createNewest() {
  const taken = new Map<string, number>();
  let asked = 0;
  return async <Answer>(key: string, request: Promise<Answer>, take: (answer: Answer) => void): Promise<void> => {
    const turn = ++asked;
    const answer = await request;
    if (turn < (taken.get(key) ?? 0)) return;
    taken.set(key, turn);
    take(answer);
  };
}
