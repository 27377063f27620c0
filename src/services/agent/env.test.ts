/*
 * Checks which source wins when the application, a project and the fixed values name the same
 * variable, and which variables stay out of an agent's environment.
 */
import { afterEach, expect, test, vi } from "vitest";
import { temporaryRepository } from "../store/testing.ts";
import { buildGlobalEnv, buildThreadEnv } from "./env.ts";

// Stubbed variables would otherwise leak into later tests.
afterEach(() => vi.unstubAllEnvs());

test("a project's variables reach its agents and no others, and never displace the fixed ones", async () => {
  const { repository, remove } = temporaryRepository();
  vi.stubEnv("FROM_US", "ours");
  vi.stubEnv("SHARED", "ours");
  repository.setSettings({ envVars: { GLOBAL: "yes" } });
  const { id } = repository.createProject({ name: "App", path: "/app" });
  // SHARED collides with the application's own value and may win; the other two collide with fixed
  // values and must lose.
  const envVars = { SHARED: "project", TERM: "xterm", TAMSEL_THREAD_ID: "forged" };
  // A blank address is trimmed to nothing, so its variable is left out altogether.
  repository.setProjectSettings({ projectId: id, envVars, lastDetectedPreviewUrl: "  " });
  const env = buildThreadEnv(repository, "thread", id, "gemini");
  expect(env).toMatchObject({
    FROM_US: "ours",
    SHARED: "project",
    TERM: "dumb",
    NO_COLOR: "1",
    TAMSEL_THREAD_ID: "thread",
    TAMSEL_PROVIDER: "gemini",
    TAMSEL_PROJECT_ID: id,
  });
  expect(env).not.toHaveProperty("TAMSEL_PREVIEW_URL");
  expect(env).not.toHaveProperty("GLOBAL");
  expect(env.PATH?.split(":")[0]).toMatch(/codex/);
  repository.setLastDetectedPreviewUrl(id, " http://localhost:1 ");
  expect(buildThreadEnv(repository, "thread", id, "codex").TAMSEL_PREVIEW_URL).toBe("http://localhost:1");
  // SHARED is "ours" again, because the global environment reads no project settings.
  expect(buildGlobalEnv(repository)).toMatchObject({ GLOBAL: "yes", SHARED: "ours", TAMSEL_PROVIDER: "codex" });
  expect(() => buildThreadEnv(repository, "thread", "none", "codex")).toThrow("Project not found");
  await remove();
});
