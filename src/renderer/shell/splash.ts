const MIN_VISIBLE_MS = 180;
/** A little longer than the page's own fade. */
const FADE_MS = 320;

/** Fades the page's splash out, where it has one; it has been there from the first paint. */
export function endSplash(): void {
  const splash = document.getElementById("boot-splash");
  if (!splash) return;
  setTimeout(
    () => {
      requestAnimationFrame(() => {
        splash.classList.add("is-hidden");
        // From here on the window can be used; measurements look for it.
        performance.mark("usable");
      });
      setTimeout(() => splash.remove(), FADE_MS);
    },
    Math.max(0, MIN_VISIBLE_MS - performance.now()),
  );
}
