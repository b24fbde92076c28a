/*
 * Offers the rest of the application one object for launching, resetting, resuming and observing
 * task runs. One ExecutorState is built and shared: the methods hand it to functions for launches,
 * runs, adoption and recovery, while attach, wake, beginShutdown and stop go to ExecutorPasses,
 * which looks for work by itself. Both routes meet in that state, whose journal keys keep
 * conflicting steps on one task apart. An orderly end awaits beginShutdown before stop, because
 * stop aborts what still runs.
 */
import type { SubagentWork } from '../contracts/agents/subagent-work.ts';
import type { ChatTaskSource } from '../contracts/chat/chat-task.ts';
import type { HarnessSession } from '../contracts/harness/sessions.ts';
import type { TaskLaunchNotice } from '../contracts/ipc/task-launch-notice.ts';
import type { Listener } from '../contracts/values/listeners.ts';
import type { TaskRecord } from '../repositories/records.ts';
import { TaskRunContext } from './access/run-context.ts';
import { adoptChatTask } from './adoption/adopt.ts';
import { prepareChatTask } from './adoption/source.ts';
import type { TaskAgentExecutorOptions, TaskRelay } from './executor/options.ts';
import { ExecutorPasses } from './executor/passes.ts';
import { ExecutorState } from './executor/state.ts';
import { launchAnnounced, launchTask } from './launch/launch.ts';
import { relaunchUnstarted } from './recovery/relaunch.ts';
import { recordTerminal, resetRun, type TurnEnd } from './runs/ends.ts';
import { acceptPrompt, activatePrompt, resumeFailedRun } from './runs/prompts.ts';
import {
  attentionLaunch,
  currentLaunchId,
  executionContext,
  type TaskExecutionContext,
} from './runs/queries.ts';
import { questionWait, type QuestionObservation } from './runs/questions.ts';
import { observeSubagentWork } from './runs/subagents.ts';

export type { SystemPresence, TaskAgentExecutorOptions } from './executor/options.ts';

/** Runs the member's agent tasks on this computer while nobody watches: claimed once and prompted once. */
export class TaskAgentExecutor {
  readonly #state: ExecutorState;
  readonly #passes: ExecutorPasses;

  constructor(options: TaskAgentExecutorOptions) {
    // The state wants a way to ask for a pass before the passes exist. The arrow reads #passes
    // only when it is called, so the state must not call it while it is being constructed.
    this.#state = new ExecutorState(options, () => this.wake());
    this.#passes = new ExecutorPasses(this.#state);
  }

  /** Nothing runs before this. */
  attach(relay: TaskRelay): void {
    this.#passes.attach(relay);
  }

  wake(): void {
    this.#passes.wake();
  }

  /**
   * False means that the signal ended the wait first and the remaining work was told to abort.
   */
  beginShutdown(signal: AbortSignal): Promise<boolean> {
    return this.#passes.beginShutdown(signal);
  }

  /**
   * Does not wait for running operations: it detaches the relay, aborts the current lifecycle and
   * ends the subscriptions.
   */
  stop(): void {
    this.#passes.stop();
  }

  subscribeLaunchNotices(listener: Listener<TaskLaunchNotice>): () => void {
    return this.#state.reports.notices.add(listener);
  }

  /** Null while the launch goes on in the background. */
  launch(taskId: string, revision: number): Promise<HarnessSession | null> {
    // The due list calls the same function with automatic set to true; false marks a launch that a
    // caller asked for.
    return launchTask(this.#state, { taskId, revision, automatic: false });
  }

  /** For a task that a chat has just created. */
  launchCreated(taskId: string, revision: number): Promise<HarnessSession | null> {
    return launchAnnounced(this.#state, { taskId, revision, automatic: false });
  }

  reset(taskId: string, revision: number): Promise<TaskRecord> {
    return resetRun(this.#state, taskId, revision);
  }

  relaunchUnstarted(taskId: string, revision: number): Promise<TaskRecord | null> {
    // Tracking makes the shutdown drain wait for this work, although it runs outside a pass.
    return this.#state.operations.track(relaunchUnstarted(this.#state, taskId, revision));
  }

  /**
   * Being async, it turns an error thrown while the run context is opened into a rejected promise.
   */
  async prepareChatTask(sessionId: string, modelId: string | null): Promise<ChatTaskSource> {
    return prepareChatTask(TaskRunContext.open(this.#state), sessionId, modelId);
  }

  async adoptChatTask(task: TaskRecord, sessionId: string): Promise<TaskRecord> {
    return this.#state.operations.track(adoptChatTask(TaskRunContext.open(this.#state), task, sessionId));
  }

  /** The owner has completed the task, so a chat that still asks them something can stop. */
  ownerClosed(taskId: string): void {
    // Marks the key urgent and asks for a pass. If the key is in use when that pass comes to it,
    // the end of its last use asks for another.
    this.#state.keys.recoverSoon(taskId);
  }

  acceptedPrompt(taskId: string, sessionId: string, promptId: string): Promise<void> {
    return acceptPrompt(this.#state, { taskId, sessionId, promptId });
  }

  activePrompt(taskId: string, sessionId: string, promptId: string): void {
    activatePrompt(this.#state, { taskId, sessionId, promptId });
  }

  /**
   * The task id of the prompt is taken from the record, so the two cannot name different tasks.
   */
  resumeFromChat(task: TaskRecord, sessionId: string, promptId: string): Promise<boolean> {
    return resumeFailedRun(this.#state, task, { taskId: task.id, sessionId, promptId });
  }

  questionWait(observation: QuestionObservation): boolean {
    return questionWait(this.#state, observation);
  }

  recordTerminal(taskId: string, sessionId: string, event: TurnEnd): void {
    recordTerminal(this.#state, taskId, sessionId, event);
  }

  observeSubagentWork(taskId: string, sessionId: string, work: SubagentWork): Promise<void> {
    return observeSubagentWork(this.#state, taskId, sessionId, work);
  }

  executionContext(taskId: string, sessionId: string, signal?: AbortSignal): Promise<TaskExecutionContext> {
    return executionContext(this.#state, taskId, sessionId, signal);
  }

  attentionLaunch(taskId: string, sessionId: string): { launchId: string; deviceId: string } | null {
    return attentionLaunch(this.#state, taskId, sessionId);
  }

  currentLaunchId(taskId: string): string | null {
    return currentLaunchId(this.#state, taskId);
  }
}
