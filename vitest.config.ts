import { defineConfig } from "vitest/config";

// "core" runs side by side; "windows" opens real browser windows, a few at a time.
export default defineConfig({
  test: {
    testTimeout: 20_000,
    hookTimeout: 30_000,
    projects: [
      { extends: true, test: { name: "core", include: ["src/**/*.test.{ts,tsx}"], maxWorkers: 6 } },
      {
        extends: true,
        test: {
          name: "windows",
          include: ["test/**/*.test.ts"],
          testTimeout: 90_000,
          hookTimeout: 90_000,
          maxWorkers: 3,
          // After the others: groups of different sizes can't run together.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
