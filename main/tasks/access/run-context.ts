import { randomUUID } from 'node:crypto';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import type { HarnessSession } from '../../contracts/harness/sessions.ts';
import type { ProductHarnessRelayOperation } from '../../contracts/ipc/harness-relay-operations.ts';
import type { TaskLaunchStage } from '../../contracts/ipc/task-launch-notice.ts';
import { isSameAccess, MemberGuard } from '../../local-data/member-guard.ts';
import type { LocalDataAccess } from '../../local-data/runtime.ts';
import type { CollaborationRepository, TaskRun } from '../../repositories/collaboration.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { anySignal, raceSignal } from '../../support/wait.ts';
import type { TaskRelay } from '../executor/options.ts';
import type { ExecutorState } from '../executor/state.ts';
import type { TaskAgentRecoveryScan } from '../history/scan.ts';
import type { LaunchJournal } from '../journal/journal.ts';
import type { TaskAgentDispatch } from '../journal/record.ts';
import { relayFailure, TaskAgentRuntimePending } from './errors.ts';

const OPERATION_TIMEOUT_MS = 60_000;
const CLOUD_TIMEOUT_MS = 15_000;

/** One recovery reads each chat and its messages once, and from one engine. */
interface RecoveryReads {
  readonly runtimeGeneration: number;
  readonly sessions: Map<TaskAgentRecoveryScan, HarnessSession | null>;
  readonly messages: Map<TaskAgentRecoveryScan, readonly HarnessMessage[]>;
}

interface InvokeOptions {
  readonly creation?: Parameters<TaskRelay['invoke']>[2];
  /** In place of the operation's own deadline. */
  readonly signal?: AbortSignal;
}

/** One operation of the executor. It is bound to a member, a generation and a deadline, and fails once any has passed. */
export class TaskRunContext {
  readonly state: ExecutorState;
  readonly access: LocalDataAccess;
  readonly journal: LaunchJournal;
  readonly signal: AbortSignal;
  readonly recovery: RecoveryReads | null;
  readonly #generation: number;
  readonly #member: MemberGuard;
  /** The step of a launch that a failure belongs to. */
  stage: TaskLaunchStage = 'task_read';
  /** An automatic launch gives way as soon as the engine or the local data is not ready. */
  needsActivation = false;

  private constructor(state: ExecutorState, access: LocalDataAccess, parent?: TaskRunContext) {
    this.state = state;
    this.access = access;
    this.journal = state.journal(access);
    this.#generation = parent ? parent.#generation : state.generation;
    // An executor that was stopped and started again is no longer the one that this operation belongs to.
    this.#member = new MemberGuard(
      () => state.generation === this.#generation && isSameAccess(access, state.access),
      () => new Error('The active account changed.'),
    );
    this.signal = parent?.signal ?? this.deadline(OPERATION_TIMEOUT_MS, state.lifecycle.signal);
    this.recovery = parent
      ? { runtimeGeneration: state.options.runtime.generation, sessions: new Map(), messages: new Map() }
      : null;
  }

  /** Null while nobody is signed in. */
  static tryOpen(state: ExecutorState): TaskRunContext | null {
    const { access } = state;
    return access && new TaskRunContext(state, access);
  }

  static open(state: ExecutorState): TaskRunContext {
    const run = TaskRunContext.tryOpen(state);
    if (!run) throw new Error("Connect the task owner's desktop before running this task.");
    return run;
  }

  /** For the recovery of one record, within this operation's deadline. */
  forRecovery(): TaskRunContext {
    return new TaskRunContext(this.state, this.access, this);
  }

  get isOfCurrentScope(): boolean {
    return this.#member.isCurrent;
  }

  get isCurrent(): boolean {
    return !this.signal.aborted && this.isOfCurrentScope;
  }

  get activationReady(): boolean {
    return this.state.activationReady(this.access);
  }

  deadline(milliseconds: number, signal: AbortSignal = this.signal): AbortSignal {
    return deadlineSignal(milliseconds, [signal], this.state.scheduler);
  }

  checkScope(): void {
    this.#member.check();
  }

  /** To be called after every wait. */
  check(): void {
    this.signal.throwIfAborted();
    this.checkScope();
    if (this.#hasLostEngine()) throw new TaskAgentRuntimePending();
    if (this.needsActivation) this.requireActivation();
  }

  requireActivation(): void {
    if (this.activationReady) return;
    this.state.deferActivation();
    throw new TaskAgentRuntimePending();
  }

  /** How the cloud knows the run. */
  identity({ taskId, launchId }: Pick<TaskAgentDispatch, 'taskId' | 'launchId'>): TaskRun {
    return { taskId, launchId, deviceId: this.journal.deviceId };
  }

  /** Waits as long as for a cloud call, and checks afterwards. No answer in that time counts as a cloud out of reach. */
  async briefly<Value>(work: (signal: AbortSignal) => Promise<Value>): Promise<Value> {
    const signal = this.deadline(CLOUD_TIMEOUT_MS);
    try {
      const value = await raceSignal(work(signal), signal);
      this.check();
      return value;
    } catch (cause) {
      if (!signal.aborted || this.signal.aborted) throw cause;
      throw new CloudSupabaseError('unavailable', 'The answer took too long.', { cause });
    }
  }

  cloud<Value>(
    call: (cloud: CollaborationRepository, signal: AbortSignal) => Promise<Value>,
  ): Promise<Value> {
    return this.briefly((signal) => call(this.state.options.cloud, signal));
  }

  loadTask(taskId: string): Promise<TaskRecord | null> {
    return this.cloud((cloud, signal) => cloud.loadTask(this.access.scope.organizationId, taskId, signal));
  }

  claimCurrent({ taskId, launchId }: TaskAgentDispatch): Promise<boolean> {
    return this.cloud((cloud, signal) => cloud.taskAgentClaimCurrent(taskId, launchId, signal));
  }

  /** Whether the task's run still is this launch on this device. */
  sessionCurrent(record: TaskAgentDispatch): Promise<boolean> {
    const { taskId, launchId, deviceId } = this.identity(record);
    return this.cloud((cloud, signal) => cloud.taskAgentSessionCurrent(taskId, launchId, deviceId, signal));
  }

  /** One operation of the harness, checked before and after. */
  async ask(
    operation: ProductHarnessRelayOperation,
    payload: object,
    options?: InvokeOptions,
  ): Promise<unknown> {
    this.check();
    const value = await this.invoke(operation, payload, options);
    this.check();
    return value;
  }

  async invoke(
    operation: ProductHarnessRelayOperation,
    payload: object,
    options: InvokeOptions = {},
  ): Promise<unknown> {
    const { relay } = this.state;
    if (!relay) throw new Error('The local runtime is unavailable.');
    const engineLost = new AbortController();
    const unsubscribe = this.state.options.runtime.subscribeStatus(() => {
      if (this.#hasLostEngine()) engineLost.abort(new TaskAgentRuntimePending());
    });
    try {
      const signal = anySignal(options.signal ?? this.signal, engineLost.signal);
      signal.throwIfAborted();
      const request = {
        schemaVersion: 1,
        requestId: randomUUID(),
        operation,
        payload: { schemaVersion: 1, ...payload },
      };
      const answer = await raceSignal(relay.invoke(request, signal, options.creation), signal);
      if (!answer.ok) throw relayFailure(answer.error);
      return answer.value;
    } finally {
      unsubscribe();
    }
  }

  #hasLostEngine(): boolean {
    const { runtime } = this.state.options;
    return (
      this.recovery !== null &&
      (runtime.generation !== this.recovery.runtimeGeneration || !runtime.isReadyForScope(this.access.scope))
    );
  }
}
