import type { PlanUsageEvent } from '../../contracts/agents/plan-usage.ts';
import type { EngineToolPart } from '../../contracts/engine/parts.ts';
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import type { RestoreRange, SnapshotStep } from '../../support/snapshots/restore-files.ts';
import type { PlanSessionStore } from '../records/store.ts';
import type { PlanMediaConversion } from '../runners/attachments.ts';
import type {
  PlanAuthorizeDecision,
  PlanAuthorizeRequest,
  PlanCallInput,
  PlanLimitStatus,
  PlanTools,
  PlanTurnRunner,
} from '../runners/runner.ts';
import type { PlanToolEvent } from '../tool-host/types.ts';

export interface PlanChat {
  readonly sessionId: string;
  readonly cli: PlanCliId;
}

export interface PreparedCall extends PlanCallInput {
  readonly release: () => Promise<void>;
}

export interface PreparedTurn extends PreparedCall {
  readonly systemPrompt: string;
  readonly tools: PlanTools | null;
  readonly toolResults?: Source<PlanToolEvent>;
  readonly toolProgress?: Source<PlanToolEvent>;
  authorize(
    request: PlanAuthorizeRequest & { readonly messageId: string },
    signal: AbortSignal,
  ): Promise<PlanAuthorizeDecision>;
  /** Names the reply that the coming tool calls belong to. */
  beginTurn(messageId: string): void;
  prepareMessage(messageId: string, text: string, signal: AbortSignal): Promise<void>;
}

interface PlanModel {
  readonly id: string;
  readonly providerKey: string;
  readonly upstreamModelId: string;
}

export interface PlanTransportOptions {
  readonly store: PlanSessionStore;
  readonly runners: Readonly<Record<PlanCliId, PlanTurnRunner>>;
  readonly snapshots: {
    track(sessionId: string): Promise<string | null>;
    /** What the calls have done since the snapshot `before`. */
    step(sessionId: string, before: string, calls: readonly EngineToolPart[]): Promise<SnapshotStep | null>;
    /** Returns a snapshot of the outcome. */
    restore(sessionId: string, range: RestoreRange): Promise<string | null>;
  };
  readonly prepareTurn: (
    turn: PlanChat & { readonly attachments: readonly string[] },
    signal: AbortSignal,
  ) => Promise<PreparedTurn>;
  /** For a title or a compaction. */
  readonly prepareCall: (chat: PlanChat, signal: AbortSignal) => Promise<PreparedCall>;
  readonly convertMedia: PlanMediaConversion;
  /** Returns the id of the new chat. */
  readonly createSubagentChat: (parentId: string, title: string, signal: AbortSignal) => Promise<string>;
  readonly planModels: () => readonly PlanModel[];
  readonly planAvailable: (providerId: string) => boolean;
  readonly billing: (cli: PlanCliId) => PlanUsageEvent['billing'];
  readonly toolVersion: (cli: PlanCliId) => string;
  readonly recordUsage: (event: PlanUsageEvent) => Promise<void>;
  /** Takes the failures of all work that nobody waits for. */
  readonly onUsageError: (error: unknown) => void;
  readonly onPlanNotReady: (chat: { providerId: string; sessionId: string; recheck: boolean }) => void;
  /** Warnings only: a limit that is reached goes into the reply that it stops. */
  readonly onLimit: (cli: PlanCliId, status: PlanLimitStatus) => void;
  readonly now?: Clock;
  readonly scheduler?: Scheduler | undefined;
}
