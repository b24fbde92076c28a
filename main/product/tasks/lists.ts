/*
 * Reads single tasks, the Today list and pages of other lists. A page is filled in up to three
 * phases, and its cursor records the phase and the place in it, so that the next request resumes
 * there. Records come from the cloud or from the device's cache, and both are brought to the same
 * kind of position, an id with a due date or a time of change. A list can therefore begin in the
 * cloud and continue on the device when the connection drops. Each candidate is still checked
 * against the query before it is shown.
 */
import { isCloudTransportUnavailable } from '../../cloud/errors.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { MAX_CACHE_PAGES } from '../../contracts/product/limits.ts';
import type { TaskListQuery } from '../../contracts/product-api/tasks/queries.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { TODAY_LIMIT, type CacheRecordView, type TaskCursor } from '../../local-data/cache.ts';
import { taskFromCache } from '../../local-data/records.ts';
import {
  NO_DUE_DATE,
  type CollaborationRepository,
  type TaskListQuery as CloudTaskQuery,
} from '../../repositories/collaboration.ts';
import { isTaskStatus, type TaskRecord } from '../../repositories/records.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { decodeCursorText, encodeCursorText, savedTime } from '../reads/cursors.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { unadmittedRecords } from '../reads/unadmitted.ts';
import { isPlacedList, taskMatchesQuery, taskRecordQuery, type TaskRead } from './matching.ts';
import { decodeTaskPageCursor, encodeTaskPageCursor, type TaskPageCursor } from './page-cursor.ts';
import type { ManualPlacement, TaskPlacements } from './placements.ts';

interface TaskListsOptions {
  readonly context: CloudProductContext;
  readonly cloud: Pick<CollaborationRepository, 'listTasks' | 'loadTask'>;
  readonly reads: CloudProductReads;
  readonly placements: TaskPlacements;
}

interface RecordPage {
  readonly tasks: readonly TaskRecord[];
  readonly next: TaskCursor | null;
}

/**
 * A page may hold fewer tasks than its limit and still have a cursor. Only a null cursor marks the
 * end of the list.
 */
export interface TaskPage {
  readonly items: readonly TaskRecord[];
  readonly nextCursor: string | null;
}

/** Finds the tasks of the member's lists: on this device while its copy is readable, else in the cloud. */
export class TaskLists {
  readonly #options: TaskListsOptions;

  constructor(options: TaskListsOptions) {
    this.#options = options;
  }

  async loadTask(taskId: string, { organizationId }: ActiveMember): Promise<TaskRecord | null> {
    const { context, cloud } = this.#options;
    // In this state the cloud is not asked, and a task without a saved copy gives null.
    if (context.cachedRead()) return this.#savedTask(taskId);
    try {
      const task = await cloud.loadTask(organizationId, taskId);
      if (!task || (task.id === taskId && task.organizationId === organizationId)) return task;
    } catch (error) {
      // Only a failed connection leads to the saved copy. Other errors, and a task that was never
      // saved, pass the original error on.
      const saved = isCloudTransportUnavailable(error) ? this.#savedTask(taskId) : null;
      if (!saved) throw error;
      return saved;
    }
    throw foreignTask();
  }

  /** Whether a task has left the lists of open work for good, as far as this device knows. */
  isOver(taskId: string): boolean {
    // A task without a saved copy counts as over too.
    const task = this.#savedTask(taskId);
    return !task || task.archivedAt !== null || task.status === 'completed' || task.status === 'cancelled';
  }

  /**
   * Works from the device alone and never asks the cloud.
   */
  today(query: TaskListQuery, { userId }: ActiveMember): readonly TaskRecord[] {
    const { dueThrough, projectId } = query;
    if (dueThrough === undefined) throw new ProductBoundaryError('unavailable', 'Today date is missing.');
    const { cache, scope } = this.#options.context.readableLocalAccess();
    const day = { scope, actorId: userId, dueThrough, ...(projectId ? { projectId } : {}) };
    // These records are not part of the cache's own answer, so the conditions of the list have to
    // be applied to them here.
    const added = this.#unadmittedTasks().filter(
      (task) =>
        task.ownerId === userId &&
        task.status !== 'blocked' &&
        task.dueOn !== null &&
        task.dueOn <= dueThrough &&
        (!projectId || task.projectId === projectId),
    );
    // Sorted together before the cut, so that an added task that is due early can displace a
    // cached one that is due later.
    return [...shownTasks(cache.listTodayTaskRecords(day)), ...added]
      .toSorted((left, right) =>
        byDueDate({ id: left.id, value: left.dueOn }, { id: right.id, value: right.dueOn }),
      )
      .slice(0, TODAY_LIMIT);
  }

  /** One page of a list: what is pinned to its top, then its own order, then what is pinned to its end. */
  async page(query: TaskListQuery, active: ActiveMember): Promise<TaskPage> {
    const placed = isPlacedList(query);
    // Other lists have no pins: both pinned phases find nothing, and the automatic order makes up
    // the whole list.
    const entries = placed ? this.#options.placements.entries(active.scope) : [];
    const pinned = (placement: ManualPlacement) =>
      entries.filter((entry) => entry.placement === placement).map(({ taskId }) => taskId);
    const pinnedLast = pinned('deprioritized');
    const page = new PageBuilder(query.limit);
    let cursor = decodeTaskPageCursor(query.cursor, placed);
    if (cursor.phase === 'priority') {
      const offset = await this.#fillPinned(page, pinned('priority'), cursor.offset, query, active);
      if (offset !== null) return page.end({ phase: 'priority', offset });
      cursor = { phase: 'automatic', after: null };
      // The pins filled the page exactly. The next page starts with the automatic phase, and no
      // read with a limit of 0 is made.
      if (page.isFull) return page.end(cursor);
    }
    if (cursor.phase === 'automatic') {
      // Pins of both kinds are left out of the middle, or they would appear a second time.
      const excludedIds = entries.map(({ taskId }) => taskId);
      const after = await this.#fillAutomatic(page, cursor.after, excludedIds, query, active);
      // A position means that the middle has more to give, either because the page is full or
      // because its rounds are used up.
      if (after !== null) return page.end({ phase: 'automatic', after });
      cursor = { phase: 'deprioritized', offset: 0 };
      // With a limit of 50 and exactly 50 tasks so far, one task pinned to the end gives a cursor
      // for it. Without such a pin the list is over, and no empty page is offered.
      if (page.isFull) return page.end(pinnedLast.length > 0 ? cursor : null);
    }
    const offset = await this.#fillPinned(page, pinnedLast, cursor.offset, query, active);
    return page.end(offset === null ? null : { phase: 'deprioritized', offset });
  }

  /** Returns where to go on, or null when no pinned task is left. */
  async #fillPinned(
    page: PageBuilder,
    taskIds: readonly string[],
    start: number,
    query: TaskListQuery,
    active: ActiveMember,
  ): Promise<number | null> {
    // Counts places in the list of pins, not tasks shown. With five pins, room for two and a first
    // pin that doesn't match, the loop stops at 3, and the next page begins with the fourth pin.
    let offset = start;
    for (; offset < taskIds.length && !page.isFull; offset += 1) {
      const task = await this.loadTask(taskIds[offset] ?? '', active);
      if (task && (await this.#matches(task, query, active))) page.items.push(task);
    }
    return offset < taskIds.length ? offset : null;
  }

  async #fillAutomatic(
    page: PageBuilder,
    start: TaskCursor | null,
    excludedIds: readonly string[],
    query: TaskListQuery,
    active: ActiveMember,
  ): Promise<TaskCursor | null> {
    let after = start;
    // Limits the reads for one page when few records match.
    for (let round = 0; round < MAX_CACHE_PAGES; round += 1) {
      // Asks just for what is still lacking: if 30 of 50 records match, the next round reads 20.
      const read = { after, excludedIds, limit: page.room };
      const { tasks, next } = await this.#records(query, read, active);
      for (const task of tasks) {
        // The pins are checked here as well, since the query to the cloud doesn't carry them.
        if (excludedIds.includes(task.id) || !(await this.#matches(task, query, active))) continue;
        page.items.push(task);
      }
      // No more are read than the page lacks, so that it is full only after the last of them.
      if (page.isFull || next === null) return next;
      after = next;
    }
    // The rounds are used up. The page goes out short, and the next one continues from this
    // position.
    return after;
  }

  #matches(task: TaskRecord, query: TaskListQuery, { userId }: ActiveMember): Promise<boolean> {
    const { context, reads } = this.#options;
    return taskMatchesQuery(task, query, userId, {
      // The project's name is looked up only for a search, and only if the task has a project.
      loadWorkflow: (id) => reads.workflow(id),
      projectName: query.search && task.projectId ? context.knownProject(task.projectId)?.name : undefined,
    });
  }

  async #records(query: TaskListQuery, read: TaskRead, active: ActiveMember): Promise<RecordPage> {
    const { context, cloud } = this.#options;
    if (context.cachedRead()) return this.#savedRecords(query, read, active);
    try {
      const { items, nextCursor } = await cloud.listTasks(cloudQuery(query, read, active));
      // A single task of another organization makes the whole answer invalid.
      if (items.some(({ organizationId }) => organizationId !== active.organizationId)) throw foreignTask();
      return { tasks: items, next: nextCursor === null ? null : cloudPosition(nextCursor) };
    } catch (error) {
      if (!isCloudTransportUnavailable(error)) throw error;
      // The read is repeated on the device from the same position, so the page keeps its place in
      // the list.
      return this.#savedRecords(query, read, active);
    }
  }

  async #savedRecords(query: TaskListQuery, asked: TaskRead, { userId }: ActiveMember): Promise<RecordPage> {
    const { cache, scope } = this.#options.context.readableLocalAccess();
    // The position may carry a time as the cloud writes it, which has to be brought to the form of
    // the saved times before the two are compared.
    const read = { ...asked, after: asked.after && savedPosition(asked.after, query) };
    const unadmitted = this.#unadmittedTasks();
    const { records, hasMore } = await cache.listTaskRecords({
      ...taskRecordQuery(query, userId, read),
      scope,
    });
    // Has to agree with the order in which the cache returns its records, or the window below
    // would drop or repeat tasks.
    const order = isPlacedList(query) ? byDueDate : newestFirst;
    const last = records.at(-1);
    // Of the record itself, since its task may be one that cannot be read.
    const end = hasMore && last ? recordPosition(last, query) : null;
    // Whether they belong on the list is decided for each task afterwards.
    const added = unadmitted.filter((task) => {
      const position = positionOf(task, query);
      // Keeps what lies strictly between the start of this read and its last cached record.
      // Anything beyond `end` belongs to a later read, and without an `end` the window is open.
      return (
        (read.after === null || order(read.after, position) < 0) && (end === null || order(position, end) < 0)
      );
    });
    const cached = shownTasks(records);
    const all =
      added.length === 0
        ? cached
        : [...cached, ...added].toSorted((left, right) =>
            order(positionOf(left, query), positionOf(right, query)),
          );
    const tasks = all.slice(0, read.limit);
    // Added tasks can push cached ones off the read, so the position moves back to the last task
    // kept. With a limit of 3, cached places 1, 3, 5 and added places 2, 4, the read gives 1, 2, 3
    // and goes on after 3, where 4 and 5 follow.
    const cut = all.length > read.limit ? tasks.at(-1) : undefined;
    return { tasks, next: cut ? positionOf(cut, query) : end };
  }

  #unadmittedTasks(): readonly TaskRecord[] {
    return shownTasks(unadmittedRecords(this.#options.context.readableLocalAccess(), 'tasks'));
  }

  #savedTask(taskId: string): TaskRecord | null {
    const record = this.#options.context.pages.cacheRecord('tasks', taskId);
    return record && taskFromCache(record);
  }
}

/**
 * Collects the tasks of one page across its phases, so that each phase sees how much room the
 * earlier ones left.
 */
class PageBuilder {
  readonly items: TaskRecord[] = [];
  readonly #limit: number;

  constructor(limit: number) {
    this.#limit = limit;
  }

  get room(): number {
    return this.#limit - this.items.length;
  }

  get isFull(): boolean {
    return this.room <= 0;
  }

  end(next: TaskPageCursor | null): TaskPage {
    return { items: this.items, nextCursor: next && encodeTaskPageCursor(next) };
  }
}

function shownTasks(records: readonly CacheRecordView[]): readonly TaskRecord[] {
  return readableEntries('tasks', records, shownTask);
}

function shownTask(record: CacheRecordView): TaskRecord {
  const { id, updatedAt } = record;
  // The record's time replaces the one in the payload, so that a task and its record have the same
  // position in lists ordered by change.
  return { ...taskFromCache({ id, payload: shownPayload(record) }), updatedAt };
}

/** As the member left it, also when the cloud has not confirmed the change yet. */
function shownPayload({ optimistic, payload }: CacheRecordView): CacheRecordView['payload'] {
  // An optimistic payload in any other state is ignored, and the saved one is shown.
  return optimistic?.state === 'pending' ? optimistic.payload : payload;
}

function recordPosition(record: CacheRecordView, query: TaskListQuery): TaskCursor {
  const { id, updatedAt } = record;
  if (!isPlacedList(query)) return { id, value: updatedAt };
  // Reads the raw field from the same payload that the task is made of, so the position holds even
  // if the rest of the record can't be read.
  const { due_on: dueOn } = fieldsOf(shownPayload(record));
  return { id, value: typeof dueOn === 'string' ? dueOn : null };
}

function positionOf(task: TaskRecord, query: TaskListQuery): TaskCursor {
  return { id: task.id, value: isPlacedList(query) ? task.dueOn : task.updatedAt };
}

/** A page before this one may have come from the cloud. */
function savedPosition({ id, value }: TaskCursor, query: TaskListQuery): TaskCursor {
  // Due dates and missing values need no conversion; only times of change do.
  return { id, value: value === null || isPlacedList(query) ? value : savedTime(value) };
}

/** Keeps the microseconds of the cloud's times: without them, tasks that changed in one millisecond would be skipped. */
function cloudPosition(cursor: string): TaskCursor {
  const { id, value } = decodeCursorText(cursor);
  // Turns the cloud's marker for a missing due date back into null. cloudQuery does the reverse
  // when it sends a position.
  return { id, value: value === NO_DUE_DATE ? null : value };
}

/** Tasks without a due date come last. */
function byDueDate(left: TaskCursor, right: TaskCursor): number {
  // The tilde sorts after the digits that dates begin with. The id settles equal dates, so that
  // two tasks never share a position and none is lost between pages.
  return compareCodeUnits(left.value ?? '~', right.value ?? '~') || compareCodeUnits(left.id, right.id);
}

function newestFirst(left: TaskCursor, right: TaskCursor): number {
  // The sides are swapped for a descending order, in the ids too. An empty value comes last.
  return compareCodeUnits(right.value ?? '', left.value ?? '') || compareCodeUnits(right.id, left.id);
}

/** What the cloud cannot filter by is left to the look at each task. */
function cloudQuery(query: TaskListQuery, read: TaskRead, active: ActiveMember): CloudTaskQuery {
  const { userId, organizationId } = active;
  const { archived, orArchived, order, ...records } = taskRecordQuery(query, userId, read);
  // Statuses that are not task statuses are dropped, as the cloud's query takes no others.
  const statuses = records.statuses?.filter(isTaskStatus);
  const { after, limit } = read;
  // An owner named by the list comes before the member's own id, and `mine` replaces the filter by
  // involvement. A null `workflowId` asks for tasks without a workflow, whereas leaving it out
  // sets no such filter. With `orArchived`, archived tasks are wanted in addition to those with
  // the given statuses, so both go into one condition instead of two that would have to hold
  // together.
  return {
    organizationId,
    page: { limit, after: after && encodeCursorText({ id: after.id, value: after.value ?? NO_DUE_DATE }) },
    ownerId: records.ownerId ?? (query.mine ? userId : undefined),
    involvedId: query.mine ? undefined : records.involvedId,
    projectId: records.projectId,
    sourceTemplateFamilyIds: records.sourceTemplateFamilyIds,
    priority: query.filters.priority ?? undefined,
    ...(order === 'due' ? { orderBy: order } : {}),
    ...(records.withoutWorkflow ? { workflowId: null } : {}),
    ...(orArchived && statuses ? { archivedOrStatuses: statuses } : { archived, statuses }),
  };
}

/**
 * The message is the same for every mismatch and doesn't tell whether the task exists elsewhere.
 */
export function foreignTask(): ProductBoundaryError {
  return new ProductBoundaryError('forbidden', 'Task access is unavailable.');
}
