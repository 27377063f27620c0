import { createDesktopApi } from "../shared/bridge.ts";
import { mountApp } from "./shell/mount.tsx";

mountApp(createDesktopApi(window.hostBridge!));
