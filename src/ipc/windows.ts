/*
 * Passes requests from the pages to the side windows, or to the very window that sent them. The
 * preview and code handlers wait until the window shows what was asked for and then answer ok. The
 * window controls take no payload: they work on the sender, which comes as the second argument.
 */
import { isAllowedWebLinkUrl } from "../shared/urls.ts";
import type { Handlers, Surroundings } from "./surroundings.ts";

/** The windows beside the main one, and the buttons of the window that asks. */
export function windowHandlers({
  host,
  windows,
}: Surroundings): Pick<Handlers, "preview" | "codePanel" | "windowControls"> {
  return {
    preview: {
      async openPopout(target) {
        await windows.preview.open(target);
        return { ok: true };
      },
      async navigate(target) {
        await windows.preview.navigate(target);
        return { ok: true };
      },
      closePopout() {
        windows.preview.close();
        return { ok: true };
      },
      async openExternal({ url }) {
        // Checked before the system gets to open it: a URL that the rule refuses is answered with
        // ok false and goes no further.
        if (!isAllowedWebLinkUrl(url)) return { ok: false };
        await host.openUrl(url);
        return { ok: true };
      },
      openDevTools: async () => ({ ok: await windows.preview.openDevTools() }),
    },

    codePanel: {
      async openPopout(project) {
        await windows.code.open(project?.projectId, project?.projectName);
        return { ok: true };
      },
      closePopout() {
        windows.code.close();
        return { ok: true };
      },
    },

    windowControls: {
      async minimize(_, sender) {
        // The window may have closed between sending the request and this call, so each control
        // looks first and answers ok false.
        if (sender.closed) return { ok: false };
        await sender.minimize();
        return { ok: true };
      },
      async toggleMaximize(_, sender) {
        if (sender.closed) return { ok: false, maximized: false };
        // Flips the present state, so a maximized window is restored. The state is then read again
        // for the answer, which tells what the window became and not what was asked of it.
        await sender.setMaximized(!(await sender.isMaximized()));
        return { ok: true, maximized: await sender.isMaximized() };
      },
      close(_, sender) {
        if (sender.closed) return { ok: false };
        sender.close();
        return { ok: true };
      },
      async isMaximized(_, sender) {
        if (sender.closed) return { ok: false, maximized: false };
        return { ok: true, maximized: await sender.isMaximized() };
      },
    },
  };
}
