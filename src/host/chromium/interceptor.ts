import type { EventParams, Params, Session } from "./connection.ts";
import { judge, type WindowRules, withoutFrameRefusal } from "./guard.ts";
import { type Answer, ownOrigin, readPageFile } from "./pages.ts";
import type { Views } from "./views.ts";

/** Stops every document before it is asked for and again when it answers, and all that goes to our own address. */
export const interception: Params<"Fetch.enable"> = {
  patterns: [
    { urlPattern: `${ownOrigin}/*` },
    { urlPattern: "*", resourceType: "Document" },
    { urlPattern: "*", resourceType: "Document", requestStage: "Response" },
  ],
};

interface Interceptor {
  pagesDir: string;
  views: Views;
  rules(): WindowRules;
  readPage(url: string): Promise<Answer>;
}

type Paused = EventParams<"Fetch.requestPaused">;

/** Answers one stopped request of a window. */
export async function answerRequest(session: Session, paused: Paused, window: Interceptor): Promise<void> {
  if (paused.responseStatusCode !== undefined || paused.responseErrorReason)
    return showInFrame(session, paused, window);
  const { requestId, request, frameId } = paused;
  const isDocument = paused.resourceType === "Document";
  const { views } = window;
  const frame = views.frameOf(frameId);
  const verdict = judge(
    { url: request.url, isDocument, frame, isFirst: views.isFirst(frameId) },
    window.rules(),
    ownOrigin,
  );
  if (verdict === "refuse") {
    // "Aborted" leaves the old page standing; a frame shows the browser's own page for blocked ones.
    const errorReason = frame === "top" ? "Aborted" : "BlockedByClient";
    await session.send("Fetch.failRequest", { requestId, errorReason });
  } else if (verdict === "network") {
    if (isDocument) views.letThrough(frameId);
    await session.send("Fetch.continueRequest", { requestId });
  } else {
    const answer = verdict === "page" ? window.readPage(request.url) : readPageFile(window.pagesDir, request.url);
    const { status, headers, body } = await answer;
    await session.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: body.toString("base64"),
    });
  }
}

/** Sites may forbid being shown in a frame. An embedded view is a small browser, so that isn't meant for it. */
async function showInFrame(session: Session, paused: Paused, { views }: Interceptor): Promise<void> {
  const { requestId, responseStatusCode = 0, responseHeaders = [] } = paused;
  const isRedirect = responseStatusCode >= 300 && responseStatusCode < 400;
  const headers = views.frameOf(paused.frameId) === "view" && !isRedirect && withoutFrameRefusal(responseHeaders);
  if (!headers) return void (await session.send("Fetch.continueRequest", { requestId }));
  const { body, base64Encoded } = await session.send("Fetch.getResponseBody", { requestId });
  await session.send("Fetch.fulfillRequest", {
    requestId,
    responseCode: responseStatusCode,
    responseHeaders: headers,
    body: base64Encoded ? body : Buffer.from(body).toString("base64"),
  });
}
