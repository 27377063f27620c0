/*
 * Holds the catalogue's data to its rules, then checks the lookups and option functions that build
 * on it. Several expectations are fixed figures taken from the tables, so adding or removing a
 * model means changing the counts here as well. The option tests follow a value from what was
 * given, through the defaults, to the keys by which two sets of options are compared.
 */
import { describe, expect, test } from "vitest";
import { defaultAppSettings } from "../defaults.ts";
import { HARNESS_DESCRIPTORS } from "./catalogue.ts";
import {
  buildModelGroupIndex,
  cursorModelSupportsFastMode,
  describeModel,
  getHarnessModelSuggestions,
  harnessIdList,
  harnessOrder,
  modelDisplayName,
  resolveHarnessId,
} from "./lookups.ts";
import { modelDescriptions } from "./modelDescriptions.ts";
import {
  codexThreadOptionsKey,
  composerOptionsKey,
  getDefaultComposerOptions,
  normalizeCodexThreadOptions,
} from "./options.ts";
import { resolveModelProvider } from "./providers.ts";

/**
 * An unknown harness id throws here, but an unknown group id comes back as undefined in spite of
 * the `!`.
 */
const groupOf = (harnessId: string, id: string) =>
  HARNESS_DESCRIPTORS.find((entry) => entry.id === harnessId)!.modelGroups.find((group) => group.id === id)!;

describe("catalogue", () => {
  test("each harness lists each value and each label once, and its default model opens its first group", () => {
    // Models per harness, in the order of the descriptors.
    expect(harnessIdList.map((id) => getHarnessModelSuggestions(id).length)).toEqual([4, 42, 5, 22]);
    for (const { id, modelGroups, defaultOptions } of HARNESS_DESCRIPTORS) {
      const entries = modelGroups.flatMap((group) => group.models);
      // A set drops repeats, so a smaller size betrays a duplicate; the second argument names the
      // harness in the failure.
      expect(new Set(entries.map((entry) => entry.value)).size, id).toBe(entries.length);
      expect(new Set(entries.map((entry) => entry.label.toLowerCase())).size, id).toBe(entries.length);
      expect(defaultOptions.model).toBe(modelGroups[0]!.defaultModel);
      for (const { defaultModel, models } of modelGroups)
        if (defaultModel) expect(models.map((entry) => entry.value)).toContain(defaultModel);
    }
  });

  test("only the known models go without a description", () => {
    const all = new Set(harnessIdList.flatMap(getHarnessModelSuggestions));
    // Descriptions without a listed model: `grok-4-fast` is reached only as the fast variant of
    // `grok-4`.
    expect(Object.keys(modelDescriptions).filter((value) => !all.has(value))).toEqual(["gpt-5", "grok-4-fast"]);
    // A model without a description gets its own value back, which is how the twelve are found.
    expect([...all].filter((value) => describeModel(value) === value)).toHaveLength(12);
  });

  // The group id alone doesn't decide: `xai` leads to two different providers, and an unknown
  // maker in `vertex_oss` falls back to `open-models`.
  test.each([
    ["opencode", "xai", "opencode/gpt-5.3-codex", "openai"],
    ["cursor", "xai", "grok-code", "xai"],
    ["opencode", "vertex_oss", "google-vertex/qwen/qwen3-235b-a22b-instruct-2507-maas", "qwen"],
    ["opencode", "vertex_oss", "google-vertex/meta/llama-3.3-70b-instruct-maas", "meta"],
    ["opencode", "vertex_oss", "google-vertex/other/model", "open-models"],
  ])("%s %s %s comes from %s", (harness, group, value, provider) => {
    expect(resolveModelProvider(groupOf(harness, group), value).id).toBe(provider);
  });

  test("lookups", () => {
    expect(resolveModelProvider({ id: "new", label: "New" }, "x").order).toBeGreaterThan(11);
    // A variant is not itself a model with a variant. "constructor" is a name that plain objects
    // inherit, so a bare index into the table would find something.
    expect(["grok-4", "grok-4-fast", "constructor", "", undefined].map(cursorModelSupportsFastMode)).toEqual([
      true,
      false,
      false,
      false,
      false,
    ]);
    expect(modelDisplayName("opencode", "google-vertex/gemini-2.5-pro")).toBe("Gemini 2.5 Pro (Vertex)");
    expect(modelDisplayName("codex", "gpt-5-mini")).toBe("gpt-5-mini");
    expect(harnessOrder("other")).toBeGreaterThan(harnessOrder("cursor"));
    expect(resolveHarnessId({ provider: "gemini" })).toBe("gemini");
    const defaults = [...buildModelGroupIndex(HARNESS_DESCRIPTORS).get("cursor")!.values()].flatMap((group) =>
      group.models.filter((model) => model.isDefault).map((model) => model.id),
    );
    expect(defaults).toEqual(["cursor:cursor:auto"]);
  });
});

describe("agent options", () => {
  // Aliases such as "Codex-5.3-Spark" are replaced and blanks trimmed, but "GPT-5.4" keeps its
  // capitals.
  test.each([
    ["AUTO", "gpt-5.4"],
    [" gpt-5.3-codex ", "gpt-5.3-codex"],
    ["Codex-5.3-Spark", "gpt-5.3-codex-spark"],
    ["GPT-5.4", "GPT-5.4"],
    ["  ", "gpt-5.4"],
  ])("model %j becomes %j", (given, model) => {
    expect(normalizeCodexThreadOptions("/p", { model: given }).model).toBe(model);
  });

  test("invalid values take the defaults, and the keys see what matters only", () => {
    // `never` gets the wrong types past the compiler. The fast mode is a valid boolean, yet it too
    // must make no difference to Codex options.
    const odd = { sandboxMode: "READ-ONLY", networkAccessEnabled: "no", modelFastMode: true } as never;
    const plain = normalizeCodexThreadOptions("/p");
    expect(normalizeCodexThreadOptions("/p", odd)).toEqual(plain);
    expect(codexThreadOptionsKey({ ...plain, webSearchMode: "live" })).not.toBe(codexThreadOptionsKey(plain));
    // A blank model and a spelled-out default count as nothing chosen, so both sides give one key.
    expect(composerOptionsKey({})).toBe(composerOptionsKey({ model: " ", approvalPolicy: "on-request" }));
    expect(composerOptionsKey({ networkAccessEnabled: false })).not.toBe(composerOptionsKey({}));
  });

  test("untouched settings give each harness its own defaults; changed ones hold for every harness", () => {
    const fresh = harnessIdList.map((id) => getDefaultComposerOptions(defaultAppSettings, id));
    expect(fresh.map((options) => options.model)).toEqual([
      "gpt-5.4",
      "opencode/gpt-5.4-pro",
      "gemini-2.5-pro",
      "auto",
    ]);
    expect(fresh[1]!.collaborationMode).toBe("coding");
    // "gpt-next" is in no table and still holds for Codex. OpenCode keeps its own model and takes
    // over only the changed sandbox mode.
    const codexDefaults = { ...defaultAppSettings.codexDefaults, model: "gpt-next", sandboxMode: "read-only" as const };
    expect(getDefaultComposerOptions({ codexDefaults }, "codex").model).toBe("gpt-next");
    expect(getDefaultComposerOptions({ codexDefaults }, "opencode")).toMatchObject({
      model: "opencode/gpt-5.4-pro",
      sandboxMode: "read-only",
    });
  });
});
