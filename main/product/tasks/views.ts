/*
 * Builds the task views that the window shows. A list loads its people in one go, lets the folders
 * look at the tasks, and then gathers workflow, membership, dependencies and reopening rights task
 * by task. A saved task brings these along and skips the gathering. Both ways meet in #view, which
 * puts the parts together and derives the allowed actions from the same surroundings that it
 * displays.
 */
import { firstProductResult } from '../../contracts/product/boundary-error.ts';
import { taskRetryLimit, type WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import { currentTaskReview, requiredDependenciesSatisfied } from '../../contracts/work-items/graph.ts';
import { canDirectlyReopenTask, planCascadeTaskReopen } from '../../contracts/work-items/lifecycle.ts';
import type { Actor } from '../../contracts/work-items/records.ts';
import type { PersonView } from '../../contracts/product-api/people/people.ts';
import type { TaskDependency, TaskView } from '../../contracts/product-api/tasks/views.ts';
import type { CollaborationRepository, TaskDefinitionSaveResult } from '../../repositories/collaboration.ts';
import type { TaskRecord, WorkflowRecord, WorkflowMembership } from '../../repositories/records.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { displayPerson, unavailablePerson } from '../people/display-person.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { readableViews } from '../reads/readable-views.ts';
import { allowedActions } from './actions.ts';
import { projectTaskAgentConfiguration } from './agent-configuration.ts';
import type { TaskPlacements } from './placements.ts';
import { attentionKindOf, publicTaskStatus, taskSkipView } from './status.ts';

/** Knows in which folder of this device a task will run. */
export interface TaskFolders {
  /** Looks for the folders of tasks that went from one member to another. */
  observeTasks(tasks: readonly TaskRecord[]): Promise<void>;
  /**
   * Used for the displayed agent configuration alone; rights, review and retry limit are taken
   * from the task as stored.
   */
  displayTask(task: TaskRecord): TaskRecord;
  /** Null when the task needs no folder. Rejects until the member has chosen one, or none. */
  acceptanceChoice(task: TaskRecord): Promise<{ readonly workspace: WorkspaceSelection | null } | null>;
}

interface TaskViewsOptions {
  readonly folders: TaskFolders;
  readonly context: CloudProductContext;
  readonly cloud: Pick<CollaborationRepository, 'loadTaskRetryRemaining'>;
  readonly reads: CloudProductReads;
  readonly placements: TaskPlacements;
}

type People = ReadonlyMap<string, PersonView>;

/** What a view says of a task beyond the task itself. A save answers all of it, else it is read. */
interface Surroundings {
  readonly workflow: WorkflowRecord | null;
  readonly membership: WorkflowMembership | null;
  /**
   * The run status and the execution error may be missing here; dependencyView then shows null for
   * them.
   */
  readonly dependencies: readonly (Pick<TaskRecord, 'id' | 'title' | 'status' | 'outcomeKey'> &
    Partial<Pick<TaskRecord, 'runStatus' | 'executionError'>>)[];
  readonly dependenciesSatisfied: boolean;
  readonly canDirectReopen: boolean;
  readonly canCascadeReopen: boolean;
}

/** Turns tasks into what the window shows, with names for people and the actions that the member may take. */
export class TaskViews {
  readonly #options: TaskViewsOptions;

  constructor(options: TaskViewsOptions) {
    this.#options = options;
  }

  async mapTasks(tasks: readonly TaskRecord[], active: ActiveMember): Promise<TaskView[]> {
    const { people: directory } = this.#options.context;
    // People are loaded once for the whole list, not per task, so peopleOf has to name everybody
    // whom #view will show.
    const people = await directory.loadPeople(active.organizationId, tasks.flatMap(peopleOf));
    // Awaited so that displayTask can already use what was found. A failure is ignored, because a
    // list without its folders is better than no list.
    await this.#options.folders.observeTasks(tasks).catch(() => undefined);
    return readableViews('tasks', tasks, async (task) =>
      this.#view(task, active, people, await this.#surroundings(task, active)),
    );
  }

  async mapTask(task: TaskRecord, active: ActiveMember): Promise<TaskView> {
    // Goes through the list with one task and unwraps its single result.
    return firstProductResult(await this.mapTasks([task], active));
  }

  /** Needs no further read: the save answered everything around the task. */
  mapSavedTask(result: TaskDefinitionSaveResult, active: ActiveMember): Promise<TaskView> {
    const people = new Map(result.people.map(({ id, name }) => [id, displayPerson(id, name)]));
    // Not awaited, unlike in mapTasks, so looking for folders does not hold up the answer to a
    // save. The catch keeps a failure from becoming an unhandled rejection.
    this.#options.folders.observeTasks([result.task]).catch(() => undefined);
    return this.#view(result.task, active, people, result);
  }

  /** Who judges the member's rights on a task. */
  async actorOf(task: TaskRecord, active: ActiveMember): Promise<Actor> {
    const { reads } = this.#options;
    const { workflowId } = task;
    return this.#actor(
      task,
      active,
      workflowId === null ? null : await reads.workflowMembership(workflowId, active.userId),
    );
  }

  /**
   * Takes the workflow membership as an argument, so #view can reuse the one in its surroundings
   * while actorOf reads it afresh.
   */
  #actor(
    { workflowId, projectId }: TaskRecord,
    { userId, membership }: ActiveMember,
    workflowMembership: WorkflowMembership | null,
  ): Actor {
    // The project's role counts only for a task outside workflows. Inside one, the workflow
    // membership stands alone. A project that the context does not know gives no role.
    const isInProject = workflowId === null && projectId !== undefined;
    return {
      actorUserId: userId,
      organizationMembership: membership,
      workflowMembership,
      projectRole: isInProject ? (this.#options.context.knownProject(projectId)?.role ?? null) : null,
    };
  }

  async #surroundings(task: TaskRecord, { userId }: ActiveMember): Promise<Surroundings> {
    const { reads } = this.#options;
    const { workflowId } = task;
    const workflow = workflowId === null ? null : await reads.workflow(workflowId);
    // When the workflow cannot be found, the membership is not asked for and stays null.
    const membership =
      workflow && workflowId !== null ? await reads.workflowMembership(workflowId, userId) : null;
    const dependencies = await reads.upstreamTasks(task);
    return {
      workflow,
      membership,
      dependencies,
      dependenciesSatisfied: requiredDependenciesSatisfied(task, dependencies),
      ...(await this.#reopening(task)),
    };
  }

  /**
   * Decides from cheap facts first. A cancelled task outside boards may be reopened directly, a
   * completed one without a workflow too, and a task on a board in neither way. Just a completed
   * task in a plain workflow needs the other tasks.
   */
  async #reopening(task: TaskRecord) {
    const { workflowId, status } = task;
    const { reads } = this.#options;
    const isPlain = workflowId === null || !reads.boardWorkflow(workflowId);
    const alone = { canDirectReopen: isPlain && status === 'cancelled', canCascadeReopen: false };
    if (!isPlain || status !== 'completed') return alone;
    if (workflowId === null) return { ...alone, canDirectReopen: true };
    // Only here does the rest of the workflow matter, so that lists need not read all of it.
    const tasks = await reads.tasksForWorkflow(workflowId).catch(() => null);
    // When the workflow's tasks could not be read, neither way is offered, since nobody can tell
    // what a reopening would affect. The plan is made only to learn whether one is possible.
    return {
      canDirectReopen: tasks !== null && canDirectlyReopenTask(task, tasks),
      canCascadeReopen: tasks !== null && planCascadeTaskReopen(task.id, tasks).ok,
    };
  }

  async #view(
    task: TaskRecord,
    active: ActiveMember,
    people: People,
    surroundings: Surroundings,
  ): Promise<TaskView> {
    const { reads, placements, folders } = this.#options;
    const { workflow, membership, dependencies } = surroundings;
    const { workflowId, sharingSenderId, sharingRecipientId, supersededByTaskId } = task;
    // A person who was not loaded gets a placeholder, so one unknown id does not cost the whole
    // view.
    const person = (id: string) => people.get(id) ?? unavailablePerson(id);
    const personOrNull = (id: string | null) => (id === null ? null : person(id));
    const isBoard = workflowId !== null && reads.boardWorkflow(workflowId);
    const actor = this.#actor(task, active, membership);
    const review = currentTaskReview(task);
    // Null means that no retries are configured: the view then says so, and the remaining count is
    // not asked for.
    const retryLimit = taskRetryLimit(task.agentConfiguration);
    const templateFamilyId = task.sourceTemplateFamilyId;
    // Keeps the found dependencies by id, because the view follows the task's connections,
    // including those whose source is missing.
    const byId = new Map(dependencies.map((dependency) => [dependency.id, dependency]));
    // The fields added by a conditional spread are absent when they do not apply, while the others
    // are present with null. A consumer can tell the two apart, so changing one form into the
    // other changes the contract.
    return {
      id: task.id,
      code: task.id,
      title: task.title,
      description: task.description,
      instructions: task.instructions,
      ...(task.projectId === undefined ? {} : { projectId: task.projectId }),
      ...(templateFamilyId === null ? {} : { templateFamilyId }),
      workflowId,
      workflowTitle: workflow?.title ?? null,
      workflowArchived: (workflow?.archivedAt ?? null) !== null,
      ...(isBoard ? { workflowBoard: true } : {}),
      owner: person(task.ownerId),
      reviewer: personOrNull(task.reviewerId),
      sharing:
        sharingSenderId === null
          ? null
          : { sender: person(sharingSenderId), recipient: personOrNull(sharingRecipientId) },
      assignmentStatus: task.assignmentStatus,
      execution: task.executionType,
      agentConfiguration: projectTaskAgentConfiguration(folders.displayTask(task).agentConfiguration),
      priority: task.priority,
      placement: placements.placementOf(active.scope, task.id),
      status: publicTaskStatus(task.status),
      attentionKind: attentionKindOf(task),
      runStatus: task.runStatus,
      executionError: task.executionError,
      intendedLaunchAt: task.intendedLaunchAt,
      retryAt: task.retryAt,
      retryReason: task.retryReason,
      retryEnabled: retryLimit !== null,
      retryRemaining: retryLimit === null ? null : await this.#retryRemaining(task, active),
      outcomeKey: task.outcomeKey,
      scheduledFor: task.scheduledFor,
      dueOn: task.dueOn,
      result: task.resultText,
      feedbackRequired: task.feedbackRequired,
      review: review && {
        score: review.score,
        comment: review.comment,
        reviewedBy: person(review.reviewedBy),
        reviewedAt: review.reviewedAt,
      },
      revision: task.revision,
      archivedAt: task.archivedAt,
      ...(supersededByTaskId === null ? {} : { supersededByTaskId }),
      ...taskSkipView(task),
      dependencies: task.inputConnections.map((connection) => dependencyView(connection, byId)),
      allowedActions: allowedActions(task, { ...surroundings, isBoard }, actor),
    };
  }

  /** Only the owner's own agents tell, and only where the cloud is asked anyway. A task is shown without its count, too. */
  async #retryRemaining(task: TaskRecord, { userId, organizationId }: ActiveMember): Promise<number | null> {
    const { context, cloud } = this.#options;
    // Null means unknown here, not zero. The checks come before the call, so a list from the
    // device's copy does not cause one cloud request per task.
    if (context.cachedRead() || task.ownerId !== userId || task.executionType === 'user') return null;
    return cloud.loadTaskRetryRemaining(organizationId, task.id).catch(() => null);
  }
}

/**
 * Has to match the people shown by #view: owner, reviewer, judge of the current review, and both
 * sides of a sharing. An id left out here would appear as an unavailable person. The same id may
 * occur twice, as when the owner also reviews.
 */
function peopleOf(task: TaskRecord): readonly string[] {
  const { ownerId, reviewerId, sharingRecipientId, sharingSenderId } = task;
  const reviewedBy = currentTaskReview(task)?.reviewedBy ?? null;
  return [ownerId, reviewerId, reviewedBy, sharingRecipientId, sharingSenderId].filter((id) => id !== null);
}

function dependencyView(
  { fromTaskId, required }: TaskRecord['inputConnections'][number],
  tasks: ReadonlyMap<string, Surroundings['dependencies'][number]>,
): TaskDependency {
  // A source that was not found is shown as blocked under a substitute title. The connection stays
  // visible, and the member can see why the task does not go on.
  const source = tasks.get(fromTaskId);
  return {
    id: fromTaskId,
    title: source?.title ?? 'Unavailable dependency',
    status: publicTaskStatus(source?.status ?? 'blocked'),
    runStatus: source?.runStatus ?? null,
    executionError: source?.executionError ?? null,
    required,
    outcomeKey: source?.outcomeKey ?? null,
  };
}
