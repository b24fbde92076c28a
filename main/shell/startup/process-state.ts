import type { RuntimeTrayController } from '../tray/controller.ts';
import type { PrimaryWindowManager } from '../window/manager.ts';
import type { SignedInApplication } from './application.ts';

/** What the process has of its own: the services that start-up puts in, and how far its end has come. */
export class ProcessState {
  tray: RuntimeTrayController | null = null;
  windowManager: PrimaryWindowManager | null = null;
  application: SignedInApplication | null = null;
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
}
