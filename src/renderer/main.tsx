import type { MainPageData } from "../shared/pages.ts";
import { desktopAPI } from "./api.ts";
import { mountApp } from "./shell/mount.tsx";

const data = JSON.parse(document.getElementById("data")!.textContent!) as Partial<MainPageData>;
mountApp(desktopAPI, localStorage, data.settings && (data as MainPageData));
