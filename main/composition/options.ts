import type { DesktopEnvironment, DesktopMode } from '../cloud/configuration.ts';
import type { StoredSessionScope } from '../cloud/session-store.ts';
import type { BrowserSignInPresentation } from '../cloud/sign-in.ts';
import type { StartupSnapshot } from '../contracts/desktop/startup.ts';
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { RecordingState } from '../contracts/meetings/records.ts';
import type { ArtifactPlatform, OpenCodeDesktopResourcePaths } from '../engine/resources.ts';
import type { DesktopOpenCodeRuntime } from '../engine/runtime.ts';
import type { SidecarHostEnvironment } from '../engine/supervision.ts';
import type { FileDialogs } from '../harness-state/dialogs.ts';
import type { FollowUpOptions } from '../meetings/follow-up.ts';
import type { MeetingsRuntimeOptions } from '../meetings/runtime.ts';
import type { SystemActions } from '../projects/folders.ts';
import type { Clock } from '../support/clock.ts';
import type { Scheduler } from '../support/deadline.ts';
import type { SystemPresence } from '../tasks/executor.ts';
import type { InstallationLifecycle } from '../updates/native-adapter.ts';
import type {
  AppWindow,
  HostSystem,
  LifePort,
  PartitionsPort,
  Platform,
  SecretsPort,
  UpdatesPort,
} from '../../platform/ports.ts';

/** What the shell gives the application. */
export interface ProductionApplicationOptions {
  readonly appVersion: string;
  readonly platform: HostSystem;
  /** The real system, also where another is claimed. */
  readonly nativePlatform: string;
  readonly artifactPlatform: ArtifactPlatform;
  readonly mode: DesktopMode;
  readonly environment: DesktopEnvironment;
  readonly userDataPath: string;
  /** A folder of its own in a smoke or test run, so that no such run touches the member's. */
  readonly homePath: string;
  readonly downloadsPath: string;
  /** Runs the scripts that agents call. */
  readonly shellExecutablePath: string;
  /** Where the icons of connectors come from. */
  readonly faviconService: string;
  /** Asks the member's login shell, once. */
  readonly hostEnvironment: () => Promise<SidecarHostEnvironment>;
  readonly harnessRuntime: DesktopOpenCodeRuntime;
  readonly harnessResourcePaths: OpenCodeDesktopResourcePaths;
  readonly allowDevelopmentSignIn: boolean;
  readonly desktopTarget: 'release' | 'staging';
  readonly desktopAuthCallbackUrl: string;
  readonly browserSignInPresentation: BrowserSignInPresentation;
  readonly onStoredSessionScope: (scope: StoredSessionScope | null) => void;
  readonly presence: SystemPresence;
  /** Times the passes, waits and deadlines of agent tasks. */
  readonly taskClock: { readonly now: Clock; readonly scheduler: Scheduler };
  /** Names the system's current boot; null where that cannot be told. */
  readonly readBootId: () => Promise<string | null>;
  readonly secretCipher: SecretsPort;
  readonly fileDialogs: FileDialogs;
  /** Where web sites and previews run, and the product window that shows them. */
  readonly embeddedPages: { readonly partitions: PartitionsPort; readonly window: () => AppWindow | null };
  /** Opens an address with the system's browser. */
  readonly openExternalUrl: (address: string) => Promise<void>;
  readonly meetings: MeetingsShell;
  readonly systemActions: SystemActions;
  readonly updateInstallation: {
    readonly updater: UpdatesPort;
    readonly application: Pick<LifePort, 'onQuitRequested'>;
    readonly installationLifecycle: InstallationLifecycle;
  };
  readonly startup: {
    readonly snapshot: StartupSnapshot;
    subscribe(listener: () => void): () => void;
  };
  readonly record: RecordDiagnostic;
}

/** What meetings need of the shell. */
export interface MeetingsShell extends Pick<
  MeetingsRuntimeOptions,
  'bridgeScriptPath' | 'text' | 'page' | 'openPage' | 'onPermissionNeeded' | 'quitSignal'
> {
  readonly desktop: Platform;
  readonly locale: FollowUpOptions['locale'];
  readonly permissions: Omit<MeetingsRuntimeOptions['availability'], 'modelReady' | 'ensureModel'>;
  readonly setTrayRecording: (state: RecordingState) => void;
}
