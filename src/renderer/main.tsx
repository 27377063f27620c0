import { desktopAPI } from "./api.ts";
import { mountApp } from "./shell/mount.tsx";

mountApp(desktopAPI);
