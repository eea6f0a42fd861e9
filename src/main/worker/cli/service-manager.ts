/** What a service manager is told about the worker. */
interface ServiceSpec {
  command: string[];
  /** The variables that it starts with. */
  env: Record<string, string>;
  logFile: string;
  /** The worker is started only while this file exists. */
  credentialFile: string;
}

/** The system's own way to keep a program of one user running. */
export interface ServiceManager {
  /** Where the service's description lies. */
  file: string;
  describe(spec: ServiceSpec): string;
  /** Fails with a sentence where this manager doesn't run. */
  check(): Promise<void>;
  /** Starts the service, now and from now on. */
  enable(): Promise<void>;
  /** Stops it, now and from now on. */
  disable(): Promise<void>;
}
