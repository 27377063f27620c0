function parseWebUrl(text: string): URL | undefined {
  if (!URL.canParse(text)) return undefined;
  const url = new URL(text);
  return url.protocol === "http:" || url.protocol === "https:" ? url : undefined;
}

/** An http or https address. */
export const isAllowedWebLinkUrl = (text: string): boolean => parseWebUrl(text) !== undefined;

/** An address of a development server on this machine. */
export function isAllowedPreviewUrl(text: string): boolean {
  const host = parseWebUrl(text)?.hostname;
  return host === "localhost" || host === "127.0.0.1";
}

/** The address as a browser writes it; a text without a scheme gets "https://". Undefined when it is none. */
export function normalizeWebUrl(text: string): string | undefined {
  const trimmed = text.trim();
  if (!trimmed) return undefined;
  return parseWebUrl(/^https?:\/\//i.test(trimmed) ? trimmed : `https://${trimmed}`)?.href;
}

/** The target of a link that an agent wrote: web addresses only, everything else leads nowhere. */
export function safeLinkHref(href: string | null | undefined): string {
  return href && /^\s*https?:\/\//i.test(href) ? href : "#";
}

/** Where a web search's query leads when it looks like an address; a single word is no host name. */
export function searchQueryUrl(query: string): string | undefined {
  const text = query.trim();
  return /^https?:\/\//i.test(text) || /^[^\s/]*[.:][^\s/]/.test(text) ? normalizeWebUrl(text) : undefined;
}

/** Cookies and site data of web links, shared by all projects. */
export const WEB_LINK_PARTITION = "persist:tamsel-browser";

/** Cookies and site data of a project's preview, the same in the pane and in its own window. */
export function previewPartition(projectId: string | null | undefined): string {
  const slug = (projectId ?? "")
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, "-");
  return `persist:tamsel-preview-${slug || "default"}`;
}

/** The first address of a local development server in a piece of output, as it was printed. */
export function detectPreviewUrlFromOutput(text: string): string | undefined {
  return text.match(/\bhttps?:\/\/[^\s"'<>]*/gi)?.find(isAllowedPreviewUrl);
}

/** The address at which a known development server listens unless told otherwise. */
export function fallbackUrlFromCommand(command: string): string | undefined {
  const text = command.toLowerCase();
  return [
    ["vite", "http://127.0.0.1:5173"],
    ["next dev", "http://127.0.0.1:3000"],
    ["react-scripts start", "http://127.0.0.1:3000"],
    ["webpack serve", "http://127.0.0.1:8080"],
  ].find(([program]) => text.includes(program!))?.[1];
}
