import { type MouseEvent, memo, type ReactNode, useRef } from "react";
import ReactMarkdown, { type Components } from "react-markdown";
import remarkGfm from "remark-gfm";
import { safeLinkHref } from "../../shared/urls.ts";
import { classes } from "../controls/classes.ts";
import { CopyButton } from "./copy.tsx";
import { splitMarkdown, splitTable } from "./markdownBlocks.ts";
import "./markdown.css";

function CodeBlock({ children }: { children: ReactNode }) {
  const code = useRef<HTMLPreElement>(null);
  return (
    <div className="md-block">
      <pre ref={code}>{children}</pre>
      <CopyButton size="small" className="md-copy" label="Copy code" text={() => code.current?.textContent ?? ""} />
    </div>
  );
}

const components: Components = {
  a: ({ href, children }) => (
    <a href={href ?? "#"} target="_blank" rel="noreferrer">
      {children}
    </a>
  ),
  // Pages load nothing from the network on an agent's word: a picture becomes a link to it.
  img: ({ src, alt }) => (
    <a href={typeof src === "string" ? src : "#"} target="_blank" rel="noreferrer">
      {alt || src}
    </a>
  ),
  code: ({ className, children }) => {
    const text = String(children ?? "");
    if (!className && !text.includes("\n")) return <code>{children}</code>;
    return <code className="md-code">{text.replace(/\n$/, "")}</code>;
  },
  pre: ({ children }) => <CodeBlock>{children}</CodeBlock>,
  table: ({ children }) => (
    <div className="md-table">
      <table>{children}</table>
    </div>
  ),
};

const plugins = [remarkGfm];

interface MarkdownBlockProps {
  text: string;
  elements?: Components;
}

const MarkdownBlock = memo(function MarkdownBlock({ text, elements = components }: MarkdownBlockProps) {
  return (
    <ReactMarkdown remarkPlugins={plugins} components={elements} urlTransform={safeLinkHref}>
      {text}
    </ReactMarkdown>
  );
});

const firstRows: Components = { ...components, table: ({ children }) => children };
const laterRows: Components = { ...firstRows, thead: () => null };

/** One table, of which only the last rows are rendered anew while it grows. */
function Table({ pieces }: { pieces: string[] }) {
  return (
    <div className="md-table">
      <table>
        {pieces.map((text, index) => (
          <MarkdownBlock key={index} text={text} elements={index === 0 ? firstRows : laterRows} />
        ))}
      </table>
    </div>
  );
}

export interface MarkdownProps {
  content: string;
  /** Opens a web address. Without it links open as the browser opens them. */
  onOpenLink?(href: string): void;
  className?: string;
}

/** Text that an agent wrote. HTML in it stays text, and only web links lead anywhere. */
export const Markdown = memo(function Markdown({ content, onOpenLink, className }: MarkdownProps) {
  function openLink(event: MouseEvent) {
    const href = event.target instanceof Element && event.target.closest("a")?.getAttribute("href");
    if (!href || event.button > 1) return;
    if (href.startsWith("#")) event.preventDefault();
    else if (onOpenLink) {
      event.preventDefault();
      onOpenLink(href);
    }
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: hears the clicks of the links inside, which keys make too
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div className={classes("assistant-md", className)} onClick={openLink} onAuxClick={openLink}>
      {splitMarkdown(content).map((text, index) => {
        const rows = splitTable(text);
        return rows ? <Table key={index} pieces={rows} /> : <MarkdownBlock key={index} text={text} />;
      })}
    </div>
  );
});
