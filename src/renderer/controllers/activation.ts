import { normalizeWebUrl } from "../../shared/urls.ts";
import type { App } from "../app.ts";

/**
 * Tells the core which project is open, so that its actions start and those of the last one stop, and loads what the
 * window shows of it. When several follow each other, only the last one takes effect.
 */
export function createActivation(app: App): (projectId: string | null) => Promise<void> {
  const { api, stores } = app;
  let latest = 0;

  /** The web-link window goes along: the same page opens again as the new project's own. */
  async function takeWebLinkWindow(projectId: string, isCurrent: () => boolean) {
    const links = stores.projects.of(projectId).settings?.webLinks ?? [];
    if (links.length === 0) return;
    const { open, url } = await api.projects.getWebLinkState();
    const link = open && url && links.find((one) => normalizeWebUrl(one.url) === normalizeWebUrl(url));
    if (!link || !isCurrent()) return;
    const project = stores.catalog.get().projects.find(({ id }) => id === projectId);
    await api.projects.openWebLink({ url: link.url, name: link.name, projectName: project?.name, focus: false });
  }

  return async (projectId) => {
    const turn = ++latest;
    const isCurrent = () => turn === latest;
    void app.report("Terminal switch failed: ", api.projectTerminal.setActiveProject({ projectId }));
    if (!projectId) return;
    const { load, git } = app;
    await app.report(
      "Load project failed: ",
      Promise.all([
        load.projectSettings(projectId),
        load.projectSkills(projectId),
        load.terminals(projectId),
        git.refresh(projectId),
      ]),
    );
    if (isCurrent()) await app.report("Web link auto-switch failed: ", takeWebLinkWindow(projectId, isCurrent));
  };
}
