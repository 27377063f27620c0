import { useApp } from "../app.ts";
import { MainWindow } from "./MainWindow.tsx";
import "./shell.css";

/** What fills the page of a window, by its kind. */
export function Root() {
  const { mode } = useApp();
  if (mode.kind === "main") return <MainWindow />;
  return <div className="window" />;
}
