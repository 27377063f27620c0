// The agent options that a person can choose for a thread, each with its list.
import { Gauge, Globe, Hand, Map as MapIcon, Shield } from "lucide-react";
import type { ReactNode } from "react";
import {
  approvalPolicyOptions,
  collaborationModeOptions,
  type OptionChoice,
  reasoningEffortOptions,
  sandboxModeOptions,
  webSearchModeOptions,
} from "../../shared/harness/options.ts";
import type { ComposerOptions, HarnessCapability } from "../../shared/records/index.ts";
import { modifierWord } from "../input/platform.ts";

/**
 * One entry serves three places in the toolbar: the button in the row, the list it opens, and the
 * line in the last menu when the button has no room.
 */
export interface AgentOption {
  /**
   * Names the field of the composer options that a choice is written to. The toolbar also uses it
   * to tell open menus and buttons apart, so no two options may share a key.
   */
  key: "modelReasoningEffort" | "collaborationMode" | "sandboxMode" | "webSearchMode" | "approvalPolicy";
  /**
   * A harness without this capability doesn't get the option at all, neither in the row nor in the
   * last menu.
   */
  capability: HarnessCapability;
  icon: ReactNode;
  title: string;
  description: string;
  /**
   * Text for the tooltip only; adding it here binds no key.
   */
  shortcut?: string;
  /** For assistive technology. */
  label: string;
  /**
   * A choice is found by its `value`, and the list shows them in this order. The keys of
   * `meanings` must be the same values, or the explanation is missing from the menu.
   */
  choices: readonly OptionChoice[];
  /** What a choice means, where its name alone doesn't say it. */
  meanings?: Record<string, string>;
}

/** In the order in which the toolbar shows them; the last ones give way first when it is narrow. */
export const toolbarOptions: readonly AgentOption[] = [
  {
    key: "modelReasoningEffort",
    capability: "reasoning_effort",
    icon: <Gauge />,
    title: "Reasoning Effort",
    description: "Set how deeply the model reasons.",
    label: "Choose reasoning effort",
    choices: reasoningEffortOptions,
  },
  {
    key: "collaborationMode",
    capability: "collaboration_mode",
    icon: <MapIcon />,
    title: "Collaboration Mode",
    description: "Switch between coding and plan workflows.",
    shortcut: `${modifierWord}+Shift+P sets Plan mode`,
    label: "Choose collaboration mode",
    choices: collaborationModeOptions,
    meanings: { coding: "Changes files right away", plan: "Proposes a plan first" },
  },
  {
    key: "sandboxMode",
    capability: "sandbox",
    icon: <Shield />,
    title: "Sandbox Mode",
    description: "Control filesystem and command isolation.",
    label: "Choose sandbox mode",
    choices: sandboxModeOptions,
    meanings: {
      "read-only": "Looks, but changes nothing",
      "workspace-write": "Changes files of this project",
      "danger-full-access": "Reaches everything on this computer",
    },
  },
  {
    key: "webSearchMode",
    capability: "web_search",
    icon: <Globe />,
    title: "Web Search",
    description: "Choose what the agent may look up on the web.",
    label: "Choose web search mode",
    choices: webSearchModeOptions,
    meanings: { disabled: "No web search", cached: "Stored copies of pages", live: "Pages as they are now" },
  },
];

/**
 * Kept out of `toolbarOptions` so that it never takes room in the row: the toolbar puts it into
 * the last menu at every width.
 */
export const approvalOption: AgentOption = {
  key: "approvalPolicy",
  capability: "approval_policy",
  icon: <Hand />,
  title: "Approval",
  description: "Choose when the agent asks before it acts.",
  label: "Choose approval policy",
  choices: approvalPolicyOptions,
  meanings: {
    never: "Does what the sandbox allows, and never asks",
    "on-request": "Asks when it needs more than the sandbox allows",
    "on-failure": "Asks when the sandbox has stopped a command",
    untrusted: "Asks before all but harmless commands",
  },
};

/**
 * Gives an empty string when the option isn't set or holds a value outside its choices, and the
 * button then shows its icon without text.
 */
export const chosenLabel = ({ key, choices }: AgentOption, options: ComposerOptions): string =>
  choices.find(({ value }) => value === options[key])?.label ?? "";
