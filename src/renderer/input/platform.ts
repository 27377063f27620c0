const platform = `${globalThis.navigator?.platform} ${globalThis.navigator?.userAgent}`.toLowerCase();

export const isMacOS = platform.includes("mac");

/** The key that shortcuts begin with, as tooltips name it. */
export const modifierWord = isMacOS ? "Cmd" : "Ctrl";
