import type { HostSystem } from '../../../platform/ports.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';

export interface DreamRequest {
  readonly projectId: string;
  readonly runId: string;
  /** The snapshot folder. */
  readonly directory: string;
  readonly prompt: string;
  readonly signal: AbortSignal;
}

export type DreamStatus = 'completed' | 'failed' | 'cancelled';

/** How the digest and the consolidation reach chats, the model and the engine. */
export interface MemoryJobs {
  /** The member's own chats of the project on this device. */
  chats(
    scope: LocalDataScope,
    projectId: string,
  ): Promise<
    readonly { readonly sessionId: string; readonly title: string; readonly lastActivityAt: string }[]
  >;
  /** One page of the newest messages before the given one. */
  readMessages(sessionId: string, beforeMessageId: string | null): Promise<unknown>;
  digest(scope: LocalDataScope, text: string, appSessionId: string, signal: AbortSignal): Promise<string>;
  /** A private folder for one run. */
  snapshotFolder(scope: LocalDataScope, runId: string): Promise<string>;
  dream(scope: LocalDataScope, request: DreamRequest): Promise<DreamStatus>;
}

export interface MemoryClock extends Scheduler {
  readonly now: Clock;
  /** From 0 up to 1. */
  random(): number;
  timeZone(): string;
}

/** What the jobs of one pass share. */
export interface MemoryPass {
  readonly scope: LocalDataScope;
  readonly signal: AbortSignal;
  readonly platform: HostSystem;
  readonly jobs: MemoryJobs;
  readonly clock: MemoryClock;
  /** The day of an instant in the device's time zone. */
  localDate(instant: number): string;
}
