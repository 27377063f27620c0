/** A little longer than the page's own fade. */
const FADE_MS = 320;

/** Takes the page's splash away, where it has one. It may fade for a moment, but the window under it gets the clicks. */
export function endSplash(): void {
  const splash = document.getElementById("boot-splash");
  if (!splash) return;
  splash.classList.add("is-hidden");
  const hasShown = getComputedStyle(splash).display !== "none";
  setTimeout(() => splash.remove(), hasShown ? FADE_MS : 0);
  // From the next frame on the window can be seen and used; measurements look for it.
  requestAnimationFrame(() => requestAnimationFrame(() => performance.mark("usable")));
}
