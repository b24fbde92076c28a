export const STARTUP_PHASES = [
  'booting',
  'shell-ready',
  'window-created',
  'renderer-loaded',
  'ready',
  'degraded',
  'failed',
  'stopping',
  'stopped',
] as const;

export type StartupPhase = (typeof STARTUP_PHASES)[number];

/** The life of the desktop as its window and its diagnostics see it. */
export interface StartupSnapshot {
  readonly schemaVersion: 1;
  readonly phase: StartupPhase;
  readonly sequence: number;
  readonly enteredAt: string;
  readonly reasonCode?: string;
}
