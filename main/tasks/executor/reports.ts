/*
 * Gathers the executor's outgoing news: launch notices, diagnostics, change signals and ended
 * turns. Claim times are kept in a bounded map between claimed and admitted, so that the log of an
 * admission can tell how long it took. Errors thrown by the change observer and rejections of the
 * turn report are logged here and do not reach the run.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { safeErrorDetails } from '../../contracts/diagnostics/error-details.ts';
import type { DiagnosticAttributes, DiagnosticLevel } from '../../contracts/diagnostics/events.ts';
import type { TaskLaunchNotice } from '../../contracts/ipc/task-launch-notice.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { Clock } from '../../support/clock.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { isCloudUnavailable } from '../access/errors.ts';
import type { TaskAgentDispatch } from '../journal/record.ts';
import type { TaskAgentExecutorOptions } from './options.ts';

const MAX_TIMINGS = 200;

/** What the executor tells the log and the rest of the application. None of it can fail a run. */
export class ExecutorReports {
  readonly notices = new ListenerSet<TaskLaunchNotice>();
  readonly #options: Pick<TaskAgentExecutorOptions, 'changed' | 'record' | 'turnEnded'>;
  readonly #now: Clock;
  readonly #claims = new RecentMap<{ launchId: string; claimedAt: number; dueAt: number }>(MAX_TIMINGS);

  constructor(options: TaskAgentExecutorOptions, now: Clock) {
    this.#options = options;
    this.#now = now;
  }

  log(level: DiagnosticLevel, code: string, attributes: DiagnosticAttributes = {}, coalesce = false): void {
    emitOperationDiagnostic(this.#options.record, {
      component: 'task-agent',
      level,
      code,
      attributes,
      coalesce,
    });
  }

  /** A step that the next pass repeats is no error. */
  failure(error: unknown, stage: string, taskId?: string, extra: DiagnosticAttributes = {}): void {
    // The extra attributes come last, so they win over entries of the same name.
    const attributes = { stage, ...(taskId && { taskId }), ...safeErrorDetails(error), ...extra };
    // Any recovery failure counts as deferred, but one of the due list only when the cloud is
    // unavailable. Other failures are logged as errors.
    const isDeferred = stage === 'recovery' || (stage === 'due_list' && isCloudUnavailable(error));
    if (isDeferred) this.log('info', 'recovery.deferred', attributes, true);
    else this.log('error', 'launch.failed', attributes);
  }

  warning(error: unknown, code: string, taskId?: string): void {
    this.log('warning', code, { ...(taskId && { taskId }), ...safeErrorDetails(error) });
  }

  changed(taskId?: string): void {
    try {
      this.#options.changed(taskId);
    } catch (error) {
      this.warning(error, 'task_agent_observer_unavailable');
    }
  }

  claimed({ id, intendedLaunchAt }: TaskRecord, launchId: string): void {
    // Without an intended launch time, Date.parse gets an empty string and yields NaN, which
    // admitted checks before it reports a delay.
    this.#claims.touch(id, { launchId, claimedAt: this.#now(), dueAt: Date.parse(intendedLaunchAt ?? '') });
  }

  admitted({ taskId, launchId, claim }: TaskAgentDispatch, recovered: boolean): void {
    const known = this.#claims.get(taskId);
    // A time noted for another launch of the task must not be measured against this one.
    const timing = known?.launchId === launchId ? known : undefined;
    // A task due at 0 ms, claimed at 2,000 and admitted at 5,400 gives 3,400 from claim and 5,400
    // from due time. A clock set back gives 0 instead of a negative delay.
    const since = (time: number) => Math.max(0, Math.round(this.#now() - time));
    // Removed even when the launch differs, so an entry serves one admission at most.
    this.#claims.delete(taskId);
    this.log('info', 'launch.admitted', {
      taskId,
      automatic: claim?.automatic === true,
      recovered,
      ...(timing && { claimToAdmissionMs: since(timing.claimedAt) }),
      ...(timing && !Number.isNaN(timing.dueAt) && { dueToAdmissionMs: since(timing.dueAt) }),
    });
  }

  turnEnded(
    scope: LocalDataScope,
    task: TaskRecord,
    record: TaskAgentDispatch,
    promptMessageId: string,
  ): void {
    const { id: taskId, title, workflowId: workflowRunId, projectId = null } = task;
    const { sessionId, launchId } = record;
    // A task outside a workflow, or a record without a session, has no turn to report.
    if (workflowRunId === null || sessionId === null) return;
    // Not awaited: the caller goes on while the report is under way.
    this.#options
      .turnEnded(scope, {
        ...scope,
        taskId,
        title,
        workflowRunId,
        projectId,
        sessionId,
        launchId,
        promptMessageId,
      })
      .catch((error: unknown) =>
        this.log('error', 'item-chat.turn-note.failed', { taskId, ...safeErrorDetails(error) }),
      );
  }
}
