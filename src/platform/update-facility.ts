/**
 * The part of the shell that replaces the application by a newer one from a plain folder on the web. It decides
 * nothing: when to look, to download and to install is the host's business.
 */
export interface UpdateFacility {
  /** The version that the feed names, null when it names none. Fails with a sentence when the feed can't be read. */
  check(): Promise<{ version: string } | null>;
  /**
   * Downloads the version that the last check found and verifies it by the feed's SHA-512 before anything of it is
   * unpacked or run. A version that is already here isn't fetched again.
   */
  download(): Promise<void>;
  /**
   * Arranges that the downloaded version takes the place of this one as soon as this process has ended, and starts
   * then when `restart` is set. Fails with a sentence when it can't; a second call only changes `restart`.
   */
  installOnExit(options: { restart: boolean }): Promise<void>;
}

interface UpdateFacilityOptions {
  /** The folder that holds the feed and the installers, without a slash at its end. */
  feedUrl: string;
  /** The folder of the running application, the one that is replaced. */
  appFolder: string;
  /** The command line that starts the application again. */
  relaunch: string[];
}

export type CreateUpdateFacility = (options: UpdateFacilityOptions) => UpdateFacility;
