/*
 * Declares the one bundle of parts that runDesktop fills and hands to startDesktop, from which the
 * steps of the start pick what they need. Its references are readonly, but the objects behind them
 * are not: state in particular is written by one step and read by later ones, so the order of the
 * steps counts.
 */
import type { Platform } from '../../../platform/ports.ts';
import type { DesktopLinks } from '../lifecycle/deep-links.ts';
import type { RequestShutdown } from '../lifecycle/shutdown.ts';
import type { ShutdownCoordinator } from '../lifecycle/shutdown-coordinator.ts';
import type { ProductWindowOpenCoordinator } from '../lifecycle/window-opening.ts';
import type { DesktopStartupCoordinator } from './phases.ts';
import type { Diagnostics, MemberPreferences, RunSettings } from './prepare.ts';
import type { ProcessState } from './process-state.ts';
import type { SelfUpdate } from './self-update.ts';

/** What the steps of the start share, and later everything that serves the running desktop. */
export interface DesktopStart {
  readonly platform: Platform;
  readonly settings: RunSettings;
  readonly state: ProcessState;
  readonly diagnostics: Diagnostics;
  readonly preferences: MemberPreferences;
  readonly startup: DesktopStartupCoordinator;
  readonly shutdown: ShutdownCoordinator;
  readonly links: DesktopLinks;
  readonly opening: ProductWindowOpenCoordinator;
  readonly requestShutdown: RequestShutdown;
  /**
   * Null for runs that do not replace themselves, such as development and smoke runs.
   */
  readonly selfUpdate: SelfUpdate | null;
}
