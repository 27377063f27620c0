/*
 * Runs `transcribe` against a local HTTP server that plays the transcription service. Each test
 * starts with a fresh repository, a server on a free port and stubbed environment variables. A
 * test sets `answer` to script the reply and reads `received` to see what was sent. `ask` supplies
 * a valid clip, so a test names only the fields it is about.
 */
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TranscriptionRequest } from "../../shared/records/index.ts";
import { type TemporaryRepository, temporaryRepository } from "../store/testing.ts";
import { transcribe } from "./transcription.ts";

let store: TemporaryRepository;
let server: Server;
let answer: { status: number; body: string; reason?: string };
let received: { request: IncomingMessage; form: FormData } | undefined;

beforeEach(async () => {
  store = temporaryRepository();
  answer = { status: 200, body: JSON.stringify({ text: " Hello there \n", language: "english", duration: 1.5 }) };
  received = undefined;
  server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const headers = { "content-type": request.headers["content-type"]! };
    // Lets `Response` parse the multipart body. It needs the request's own content type, because
    // the boundary between the parts is written there.
    received = { request, form: await new Response(Buffer.concat(chunks), { headers }).formData() };
    response.writeHead(answer.status, answer.reason).end(answer.body);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // The port is known only once the server listens, as 0 lets the system choose one. The spaces
  // and extra slashes are there to be removed: the path checked in the first test has a single
  // slash after `/v1`.
  vi.stubEnv("OPENAI_BASE_URL", ` http://127.0.0.1:${(server.address() as AddressInfo).port}/v1// `);
  vi.stubEnv("OPENAI_API_KEY", "from-the-system");
});

afterEach(async () => {
  vi.unstubAllEnvs();
  server.close();
  await store.remove();
});

const clip = (type: string, text = "sound") => `data:${type};base64,${Buffer.from(text).toString("base64")}`;
const ask = (request: Partial<TranscriptionRequest> = {}) =>
  transcribe({ repository: store.repository }, { audioDataUrl: clip("audio/webm"), ...request });

test("sends the clip as a form and answers the text", async () => {
  // The capitals and the codec must vanish from the file's name and type, the spaces from the
  // language, and the blank prompt must leave no field in the form.
  const result = await ask({ audioDataUrl: clip("Audio/MP4;codecs=opus"), language: " en ", prompt: " " });
  expect(result).toEqual({ text: "Hello there", model: "whisper-1", language: "english", durationSeconds: 1.5 });
  const { request, form } = received!;
  expect([request.method, request.url]).toEqual(["POST", "/v1/audio/transcriptions"]);
  expect([...form.keys()]).toEqual(["file", "model", "language", "response_format"]);
  expect([form.get("model"), form.get("language"), form.get("response_format")]).toEqual([
    "whisper-1",
    "en",
    "verbose_json",
  ]);
  const file = form.get("file") as File;
  expect([file.name, file.type, await file.text()]).toEqual(["voice-input.mp4", "audio/mp4", "sound"]);
});

// The first clip names no media type and has a line break inside its base64, which the decoder
// skips. The second is percent-encoded, with `%C3%B6` as the two UTF-8 bytes of "ö".
test.each([
  ["data:;base64,c291\nbmQ=", "audio/webm", "sound"],
  ["DATA:audio/ogg,s%C3%B6und", "audio/ogg", "söund"],
])("reads %j", async (audioDataUrl, type, text) => {
  await ask({ audioDataUrl });
  const file = received?.form.get("file") as File;
  expect([file.type, await file.text()]).toEqual([type, text]);
});

test("takes the key of the project, else of the application, else of the system", async () => {
  const { id: projectId } = store.repository.createProject({ name: "p", path: store.userData });
  // Keys are added from the farthest place to the nearest and none is taken away, so each step
  // shows that the new one beats those still set.
  const key = async () => {
    await ask({ projectId });
    return received?.request.headers.authorization;
  };
  expect(await key()).toBe("Bearer from-the-system");
  store.repository.setSettings({ envVars: { OPENAI_API_KEY: " of-the-application " } });
  expect(await key()).toBe("Bearer of-the-application");
  store.repository.setProjectSettings({ projectId, envVars: { OPENAI_API_KEY: "of-the-project" } });
  expect(await key()).toBe("Bearer of-the-project");
});

test("says what went wrong, the clip's own faults first", async () => {
  // With the key blank throughout, the clip's errors can appear only if the clip is checked before
  // the key.
  vi.stubEnv("OPENAI_API_KEY", " ");
  await expect(ask({ audioDataUrl: "sound" })).rejects.toThrow("Invalid audio payload.");
  await expect(ask({ audioDataUrl: "data:audio/webm;base64, " })).rejects.toThrow("Audio payload is empty.");
  const limit = 25 * 1024 * 1024;
  const long = (bytes: number) => ask({ audioDataUrl: clip("audio/webm", "a".repeat(bytes)) });
  await expect(long(limit + 1)).rejects.toThrow("Audio recording is too large. Keep clips under 25 MB.");
  // A clip of exactly the limit passes the size check and gets as far as the missing key.
  await expect(long(limit)).rejects.toThrow("OPENAI_API_KEY is required for voice transcription.");
  vi.stubEnv("OPENAI_API_KEY", "key");
  answer = { status: 429, body: "x".repeat(900) };
  // An `Error` object makes `toThrow` compare the whole message, where a string would match a part
  // of it. That is what proves the cut from 900 to 800 characters.
  await expect(ask()).rejects.toThrow(new Error(`Transcription failed (429): ${"x".repeat(800)}`));
  answer = { status: 503, body: "", reason: "Busy" };
  await expect(ask()).rejects.toThrow(new Error("Transcription failed (503): Busy"));
  answer = { status: 200, body: '{"text":"  "}' };
  await expect(ask()).rejects.toThrow("Transcription returned no text.");
  server.closeAllConnections();
  await new Promise((resolve) => server.close(resolve));
  // The lookahead refuses a message that ends in the bare "fetch failed", so the reason must come
  // from the error's cause.
  await expect(ask()).rejects.toThrow(/can't be reached: (?!fetch failed)./);
});
