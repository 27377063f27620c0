import type { UpdateCheckResult } from "../../shared/records/index.ts";
import { isVersionNewer } from "../../shared/semver.ts";

/**
 * Where releases come from. A real one verifies the signature or digest of what it downloaded before it installs it.
 */
export interface UpdateFacility {
  /** The latest release that the feed names; downloads nothing. */
  check(): Promise<{ version?: string; notes?: string } | undefined>;
  /** Downloads the release that the latest check found. */
  download(): Promise<void>;
  /** Ends the application and installs the downloaded release. */
  quitAndInstall(): void;
}

/** Moves an installed application to a newer release. A build that runs from its sources has updates off. */
export class UpdaterService {
  #installed: { version: string; facility: UpdateFacility } | undefined;

  constructor(installed?: { version: string; facility: UpdateFacility }) {
    this.#installed = installed;
  }

  async checkForUpdates(): Promise<UpdateCheckResult> {
    if (!this.#installed) {
      return { available: false, notes: "Auto-updates are disabled in development builds." };
    }
    const release = await this.#installed.facility.check();
    if (!release?.version || !isVersionNewer(release.version, this.#installed.version)) return { available: false };
    return { available: true, version: release.version, ...(release.notes && { notes: release.notes }) };
  }

  /** Answers once the release is downloaded; the application ends right after. */
  async applyUpdate(): Promise<{ ok: boolean }> {
    if (!this.#installed) return { ok: false };
    const { facility } = this.#installed;
    await facility.download();
    setImmediate(() => facility.quitAndInstall());
    return { ok: true };
  }
}
