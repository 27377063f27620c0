import { createContext, useContext } from "react";

/** What rows need to know of the thread that they stand in. */
export interface Surroundings {
  threadId: string;
  projectPath: string;
  canFork: boolean;
}

const SurroundingsContext = createContext<Surroundings>({ threadId: "", projectPath: "", canFork: false });
export const SurroundingsProvider = SurroundingsContext.Provider;
export const useSurroundings = () => useContext(SurroundingsContext);
