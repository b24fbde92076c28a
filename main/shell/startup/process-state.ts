import type { ProductionDesktopApplication } from '../../composition/application.ts';
import type { LateAgents } from '../../composition/late-agents.ts';
import type { Voice } from '../../composition/voice.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { DesktopOpenCodeRuntime } from '../../engine/runtime.ts';
import type { MeetingsService } from '../../meetings/service.ts';
import type { DesktopUpdater } from '../../updates/snapshot.ts';
import type { LauncherRecordSource } from '../diagnostics/launcher/records.ts';
import type { DesktopDiagnosticUploader } from '../diagnostics/upload/uploader.ts';
import type { PowerMonitorPresence } from '../member/presence.ts';
import type { RuntimeDiagnosticsConsole } from '../support-window/console.ts';
import type { RuntimeTrayController } from '../tray/controller.ts';
import type { PrimaryWindowManager } from '../window/manager.ts';

/** What the process has of its own: the services that start-up puts in, and how far its end has come. */
export class ProcessState {
  tray: RuntimeTrayController | null = null;
  windowManager: PrimaryWindowManager | null = null;
  application: ProductionDesktopApplication | null = null;
  /** Settles when the application stands, or when what was begun of it has ended again. */
  applicationStart: Promise<unknown> | null = null;
  /** These outlive the application: voice, plans, meetings and the relay stop after the engine. */
  agents: LateAgents | null = null;
  voice: Voice | null = null;
  updater: DesktopUpdater | null = null;
  presence: PowerMonitorPresence | null = null;
  /** Made when it is first wanted. */
  diagnosticsConsole: RuntimeDiagnosticsConsole | null = null;
  uploader: DesktopDiagnosticUploader | null = null;
  /** Starts the uploader once; it also queues the failures that it was too late to hear. */
  startDiagnosticUpload: (() => Promise<void>) | null = null;
  launcherRecords: LauncherRecordSource | null = null;
  engine: DesktopOpenCodeRuntime | null = null;
  hasStoredSession = false;

  /** Tells the support window that something it shows has changed. */
  readonly diagnosticsChanged = new ListenerSet<void>();
  endDiagnosticsNotices: (() => void) | null = null;
  endEngineStatus: (() => void) | null = null;
  endUpdaterStatus: (() => void) | null = null;
  /** Ends what the product window's channels, the power events and the session notices hold. */
  closeIpc: (() => void) | null = null;
  endRefreshSignals: (() => void) | null = null;

  shutdownStarted = false;
  shutdownCompleted = false;
  exitCode = 0;
  /** The quit belongs to an update install: the process then quits in the ordinary way. */
  updateQuitRequested = false;
  /** Set once the desktop is ready: before that nobody but an open link may ask for the window. */
  activationReady = false;

  /** Null before meetings have started, and once they stop. */
  get meetings(): MeetingsService | null {
    return this.agents?.current?.meetings.service() ?? null;
  }
}
