import { type ReactNode, useEffect, useState } from "react";
import type { Theme } from "../../shared/records/index.ts";
import { AppIcon, applyTheme } from "../../ui/index.ts";
import { desktopAPI } from "../api.ts";
import { WindowButtons } from "./WindowButtons.tsx";

/** The top of a window that stands beside the main one. The page follows the theme from here. */
export function PageHeader({ title, theme, children }: { title: string; theme: Theme; children?: ReactNode }) {
  const [current, setCurrent] = useState(theme);
  useEffect(() => desktopAPI.settings.onChanged((settings) => setCurrent(settings.theme)), []);
  useEffect(() => applyTheme(current), [current]);
  return (
    <header className="page-header">
      <AppIcon theme={current} />
      <strong className="one-line" title={title}>
        {title}
      </strong>
      {children}
      <WindowButtons />
    </header>
  );
}
