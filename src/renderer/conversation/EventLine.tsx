/*
 * Gives each reported event its line. Errors are sorted out first, then reasoning, web searches
 * and tool calls go to components of their own, and whatever is left gets an icon by category and
 * its title. Apart from failures, all of them end in a `WorkLine`.
 */
import {
  CircleAlert,
  FoldVertical,
  Globe,
  Info,
  Lightbulb,
  type LucideIcon,
  MessageCircleQuestionMark,
  ScanSearch,
  Waypoints,
  Wrench,
} from "lucide-react";
import { asRecord, asString, parseJson } from "../../shared/loose.ts";
import { cutText, toOneLine } from "../../shared/text.ts";
import type { ActivityEntry } from "../../shared/timeline/entries.ts";
import type { EventItem } from "../../shared/timeline/items.ts";
import { searchQueryUrl } from "../../shared/urls.ts";
import { Badge, Markdown } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { WorkLine } from "./WorkLine.tsx";

const icons: Record<string, LucideIcon> = {
  context_compaction: FoldVertical,
  review: ScanSearch,
  user_input_request: MessageCircleQuestionMark,
};

/** Anything the agent reports that is neither a command nor a changed file. */
export function EventLine({ item: { entry, tsMs } }: { item: EventItem }) {
  // Tone goes before category: a tool call with the tone "error" is shown as a failure, not as a
  // call.
  if (entry.tone === "error") return <Failure text={entry.title} />;
  const ms = Date.parse(entry.ts) - tsMs;
  switch (entry.category) {
    case "reasoning":
      return <Thought text={entry.title} ms={ms} />;
    case "web_search":
      return <Search entry={entry} />;
    case "tool_call":
      return <ToolCall entry={entry} ms={ms} />;
  }
  const { category = "", title, detail, tone } = entry;
  // An exact category wins over the prefix, and `Info` takes the rest.
  const Icon = icons[category] ?? (category.startsWith("orchestration_") ? Waypoints : Info);
  const exchange = category === "user_input_request" && detail && toOneLine(detail);
  // Without the tone "success" the detail is still the question: "Which port?" reads "Asked: Which
  // port?".
  const heading = tone === "success" ? title : "Asked";
  return <WorkLine icon={<Icon />} title={exchange ? `${heading}: ${exchange}` : title} ms={ms} />;
}

/** Providers tell of failures in JSON, in which one sentence is for people. */
const readFailure = (text: string): string =>
  text.replace(/\{.*\}/s, (json) => {
    // The match runs from the first brace to the last, over line breaks too, and the text around
    // it stays: `Error 400: {"error":{"message":"Too long"}}` becomes "Error 400: Too long". If no
    // sentence is found, the JSON is left as it was.
    const reply = asRecord(parseJson(json));
    return asString(asRecord(reply?.error)?.message) ?? asString(reply?.message) ?? asString(reply?.detail) ?? json;
  });

function Failure({ text }: { text: string }) {
  return (
    <div className="failure">
      <CircleAlert />
      <p>{readFailure(text)}</p>
    </div>
  );
}

/** More doesn't fit into a line. */
const lineLength = 100;

function Thought({ text, ms }: { text: string; ms: number }) {
  const [first = ""] = text.split("\n", 1);
  // A first line of 40 characters stands whole in the heading, so only what follows goes below.
  // One of 130 is cut there, so the body repeats the full text.
  const rest = first.length > lineLength ? text : text.slice(first.length).trim();
  return (
    <WorkLine icon={<Lightbulb />} title={cutText(first, lineLength)} ms={ms}>
      {rest && <Markdown content={rest} className="work-thought" />}
    </WorkLine>
  );
}

function Search({ entry }: { entry: ActivityEntry }) {
  const { panes } = useApp();
  // Without a query the title serves, less its prefix; if nothing remains, the words "web search"
  // do.
  const query = entry.query ?? (entry.title.replace(/^Web search:\s*/i, "").trim() || "web search");
  const url = searchQueryUrl(query);
  const link = url && (
    <a
      href={url}
      onClick={(event) => {
        // Otherwise the link would load in the app's own window.
        event.preventDefault();
        void panes.openExternal(url);
      }}
    >
      {query}
    </a>
  );
  return <WorkLine icon={<Globe />} title={<>Searched the web for {link ?? <q>{query}</q>}</>} />;
}

function ToolCall({ entry, ms }: { entry: ActivityEntry; ms: number }) {
  return (
    <WorkLine
      icon={<Wrench />}
      title={
        entry.command ? (
          <>
            Called <code>{entry.command}</code>
          </>
        ) : (
          entry.title
        )
      }
      extra={entry.status === "failed" && <Badge tone="bad">failed</Badge>}
      ms={ms}
    />
  );
}
