/*
 * Decides which tasks belong on a task list, in two forms that have to agree. One turns the list's
 * query into a database query; the other tests a single task record against the same query in
 * memory. The database form may ask for more statuses than the list shows, and the per-task form
 * narrows them by the member's role, the launch state and the alert kind. A rule tightened in one
 * form alone makes the two disagree, so change them together.
 */
import type { TaskListQuery } from '../../contracts/product-api/tasks/queries.ts';
import { foldCase, includesFolded } from '../../contracts/values/text.ts';
import type { TaskCursor, TaskQuery } from '../../local-data/cache.ts';
import type { TaskRecord, WorkflowRecord } from '../../repositories/records.ts';
import {
  ACTIVE_TASK_STATUSES,
  isTaskInCancelledView,
  publicTaskStatus,
  taskFinishedByRetries,
  taskLaunchPending,
} from './status.ts';

// What a list shows, told twice: once for the database, which does most of the work, and once for each task.

export interface TaskRead {
  readonly after: TaskCursor | null;
  readonly limit: number;
  readonly excludedIds: readonly string[];
}

/** Lists of the member's own work stand in the order of their due dates, and can be rearranged. */
export function isPlacedList({ status }: Pick<TaskListQuery, 'status'>): boolean {
  // The due order, the demand for an open workflow and the default of active statuses hang on this
  // test too, so a status added here gains them all.
  return status === 'open' || status === 'assigned';
}

export function taskRecordQuery(
  query: TaskListQuery,
  userId: string,
  read: TaskRead,
): Omit<TaskQuery, 'scope'> {
  const { status, filters, projectId, templateFamilyIds } = query;
  const statuses = recordStatuses(query);
  return {
    ...read,
    actorId: userId,
    archived: status === 'archived',
    search: query.search,
    workflowSearch: filters.workflowSearch,
    due: filters.due,
    order: isPlacedList(query) ? 'due' : 'updated',
    ...(status === 'assigned' ? { ownerId: userId } : {}),
    ...(projectId ? { projectId } : {}),
    ...(status === 'cancelled_or_archived' ? { orArchived: true } : {}),
    ...(isPlacedList(query) ? { openWorkflowsOnly: true } : {}),
    ...(templateFamilyIds ? { sourceTemplateFamilyIds: templateFamilyIds } : {}),
    ...(status === 'scheduled' ? { scheduledOnly: true } : {}),
    ...(query.standaloneOnly ? { withoutWorkflow: true } : {}),
    ...(query.mine || concernsMember(query) ? { involvedId: userId } : {}),
    ...(statuses ? { statuses } : {}),
    ...(filters.priority === null ? {} : { priority: filters.priority }),
  };
}

/** Few of an organization's tasks are on these lists. A page that looked through all of them would seem empty. */
function concernsMember({ status }: TaskListQuery): boolean {
  return status === 'alerts' || status === 'scheduled';
}

/** A task that is offered to a colleague is still its owner's, and shows as not started. */
const NOT_STARTED = ['not_started', 'sharing'];

/**
 * The task status filter comes before the list's own statuses and replaces them. A completed list
 * filtered to blocked thus fetches ['blocked'], and matchesList turns those down. Undefined leaves
 * the statuses unrestricted.
 */
function recordStatuses(query: TaskListQuery): readonly string[] | undefined {
  const { taskStatus } = query.filters;
  if (taskStatus === 'needs_attention') return ['needs_input', 'needs_review'];
  // A task whose launch is pending shows as not started whatever its stored status, hence
  // in_progress here; matchesFilters drops those that show otherwise.
  if (taskStatus === 'not_started') return [...NOT_STARTED, 'in_progress'];
  if (taskStatus !== null) return [taskStatus];
  if (query.status === 'completed') return ['completed'];
  // Of the tasks in error only those that are over belong there; each is looked at again.
  if (query.status === 'cancelled' || query.status === 'cancelled_or_archived') return ['cancelled', 'error'];
  if (query.status === 'scheduled') return [...NOT_STARTED, 'blocked'];
  if (query.status === 'alerts') {
    const waiting = ['needs_input', 'needs_review', 'error'];
    // A critical task can be an alert while it is not started or in progress, so the other kinds
    // need these statuses as well.
    return query.alertKind === 'needs_me' ? waiting : [...waiting, ...NOT_STARTED, 'in_progress'];
  }
  return isPlacedList(query) ? ACTIVE_TASK_STATUSES : undefined;
}

interface Surroundings {
  readonly loadWorkflow: (workflowId: string) => Promise<WorkflowRecord | null>;
  readonly projectName: string | undefined;
}

/** The same for a task at hand. The workflow is looked at last, since it may have to be loaded. */
export async function taskMatchesQuery(
  task: TaskRecord,
  query: TaskListQuery,
  userId: string,
  { loadWorkflow, projectName }: Surroundings,
): Promise<boolean> {
  if (!matchesList(task, query, userId) || !matchesFilters(task, query)) return false;
  const search = foldCase(query.filters.workflowSearch.trim());
  // Joining with line breaks keeps a phrase from matching across two fields: title 'Call Ann' and
  // description 'about rent' do not answer to 'Ann about'. A null or undefined field joins as
  // nothing.
  const hasText = includesFolded(
    [task.title, task.description, task.instructions, projectName].join('\n'),
    query.search.trim(),
  );
  // A task without a workflow answers to any part of this phrase: 'work' finds it, 'lease' does
  // not, and an empty search lets it through.
  if (task.workflowId === null) return hasText && 'no workflow'.includes(search);
  const needsOpen = isPlacedList(query);
  const needsPresent = needsOpen || query.status === 'scheduled' || query.alertKind === 'needs_me';
  // Nothing about the workflow can change the answer here, which spares the load. Without hasText
  // its title may still hold the words, so that case goes on.
  if (!needsPresent && search === '' && hasText) return true;
  const workflow = await loadWorkflow(task.workflowId);
  // A workflow that cannot be found counts as archived. Past this line a list that needs an open
  // workflow has one to look at.
  if (needsPresent && (!workflow || workflow.archivedAt !== null)) return false;
  if (needsOpen && workflow?.completedAt !== null) return false;
  const title = workflow?.title ?? '';
  return includesFolded(title, search) && (hasText || includesFolded(title, query.search.trim()));
}

function matchesList(task: TaskRecord, query: TaskListQuery, userId: string): boolean {
  const archived = task.archivedAt !== null;
  const owned = task.ownerId === userId;
  const reviewed = task.reviewerId === userId;
  // This has to precede the comparison below, which lets archived tasks through for the archived
  // status alone.
  if (query.status === 'cancelled_or_archived') return archived || isTaskInCancelledView(task);
  if (archived !== (query.status === 'archived')) return false;
  if (query.mine && !owned && !reviewed) return false;
  switch (query.status) {
    case 'scheduled':
      return (
        (task.scheduledFor !== null || task.intendedLaunchAt !== null) &&
        (owned || reviewed) &&
        (task.status === 'not_started' || task.status === 'blocked')
      );
    case 'alerts':
      return matchesAlert(task, query.alertKind, userId);
    case 'assigned':
    case 'open':
      return (
        (query.status === 'open' || owned) &&
        (task.status !== 'blocked' || query.filters.taskStatus === 'blocked') &&
        task.status !== 'completed' &&
        !isTaskInCancelledView(task)
      );
    case 'cancelled':
      return isTaskInCancelledView(task);
    case 'completed':
      return task.status === 'completed';
    default:
      return true;
  }
}

function matchesAlert(task: TaskRecord, kind: TaskListQuery['alertKind'], userId: string): boolean {
  const { status, priority } = task;
  const owned = task.ownerId === userId;
  const reviewed = task.reviewerId === userId;
  const isStuck = status === 'needs_input' || status === 'error';
  const isUnderReview = status === 'needs_review';
  // A reviewer who does not own the task is responsible only when its execution type is
  // agent_review; with another type neither review nor priority brings it to them.
  const isResponsible = owned || (reviewed && task.executionType === 'agent_review');
  const isUrgent =
    isUnderReview || (priority === 'critical' && (status === 'not_started' || status === 'in_progress'));
  if (!(owned && isStuck) && !(isResponsible && isUrgent)) return false;
  // The kinds overlap: an owned critical task in needs_input passes the gate above as stuck, then
  // counts for owned_attention and owned_critical alike.
  switch (kind) {
    case undefined:
      return true;
    case 'needs_me':
      return isStuck ? !taskFinishedByRetries(task) : isUnderReview;
    case 'owned_attention':
      return owned && isStuck;
    case 'owned_review':
      return owned && isUnderReview;
    case 'owned_critical':
      return owned && priority === 'critical';
    case 'designated_review':
      return reviewed && isUnderReview;
    case 'designated_critical':
      return reviewed && priority === 'critical';
  }
}

function matchesFilters(task: TaskRecord, query: TaskListQuery): boolean {
  const { filters, projectId, templateFamilyIds } = query;
  const { priority, taskStatus, due } = filters;
  const shown = taskLaunchPending(task) ? 'not_started' : publicTaskStatus(task.status);
  // An unset condition lets the task pass. For due dates, 'none' compares with null and so finds
  // undated tasks, while 'any' skips the comparison.
  return (
    (!projectId || task.projectId === projectId) &&
    (!templateFamilyIds || templateFamilyIds.includes(task.sourceTemplateFamilyId ?? '')) &&
    (!query.standaloneOnly || task.workflowId === null) &&
    (priority === null || task.priority === priority) &&
    (taskStatus === null || shown === taskStatus) &&
    (due.kind === 'any' || task.dueOn === (due.kind === 'none' ? null : due.date))
  );
}
