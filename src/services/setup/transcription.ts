/*
 * Sends a recorded clip to the transcription endpoint and returns the recognised text with the
 * model used. The clip is decoded and measured first, then the key is looked up, and only then is
 * the form built and sent, so a faulty clip fails before any settings are read. Settings and
 * environment variables are read anew at each call, and nothing is kept between calls. Failures
 * reach the caller as thrown errors.
 */
import type {
  AppSettings,
  ProjectSettings,
  TranscriptionRequest,
  TranscriptionResult,
} from "../../shared/records/index.ts";

/**
 * Compared with the decoded bytes, not with the base64 text, which is about a third longer. A clip
 * of exactly this size is still accepted.
 */
const MAX_BYTES = 25 * 1024 * 1024;
const DEFAULT_MODEL = "whisper-1";
const MAX_ERROR_CHARS = 800;

export interface TranscriptionDependencies {
  repository: {
    getSettings(): Pick<AppSettings, "envVars">;
    getProjectSettings(projectId: string): Pick<ProjectSettings, "envVars">;
  };
}

/** Turns a recorded clip into text with OpenAI's transcription service. */
export async function transcribe(
  { repository }: TranscriptionDependencies,
  { audioDataUrl, model, language, prompt, projectId }: TranscriptionRequest,
): Promise<TranscriptionResult> {
  const clip = parseAudioDataUrl(audioDataUrl);
  if (clip.bytes.length > MAX_BYTES) throw new Error("Audio recording is too large. Keep clips under 25 MB.");

  // The nearest place that holds a key wins.
  const environments = [
    projectId ? repository.getProjectSettings(projectId).envVars : {},
    repository.getSettings().envVars,
    process.env,
  ];
  // Trimming comes before the search, so a blank key counts as absent: a project key of " " and an
  // application key of "abc" give "abc".
  const apiKey = environments.map((env) => env.OPENAI_API_KEY?.trim()).find(Boolean);
  if (!apiKey) throw new Error("OPENAI_API_KEY is required for voice transcription.");

  const usedModel = model?.trim() || DEFAULT_MODEL;
  // `audio/mp4` gives the file name `voice-input.mp4`; a type without a subtype falls back to
  // `webm`.
  const extension = clip.mediaType.split("/")[1] || "webm";
  const form = new FormData();
  form.append("file", new Blob([clip.bytes], { type: clip.mediaType }), `voice-input.${extension}`);
  form.append("model", usedModel);
  if (language?.trim()) form.append("language", language.trim());
  if (prompt?.trim()) form.append("prompt", prompt.trim());
  form.append("response_format", "verbose_json");

  // The headers leave out the content type on purpose: `fetch` derives it from the form, together
  // with the boundary that separates the parts.
  const response = await fetch(`${openAiApiBase()}/audio/transcriptions`, {
    method: "POST",
    headers: { Authorization: `Bearer ${apiKey}` },
    body: form,
  }).catch((error: Error) => {
    // "fetch failed" alone helps nobody; the cause names the address or at least the reason.
    const cause = error.cause as { message?: string; code?: string } | undefined;
    throw new Error(`The transcription service can't be reached: ${cause?.message || cause?.code || error.message}`);
  });
  if (!response.ok) {
    // An empty body falls through to the status text, so the message still carries a reason when
    // the server sent one there.
    const reason = (await response.text()).slice(0, MAX_ERROR_CHARS) || response.statusText;
    throw new Error(`Transcription failed (${response.status}): ${reason}`);
  }

  // Nothing in the answer is taken on its declared shape. Text that is missing, blank or no string
  // ends in the error below, while a language or duration of the wrong type is just left out of
  // the result.
  const answer = (await response.json()) as { text?: unknown; language?: unknown; duration?: unknown } | null;
  const text = typeof answer?.text === "string" ? answer.text.trim() : "";
  if (!text) throw new Error("Transcription returned no text.");
  return {
    text,
    model: usedModel,
    ...(typeof answer?.language === "string" && { language: answer.language }),
    ...(typeof answer?.duration === "number" && { durationSeconds: answer.duration }),
  };
}

/**
 * Gives the base without a slash at its end, since the caller adds one: `/v1//` becomes `/v1`. A
 * blank variable counts as unset.
 */
function openAiApiBase(): string {
  return process.env.OPENAI_BASE_URL?.trim().replace(/\/+$/, "") || "https://api.openai.com/v1";
}

/** Browsers record with parameters ("audio/webm;codecs=opus"); the service needs the bare type only. */
function parseAudioDataUrl(dataUrl: string): { mediaType: string; bytes: Buffer<ArrayBuffer> } {
  const url = dataUrl.trim();
  const comma = url.indexOf(",");
  if (comma < 0 || !/^data:/i.test(url)) throw new Error("Invalid audio payload.");
  const [mediaType = "", ...parameters] = url.slice("data:".length, comma).split(";");
  // Only the last parameter can mark base64: `audio/webm;codecs=opus;base64` splits into the type,
  // the codec and the mark. Without the mark the payload is read as percent-encoded text.
  const isBase64 = parameters.at(-1)?.trim().toLowerCase() === "base64";
  const payload = url.slice(comma + 1);
  const bytes = isBase64 ? Buffer.from(payload, "base64") : Buffer.from(decodeURIComponent(payload));
  if (bytes.length === 0) throw new Error("Audio payload is empty.");
  return { mediaType: mediaType.trim().toLowerCase() || "audio/webm", bytes };
}
