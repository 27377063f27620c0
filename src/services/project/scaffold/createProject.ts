import { mkdir } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { asString } from "../../../shared/loose.ts";
import { isPlainFolderName, isProjectTemplateId } from "../../../shared/projectNames.ts";
import type { CreateInDirectoryRequest, Project, ProjectSetupEvent } from "../../../shared/records/index.ts";
import { setUpProject } from "./setUp.ts";

export interface ProjectCreation {
  /** Records the new folder as a project. */
  createProject(project: { name: string; path: string }): Project;
  /** Hears how the set-up goes on after the answer. */
  onSetupEvent(event: ProjectSetupEvent): void;
}

/**
 * Makes a new project: its folder inside `parentDir`, and its record. Answers then; templates and dependencies follow in
 * the background, and their first event comes after the answer. Fails, leaving nothing recorded, when the request makes
 * no sense or the folder exists already.
 */
export async function createProjectInDirectory(
  request: CreateInDirectoryRequest,
  { createProject, onSetupEvent }: ProjectCreation,
): Promise<Project> {
  const name = asString(request.name);
  if (!name) throw new Error("Project name is required.");
  if (!isPlainFolderName(name)) {
    throw new Error("Project name is required and cannot contain path separators.");
  }
  const monorepo = Boolean(request.monorepo);
  const wanted: string[] = Array.isArray(request.templateIds) ? request.templateIds : [];
  const templateIds = wanted.filter(isProjectTemplateId);
  if (!monorepo && templateIds.length > 1) throw new Error("Only one template is allowed when Monorepo is off.");
  if (templateIds.length < wanted.length) throw new Error("Unsupported project template selected.");
  const parentDir = asString(request.parentDir);
  if (!parentDir || !isAbsolute(parentDir)) throw new Error("Set a default project directory in Settings first.");

  const folder = join(parentDir, name);
  await mkdir(folder);
  const project = createProject({ name, path: folder });

  const report = (phase: ProjectSetupEvent["phase"], message: string) => {
    const status = phase === "ready" ? "completed" : phase === "failed" ? "failed" : "running";
    onSetupEvent({ projectId: project.id, phase, status, message, ts: new Date().toISOString() });
  };
  setImmediate(() => void setUpProject({ folder, name, monorepo, templateIds }, report));
  return project;
}
