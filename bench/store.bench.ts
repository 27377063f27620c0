/*
 * Times the store on a database with many short logs and a very long one: opening it, listing
 * threads, reading a page, and last appending. The threads are created through the repository,
 * which is then closed so that `fillLogs` can write the entries straight into the SQLite file. The
 * store is opened again on that file, and the reads are timed on this second repository. The
 * appends use a fresh store for each run and are set beside a plain loop of inserts and file
 * appends.
 */
import { randomUUID } from "node:crypto";
import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { Repository } from "../src/services/store/repository.ts";
import { temporaryRepository } from "../src/services/store/testing.ts";
import type { Report } from "./run.ts";

const THREADS = 5_000;
const LONG_LOG = 100_000;
const APPENDS = 10_000;
const TEXT = "An answer of ordinary length, as an agent writes it between two commands. ".repeat(5);

/**
 * For synchronous work only: a promise returned by `work` isn't awaited, so `appendThroughStore`
 * keeps its own clock.
 */
function time(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

function median(times: number[]): number {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!;
}

const repeated = (work: () => unknown) => median(Array.from({ length: 25 }, () => time(work)));

/** Logs as they grow in use: a prompt, then activity and answers. */
function fillLogs(userData: string, longThreadId: string): void {
  const database = new DatabaseSync(join(userData, "tamsel.db"));
  // `threads` is a condition placed into the SQL as it stands, while the count and the text are
  // bound. The remainder of n decides the role: of 40 entries, 1 and 21 are prompts, 20 and 40
  // answers, and the other 36 activity.
  const fill = (threads: string, entries: number) =>
    database
      .prepare(
        `WITH RECURSIVE entry(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM entry WHERE n < ?)
         INSERT INTO message_events (id, thread_id, role, content, ts, stream_seq)
         SELECT lower(hex(randomblob(16))), threads.id, CASE n % 20 WHEN 1 THEN 'user' WHEN 0 THEN 'assistant' ELSE 'system' END,
           ?, strftime('%Y-%m-%dT%H:%M:%fZ', 1.7e9 + abs(random() % 1000000), 'unixepoch'), n
         FROM entry, threads WHERE ${threads}`,
      )
      .run(entries, TEXT);
  database.exec("BEGIN");
  // The 5,000 ordinary threads get 40 entries each, 200,000 together; the long one gets 100,000 of
  // its own on top.
  fill(`id <> '${longThreadId}'`, 200_000 / THREADS);
  fill(`id = '${longThreadId}'`, LONG_LOG);
  database.exec("COMMIT");
  database.close();
}

async function appendThroughStore(repository: Repository, threadId: string): Promise<number> {
  const start = performance.now();
  for (let index = 0; index < APPENDS; index++) {
    repository.appendMessage({ threadId, role: "assistant", content: TEXT });
  }
  // The wait for pending file writes belongs to the measured time, because the bare loop also
  // writes its lines before its clock stops.
  await repository.flushPendingFileWrites();
  return performance.now() - start;
}

/** The same rows and lines by hand, with the database set up the same way. */
function appendBare(userData: string, threadId: string): number {
  const database = new DatabaseSync(join(userData, "tamsel.db"));
  database.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL");
  // Leaves the insert with nothing but its row to write. The trigger stays gone from this file, so
  // the function needs a database that nobody uses afterwards.
  database.exec("DROP TRIGGER message_events_last_message");
  const insert = database.prepare(
    "INSERT INTO message_events (id, thread_id, role, content, ts, stream_seq) VALUES (?, ?, 'assistant', ?, ?, ?)",
  );
  const file = join(userData, "bare.jsonl");
  // Opening the database and preparing the statement stay outside the clock; the loop alone is
  // timed.
  const elapsed = time(() => {
    for (let streamSeq = 1; streamSeq <= APPENDS; streamSeq++) {
      const id = randomUUID();
      const ts = new Date().toISOString();
      insert.run(id, threadId, TEXT, ts, streamSeq);
      appendFileSync(file, `${JSON.stringify({ id, threadId, role: "assistant", content: TEXT, ts, streamSeq })}\n`);
    }
  });
  database.close();
  return elapsed;
}

async function measureAppends(report: Report): Promise<void> {
  const store: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < 5; round++) {
    // Both ways take turns within a round, so that a machine growing slower or faster touches them
    // alike. Each run gets a new store, and no run pays for the rows of an earlier one.
    for (const times of [store, bare]) {
      const temporary = temporaryRepository();
      const { repository, userData } = temporary;
      const project = repository.createProject({ name: "Bench", path: "/bench" });
      const thread = repository.createThread({ projectId: project.id, title: "Bench" });
      if (times === store) times.push(await appendThroughStore(repository, thread.id));
      else {
        // The bare connection asks for an exclusive lock on the same file, so the store has to let
        // go of it first.
        await repository.close();
        times.push(appendBare(userData, thread.id));
        temporary.open();
      }
      await temporary.remove();
    }
  }
  const [value, baseline] = [median(store), median(bare)];
  // A bare median of 400 ms, for example, allows the store up to 600 ms.
  report({
    name: `append ${APPENDS} log entries, files written`,
    value,
    unit: "ms",
    comparedWith: "with bare SQLite and file appends",
    baseline,
    limit: "1.5 times that",
    ok: value <= 1.5 * baseline,
  });
}

export default async function measure(report: Report): Promise<void> {
  const temporary = temporaryRepository();
  const { repository, userData } = temporary;
  const project = repository.createProject({ name: "Bench", path: "/bench" });
  const createThread = (title: string) => repository.createThread({ projectId: project.id, title }).id;
  // Only the first id is kept: all these threads get logs of the same length, so one can stand for
  // them.
  const [short] = Array.from({ length: THREADS }, (_, index) => createThread(`Thread ${index}`));
  const long = createThread("A long one");
  await repository.close();
  fillLogs(userData, long);

  // The query is needed because SQLite puts off reading the file until a statement asks for
  // something.
  const bareOpening = time(() => {
    const database = new DatabaseSync(join(userData, "tamsel.db"));
    database.prepare("SELECT count(*) FROM workspaces").get();
    database.close();
  });
  let opened = repository;
  // `time` hands back only the duration, so the new repository leaves through `opened`. The first
  // one is closed by now and can't serve the reads.
  const opening = time(() => {
    opened = temporary.open();
  });
  report({
    name: "open the store",
    value: opening,
    unit: "ms",
    comparedWith: "to open the bare file",
    baseline: bareOpening,
    limit: "50 ms",
    ok: opening < 50,
  });

  // Has to come before the repeated runs, as the first listing after opening happens only once.
  const first = time(() => opened.listThreads());
  const listing = repeated(() => opened.listThreads());
  report({
    name: `list ${THREADS} threads with 200000 entries`,
    value: listing,
    unit: "ms",
    comparedWith: "the first time",
    baseline: first,
    limit: "10 ms",
    ok: listing < 10,
  });

  // Beside the thread with 40 entries this shows whether a page gets slower as its log grows.
  const page = repeated(() => opened.listMessages({ threadId: long }));
  report({
    name: `newest page of ${LONG_LOG} entries`,
    value: page,
    unit: "ms",
    comparedWith: "of 40 entries",
    baseline: repeated(() => opened.listMessages({ threadId: short! })),
    limit: "5 ms",
    ok: page < 5,
  });
  await temporary.remove();
  await measureAppends(report);
}
