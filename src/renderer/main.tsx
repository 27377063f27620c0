import type { MainPageData } from "../shared/pages.ts";
import { desktopAPI } from "./api.ts";
import { mountApp } from "./shell/mount.tsx";

// The interface's letters came with the style sheet and only have to be unpacked. Without them the first layout would
// look for others all over the system.
const letters = [...document.fonts].filter(({ family }) => family.includes("Space Grotesk"));
await Promise.allSettled(letters.map((face) => face.load()));

const data = JSON.parse(document.getElementById("data")!.textContent!) as Partial<MainPageData>;
mountApp(desktopAPI, localStorage, data.settings && (data as MainPageData));
