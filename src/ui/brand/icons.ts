import anthropic from "@lobehub/icons-static-svg/icons/anthropic.svg";
import cursor from "@lobehub/icons-static-svg/icons/cursor.svg";
import deepseek from "@lobehub/icons-static-svg/icons/deepseek.svg";
import gemini from "@lobehub/icons-static-svg/icons/gemini.svg";
import google from "@lobehub/icons-static-svg/icons/google.svg";
import meta from "@lobehub/icons-static-svg/icons/meta.svg";
import minimax from "@lobehub/icons-static-svg/icons/minimax.svg";
import moonshot from "@lobehub/icons-static-svg/icons/moonshot.svg";
import openai from "@lobehub/icons-static-svg/icons/openai.svg";
import opencode from "@lobehub/icons-static-svg/icons/opencode.svg";
import qwen from "@lobehub/icons-static-svg/icons/qwen.svg";
import vertexai from "@lobehub/icons-static-svg/icons/vertexai.svg";
import xai from "@lobehub/icons-static-svg/icons/xai.svg";
import zai from "@lobehub/icons-static-svg/icons/zai.svg";

/** By the icon key of a harness's badge. */
export const harnessBadgeIcons: Readonly<Record<string, string>> = { openai, opencode, google, gemini, cursor };

/** By the id of a model provider. */
export const providerIcons: Readonly<Record<string, string>> = {
  openai,
  anthropic,
  google,
  xai,
  deepseek,
  zai,
  moonshot,
  meta,
  qwen,
  minimax,
  "open-models": vertexai,
};
