/** Whether letters typed here belong to a text or a terminal, not to the window's shortcuts. */
export function isEditableTarget(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false;
  return (
    target.matches("input, textarea, select") ||
    (target instanceof HTMLElement && target.isContentEditable) ||
    target.closest("[contenteditable=true], [role=textbox], .xterm") !== null
  );
}
