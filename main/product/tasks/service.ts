/*
 * Answers the window's requests about tasks: it lists and loads them, reads their comments and
 * eligible members, pins them and executes commands on them. Nearly every call runs inside the
 * product context, which names the active member and wraps the outcome in a result. Ordinary lists
 * and lookups go through the context's cached read, while shared lists, comments and members are
 * asked of the cloud. Task records are checked or selected first and then mapped by TaskViews
 * before they leave. Changes made elsewhere in the runtime are brought into the local copy before
 * they are shown.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { productOk, type ProductResult } from '../../contracts/product/result.ts';
import type { EligibleTaskMemberView } from '../../contracts/product-api/people/people.ts';
import type { CursorPageRequest, Page, TaskPlacement } from '../../contracts/product-api/primitives/index.ts';
import type {
  CascadeReopenPreview,
  TaskCommand,
  TaskMutationValue,
} from '../../contracts/product-api/tasks/commands.ts';
import type { TaskCommentView } from '../../contracts/product-api/tasks/comments.ts';
import type { TaskListQuery } from '../../contracts/product-api/tasks/queries.ts';
import type { TaskView } from '../../contracts/product-api/tasks/views.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { unavailablePerson } from '../people/display-person.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { TaskCommands, type CommentAttachmentUpload, type TaskCommandsOptions } from './commands.ts';
import { mapComment } from './comments.ts';
import { TaskLists, foreignTask } from './lists.ts';
import { TaskPlacements } from './placements.ts';
import { publicTaskStatus } from './status.ts';
import { suggestTaskTitle, type TitleSuggestionOptions } from './title-suggestion.ts';
import { TaskViews, type TaskFolders } from './views.ts';

interface TaskServiceOptions
  extends TitleSuggestionOptions, Pick<TaskCommandsOptions, 'dependencies' | 'executor'> {
  readonly context: CloudProductContext;
  readonly cloud: CollaborationRepository;
  readonly library: TaskCommandsOptions['library'];
  readonly catalogue: TaskCommandsOptions['catalogue'];
  readonly reads: CloudProductReads;
  readonly folders: TaskFolders;
  readonly attachments: CommentAttachmentUpload;
}

/** The member's tasks, as the window lists, shows and changes them. */
export class CloudTaskService {
  readonly #context: CloudProductContext;
  readonly #cloud: CollaborationRepository;
  readonly #placements: TaskPlacements;
  readonly #lists: TaskLists;
  readonly #views: TaskViews;
  readonly #commands: TaskCommands;
  readonly #titles: TitleSuggestionOptions;

  constructor(options: TaskServiceOptions) {
    const { context, cloud, library, catalogue, reads, attachments, onOperationDiagnostic } = options;
    // One instance serves the lists, the views and setTaskPlacement, so pins are read and written
    // through the same object.
    const placements = new TaskPlacements(context);
    this.#context = context;
    this.#cloud = cloud;
    this.#titles = options;
    this.#placements = placements;
    this.#lists = new TaskLists({ context, cloud, reads, placements });
    this.#views = new TaskViews({
      context,
      cloud,
      reads,
      placements,
      folders: options.folders,
    });
    this.#commands = new TaskCommands({
      context,
      cloud,
      library,
      catalogue,
      dependencies: options.dependencies,
      folders: options.folders,
      executor: options.executor,
      reads,
      views: this.#views,
      attachments,
      onOperationDiagnostic,
    });
  }

  /**
   * Shared lists come from a cloud listing of their own and go through run; the others take the
   * cached read. Today's list is built in one piece, so it has no next page.
   */
  listTasks(query: TaskListQuery): Promise<ProductResult<Page<TaskView>>> {
    const { status } = query;
    if (status === 'shared_received' || status === 'shared_sent') {
      return this.#context.run(() => this.#sharedTasks(query, status));
    }
    return this.#context.runCachedRead(async () => {
      const active = await this.#context.active();
      const { items, nextCursor } =
        status === 'today'
          ? { items: this.#lists.today(query, active), nextCursor: null }
          : await this.#lists.page(query, active);
      return { items: await this.#views.mapTasks(items, active), nextCursor };
    });
  }

  /**
   * Unless a fresh copy is asked for, the cached read is tried first: a failure or a found task is
   * returned at once, and null leads on to a second try under run. The same load is repeated
   * there, and null becomes not_found.
   */
  async loadTask(
    taskId: string,
    { fresh = false }: { readonly fresh?: boolean } = {},
  ): Promise<ProductResult<TaskView>> {
    const load = async () => {
      const active = await this.#context.active();
      const task = fresh
        ? await this.#cloud.loadTask(active.organizationId, taskId)
        : await this.#lists.loadTask(taskId, active);
      // Null passes through unmapped, which lets the code below tell a missing task from one that
      // fails the check and throws.
      return task && this.#views.mapTask(this.#own(task, taskId, active), active);
    };
    if (!fresh) {
      const saved = await this.#context.runCachedRead(load);
      if (!saved.ok) return saved;
      if (saved.value) return productOk(saved.value);
    }
    // What the local copy lacks may be new: only the cloud can say that it is gone.
    return this.#context.run(async () => (await load()) ?? gone());
  }

  loadTaskRetryRemaining(taskId: string): Promise<ProductResult<number | null>> {
    return this.#context.run(async () => {
      const { organizationId } = await this.#context.active();
      return this.#cloud.loadTaskRetryRemaining(organizationId, taskId);
    });
  }

  listTaskComments(
    taskId: string,
    { cursor, limit }: CursorPageRequest,
  ): Promise<ProductResult<Page<TaskCommentView>>> {
    return this.#context.run(async () => {
      // The task is looked up before its comments, so an id that the cloud does not find in the
      // organization ends in foreignTask's error and no comments are read.
      const { organizationId } = await this.#loadVisible(taskId);
      const page = { after: cursor, limit };
      const { items, nextCursor } = await this.#cloud.listTaskComments(organizationId, taskId, page);
      // A comment may lack an author. Its null is removed before the people are looked up, while
      // the comment itself stays in the page.
      const authors = items.map(({ authorUserId }) => authorUserId).filter((id) => id !== null);
      const people = await this.#context.people.loadPeople(organizationId, authors);
      return { items: items.map((comment) => mapComment(comment, people)), nextCursor };
    });
  }

  listEligibleTaskMembers(taskId: string): Promise<ProductResult<readonly EligibleTaskMemberView[]>> {
    return this.#context.run(async () => {
      const { organizationId } = await this.#loadVisible(taskId);
      const members = await this.#cloud.eligibleTaskShareMembers(taskId);
      const ids = members.map(({ user_id: id }) => id);
      const people = await this.#context.people.loadPeople(organizationId, ids);
      // A member whose person was not found stays in the answer under a substitute. Rights other
      // than a plain true, such as null or undefined, come out as false.
      return members.map(({ user_id: id, can_own_task: canOwn, can_review_task: canReview }) => ({
        ...(people.get(id) ?? unavailablePerson(id)),
        canOwnTask: canOwn === true,
        canReviewTask: canReview === true,
      }));
    });
  }

  previewCascadeReopen(taskId: string): Promise<ProductResult<CascadeReopenPreview>> {
    return this.#context.run(async () => {
      const { organizationId } = await this.#context.active();
      const { rootTaskId, affectedTasks } = await this.#cloud.previewCascadeReopen(organizationId, taskId);
      // Stored statuses are translated here because these rows do not pass through TaskViews.
      return {
        rootTaskId,
        affectedTasks: affectedTasks.map((task) => ({ ...task, status: publicTaskStatus(task.status) })),
      };
    });
  }

  setTaskPlacement(taskId: string, placement: TaskPlacement): Promise<ProductResult<null>> {
    return this.#context.run(async () => {
      const active = await this.#context.active();
      // When the task cannot be loaded gone throws, so no pin is written for it.
      if (!(await this.#lists.loadTask(taskId, active))) gone();
      // The check goes along as a callback, since it is needed just when a full set of pins has to
      // give one up.
      this.#placements.set(active.scope, taskId, placement, (pinnedId) => this.#lists.isOver(pinnedId));
      return null;
    });
  }

  /**
   * This stands outside the context's run, so an error thrown by the suggestion rejects the
   * promise. A null suggestion is still a success.
   */
  async suggestTaskTitle(taskId: string): Promise<ProductResult<string | null>> {
    return productOk(await suggestTaskTitle(this.#titles, taskId));
  }

  executeTask(command: TaskCommand): Promise<ProductResult<TaskMutationValue>> {
    return this.#context.run(() => this.#commands.execute(command));
  }

  /** For a reset that the task executor carries out. */
  resetTaskAgent(taskId: string, reset: () => Promise<TaskRecord>): Promise<ProductResult<TaskView>> {
    // The active member is settled before the reset is called, and the check and the view
    // afterwards use that same member.
    return this.#context.run(async () => this.#committed(taskId, await this.#context.active(), reset));
  }

  /** For a run that failed before its agent started; null when nothing was launched again. */
  relaunchUnstartedTask(
    taskId: string,
    relaunch: () => Promise<TaskRecord | null>,
  ): Promise<ProductResult<TaskView | null>> {
    return this.#context.run(async () => this.#committed(taskId, await this.#context.active(), relaunch));
  }

  /** Brings what another part of the runtime has changed into the local copy, and shows it. */
  async #committed<Committed extends TaskRecord | null>(
    taskId: string,
    active: ActiveMember,
    commit: () => Promise<Committed>,
  ): Promise<TaskView | Extract<Committed, null>> {
    const task = await commit();
    // Null stands for no change, so there is nothing to refresh. The cast states what the check
    // has shown, as the compiler does not narrow the generic type by itself.
    if (task === null) return task as Extract<Committed, null>;
    // A record of another task or organization must not reach the refresh or the view below.
    if (task.id !== taskId || task.organizationId !== active.organizationId) {
      throw new ProductBoundaryError('forbidden', 'Task reset returned an invalid task.');
    }
    // Mapping waits for the refresh, so the view is built once the local copy has dealt with the
    // new revision.
    await this.#context.refreshAfterMutation(
      { resource: 'task', id: task.id, revision: task.revision },
      { taskIds: [task.id], workflowIds: [] },
    );
    return this.#views.mapTask(task, active);
  }

  async #sharedTasks(
    { cursor, limit, projectId }: TaskListQuery,
    status: 'shared_received' | 'shared_sent',
  ): Promise<Page<TaskView>> {
    const active = await this.#context.active();
    const { organizationId } = active;
    const { items, nextCursor } = await this.#cloud.listSharedTasks({
      organizationId,
      direction: status === 'shared_received' ? 'received' : 'sent',
      page: { after: cursor, limit },
      projectId: projectId ?? undefined,
    });
    // Each task is compared with its own id, so what this checks in effect is the organization.
    const tasks = items.map((task) => this.#own(task, task.id, active));
    // Filtering after the read can leave a page shorter than its limit: if 3 of 50 tasks belonged
    // to another project, 47 would remain. The end of the list is therefore told by nextCursor,
    // not by the number of items.
    const inProject = tasks.filter((task) => !projectId || task.projectId === projectId);
    return { items: await this.#views.mapTasks(inProject, active), nextCursor };
  }

  /**
   * Asks the cloud whether the task exists in the member's organization and hands back the member,
   * not the task. Callers use it as a gate before they read what hangs on the task.
   */
  async #loadVisible(taskId: string): Promise<ActiveMember> {
    const active = await this.#context.active();
    if (!(await this.#cloud.loadTask(active.organizationId, taskId))) throw foreignTask();
    return active;
  }

  /**
   * Turns down a record that has a different id or belongs to another organization. A match is
   * returned unchanged, which lets the check sit inside an expression.
   */
  #own<Task extends TaskRecord>(task: Task, taskId: string, { organizationId }: ActiveMember): Task {
    if (task.id === taskId && task.organizationId === organizationId) return task;
    throw foreignTask();
  }
}

/**
 * The return type never lets this stand to the right of ?? without adding anything to the result
 * type.
 */
function gone(): never {
  throw new ProductBoundaryError('not_found', 'This task is no longer available.');
}
