import { isLightTheme } from "../../shared/defaults.ts";
import type { Theme } from "../../shared/records/index.ts";
import dark from "./vantorel.svg";
import light from "./vantorel-light.svg";

/** The application's icon, in its own colours on light themes. */
export function AppIcon({ theme, size = 22 }: { theme?: Theme; size?: number }) {
  return (
    <img src={isLightTheme(theme) ? light : dark} width={size} height={size} alt="Vantorel icon" draggable={false} />
  );
}
