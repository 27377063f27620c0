import { useEffect, useState } from "react";
import type { OpenThread } from "./OpenThread.tsx";

let loaded: typeof OpenThread | undefined;

/**
 * The component, whose code comes after the window's first view: with markdown it is a third of all there is. React's
 * own `lazy` would keep it back for 300 ms more.
 */
export function useOpenThread(): typeof OpenThread | undefined {
  const [component, setComponent] = useState(() => loaded);
  useEffect(() => {
    if (component) return;
    void import("./OpenThread.tsx").then((part) => {
      loaded = part.OpenThread;
      setComponent(() => loaded);
    });
  }, [component]);
  return component;
}
