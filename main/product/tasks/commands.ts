/*
 * Routes a member's task command to the backend call that carries it out and returns the view to
 * show. `execute` fixes the active member first, and slow steps are followed by a check that the
 * same member is still there before anything is written. After the write, the answer is checked to
 * be about the right task and organization, the local copy is refreshed, and only then is the view
 * mapped. Revisions and idempotency keys travel with the writes, so that the backend can tell a
 * repeated command from one based on an outdated task.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { PRODUCT_DATA_UNAVAILABLE } from '../../contracts/product/messages.ts';
import { canPerformTaskAction, type TaskAction } from '../../contracts/work-items/permissions.ts';
import type { TaskCommand, TaskMutationValue } from '../../contracts/product-api/tasks/commands.ts';
import type { TaskView } from '../../contracts/product-api/tasks/views.ts';
import type {
  CollaborationRepository,
  ReservedAttachment,
  TaskCommand as TaskWrite,
  TaskDefinitionSaveResult,
} from '../../repositories/collaboration.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { ReceivedDependencyService } from '../../tasks/dependencies.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { resolveTaskTemplatePin } from '../templates/sources.ts';
import { configuredAgent, type AgentSetupSources } from './agent-setup.ts';
import { mapComment } from './comments.ts';
import { completeTask } from './completion.ts';
import type { TaskExecutor } from './executor.ts';
import { ChatTaskCreation } from './from-chat.ts';
import { foreignTask } from './lists.ts';
import type { TaskFolders, TaskViews } from './views.ts';

/**
 * Shown for the single backend refusal that `#reopen` recognises.
 */
const BOARD_TASK_REOPEN_REFUSED =
  "This task is part of a workflow made from a template, so it can't be reopened on its own. To run it again, go back to this task's stage in the workflow.";

/** Puts the files that a member chose for a comment where the backend keeps them. */
export interface CommentAttachmentUpload {
  /**
   * Called before the comment is written, which then refers to the reservations returned here.
   */
  prepare(input: {
    readonly organizationId: string;
    readonly taskId: string;
    readonly attachmentHandleIds: readonly string[];
  }): Promise<readonly ReservedAttachment[]>;
}

export interface TaskCommandsOptions {
  readonly context: CloudProductContext;
  readonly cloud: CollaborationRepository;
  /**
   * Together with `catalogue`, this lets the options object itself be passed to `configuredAgent`
   * as its sources.
   */
  readonly library: AgentSetupSources['library'] &
    Pick<LibraryRepository, 'loadTaskTemplateByBranch' | 'applyTaskTemplate'>;
  readonly catalogue: AgentSetupSources['catalogue'];
  readonly dependencies: ReceivedDependencyService;
  readonly folders: TaskFolders;
  readonly executor: TaskExecutor;
  readonly reads: CloudProductReads;
  readonly views: TaskViews;
  readonly attachments: CommentAttachmentUpload;
  readonly onOperationDiagnostic: RecordDiagnostic | undefined;
}

type CommandOf<Kind extends TaskCommand['kind']> = Extract<TaskCommand, { readonly kind: Kind }>;
/**
 * The kinds left out have routes of their own in `execute`. A kind newly added to `TaskCommand`
 * falls in here unless it is excluded, and then needs a case in `#write`.
 */
type ChangeCommand = Exclude<
  TaskCommand,
  { readonly kind: 'create_from_chat' | 'accept_share' | 'add_comment' | 'create' | 'edit' }
>;

/** Carries out a member's commands on tasks: one write to the backend each, and the local copy before the answer. */
export class TaskCommands {
  readonly #options: TaskCommandsOptions;
  readonly #chatTasks: ChatTaskCreation;

  constructor(options: TaskCommandsOptions) {
    this.#options = options;
    this.#chatTasks = new ChatTaskCreation(options.context, options.cloud, options.executor);
  }

  /** To be called within an operation of the product context. */
  async execute(command: TaskCommand): Promise<TaskMutationValue> {
    const { context } = this.#options;
    // Everything that follows is done for this member. Later checks compare against this value and
    // do not fetch a new one.
    const active = await context.active();
    if (command.kind === 'create_from_chat') return this.#createFromChat(command, active);
    if (command.kind === 'accept_share') return this.#accept(command, active);
    // Drawn once for the whole command. The two kinds above return earlier: accepting a share
    // draws a key only if it writes by itself, and creating from a chat is left to
    // `ChatTaskCreation`.
    const idempotencyKey = context.idempotencyKey();
    switch (command.kind) {
      case 'add_comment':
        return this.#addComment(command, idempotencyKey, active);
      case 'create':
      case 'edit':
        return this.#saveDefinition(command, idempotencyKey, active);
      default: {
        // The revision is the one that the member was looking at, not the latest, so a change made
        // in between can be noticed.
        const { taskId, expectedRevision } = command;
        return this.#change(command, { taskId, expectedRevision, idempotencyKey }, active);
      }
    }
  }

  async #createFromChat(
    { sessionId, modelId }: CommandOf<'create_from_chat'>,
    active: ActiveMember,
  ): Promise<TaskView> {
    const { context, views } = this.#options;
    const task = await this.#chatTasks.create(sessionId, modelId, active);
    await context.refreshAfterMutation(
      { resource: 'task', id: task.id },
      { taskIds: [task.id], workflowIds: [] },
    );
    return views.mapTask(task, active);
  }

  /** The setup of what an offered task needs is what accepts it, unless the member has chosen its folder themselves. */
  async #accept(
    { taskId, expectedRevision }: CommandOf<'accept_share'>,
    active: ActiveMember,
  ): Promise<TaskView> {
    const { cloud, context, dependencies, folders, views } = this.#options;
    const offered = await this.#load(taskId, active);
    // Without a usable choice the setup looks for the task's own folder, and reports it if it is missing.
    const choice =
      offered.assignmentStatus === 'pending' && (await folders.acceptanceChoice(offered).catch(() => null));
    // `choice` is false for a task that is no longer pending, and null when the folder lookup gave
    // nothing or failed. Either way the setup below runs without a direct acceptance.
    if (choice) {
      // Looking up the folder takes time, and the acceptance must not go out for another member.
      await context.assertSameMember(active);
      const command = { taskId, expectedRevision, idempotencyKey: context.idempotencyKey() };
      await cloud.resolveTaskShare({ ...command, decision: 'accept', workspaceChoice: choice.workspace });
      await context.refreshAfterMutation(
        { resource: 'task', id: taskId },
        { taskIds: [taskId], workflowIds: [] },
      );
    }
    // Runs on both paths, so a task that was accepted directly has its dependencies set up as
    // well.
    await dependencies.ensure({ kind: 'task', id: taskId }, expectedRevision);
    // Loaded afresh, because the record from before the acceptance still shows the old owner.
    // Owning the task now is the proof that it was accepted. Any other owner is reported as a
    // conflict.
    const task = await this.#load(taskId, active);
    if (task.ownerId !== active.userId)
      throw new ProductBoundaryError('conflict', 'This task changed. Check it again.', true);
    return views.mapTask(task, active);
  }

  async #addComment(
    { taskId, body, attachmentHandleIds }: CommandOf<'add_comment'>,
    idempotencyKey: string,
    active: ActiveMember,
  ): Promise<TaskMutationValue> {
    const { context, cloud, attachments: upload } = this.#options;
    const { organizationId } = active;
    let attachments: readonly ReservedAttachment[] = [];
    if (attachmentHandleIds.length > 0) {
      // Files go first, so a failed upload leaves no comment behind that refers to them. The
      // member is checked again afterwards, since an upload can take long.
      attachments = await upload.prepare({ organizationId, taskId, attachmentHandleIds });
      await context.assertSameMember(active);
    }
    const comment = await cloud.addComment({ taskId, body, attachments, idempotencyKey });
    await context.refreshAfterMutation(
      { resource: 'task', id: taskId },
      { taskIds: [taskId], workflowIds: [] },
    );
    // A comment without an author asks for no people.
    const authors = comment.authorUserId === null ? [] : [comment.authorUserId];
    return mapComment(comment, await context.people.loadPeople(organizationId, authors));
  }

  async #saveDefinition(
    command: CommandOf<'create' | 'edit'>,
    idempotencyKey: string,
    active: ActiveMember,
  ): Promise<TaskView> {
    const { context, cloud, views, onOperationDiagnostic } = this.#options;
    const { organizationId, userId } = active;
    const start = performance.now();
    let result: TaskDefinitionSaveResult;
    if (command.kind === 'create') {
      // What is left in `patch` are the fields of the definition alone. The project travels beside
      // it, and the null id and revision mark a task that does not exist yet.
      const { kind: _, projectId, ...patch } = command;
      const created = { organizationId, taskId: null, expectedRevision: null, idempotencyKey, projectId };
      result = await cloud.saveTaskDefinition({ ...created, patch });
    } else {
      const { kind: _, taskId, expectedRevision, ...patch } = command;
      // An edit of `dueOn` alone needs only the narrower permission, and any second field makes it
      // a full edit. An empty patch counts as a due date edit too, because `every` is true for an
      // empty list.
      const isDueDate = Object.keys(patch).every((field) => field === 'dueOn');
      // The answer is not used: null means that the task has moved on, and the write is sent all
      // the same so that the backend can decide. Only a refusal, which throws, stops it.
      await this.#assertAllowed(taskId, expectedRevision, active, isDueDate ? 'edit_due_date' : 'edit');
      const edit = { organizationId, taskId, expectedRevision, idempotencyKey, patch };
      result = await staleAsConflict(cloud.saveTaskDefinition(edit));
      // Possible for edits only, since the id of a new task is not known beforehand.
      if (result.task.id !== taskId) throw invalidAnswer();
    }
    const { task, committedTask, membership, replayed } = result;
    // An answer without a membership passes, because the member's own id is put in its place. A
    // membership of someone else does not.
    if (task.organizationId !== organizationId || (membership?.userId ?? userId) !== userId) {
      throw invalidAnswer();
    }
    // Splits the time for the diagnostic. Starting at 1000, saved at 1200 and mapped at 1250 gives
    // a `commandMs` of 200 and a `presentationMs` of 50. For an edit, the first part includes the
    // permission check.
    const saved = performance.now();
    await context.refreshAfterMutation(
      { resource: 'task', id: task.id, revision: committedTask.revision },
      { taskIds: [task.id], workflowIds: [] },
    );
    const view = await views.mapSavedTask(result, active);
    // Reached only when the write, the refresh and the mapping have all succeeded, so a failed
    // command records no confirmation here.
    emitOperationDiagnostic(onOperationDiagnostic, {
      component: 'product-task',
      code: 'definition.confirmed',
      level: 'info',
      attributes: {
        kind: command.kind,
        replayed,
        commandMs: Math.round(saved - start),
        presentationMs: Math.round(performance.now() - saved),
        commandCalls: 1,
      },
    });
    return view;
  }

  async #change(command: ChangeCommand, write: TaskWrite, active: ActiveMember): Promise<TaskView> {
    const { context, views } = this.#options;
    // Brings both forms of answer to one list: a single record stays `[task]`, and a nested `[[a,
    // b]]` becomes `[a, b]`.
    const changed = [await this.#write(command, write, active)].flat();
    const task = changed.find(({ id }) => id === write.taskId);
    // Also catches an answer that lacks the task, since undefined never equals the organization's
    // id.
    if (task?.organizationId !== active.organizationId) throw invalidAnswer();
    // Told before the refresh, so a refresh that fails cannot keep the executor from learning that
    // the owner closed the task.
    if (command.kind === 'complete') this.#options.executor.ownerClosed(task.id);
    // A task that ended may have ended, or moved on, its workflow.
    const isEnded = ['completed', 'cancelled', 'error'].includes(task.status);
    // Every task in the answer is refreshed, as a cascade can change several. Completing a task of
    // a workflow adds that workflow, while starting it adds none.
    await context.refreshAfterMutation(
      { resource: 'task', id: task.id, revision: task.revision },
      {
        taskIds: changed.map(({ id }) => id),
        workflowIds: isEnded && task.workflowId !== null ? [task.workflowId] : [],
      },
    );
    return views.mapTask(task, active);
  }

  /** Returns the task, or all tasks that changed with it. */
  async #write(
    command: ChangeCommand,
    write: TaskWrite,
    active: ActiveMember,
  ): Promise<TaskRecord | readonly TaskRecord[]> {
    const { cloud } = this.#options;
    const { organizationId } = active;
    // Reassigning, configuring an agent and applying a template check permission locally first.
    // The other kinds rely on the backend's refusal, and completing and reviewing load the task
    // only because they need its content.
    switch (command.kind) {
      case 'archive':
      case 'restore':
        return cloud.setTaskArchived({ ...write, archived: command.kind === 'archive' });
      case 'cancel':
        return cloud.setTaskStatus({ ...write, status: 'cancelled' });
      case 'start':
        return cloud.setTaskStatus({ ...write, status: 'in_progress' });
      case 'complete':
        return completeTask(cloud, await this.#load(write.taskId, active), write, command.outputId);
      case 'reassign':
        await this.#assertAllowed(write.taskId, write.expectedRevision, active, 'reassign');
        return staleAsConflict(cloud.reassignTask({ ...write, ownerId: command.ownerId }));
      case 'review': {
        // The review is sent with the hash of the output as it stands now, which ties the score to
        // that output. A task without output is refused before any write.
        const { outputHash } = await this.#load(write.taskId, active);
        if (outputHash === null) throw unavailable('The task output is not reviewable.');
        const { score, comment } = command;
        return cloud.submitOrReplaceReview({ ...write, reviewedOutputHash: outputHash, score, comment });
      }
      case 'reopen':
        return this.#reopen(command, write);
      case 'reduce_retries':
        return cloud.reduceTaskRetries({ ...write, organizationId, remaining: command.remaining });
      case 'decline_share':
        return cloud.resolveTaskShare({ ...write, decision: 'decline' });
      case 'cancel_share':
        return cloud.resolveTaskShare({ ...write, decision: 'cancel' });
      case 'configure_agent':
        return this.#configureAgent(command, write, active);
      case 'apply_template':
        return this.#applyTemplate(command, write, active);
    }
  }

  async #configureAgent(
    command: CommandOf<'configure_agent'>,
    write: TaskWrite,
    active: ActiveMember,
  ): Promise<TaskRecord> {
    const { context, cloud } = this.#options;
    const { taskId, expectedRevision } = write;
    // Null means that the task has moved on. It is then loaded again instead of being refused,
    // because a configuration is still needed to send the write that the backend will judge.
    const task =
      (await this.#assertAllowed(taskId, expectedRevision, active, 'edit')) ??
      (await this.#load(taskId, active));
    const agentConfiguration = await configuredAgent(this.#options, active, task, command);
    // Checking connectors and skills may have taken several calls, so the member is confirmed once
    // more before the write.
    await context.assertSameMember(active);
    const update = { ...write, patch: { agentConfiguration } };
    // The backend compares the revision, since it may have made this very change before.
    const seen = { ...task, revision: expectedRevision };
    // `seen` may combine newer content with the older revision: with 7 loaded and 6 expected, 6
    // goes out. Passing the loaded revision would hide from the backend that the member acted on
    // an outdated task.
    return staleAsConflict(cloud.updateTask(active.organizationId, update, undefined, seen));
  }

  async #applyTemplate(
    command: CommandOf<'apply_template'>,
    { taskId, expectedRevision, idempotencyKey }: TaskWrite,
    active: ActiveMember,
  ): Promise<TaskRecord> {
    const { context, library } = this.#options;
    const { organizationId } = active;
    const task = await this.#assertAllowed(taskId, expectedRevision, active, 'edit');
    // Applies only to a task that is still at the expected revision. For one that has moved on,
    // the status may be the result of this very command, so the backend is left to answer.
    if (task && task.status !== 'not_started') {
      throw new ProductBoundaryError('forbidden', 'Loading a template is unavailable.');
    }
    const template = await resolveTaskTemplatePin(library, organizationId, command);
    // Resolving the template reads from the Library, and the member may have changed meanwhile.
    await context.assertSameMember(active);
    // Sends the template's revision and hash as they were resolved, next to the task's own
    // revision, so both sides can be compared when the template is applied.
    const application = {
      organizationId,
      taskId,
      expectedTaskRevision: expectedRevision,
      templateId: template.id,
      expectedTemplateRevision: template.revision,
      expectedTemplateContentHash: template.contentHash,
      idempotencyKey,
    };
    return staleAsConflict(library.applyTaskTemplate(application));
  }

  async #reopen({ mode, acknowledgedAffectedTaskIds }: CommandOf<'reopen'>, write: TaskWrite) {
    const { cloud } = this.#options;
    try {
      // Any mode other than `cascade` reopens the task alone.
      const cascade = mode === 'cascade';
      const tasks = await cloud.reopenTask({ ...write, cascade, acknowledgedAffectedTaskIds });
      // The answer must include the task that was asked for, not just others that were affected.
      // The error thrown otherwise passes through the catch below unchanged.
      if (tasks.some(({ id }) => id === write.taskId)) return tasks;
      throw unavailable(PRODUCT_DATA_UNAVAILABLE);
    } catch (error) {
      // Recognised by the text of the message, which must therefore match the backend's exactly.
      // Other errors go on as they are.
      if (error instanceof CloudSupabaseError && error.message === 'board_backward_reopen_not_supported') {
        throw new ProductBoundaryError('failed_precondition', BOARD_TASK_REOPEN_REFUSED);
      }
      throw error;
    }
  }

  async #load(taskId: string, active: ActiveMember): Promise<TaskRecord> {
    const { cloud, context } = this.#options;
    const task = await cloud.loadTask(active.organizationId, taskId);
    // What is sent next would go out in the name of whoever is signed in by then.
    await context.assertSameMember(active);
    // Both ids are compared although the task was requested by them. A missing task ends in the
    // same error as one of another organization.
    if (task?.id === taskId && task.organizationId === active.organizationId) return task;
    throw foreignTask();
  }

  /**
   * Spares the member a write that would be refused, and answers the task. Null for one that has moved on: it may have
   * done so by this very command, whose answer was lost, so the backend decides whether to answer again or to refuse.
   */
  async #assertAllowed(
    taskId: string,
    expectedRevision: number,
    active: ActiveMember,
    action: TaskAction,
  ): Promise<TaskRecord | null> {
    const { reads, views } = this.#options;
    const task = await this.#load(taskId, active);
    // Compared before the permission, so a task that has moved on is never refused here for what
    // its newer state forbids.
    if (task.revision !== expectedRevision) return null;
    // Read only for a task that belongs to a workflow, and the permission check takes null for the
    // rest.
    const workflow = task.workflowId === null ? null : await reads.workflow(task.workflowId);
    if (canPerformTaskAction(task, workflow, await views.actorOf(task, active), action)) return task;
    // Edits of the due date and full edits share one message.
    throw new ProductBoundaryError(
      'forbidden',
      action === 'reassign' ? 'Task reassignment is unavailable.' : 'Task editing is unavailable.',
    );
  }
}

async function staleAsConflict<Value>(write: Promise<Value>): Promise<Value> {
  try {
    // The `await` is needed: returning the bare promise would let its rejection pass by the catch.
    return await write;
  } catch (error) {
    // Only a stale revision is turned into a conflict that asks for a refresh. Every other error
    // is rethrown untouched.
    if (!(error instanceof CloudSupabaseError) || error.code !== 'stale_revision') throw error;
    throw new ProductBoundaryError('conflict', 'This task changed. Refresh it before trying again.', true);
  }
}

function unavailable(message: string): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', message);
}

/**
 * Thrown after the backend has answered but before the local copy is refreshed. The member sees an
 * error, although the change may have been carried out.
 */
function invalidAnswer(): ProductBoundaryError {
  return new ProductBoundaryError('forbidden', 'Task mutation returned an invalid task.');
}
