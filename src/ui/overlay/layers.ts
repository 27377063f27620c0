// Which popovers and dialogs are open, one inside the other, and what closes them. Presses and keys are heard on the
// window in the capture phase: a press closes first, and the click that follows finds the page as it then is.
import { type MouseEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";

interface LayerOptions {
  /** A press on it is no outside press, so that its own click can close what it opened. */
  anchor?: Element;
  /** Covers the page: the keyboard stays inside, and losing the window's focus or a resize close nothing. */
  modal?: boolean;
  closeOnPress?: boolean;
  closeOnEscape?: boolean;
  /** A person's own scrolling outside closes it; what scrolls by itself never does. */
  closeOnScroll?: boolean;
  onClose(): void;
}

const stop = (event: MouseEvent) => event.stopPropagation();

/** Keeps clicks in a layer from the components that rendered it: a row must not open because its menu was used. */
export const insideOnly = { onClick: stop, onDoubleClick: stop, onContextMenu: stop };

interface Layer {
  box: HTMLElement;
  parent?: Layer;
  options(): LayerOptions;
}

const open: Layer[] = [];
const listening = new Map<Window, AbortController>();

function holds(layer: Layer, target: Node): boolean {
  return (
    layer.box.contains(target) ||
    Boolean(layer.options().anchor?.contains(target)) ||
    open.some((child) => child.parent === layer && holds(child, target))
  );
}

const isLeaf = (layer: Layer) => !open.some((other) => other.parent === layer);

function closeAll(layers: Layer[]) {
  for (const layer of layers) layer.options().onClose();
}

const focusable = "a[href], button, input, select, textarea, iframe, [tabindex], [contenteditable=true]";

function stepsInside(box: HTMLElement): HTMLElement[] {
  return Array.from(box.querySelectorAll<HTMLElement>(focusable)).filter(
    (element) => element.tabIndex >= 0 && !element.matches(":disabled") && element.checkVisibility(),
  );
}

/** Lets Tab go round inside the layer that has the focus, or else inside the dialog on top. */
function keepFocusInside(event: KeyboardEvent, here: Layer[]) {
  const active = (event.view as Window).document.activeElement;
  const layer = here.findLast((one) => one.box.contains(active)) ?? here.findLast((one) => one.options().modal);
  if (!layer) return;
  const steps = stepsInside(layer.box);
  const at = steps.indexOf(active as HTMLElement);
  const leaves = event.shiftKey ? at <= 0 : at === steps.length - 1;
  if (!leaves && layer.box.contains(active)) return;
  event.preventDefault();
  (steps.at(event.shiftKey ? -1 : 0) ?? layer.box).focus();
}

function listen(view: Window) {
  const controller = new AbortController();
  listening.set(view, controller);
  const { signal } = controller;
  const here = () => open.filter((layer) => layer.box.ownerDocument.defaultView === view);
  const outside = (event: Event) => here().filter((layer) => !holds(layer, event.target as Node));

  view.addEventListener(
    "mousedown",
    (event) => closeAll(outside(event).filter((layer) => layer.options().closeOnPress !== false)),
    { capture: true, signal },
  );
  for (const type of ["wheel", "touchmove"]) {
    view.addEventListener(type, (event) => closeAll(outside(event).filter((layer) => layer.options().closeOnScroll)), {
      capture: true,
      passive: true,
      signal,
    });
  }
  view.addEventListener(
    "keydown",
    (event) => {
      if (event.isComposing) return;
      if (event.key === "Tab") keepFocusInside(event, here());
      if (event.key !== "Escape") return;
      const leaves = here().filter(isLeaf);
      if (leaves.length === 0) return;
      event.preventDefault();
      event.stopPropagation();
      closeAll(leaves.filter((layer) => layer.options().closeOnEscape !== false));
    },
    { capture: true, signal },
  );
  for (const type of ["blur", "resize"]) {
    view.addEventListener(type, () => closeAll(here().filter((layer) => !layer.options().modal)), { signal });
  }
}

function add(layer: Layer): () => void {
  const view = layer.box.ownerDocument.defaultView!;
  const { anchor, modal } = layer.options();
  // A dialog belongs to whatever it covers, a popover to the layer that its anchor stands in.
  layer.parent = modal
    ? open.at(-1)
    : open.findLast((other) => (anchor ? other.box.contains(anchor) : other.options().modal));
  open.push(layer);
  if (!listening.has(view)) listen(view);
  return () => {
    open.splice(open.indexOf(layer), 1);
    for (const other of open) if (other.parent === layer) other.parent = layer.parent;
    if (open.some((other) => other.box.ownerDocument.defaultView === view)) return;
    listening.get(view)?.abort();
    listening.delete(view);
  };
}

/**
 * Makes the referenced box a layer for as long as the component lives. The focus goes inside, unless something in it
 * took it already, and returns to where it was.
 */
export function useLayer(box: RefObject<HTMLElement | null>, options: LayerOptions, takeFocus = true): void {
  const latest = useRef(options);
  useEffect(() => {
    latest.current = options;
  });
  const page = options.anchor?.ownerDocument ?? document;
  const [before] = useState(() => page.activeElement);

  useLayoutEffect(() => {
    const element = box.current!;
    const remove = add({ box: element, options: () => latest.current });
    if (takeFocus && !element.contains(page.activeElement)) element.focus({ preventScroll: true });
    return () => {
      remove();
      // Only once the box is gone: React's strict mode runs this for boxes that stay, too.
      queueMicrotask(() => {
        const lost = !page.activeElement || page.activeElement === page.body;
        if (lost && !element.isConnected && before instanceof HTMLElement) before.focus({ preventScroll: true });
      });
    };
  }, [box, before, page, takeFocus]);
}
