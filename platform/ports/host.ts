// The system that the runtime believes it runs on: one claim, made here and read nowhere else.
import type { ProxySettings } from '../../main/support/system-network.ts';

export type HostSystem = 'darwin' | 'win32';
export type HostArchitecture = 'arm64' | 'x64';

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
  /** Names the time since the system was started; null where it does not tell. */
  bootId(): Promise<string | null>;
  /** Preferred languages in order, read afresh at each call. */
  languages(): readonly string[];
  /** From the system's own network settings; none where only the environment tells of proxies. */
  proxies(): ProxySettings;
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
