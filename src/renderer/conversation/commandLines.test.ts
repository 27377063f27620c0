/*
 * Pins down which shell commands `isCheck` counts as checks, with one list that it must keep whole
 * and one that it must drop.
 */
import { expect, test } from "vitest";
import { isCheck } from "./CommandLines.tsx";

test("only tests and the like pass or fail", () => {
  const pick = (commands: string[]) => commands.filter((command) => isCheck({ command } as never));
  const checks = [
    "npm test",
    "npm run build && npx tsc --noEmit",
    "pytest -q",
    "./gradlew test",
    "go test ./...",
    "cd a; make check",
  ];
  expect(pick(checks)).toEqual(checks);
  // Some of these contain "test", but not as what is run.
  const others = [
    "git add tests",
    "git commit -m 'Add tests'",
    "mkdir test",
    "npm run build",
    "npm install",
    "git checkout x",
    "echo npm test",
  ];
  expect(pick(others)).toEqual([]);
});
