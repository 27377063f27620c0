import { Copy, Minus, Square, X } from "lucide-react";
import { useEffect, useState } from "react";
import { IconButton } from "../../ui/index.ts";
import { desktopAPI } from "../api.ts";
import "./pages.css";

/** For windows without a title bar. Where the system draws one, the host has marked the page and they stay hidden. */
export function WindowButtons() {
  const { close, isMaximized, minimize, toggleMaximize } = desktopAPI.windowControls;
  const [{ maximized }, setState] = useState({ maximized: false });
  useEffect(() => {
    isMaximized().then(setState, () => {});
  }, [isMaximized]);
  return (
    <span className="window-buttons">
      <IconButton label="Minimize" onClick={() => void minimize().catch(() => {})}>
        <Minus />
      </IconButton>
      <IconButton label="Maximize or restore" onClick={() => void toggleMaximize().then(setState, () => {})}>
        {maximized ? <Copy /> : <Square />}
      </IconButton>
      <IconButton label="Close" onClick={() => void close().catch(() => {})}>
        <X />
      </IconButton>
    </span>
  );
}
