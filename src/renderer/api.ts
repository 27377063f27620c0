import { createDesktopApi } from "../shared/bridge.ts";

/** The core, as pages reach it. In the developer tools it has the same name. */
export const desktopAPI = createDesktopApi(window.hostBridge!);

Object.defineProperty(window, "desktopAPI", { value: desktopAPI });
