import { createDesktopApi } from "../shared/bridge.ts";

/** A web page shown inside one of ours. */
export type EmbeddedView = ReturnType<NonNullable<NonNullable<Window["hostBridge"]>["embedView"]>>;

/** The core, as pages reach it. In the developer tools it has the same name. */
export const desktopAPI = createDesktopApi(window.hostBridge!);

Object.defineProperty(window, "desktopAPI", { value: desktopAPI });
