/*
 * Turns the events of engine chats into reports on whether a task's run waits, works or has
 * stopped. Events pass one at a time through a serial queue; each updates its chat's state, and
 * the resulting signal is matched to a task by following the session bindings up to the root chat.
 * The executor hears of prompts and questions first, then the cloud is told if the signal concerns
 * the task as a whole. Handling awaits several calls while it shares the map of chats, so all work
 * on that map, a delayed repeat included, has to go through the queue.
 */
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { deadlineSignal, systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { harnessEventSessionId } from '../client/events.ts';
import { ChatAttention, type AttentionSignal } from './chat-attention.ts';

/**
 * A soft limit: waiting chats are not evicted, so the map can outgrow it when every chat in it
 * waits.
 */
const MAX_CHATS = 2000;
/**
 * Bounds the walk to the root chat, so that bindings which form a circle cannot keep it going.
 */
const MAX_SUBAGENT_DEPTH = 64;
/** Every chat's events wait behind a cloud call. */
const CLOUD_TIMEOUT_MS = 15_000;
const REPEAT_AFTER_MS = 30_000;

/**
 * Filters only what observe queues. Tool activity is judged there by its state, and observeThen
 * takes an event of any kind.
 */
const COUNTED: ReadonlySet<HarnessEvent['kind']> = new Set([
  'approval.requested',
  'approval.resolved',
  'question.requested',
  'question.resolved',
  'interactions.reconciled',
  'execution.finished',
  'compaction.updated',
  'session.deleted',
  'session.upserted',
  'message.delta',
  'message.upserted',
]);

/** The task executor, as far as attention needs it. */
interface TaskRuns {
  attentionLaunch(
    taskId: string,
    rootId: string,
  ): { readonly launchId: string; readonly deviceId: string } | null;
  acceptedPrompt(taskId: string, rootId: string, promptId: string): Promise<void>;
  activePrompt(taskId: string, rootId: string, promptId: string): void;
  resumeFromChat(task: TaskRecord, rootId: string, promptId: string): Promise<boolean>;
  /** Returns whether the task waits for a fresh prompt. */
  questionWait(observation: {
    readonly taskId: string;
    readonly rootSessionId: string;
    readonly event: HarnessEvent;
    readonly promptId: string | undefined;
    readonly rootPromptId: string | undefined;
  }): boolean;
}

interface AttentionOptions {
  readonly bindings: { get(sessionId: string): Promise<HarnessSessionBinding | null> };
  readonly isActiveOrganization: (organizationId: string) => boolean;
  readonly cloud: Pick<CollaborationRepository, 'loadTask' | 'reportTaskAttention'>;
  readonly runs: TaskRuns;
  readonly changed: (taskId: string) => void;
  readonly onFailure: (error: unknown) => void;
  readonly scheduler?: Scheduler;
}

interface Observation extends AttentionSignal {
  readonly event: HarnessEvent;
  readonly sessionId: string;
  readonly chat: ChatAttention;
  readonly taskId: string;
  readonly rootId: string;
  readonly organizationId: string;
}

/** Tells the cloud when a task's run waits for the member or goes on, and the executor which prompt its chat works on. */
export class DesktopTaskAttention {
  readonly #options: AttentionOptions;
  readonly #queue = new SerialQueue();
  /**
   * Keyed by session id. The insertion order matters, because eviction starts with the oldest.
   */
  readonly #chats = new Map<string, ChatAttention>();

  constructor(options: AttentionOptions) {
    this.#options = options;
  }

  /** Never rejects. After a failed report of "running", the next activity reports again. */
  async observe(event: HarnessEvent): Promise<void> {
    const counts =
      event.kind === 'tool.activity'
        ? event.state === 'running' || event.state === 'completed'
        : COUNTED.has(event.kind);
    if (counts) await this.observeThen(event, () => undefined);
  }

  /** Settles when all events so far have been handled. */
  idle(): Promise<void> {
    return this.#queue.idle();
  }

  /** Runs the follow-up right after the event, unless that is an end which does not end the run's turn. */
  observeThen(event: HarnessEvent, followUp: () => Promise<void> | void): Promise<void> {
    return this.#queue.run(async () => {
      // A failure is handed to onFailure and then counts as handled, so the follow-up still runs.
      // Only "ineligible" holds it back.
      if ((await this.#handle(event).catch(this.#options.onFailure)) !== 'ineligible') await followUp();
    });
  }

  async #handle(event: HarnessEvent): Promise<'ineligible' | void> {
    const sessionId = harnessEventSessionId(event);
    if (event.kind === 'session.deleted') return void this.#chats.delete(sessionId);
    const chat = this.#chat(sessionId);
    // Has to come before take, which would settle the open waits and mark the turn as stopped.
    if (chat.endsNoTurn(event)) return 'ineligible';
    // Read before take, because a new message can change it. The executor thus gets the prompt
    // that was current when the event arrived.
    const { promptId } = chat;
    const signal = chat.take(event);
    if (!signal) return;
    const isRunning = signal.phase === 'running';
    // Spares the binding lookup and cloud call for repeated activity. While the chat waits, a
    // message still goes on, since the executor may need to learn its prompt; the later check on
    // waiting ends it after that.
    if (isRunning && (chat.isAccountedFor || (chat.isWaiting && event.kind !== 'message.upserted'))) return;
    const place = await this.#findTaskChat(sessionId);
    // A chat without a task is marked active too, so the rest of its turn stops at the check above
    // without another lookup.
    if (!place) return void (chat.active ||= isRunning);

    const { runs } = this.#options;
    const { taskId, rootId } = place;
    chat.root = rootId;
    // Only the root chat's messages tell the executor about prompts. If accepting a prompt fails,
    // the error is reported and the event is still handled to its end.
    if (event.kind === 'message.upserted' && sessionId === rootId) {
      const { id, role, parentMessageId } = event.message;
      if (role === 'user') await runs.acceptedPrompt(taskId, rootId, id).catch(this.#options.onFailure);
      else if (parentMessageId) runs.activePrompt(taskId, rootId, parentMessageId);
    }
    if (isRunning && chat.isWaiting) return;
    // For a subagent this is the prompt of the task's chat, not its own. It is undefined while no
    // prompt is known for the root.
    const rootPromptId = this.#chats.get(rootId)?.promptId;
    const awaitsPrompt = runs.questionWait({ taskId, rootSessionId: rootId, event, promptId, rootPromptId });
    // The turn is over, but the task still waits for a prompt, so this end is neither reported as
    // a stop nor followed up.
    if (awaitsPrompt && event.kind === 'execution.finished' && event.status === 'completed')
      return 'ineligible';
    // A user message gives a signal without a phase, which was for the executor alone.
    if (!signal.phase || (awaitsPrompt && isRunning)) return;
    const observation = { ...signal, ...place, event, sessionId, chat };
    if (this.#concernsTask(observation)) await this.#reportOrRepeat(observation);
  }

  /** A task and its subagents wait and work as one. */
  #concernsTask({ phase, sessionId, rootId }: Observation): boolean {
    // Includes the observed chat itself, whose root was set just before.
    const family = [...this.#chats].filter(([, { root }]) => root === rootId);
    // If the root streams text while a subagent has an approval open, the task still waits and
    // "running" is withheld.
    if (phase === 'running') return !family.some(([, { isWaiting }]) => isWaiting);
    if (phase === 'stopped' && sessionId !== rootId) return false;
    // A wait makes each member inactive, so the next activity after it can be reported again. When
    // the root stops, its subagents are dropped, so their open waits cannot hold back the next
    // turn.
    for (const [id, member] of family) {
      if (phase !== 'stopped') member.active = false;
      else if (id !== rootId) this.#chats.delete(id);
    }
    return true;
  }

  /** No further event comes from a chat that waits, so a report of that is repeated once by itself. */
  async #reportOrRepeat(observation: Observation): Promise<void> {
    const { onFailure, scheduler = systemScheduler } = this.#options;
    const { chat, waitKey } = observation;
    try {
      await this.#report(observation);
    } catch (error) {
      if (waitKey !== undefined) {
        // Checked when the timer fires: if the wait has been settled by then, nothing is sent. It
        // calls the plain report, so a second failure schedules no further repeat.
        const repeat = () => (chat.waitsFor(waitKey) ? this.#report(observation) : undefined);
        scheduler.schedule(REPEAT_AFTER_MS, () => void this.#queue.run(repeat).catch(onFailure));
      }
      throw error;
    }
  }

  async #report(observation: Observation): Promise<void> {
    const { cloud, runs, changed, isActiveOrganization } = this.#options;
    const { phase, chat, taskId, rootId, organizationId, sessionId, questionId } = observation;
    // Marks the chat only for "running", and only where it is called. A report that throws skips
    // it, which lets the next activity try again.
    const accountFor = () => void (chat.active ||= phase === 'running');
    const launch = runs.attentionLaunch(taskId, rootId);
    if (!launch || !phase) return accountFor();
    const task = await cloud.loadTask(organizationId, taskId, deadlineSignal(CLOUD_TIMEOUT_MS));
    // The run may have ended or been replaced while the task was loading. Comparing launch ids
    // keeps an old run's state from being reported for a new one.
    const isSameRun = runs.attentionLaunch(taskId, rootId)?.launchId === launch.launchId;
    if (!task || !isSameRun || !isActiveOrganization(organizationId)) return;
    if (task.status === 'error') return this.#resumeFailedRun(observation, task);
    const isWait = phase === 'permission' || phase === 'question';
    // "running" is news only for a task in needs_input; for one in_progress it would change
    // nothing. A wait is news in both states, a stop only in needs_input.
    const isNews = task.status === 'needs_input' || (isWait && task.status === 'in_progress');
    if (task.executionType === 'user' || !isNews) return accountFor();
    // Joins session and question: "s1" and "q7" give ["s1","q7"] as text. It stays undefined for
    // phases without a question.
    const attentionIdentity = questionId && JSON.stringify([sessionId, questionId]);
    const report = { taskId, expectedRevision: task.revision, ...launch, phase, attentionIdentity };
    const hasChanged = await cloud.reportTaskAttention(report, deadlineSignal(CLOUD_TIMEOUT_MS));
    accountFor();
    if (hasChanged) changed(taskId);
  }

  async #resumeFailedRun({ chat, event, sessionId, rootId }: Observation, task: TaskRecord): Promise<void> {
    const { runs, changed } = this.#options;
    // Only real output of the answer to the newest prompt, in the task's own chat, revives a
    // failed run. Until that succeeds the chat stays inactive, so later output is tried again.
    if (sessionId !== rootId || !chat.answer || !chat.isFreshOutput(event)) return;
    if (!(await runs.resumeFromChat(task, rootId, chat.answer.promptId))) return;
    chat.active = true;
    changed(task.id);
  }

  async #findTaskChat(sessionId: string) {
    const { bindings, isActiveOrganization } = this.#options;
    let chat = await bindings.get(sessionId);
    for (let depth = 0; chat?.isSubagent && chat.parentSessionId && depth < MAX_SUBAGENT_DEPTH; depth += 1) {
      chat = await bindings.get(chat.parentSessionId);
    }
    // Also covers a walk that ended at a missing binding or ran out of depth while still on a
    // subagent.
    if (!chat?.taskId || chat.isSubagent || !isActiveOrganization(chat.organizationId)) return null;
    const { taskId, organizationId, sessionId: rootId, parentSessionId } = chat;
    if (parentSessionId !== null) {
      // A fork can be made a task of its own. Once its original is gone, only the executor can tell.
      const parent = await bindings.get(parentSessionId);
      // A fork that shares its parent's task id is not the task's chat; with a different id it is.
      const isOwn = parent ? parent.taskId !== taskId : this.#options.runs.attentionLaunch(taskId, rootId);
      if (!isOwn) return null;
    }
    return { taskId, rootId, organizationId };
  }

  #chat(sessionId: string): ChatAttention {
    const known = this.#chats.get(sessionId);
    if (known) return known;
    if (this.#chats.size >= MAX_CHATS) {
      // A Map iterates in insertion order and lookups do not move an entry, so this finds the chat
      // added first among those that do not wait. Dropping a waiting one would lose its open
      // interactions.
      const oldest = this.#chats.entries().find(([, { isWaiting }]) => !isWaiting);
      if (oldest) this.#chats.delete(oldest[0]);
    }
    const chat = new ChatAttention();
    this.#chats.set(sessionId, chat);
    return chat;
  }
}
