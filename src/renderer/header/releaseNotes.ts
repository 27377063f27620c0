export { version } from "../../../package.json";

/** What changed for the people who use it, the newest version first. */
export const releaseNotes: readonly string[] = [
  "0.1.0: Run coding agents on your local projects: threads and sub-threads, plans and questions, project actions, a live preview and git in one window.",
];
