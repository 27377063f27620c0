import type { DependencyKey, InstallStatus } from "../../shared/records/index.ts";

/** One program run of an install. */
export interface InstallPlanStep {
  label: string;
  command: string;
  args: string[];
}

/** What a system's package manager can install. */
export type SystemTarget = "node" | "git" | "rg";

export const DEFAULT_SETUP_TARGETS: readonly DependencyKey[] = ["node", "npm", "git", "rg"];

/** The targets that the doctor found missing, in the given order; words that are no targets are never missing. */
export function resolveMissingDependencies(status: InstallStatus, targets: readonly DependencyKey[]): DependencyKey[] {
  return targets.filter((target) => status.details.some(({ key, ok }) => key === target && !ok));
}

/** npm comes with node, and the agent programs are no matter of the package manager. */
export function mapToActionableDependencies(targets: readonly DependencyKey[]): SystemTarget[] {
  const mapped = targets.map((target) => (target === "npm" ? "node" : target));
  return [...new Set(mapped)].filter((target) => target === "node" || target === "git" || target === "rg");
}

/** The package managers worth looking for, best first. */
export function packageManagersOf(platform: NodeJS.Platform): string[] {
  if (platform === "win32") return ["winget", "choco"];
  return platform === "darwin" ? ["brew"] : ["apt-get", "dnf", "yum", "pacman"];
}

const WINGET_IDS = { node: "OpenJS.NodeJS.LTS", git: "Git.Git", rg: "BurntSushi.ripgrep.MSVC" };
const CHOCO_PACKAGES = { node: "nodejs-lts", git: "git", rg: "ripgrep" };
const BREW_PACKAGES = { node: "node", git: "git", rg: "ripgrep" };
const LINUX_PACKAGES = { node: "nodejs", git: "git", rg: "ripgrep" };

/** Nobody can answer questions during an install: sudo refuses (-n) where it would have to ask for a password. */
const LINUX_INSTALLS: Record<string, (sudo: string, packages: string) => string> = {
  "apt-get": (sudo, packages) => `${sudo}apt-get update && ${sudo}apt-get install -y ${packages}`,
  dnf: (sudo, packages) => `${sudo}dnf install -y ${packages}`,
  yum: (sudo, packages) => `${sudo}yum install -y ${packages}`,
  pacman: (sudo, packages) => `${sudo}pacman -Sy --noconfirm ${packages}`,
};

/** The steps with which this package manager installs the targets; none without a known one. */
export function planSystemInstall(manager: string | undefined, targets: readonly SystemTarget[]): InstallPlanStep[] {
  if (!manager || targets.length === 0) return [];
  if (manager === "winget") {
    return targets.map((target) => ({
      label: `Install ${target}`,
      command: "winget",
      args: [
        ...["install", "--exact", "--id", WINGET_IDS[target]],
        ...["--accept-package-agreements", "--accept-source-agreements", "--silent"],
      ],
    }));
  }
  if (manager === "choco") {
    const args = ["install", "-y", ...targets.map((target) => CHOCO_PACKAGES[target])];
    return [{ label: "Install dependencies via Chocolatey", command: "choco", args }];
  }
  if (manager === "brew") {
    const args = ["install", ...targets.map((target) => BREW_PACKAGES[target])];
    return [{ label: "Install dependencies via Homebrew", command: "brew", args }];
  }
  const install = LINUX_INSTALLS[manager];
  if (!install) return [];
  const packages = targets.map((target) => LINUX_PACKAGES[target]).join(" ");
  const script = `if command -v sudo >/dev/null 2>&1; then ${install("sudo -n ", packages)}; else ${install("", packages)}; fi`;
  return [{ label: `Install dependencies via ${manager}`, command: "sh", args: ["-lc", script] }];
}
