/*
 * Tests `UpdaterService` with a made-up release feed: what it offers, when it installs, and what
 * it answers with no installed version given. `facility` builds the feed around one fixed release
 * and logs downloads and installs in `calls`, so the tests can check their order.
 */
import { expect, test } from "vitest";
import { type UpdateFacility, UpdaterService } from "./updaterService.ts";

function facility(release: Awaited<ReturnType<UpdateFacility["check"]>>) {
  const calls: string[] = [];
  const done = (name: string) => calls.push(name);
  const given: UpdateFacility = {
    check: async () => release,
    download: async () => void done("download"),
    quitAndInstall: () => void done("install"),
  };
  return { given, calls };
}

// `v1.2.0` equals the installed `1.2.0` despite its prefix, so it is not offered. Empty notes are
// left out of the answer altogether.
test.each([
  [undefined, { available: false }],
  [{ version: "v1.2.0", notes: "same" }, { available: false }],
  [
    { version: "1.3.0", notes: "Faster" },
    { available: true, version: "1.3.0", notes: "Faster" },
  ],
  [
    { version: "1.3.0", notes: "" },
    { available: true, version: "1.3.0" },
  ],
])("offers %j only when it is newer", async (release, answer) => {
  const updater = new UpdaterService({ version: "1.2.0", facility: facility(release).given });
  expect(await updater.checkForUpdates()).toEqual(answer);
});

test("answers before it ends the application, and not at all when the download fails", async () => {
  const { given, calls } = facility({ version: "2.0.0" });
  const updater = new UpdaterService({ version: "1.2.0", facility: given });
  expect(await updater.applyUpdate()).toEqual({ ok: true });
  expect(calls).toEqual(["download"]);
  // The install is put off with `setImmediate`, so it has not run when the answer arrives; this
  // pause gives it time to.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(calls).toEqual(["download", "install"]);

  // The updater holds this same object, so it picks up the replaced method. The count then stays
  // at two, because a failed download must not schedule an install.
  given.download = () => Promise.reject(new Error("Feed unreachable"));
  await expect(updater.applyUpdate()).rejects.toThrow("Feed unreachable");
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(calls).toHaveLength(2);
});

test("a build that runs from its sources has no updates", async () => {
  const updater = new UpdaterService();
  expect(await updater.checkForUpdates()).toEqual({
    available: false,
    notes: "Auto-updates are disabled in development builds.",
  });
  expect(await updater.applyUpdate()).toEqual({ ok: false });
});
