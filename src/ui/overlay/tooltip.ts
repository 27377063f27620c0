/*
 * Elements carry their tooltip text in one of two data attributes, and listeners on the document
 * find the nearest such element for a pointer or focus event. Showing and hiding share one box and
 * one set of variables: `show` records the target and its text, after a delay for hovering, and
 * the next animation frame measures the target and places the box. Scrolling and resizing ask for
 * a new placement, while a press or the window's blur hides it.
 */
import { formatTooltipText } from "../../shared/hotkeys.ts";
import "./tooltip.css";

export type TooltipSide = "below" | "above";

/** The attributes that give an element a tooltip: `<div {...tooltip("Sync", "Pull, then push")}>`. */
export function tooltip(title: string, description?: string, shortcut?: string, side: TooltipSide = "below") {
  // The attribute's name carries the side: `data-app-tooltip` asks for below,
  // `data-composer-tooltip` for above.
  const text = formatTooltipText(title, description, shortcut);
  return side === "below" ? { "data-app-tooltip": text } : { "data-composer-tooltip": text };
}

const hoverDelay = 500;
const hosts = "[data-app-tooltip], [data-composer-tooltip]";

/**
 * Serves every tooltip of a page with one element outside the component tree. Call once per window; the answer removes
 * it again.
 */
export function installTooltips(page: Document = document): () => void {
  const view = page.defaultView!;
  const box = page.createElement("div");
  box.className = "app-global-tooltip";
  box.setAttribute("role", "tooltip");
  box.setAttribute("aria-hidden", "true");
  page.body.append(box);

  let target: Element | undefined;
  let text = "";
  let side: TooltipSide = "below";
  let visible = false;
  let timer = 0;
  let frame = 0;
  // The platform's own tooltip must not show as well, so the title is taken off for the time.
  let taken: { element: Element; title: string } | undefined;
  /** Needs no words while the pointer stays on it. */
  let pressed: Element | null = null;

  // Tests against the `Element` of the page's own window, since nodes of another window fail
  // `instanceof` with this one's.
  const hostOf = (node: EventTarget | null) => (node instanceof view.Element ? node.closest(hosts) : null);

  function giveTitleBack() {
    // A title that was set on the element in the meantime wins over the one put aside.
    if (taken?.element.isConnected && !taken.element.hasAttribute("title")) {
      taken.element.setAttribute("title", taken.title);
    }
    taken = undefined;
  }

  function hide() {
    // A frame already requested still runs, but `place` then finds no target and hides again.
    view.clearTimeout(timer);
    giveTitleBack();
    target = undefined;
    visible = false;
    box.classList.remove("is-visible", "is-above", "is-below");
    box.setAttribute("aria-hidden", "true");
  }

  function show(host: Element | null, delay = 0) {
    const below = host?.getAttribute("data-app-tooltip")?.trim();
    const wanted = below || host?.getAttribute("data-composer-tooltip")?.trim();
    if (!host || !wanted) return hide();
    // Moving between the children of a host fires `mouseover` again. A visible tooltip stays as it
    // is; one still waiting starts its delay anew.
    if (host === target && wanted === text && visible) return;
    if (taken && taken.element !== host) giveTitleBack();
    const title = host.getAttribute("title");
    if (!taken && title) {
      taken = { element: host, title };
      host.removeAttribute("title");
    }
    view.clearTimeout(timer);
    target = host;
    text = wanted;
    side = below ? "below" : "above";
    if (delay > 0) timer = view.setTimeout(placeSoon, delay);
    else placeSoon();
  }

  function placeSoon() {
    // Several scroll or resize events before the next frame share one placement.
    frame ||= view.requestAnimationFrame(() => {
      frame = 0;
      place();
    });
  }

  function place() {
    const anchor = target?.isConnected ? target.getBoundingClientRect() : undefined;
    // A target that was removed, or that has no size because it isn't rendered, takes its tooltip
    // with it.
    if (!anchor || (anchor.width === 0 && anchor.height === 0)) return hide();
    let above = side === "above";
    // With the anchor's top at 60, a tooltip meant for above goes below, as fewer than 72 pixels
    // are free there.
    if (above && anchor.top < 72) above = false;
    else if (!above && view.innerHeight - anchor.bottom < 72) above = true;
    const [title, ...rest] = text.split("\n");
    const heading = page.createElement("strong");
    heading.textContent = title!;
    // Strings go in as text nodes, so markup in a tooltip's text is shown literally.
    box.replaceChildren(heading, ...rest.map((line) => `\n${line}`));
    const middle = Math.min(Math.max(anchor.left + anchor.width / 2, 16), view.innerWidth - 16);
    box.style.left = `${middle}px`;
    box.style.top = `${above ? anchor.top - 9 : anchor.bottom + 9}px`;
    // Near the window's edge the box moves in and only its arrow stays with the target.
    const half = box.offsetWidth / 2;
    // Reckons with a box centred on `middle`. At 200 wide with `middle` at 50, its left edge would
    // be at -50, so the shift is 8 + 50 = 58 to the right; an overflow at the right gives a
    // negative shift.
    const shift = Math.max(8 - (middle - half), 0) - Math.max(middle + half - (view.innerWidth - 8), 0);
    box.style.setProperty("--shift", `${shift}px`);
    box.classList.toggle("is-above", above);
    box.classList.toggle("is-below", !above);
    box.classList.add("is-visible");
    box.setAttribute("aria-hidden", "false");
    visible = true;
  }

  function leave(next: EventTarget | null) {
    // Moves within the target change nothing. Going straight to another host shows its tooltip
    // without the hover delay, and where there is no host, `show` hides.
    if (!target || (next instanceof view.Node && target.contains(next))) return;
    show(hostOf(next));
  }

  function hover({ target: node }: MouseEvent) {
    const host = hostOf(node);
    // Reaching another host, or a place without one, ends the silence after a press, so coming
    // back shows the tooltip again.
    if (host !== pressed) pressed = null;
    if (host && !pressed) show(host, hoverDelay);
  }

  // A press has found its control, and the focus that it brings asks for no words either.
  function press({ target: node }: MouseEvent) {
    pressed = hostOf(node);
    hide();
  }

  const listening = new view.AbortController();
  const { signal } = listening;
  page.addEventListener("mouseover", hover, { signal });
  page.addEventListener("mouseout", (event) => leave(event.relatedTarget), { signal });
  page.addEventListener("mousedown", press, { capture: true, signal });
  page.addEventListener(
    "focusin",
    (event) =>
      event.target instanceof view.Element && event.target.matches(":focus-visible") && show(hostOf(event.target)),
    { signal },
  );
  page.addEventListener("focusout", (event) => leave(event.relatedTarget), { signal });
  // Scroll events of inner elements don't bubble, so only the capture phase brings them to the
  // document.
  page.addEventListener("scroll", () => target && placeSoon(), { capture: true, passive: true, signal });
  view.addEventListener("resize", () => target && placeSoon(), { signal });
  view.addEventListener("blur", hide, { signal });

  return () => {
    // Listeners and the pending frame go first, so nothing can place the box after its removal;
    // `hide` then stops the timer and gives back a title still held.
    listening.abort();
    view.cancelAnimationFrame(frame);
    hide();
    box.remove();
  };
}
