import { type BrowserPageData, NAVIGATE } from "../../../shared/pages.ts";
import { mountPage, readPageData } from "../mountPage.tsx";
import { Browser } from "./Browser.tsx";
import { createNavigation } from "./navigation.ts";

const { theme, url } = readPageData<BrowserPageData>();
const navigation = createNavigation(url);
// The core asks for it as soon as the page has loaded.
Object.defineProperty(window, NAVIGATE, { value: navigation.go });
mountPage(<Browser theme={theme} navigation={navigation} />);
