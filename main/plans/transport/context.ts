import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { TransportEvent } from '../../harness/engine-transport.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import type { SnapshotStep } from '../../support/snapshots/restore-files.ts';
import type { StoredMessage } from '../records/record.ts';
import type { PlanLimitStatus } from '../runners/runner.ts';
import { ChatRecords } from './chat-records.ts';
import { ChatWork } from './chat-work.ts';
import { project } from './messages.ts';
import type { PlanTransportOptions } from './options.ts';
import { PlaceholderTitles } from './placeholder-titles.ts';
import { PendingQuestions } from './questions.ts';

/** What the operations of one transport share. */
export class PlanContext {
  readonly options: PlanTransportOptions;
  readonly now: Clock;
  readonly events = new ListenerSet<TransportEvent>();
  readonly titles = new PlaceholderTitles();
  readonly work = new ChatWork();
  readonly records: ChatRecords;
  readonly questions: PendingQuestions;
  /** Subagent chats that still receive their subagent's work. */
  readonly liveChildren = new Set<string>();
  /** An agent does not repeat in every turn when its limit lifts. */
  readonly reached = new Map<PlanCliId, PlanLimitStatus>();

  constructor(options: PlanTransportOptions) {
    this.options = options;
    this.now = options.now ?? systemClock;
    this.records = new ChatRecords(options, (sessionId) => {
      return this.work.turn(sessionId) !== undefined || this.liveChildren.has(sessionId);
    });
    this.questions = new PendingQuestions((event) => this.emit(event), this.now);
  }

  emit(event: TransportEvent): void {
    this.events.notify(event);
  }

  emitMessage(message: StoredMessage): void {
    this.emit({ type: 'message.upserted', message: project(message) });
  }

  emitTurnStart(prompt: StoredMessage, reply: StoredMessage): void {
    this.emitMessage(prompt);
    this.emit({ type: 'session.state', sessionId: prompt.sessionId, state: 'running' });
    this.emitMessage(reply);
  }

  /** Null outside a Git work tree, and when Git fails: the chat then goes on without one. */
  snapshot(sessionId: string): Promise<string | null> {
    return this.options.snapshots.track(sessionId).catch(() => null);
  }

  /** Null where `snapshot` is. */
  step(...step: Parameters<PlanTransportOptions['snapshots']['step']>): Promise<SnapshotStep | null> {
    return this.options.snapshots.step(...step).catch(() => null);
  }

  /** The agent's own name for a model of the catalogue. */
  upstreamModel(modelId: string): string {
    return this.options.planModels().find(({ id }) => id === modelId)?.upstreamModelId || modelId;
  }
}
