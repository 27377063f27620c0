/*
 * Tries the core as a whole: quitting, pairing a browser, and changes made over HTTP. Apart from
 * the first test, which runs the quitting stages alone, each starts the core on a fake host with a
 * real store and a real server on a free port. Requests go in through the page's API or through
 * fetch, and the results are read from the fake windows, the repository or the system. Each of
 * these tests waits for the server to be available before it goes on.
 */
import { createServer } from "node:net";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../test/support/repositories.ts";
import { quitInStages } from "./quit.ts";
import { startCore } from "./testing.ts";

test("no stage of quitting holds up the next, whether it fails or hangs", async () => {
  const done: string[] = [];
  const warnings: string[] = [];
  // 20 ms keep the hanging stage short. They also explain the message expected below: 20 / 1000
  // gives 0.02 s.
  const stage = (failure: string, run: () => unknown) => ({ failure, limitMs: 20, run });
  const stages = [
    stage("failing", () => {
      throw new Error("broken");
    }),
    stage("hanging", () => new Promise(() => {})),
    stage("working", () => done.push("worked")),
  ];
  // The failing stage throws before it returns any promise, and the hanging one never settles.
  // Both have to end as a warning, in order, for the third to get its turn.
  await quitInStages(stages, (message, error) => warnings.push(`${message}: ${error}`));
  expect(done).toEqual(["worked"]);
  expect(warnings).toEqual(["failing: Error: broken", "hanging: Error: It took longer than 0.02 s."]);
});

test("quitting ends actions, stops the web access and closes the database", async () => {
  const { api, host, repository } = startCore();
  const port = await freePort();
  await api.settings.set({ httpApi: { enabled: true, port } });
  // Polled, because a saved setting doesn't yet mean a listening server. Without the wait, the
  // refused connection at the end would prove nothing.
  await vi.waitFor(async () => expect((await api.settings.getHttpPairingStatus()).available).toBe(true));
  const { id: projectId } = repository.createProject({ name: "P", path: temporaryFolder() });
  // Sleeps far longer than the test takes, so its end can only come from quitting.
  const devCommands = [{ id: "sleep", name: "Sleep", command: "sleep 60" }];
  await api.projectSettings.set({ projectId, devCommands });
  const { pid } = await api.projectTerminal.start({ projectId });

  await host.quit();
  // Signal 0 changes nothing in a process, but throws when there is none with this id. The throw
  // shows that the action has ended.
  expect(() => process.kill(pid!, 0)).toThrow();
  await expect(fetch(`http://127.0.0.1:${port}/`)).rejects.toThrow();
  expect(() => repository.listProjects()).toThrow();
});

test("a browser that wants to pair gets its code shown, once, until it has used it", async () => {
  const { api, host } = startCore();
  const port = await freePort();
  await api.settings.set({ httpApi: { enabled: true, port } });
  await vi.waitFor(async () => expect((await api.settings.getHttpPairingStatus()).available).toBe(true));
  const address = `http://127.0.0.1:${port}`;
  // Only the first visit finds no code and creates one. The other two must neither replace it nor
  // load or show the window again.
  for (let visit = 0; visit < 3; visit++) await fetch(`${address}/__tamsel/bootstrap`);
  const window = host.created.at(-1)!;
  const { code } = await api.settings.getHttpPairingStatus();
  // The page's data is a function, called here to see what the window would get. The theme comes
  // from startCore.
  expect(window.loads.map((page) => "file" in page && page.data?.())).toEqual([{ theme: "midnight", code }]);
  // Two windows in all: the main page that startCore creates, and the one for pairing, which gets
  // no bridge.
  expect([host.created.length, window.shows.length, window.options.bridge]).toEqual([2, 1, false]);
  const body = JSON.stringify({ code });
  const headers = { "content-type": "application/json" };
  expect((await fetch(`${address}/api/pairing/exchange`, { method: "POST", headers, body })).status).toBe(200);
  expect(window.closed).toBe(true);
});

test("what a phone does to threads is told to the windows", async () => {
  const { api, page, repository } = startCore();
  const port = await freePort();
  const { httpApi } = await api.settings.set({ httpApi: { enabled: true, port } });
  await vi.waitFor(async () => expect((await api.settings.getHttpPairingStatus()).available).toBe(true));
  const { id: projectId } = repository.createProject({ name: "P", path: temporaryFolder() });
  const headers = { "content-type": "application/json", "x-tamsel-token": httpApi.token };
  const ask = async (method: string, path: string, body: object) => {
    const answer = await fetch(`http://127.0.0.1:${port}/api${path}`, { method, headers, body: JSON.stringify(body) });
    return (await answer.json()).thread;
  };
  // Counts from the start of the test, so 1, 2 and 3 show that each request is told exactly once.
  // There is no polling: the push has to be out by the time the answer has arrived.
  const told = () => page.pushes.filter(({ channel }) => channel === "threads:changed").length;

  const { id } = await ask("POST", "/threads", { projectId, title: "From the phone" });
  expect(told()).toBe(1);
  expect((await ask("PATCH", `/threads/${id}`, { title: "Renamed" })).title).toBe("Renamed");
  expect(told()).toBe(2);
  expect((await ask("POST", `/threads/${id}/archive`, { archived: true })).archivedAt).toBeTruthy();
  expect(told()).toBe(3);
});

/**
 * Port 0 lets the system pick a port, which is known only once the server listens.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  const { port } = server.address() as { port: number };
  // The port has to be given back before the caller's server can take it.
  await new Promise((resolve) => server.close(resolve));
  return port;
}
