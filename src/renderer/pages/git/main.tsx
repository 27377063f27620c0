import { type GitPageData, SET_GIT_PROJECT } from "../../../shared/pages.ts";
import { mountPage, readPageData } from "../mountPage.tsx";
import { GitWindow } from "./GitWindow.tsx";
import { createRepositoryWork } from "./repository.ts";

const { theme, projectId, projectName } = readPageData<GitPageData>();
const work = createRepositoryWork(projectId, projectName);
// The core takes an open window to another project with it.
Object.defineProperty(window, SET_GIT_PROJECT, { value: work.show });
void work.refresh();
mountPage(<GitWindow theme={theme} work={work} />);
