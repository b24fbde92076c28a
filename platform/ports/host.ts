// The system that the runtime believes it runs on: one claim, made here and read nowhere else.

export type HostSystem = 'darwin' | 'win32';
export type HostArchitecture = 'arm64' | 'x64';

/** As the environment's variables of these names. */
export interface SystemProxies {
  readonly HTTPS_PROXY?: string;
  readonly HTTP_PROXY?: string;
  readonly NO_PROXY?: string;
}

export interface HostPort {
  readonly system: HostSystem;
  readonly architecture: HostArchitecture;
  /** What native programs must be built for: the real system, also where another is claimed. */
  readonly native: { readonly system: string; readonly architecture: string };
  /** The system's product version; missing parts count as 0. */
  readonly version: string;
  readonly release: string;
  readonly applicationVersion: string;
  readonly shellVersion: string;
  readonly scriptRuntimeVersion: string;
  /** Fixed by the build output, never by an environment variable. */
  readonly packaged: boolean;
  /** Preferred languages in order, read afresh at each call. */
  languages(): readonly string[];
  /** From the system's own network settings; none where only the environment tells of proxies. */
  proxies(): SystemProxies;
}

export interface Places {
  readonly applicationData: string;
  readonly home: string;
  readonly downloads: string;
  readonly temporary: string;
  readonly executable: string;
  readonly application: string;
  readonly resources: string;
}
