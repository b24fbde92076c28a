/*
 * Adds to the product operation server what the window's channels need beyond request and answer:
 * sources to subscribe to, a wrapper around a member's send, and achievement tracking fed by
 * harness events and messages. The operations are optional in that server type, while each member
 * added here is required.
 */
import type { HarnessEvent } from '../harness/events.ts';
import type { HarnessMessage } from '../harness/messages.ts';
import type { Source } from '../values/listeners.ts';
import type { ProductOperationServer } from './dispatch.ts';

/** The product facade as the window's channels use it. */
export type ProductApplication = ProductOperationServer & {
  readonly subscribeRuntime: Source;
  readonly subscribeUpdater: Source;
  readonly subscribeWorkspaceRecovery: Source;
  readonly subscribeTaskLaunchNotices: Source;
  readonly subscribeProjectMoveProgress: Source;
  readonly subscribeProjectCopyNotices: Source;
  readonly subscribeAchievementUnlocked: Source;
  readonly subscribeAchievements: Source;
  whileMemberWrites<Result>(sessionId: string, send: () => Promise<Result>): Promise<Result>;
  recoverAchievementRuns(read: ReadMessages, signal: AbortSignal): Promise<void>;
  observeAchievementHarnessEvent(event: HarnessEvent): void;
};

export type ReadMessages = (sessionId: string, signal: AbortSignal) => Promise<readonly HarnessMessage[]>;
