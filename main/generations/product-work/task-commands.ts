/*
 * Carries out task commands: checks what can be checked, sends at most one write, then brings the
 * desktop up to date. execute gets a function from #prepare that performs the write, so a refusal
 * raised while preparing comes before anything is sent. A failed write goes through #translate, a
 * successful one is followed by a refresh. Updates and cancellations share the host's record of
 * attempted keys, and updates also remember resolved patches, so that a repeated call is not
 * refused because its first delivery succeeded.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { LiveTaskChangesSchema, type LiveTaskAgentChanges } from '../../contracts/templates/live-task.ts';
import { ignoringFailure } from '../../contracts/values/listeners.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { ProductMcpApplicationError } from '../../product-tools/errors.ts';
import type {
  CallScope,
  ProductQueries,
  ProductTaskCommand,
  TaskCommandResult,
} from '../../product-tools/ports.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { raceSignal } from '../../support/wait.ts';
import { afterWrite, untilLimit } from './after-write.ts';
import type { CommitTargets, ProductWorkContext } from './context.ts';
import { applicationError, assertReply, possiblyCommitted } from './failures.ts';
import { checkCancellation, checkUpdate, hasTextEdits, resolveTextEdits } from './task-checks.ts';
import { explainTaskRefusal, taskCreateErrorDetails } from './task-refusals.ts';

type Command<Kind> = ProductTaskCommand & { readonly kind: Kind };
/**
 * Calling it sends the command, or returns the saved result of an earlier delivery.
 */
type Write = () => Promise<TaskCommandResult>;

const MAX_RESOLVED_PATCHES = 64;

/** Sends each command under its tool call's key, so a redelivered call replays instead of writing twice. */
export class TaskCommands {
  readonly #context: ProductWorkContext;
  readonly #queries: ProductQueries;
  /** By key and patch. A redelivery must not look for text that its first delivery has replaced. */
  readonly #resolvedPatches = new BoundedMap<string, LiveTaskAgentChanges>(MAX_RESOLVED_PATCHES);

  constructor(context: ProductWorkContext, queries: ProductQueries) {
    this.#context = context;
    this.#queries = queries;
  }

  async execute(
    command: ProductTaskCommand,
    signal: AbortSignal,
    call: CallScope,
  ): Promise<TaskCommandResult> {
    const { host, scope } = this.#context;
    const write = await this.#prepare(command, signal, call);
    // The last check before the write is handed over. An abort seen here leaves nothing sent; a
    // later one may come after the backend has saved.
    signal.throwIfAborted();
    const result = await write().catch(async (error: unknown) => {
      // The refresh is not awaited, so the error is not held up. A failed task.create has no task
      // id yet, so its targets are undefined and everything is refreshed.
      if (possiblyCommitted(error)) void host.refreshTasks(catchUpTargets(command));
      // An abort wins over the backend's error and saves the read that #translate may need.
      signal.throwIfAborted();
      throw await this.#translate(command, error, signal);
    });
    const { value: task } = result;
    // The task exists by now, so a failing host callback must not make the command look failed.
    if (command.kind === 'task.create') ignoringFailure(() => host.taskCreated(task.id, call.sessionId));
    // The write is done, so the remaining work runs under this limit and not directly under the
    // caller's signal.
    const limit = afterWrite(signal);
    const [commentId] = await Promise.all([
      command.kind === 'task.comment.add' ? this.#commentId(command, limit) : undefined,
      untilLimit(host.refreshTasks(catchUpTargets(command, task)), limit),
    ]);
    const isAuthored = command.kind === 'task.create' || command.kind === 'task.update';
    assertReply(!isAuthored || task.ownerId === scope.accountId);
    // Undefined means another kind of command. Null stays in the result and says that the comment
    // was added but its id is not known.
    return commentId === undefined ? result : { ...result, commentId };
  }

  /** Null when the backend does not tell in time. */
  async #commentId({ idempotencyKey }: Command<'task.comment.add'>, signal: AbortSignal) {
    const { cloud, scope } = this.#context;
    const receipt = cloud.inspectOperation(scope.organizationId, idempotencyKey, signal);
    return raceSignal(receipt, signal).then(
      ({ comment_id: id }) => id ?? null,
      () => null,
    );
  }

  /** Does everything that can refuse the command before it is sent. */
  async #prepare(command: ProductTaskCommand, signal: AbortSignal, call: CallScope): Promise<Write> {
    const { cloud, host, scope } = this.#context;
    const { organizationId } = scope;
    switch (command.kind) {
      case 'task.create': {
        // Looked up outside the returned function, so that a failure here comes before the write.
        const projectId = (await host.chatProject(call, signal)).target;
        return () => cloud.createTask(organizationId, { ...command, projectId }, signal);
      }
      case 'task.update':
        return this.#prepareUpdate(command, signal);
      case 'task.start':
        return () => cloud.setTaskStatus(organizationId, { ...command, status: 'in_progress' }, signal);
      case 'task.cancel':
        await this.#checkCancellation(command, signal);
        return () => cloud.setTaskStatus(organizationId, { ...command, status: 'cancelled' }, signal);
      case 'task.complete_run':
        return () => cloud.completeTaskRun(organizationId, command, signal);
      case 'task.retry':
        return () => cloud.retryTaskIn(organizationId, command, signal);
      case 'task.skip':
        return () => cloud.skipTask(organizationId, command, signal);
      case 'task.comment.add':
        return () =>
          cloud.addTaskComment(organizationId, { ...command, attachmentReservationIds: [] }, signal);
    }
  }

  /**
   * A key that was attempted before skips the check: the first delivery may have cancelled the
   * task, and checkCancellation would then refuse the replay as task_is_terminal.
   */
  async #checkCancellation(
    command: Command<'task.start' | 'task.cancel'>,
    signal: AbortSignal,
  ): Promise<void> {
    const { taskId, expectedRevision, idempotencyKey } = command;
    const state = this.#context.host.taskUpdateState;
    if (state.wasAttempted(idempotencyKey)) return;
    const cached = state.freshTask(taskId);
    // A cached copy older than what the caller has seen proves nothing. With expectedRevision 7, a
    // cached revision 6 is loaded anew, while a cached 8 is used and ends in stale_revision.
    const task =
      cached && cached.revision >= expectedRevision ? cached : await this.#queries.loadTask(taskId, signal);
    if (!task) throw new ProductMcpApplicationError('not_found');
    checkCancellation(task, expectedRevision);
    // Recorded only once the check has passed, so a refused cancellation is checked again when it
    // is repeated.
    state.recordAttempt(idempotencyKey);
  }

  /**
   * Turns the patch into validated before and after values. A first delivery resolves text edits
   * against the current task and is checked locally when a fresh copy is at hand. A redelivery
   * uses the remembered patch or the saved result and leaves the checks to the backend.
   */
  async #prepareUpdate(command: Command<'task.update'>, signal: AbortSignal): Promise<Write> {
    const { cloud, host, scope, now } = this.#context;
    const { taskId, idempotencyKey } = command;
    const state = host.taskUpdateState;
    const isRedelivery = state.wasAttempted(idempotencyKey);
    // The patch is part of the key, so the same idempotency key with other edits does not pick up
    // an earlier resolution.
    const patchKey = JSON.stringify([idempotencyKey, command.patch]);
    let patch = this.#resolvedPatches.get(patchKey) ?? command.patch;
    if (hasTextEdits(patch)) {
      const saved = isRedelivery ? await this.#savedUpdate(command, signal) : undefined;
      if (saved) return async () => saved;
      const task = state.freshTask(taskId) ?? (await this.#queries.loadTask(taskId, signal));
      if (!task) throw new ProductMcpApplicationError('not_found');
      patch = resolveTextEdits(patch, task);
    }
    const changes = LiveTaskChangesSchema.safeParse(patch).data;
    if (!changes) throw new ProductMcpApplicationError('invalid_argument');
    // After a first delivery the cached task may already show this update or a later state, and
    // checkUpdate could refuse a call that only needs its replay.
    const fresh = isRedelivery ? null : state.freshTask(taskId);
    if (fresh) checkUpdate(fresh, changes, scope.accountId, now());
    // Set after the refusals and before the write. An earlier marker would let a repeated call
    // skip checks that it never passed.
    state.recordAttempt(idempotencyKey);
    if (patch !== command.patch) this.#resolvedPatches.set(patchKey, patch);
    // Splits the changes in two: {title: {before: 'A', after: 'B'}} gives the base {title: 'A'}
    // and the patch {title: 'B'}.
    const side = (which: 'before' | 'after') =>
      Object.fromEntries(Object.entries(changes).map(([field, change]) => [field, change[which]]));
    const update = { taskId, idempotencyKey, base: side('before'), patch: side('after') };
    return () => cloud.updateTask(scope.organizationId, update, signal);
  }

  /** Attempt markers outlive an engine generation and resolved patches do not, so the backend is asked. */
  async #savedUpdate(
    { taskId, idempotencyKey }: Command<'task.update'>,
    signal: AbortSignal,
  ): Promise<TaskCommandResult | undefined> {
    const { cloud, scope } = this.#context;
    try {
      const receipt = await cloud.inspectOperation(scope.organizationId, idempotencyKey, signal);
      const task =
        receipt.commit_state === 'committed' && (await cloud.loadTask(scope.organizationId, taskId, signal));
      // The receipt has to name this very task. Otherwise nothing counts as saved, and the caller
      // resolves the edits against the current text.
      if (!task || receipt.task_id !== task.id) return undefined;
      return {
        value: task,
        revision: task.revision,
        auditEventId: `task-operation:${idempotencyKey}`,
        replayed: true,
      };
    } catch (cause) {
      // Without an answer, the edits may or may not be in the text already. Resolving them again
      // could fail on a update that was saved, so the call ends here with an unknown outcome.
      throw new ProductMcpApplicationError('unavailable', { cause, commitState: 'unknown' });
    }
  }

  /**
   * Returns the error for execute to throw. Words for the particular refusal come first, then the
   * general translation, which for a create carries the backend's details.
   */
  async #translate(command: ProductTaskCommand, error: unknown, signal: AbortSignal): Promise<unknown> {
    if (!(error instanceof CloudSupabaseError)) return error;
    const explained = explainTaskRefusal(command.kind, error);
    if (explained) return explained;
    if (command.kind === 'task.create')
      return applicationError(error, { details: taskCreateErrorDetails(error) });
    // The newer task goes along with a stale revision, so the caller can see what changed. If it
    // cannot be loaded, the refusal is still reported.
    const currentTask =
      error.code === 'stale_revision'
        ? await this.#queries.loadTask(command.taskId, signal).catch(() => null)
        : null;
    return applicationError(error, { currentTask: currentTask ?? undefined });
  }
}

/** Undefined asks for a whole refresh. */
function catchUpTargets(command: ProductTaskCommand, task?: TaskRecord): CommitTargets | undefined {
  const taskId = command.kind === 'task.create' ? task?.id : command.taskId;
  if (command.kind === 'task.comment.add' || taskId === undefined) return undefined;
  // These two commands can move a workflow item on, so its workflow is refreshed as well when the
  // returned task names one.
  const movesItem = command.kind === 'task.complete_run' || command.kind === 'task.skip';
  return { taskIds: [taskId], workflowIds: movesItem && task?.workflowId ? [task.workflowId] : [] };
}
