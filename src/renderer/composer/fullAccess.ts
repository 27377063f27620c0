import { askConfirm } from "../../ui/index.ts";

const KEY = "vantorel.fullAccessAcknowledged";

function acknowledged(): boolean {
  try {
    return localStorage.getItem(KEY) === "1";
  } catch {
    return false;
  }
}

/** Asks once for the whole application before an agent may leave its sandbox. False: it has to stay inside. */
export async function confirmFullAccess(): Promise<boolean> {
  if (acknowledged()) return true;
  const agreed = await askConfirm({
    title: "Allow Full Access to Computer?",
    message:
      "This setting lets the agent run commands with very broad access on your machine. " +
      "Continue only if you trust this project and prompt.",
    confirmLabel: "Continue",
  });
  try {
    if (agreed) localStorage.setItem(KEY, "1");
  } catch {
    // The question comes again next time.
  }
  return agreed;
}
