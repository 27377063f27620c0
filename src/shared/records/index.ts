export type * from "./git.ts";
export type * from "./harness.ts";
export type * from "./orchestration.ts";
export type * from "./project.ts";
export type * from "./session.ts";
export type * from "./settings.ts";
export type * from "./setup.ts";
export type * from "./thread.ts";
