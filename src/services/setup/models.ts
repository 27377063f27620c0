/*
 * Collects the model names that can be offered for each harness, in three ways. Codex is asked
 * through a client, OpenCode's printed list is compared with the known suggestions, and Gemini and
 * Cursor offer what their adapter knows once their health check passes. Each way answers undefined
 * when it has nothing to offer, and `getAvailableModels` leaves that harness out.
 */
import { getHarnessModelSuggestions } from "../../shared/harness/lookups.ts";
import type { AvailableModels, HarnessId } from "../../shared/records/index.ts";
import { stripAnsi } from "../../shared/terminalText.ts";
import { getPtyHarnessAdapter } from "../agent/harness/definitions.ts";
import { ANSWER_MS, PROBE_MS, type SetupContext } from "./context.ts";
import { openCodeProgram } from "./openCodeAccount.ts";

/**
 * Paths that count for one request. Those for Gemini and Cursor go before the saved override; that
 * for OpenCode is handed to its adapter as it is.
 */
export interface BinaryOverrides {
  opencodeBinaryOverride?: string;
  geminiBinaryOverride?: string;
  cursorBinaryOverride?: string;
}

/** The models of every harness that answers. */
export async function getAvailableModels(
  context: SetupContext,
  { opencodeBinaryOverride, geminiBinaryOverride, cursorBinaryOverride }: BinaryOverrides = {},
): Promise<AvailableModels> {
  // The harnesses are asked one after another, so their waiting times add up.
  const lists: [HarnessId, string[] | undefined][] = [
    ["codex", await getCodexAvailableModels(context)],
    ["opencode", await getOpenCodeAvailableModels(context, opencodeBinaryOverride)],
    ["gemini", await getCatalogueModels(context, "gemini", geminiBinaryOverride)],
    ["cursor", await getCatalogueModels(context, "cursor", cursorBinaryOverride)],
  ];
  // An undefined or empty list removes the key itself; callers can take a present key as having at
  // least one model.
  return Object.fromEntries(lists.filter(([, models]) => models?.length));
}

function getCodexAvailableModels({ withCodex }: Pick<SetupContext, "withCodex">): Promise<string[] | undefined> {
  // A rejected request counts as no models. Without the catch, a Codex that can't start would cost
  // the caller the lists of the other harnesses too.
  return withCodex((client) => client.listAvailableModels(), ANSWER_MS).catch(() => undefined);
}

async function getOpenCodeAvailableModels(
  { runner }: Pick<SetupContext, "runner">,
  binaryOverride?: string,
): Promise<string[] | undefined> {
  const { code, stdout, stderr } = await runner.run(openCodeProgram(binaryOverride), ["models"], undefined, PROBE_MS);
  if (code !== 0) return undefined;
  // The output is only searched for known names, so a model that the suggestions lack is not
  // offered even if OpenCode prints it.
  const models = pickKnownModelsFromText(getHarnessModelSuggestions("opencode"), stdout || stderr);
  return models.length > 0 ? models : undefined;
}

/** Gemini and Cursor can't list their models: the catalogue's are offered once the program answers. */
async function getCatalogueModels(
  { repository }: Pick<SetupContext, "repository">,
  harnessId: "gemini" | "cursor",
  binaryOverride?: string,
): Promise<string[] | undefined> {
  const adapter = getPtyHarnessAdapter(harnessId);
  // An empty override counts as none and gives way to the saved one.
  const override = binaryOverride || repository.getSettings().harnessSettings[harnessId]?.binaryOverride;
  if (!adapter || !(await adapter.healthCheck(override)).ok) return undefined;
  return adapter.discoverAvailableModels();
}

/** Those known models that a program's output names, with or without OpenCode's own prefix. */
function pickKnownModelsFromText(knownModels: readonly string[], output: string): string[] {
  const text = stripAnsi(output).toLowerCase();
  // Case and the prefix don't matter for the search, but the answer keeps the catalogue's
  // spelling: "opencode/Abc" is found by "abc" in the output and returned as "opencode/Abc".
  return [...new Set(knownModels)].filter((model) => text.includes(model.toLowerCase().replace(/^opencode\//, "")));
}
