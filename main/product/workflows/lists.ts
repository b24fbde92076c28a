/*
 * Builds pages of workflows and the task list of a single workflow. Open workflows come from saved
 * records, finished ones from cloud summaries to which the local copy adds a project or an item
 * title where it can. People are loaded for both kinds, and one shared function shapes the final
 * item. Saved data may change while people are loading, so reads from it remember the cache
 * generation and are refused as stale if it has moved. Task lists choose between copy and cloud by
 * lifecycle, and fall back on the copy when the cloud cannot be reached.
 */
import { isCloudTransportUnavailable } from '../../cloud/errors.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import {
  workflowUnifiedWorkspace,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import type { Actor } from '../../contracts/work-items/records.ts';
import { isCurrentTask } from '../../contracts/work-items/runs.ts';
import type { CursorPageRequest } from '../../contracts/product-api/primitives/index.ts';
import type {
  WorkflowListItem,
  WorkflowListTasks,
  WorkflowPage,
} from '../../contracts/product-api/workflows/views.ts';
import type { CacheRecordView } from '../../local-data/cache.ts';
import {
  mirrorObject,
  mirrorString,
  outsideWorkflow,
  unlessMissing,
} from '../../local-data/mirrored-workflows.ts';
import { taskFromCache, workflowFromCache, workflowMembershipFromCache } from '../../local-data/records.ts';
import type { CollaborationRepository, WorkflowListTask } from '../../repositories/collaboration.ts';
import type { TaskRecord, WorkflowRecord, WorkflowMembership } from '../../repositories/records.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { unavailablePerson } from '../people/display-person.ts';
import { decodeCachedProductCursor, encodeCachedProductCursor } from '../reads/cursors.ts';
import { publicTaskStatus } from '../tasks/status.ts';
import { mirroredItemTitle } from './item-title.ts';
import { actorOf, workflowActions } from './views.ts';

export type WorkflowLifecycle = 'active' | 'viewer' | 'completed' | 'archived';

const SHOWN_COLLABORATORS = 2;
/**
 * From first shown to last. The position in this list is the sort key for collaborators.
 */
const ROLE_ORDER = ['manager', 'editor', 'collaborator', 'viewer'];

/** What a list takes from wherever it was read, beside the workflow itself. */
type ListRow = Pick<
  WorkflowListItem,
  'totalTaskCount' | 'finalTaskCount' | 'collaborators' | 'collaboratorCount' | 'unifiedWorkspace'
>;

interface ListedTasks {
  /**
   * Tasks read from the cloud carry no generation, and the check for changed data is then skipped.
   */
  readonly tasks: readonly (WorkflowListTask | TaskRecord)[];
  /** Of the saved data that they were read from. */
  readonly generation?: string;
}

/** Open workflows are listed from the local copy, finished ones by the cloud, which has all of them. */
export class WorkflowLists {
  readonly #context: CloudProductContext;
  readonly #cloud: Pick<CollaborationRepository, 'listWorkflowSummaries' | 'loadWorkflowListTasks'>;

  constructor(
    context: CloudProductContext,
    cloud: Pick<CollaborationRepository, 'listWorkflowSummaries' | 'loadWorkflowListTasks'>,
  ) {
    this.#context = context;
    this.#cloud = cloud;
  }

  async finished(
    lifecycle: 'completed' | 'archived',
    { cursor, limit }: CursorPageRequest,
    projectId: string | undefined,
  ): Promise<WorkflowPage> {
    const active = await this.#context.active();
    const { organizationId, userId } = active;
    const page = { after: cursor, limit };
    const { items, nextCursor } = await this.#cloud.listWorkflowSummaries(
      organizationId,
      lifecycle,
      page,
      undefined,
      projectId,
    );
    // A summary without a project borrows the one in the local copy, and only then is the project
    // filter applied. Rows can drop out here after the cloud has cut its page, so a page may hold
    // fewer items than the limit and still have a next cursor.
    const rows = items
      .map((row) => {
        const project = row.workflow.projectId ?? this.#savedProject(row.workflow.id);
        return project === undefined ? row : { ...row, workflow: { ...row.workflow, projectId: project } };
      })
      .filter(({ workflow }) => projectId === undefined || workflow.projectId === projectId);
    const ids = rows.flatMap(({ memberIds }) => memberIds);
    const people = await this.#context.people.loadPeople(organizationId, ids);
    return {
      items: rows.map(({ workflow, memberRole, memberIds, memberCount, ...row }) => {
        // Without a role there is no membership to pass on, and the actor is worked out from the
        // active member alone.
        const membership = memberRole && { workflowId: workflow.id, userId, role: memberRole };
        const title = mirroredItemTitle(this.#context.pages, workflow.id, organizationId, (branchId) =>
          this.#templateTitle(branchId),
        );
        // The item title is added only when one was found, so its key is absent otherwise.
        return {
          ...listItem(workflow, actorOf(active, membership), {
            ...row,
            collaborators: memberIds.map((id) => people.get(id) ?? unavailablePerson(id)),
            collaboratorCount: memberCount,
          }),
          ...(title !== undefined && { itemTitle: title }),
        };
      }),
      nextCursor,
    };
  }

  async open(
    lifecycle: 'active' | 'viewer',
    { cursor, limit }: CursorPageRequest,
    projectId: string | undefined,
  ): Promise<WorkflowPage> {
    const active = await this.#context.active();
    const { organizationId, userId } = active;
    const { pages } = this.#context;
    // Taken before the first read from the copy and compared after the last await. Taking it later
    // could hide a change between the two.
    const generation = this.#context.cacheGenerationKey();
    const { records, nextCursor } = pages.cacheWorkflowPage({
      actorId: userId,
      lifecycle,
      includeUnassigned: lifecycle === 'active',
      projectId,
      after: decodeCachedProductCursor(cursor),
      limit,
    });
    const counts = pages.cacheWorkflowTaskCounts(records.map(({ id }) => id));
    // A workflow that cannot be read is left out, and the rest of the page still appears.
    const rows = readableEntries('workflows', records, (record) => {
      // The count goes out as the number of collaborators, while the records serve only to name
      // the first few. The two must not be derived from each other.
      const { count, records: people } = pages.cacheWorkflowPeople(record.id, SHOWN_COLLABORATORS);
      // The member's own membership is fetched by its key, since it need not be among the few
      // people read above. If it is missing or unreadable the result is null.
      const own = pages.cacheRecord('workflow_members', `${record.id}:${userId}`);
      const read = (found: readonly CacheRecordView[]) =>
        readableEntries('workflow_members', found, workflowMembershipFromCache);
      return {
        record,
        workflow: workflowFromCache(record),
        members: read(people).toSorted(byRole),
        memberCount: count,
        membership: read(own ? [own] : [])[0] ?? null,
      };
    });
    // People are loaded once for the whole page, and only those that will be shown: at most two
    // for each workflow.
    const people = await this.#context.people.loadPeople(
      organizationId,
      rows.flatMap(({ members }) => members.slice(0, SHOWN_COLLABORATORS).map((member) => member.userId)),
    );
    const items = rows.map(({ record, workflow, members, memberCount, membership }) => {
      // Stands outside the lenient reading above on purpose of effect: a workflow of another
      // organization fails the whole page instead of being skipped.
      if (workflow.organizationId !== organizationId) throw outsideWorkflow();
      return listItem(workflow, actorOf(active, membership), {
        ...(counts.get(record.id) ?? { totalTaskCount: 0, finalTaskCount: 0 }),
        collaborators: members
          .slice(0, SHOWN_COLLABORATORS)
          .map((member) => people.get(member.userId) ?? unavailablePerson(member.userId)),
        collaboratorCount: memberCount,
        unifiedWorkspace: savedWorkspace(record),
      });
    });
    // The wait for people gives a refresh time to replace the copy. Without this check the page
    // could mix rows and a cursor from data that is no longer current.
    this.#assertUnchanged(generation, 'Workflow data changed. Reload the list.');
    return { items, nextCursor: encodeCachedProductCursor(nextCursor) };
  }

  async tasks(workflowId: string, lifecycle: WorkflowLifecycle): Promise<WorkflowListTasks> {
    const active = await this.#context.active();
    const { tasks, generation } = await this.#listedTasks(workflowId, lifecycle, active);
    const owners = tasks.map(({ ownerId }) => ownerId);
    const people = await this.#context.people.loadPeople(active.organizationId, owners);
    if (generation !== undefined) {
      this.#assertUnchanged(generation, 'Workflow data changed. Reload the task list.');
    }
    // An owner who was not found still appears, as an unavailable person, so no task is lost for
    // want of a name.
    return {
      workflowId,
      tasks: tasks.map((task) => ({
        id: task.id,
        revision: task.revision,
        title: task.title,
        description: task.description,
        instructions: task.instructions,
        status: publicTaskStatus(task.status),
        runStatus: task.runStatus ?? null,
        executionError: task.executionError ?? null,
        execution: task.executionType,
        priority: task.priority,
        owner: people.get(task.ownerId) ?? unavailablePerson(task.ownerId),
        dueOn: task.dueOn,
      })),
    };
  }

  async #listedTasks(
    workflowId: string,
    lifecycle: WorkflowLifecycle,
    active: ActiveMember,
  ): Promise<ListedTasks> {
    const isOpen = lifecycle === 'active' || lifecycle === 'viewer';
    // The copy answers first only if cached reading is on and the list is of open workflows. If it
    // has no such workflow, or has it as finished, the cloud is asked.
    const saved = this.#context.cachedRead() && isOpen && this.#savedTasks(workflowId, active, true);
    if (saved) return saved;
    try {
      const tasks = await this.#cloud.loadWorkflowListTasks(active.organizationId, workflowId);
      if (tasks) return { tasks };
    } catch (error) {
      // Only an unreachable cloud lets the copy stand in, and then for finished workflows too. For
      // example, a completed workflow skips the saved read above but can be served here. With
      // nothing saved, the original error is thrown.
      const standIn = isCloudTransportUnavailable(error) && this.#savedTasks(workflowId, active, false);
      if (standIn) return standIn;
      throw error;
    }
    // Reached when the cloud answers without tasks. It lies after the try block, so the copy does
    // not stand in for that answer.
    throw outsideWorkflow();
  }

  #savedTasks(workflowId: string, active: ActiveMember, openOnly: boolean): ListedTasks | undefined {
    const { pages } = this.#context;
    const record = pages.cacheRecord('workflows', workflowId);
    if (!record) return undefined;
    const workflow = workflowFromCache(record);
    // The caller's lifecycle may be out of date, so the saved record itself must show the workflow
    // as open.
    if (openOnly && (workflow.archivedAt !== null || workflow.completedAt !== null)) return undefined;
    const generation = this.#context.cacheGenerationKey();
    const tasks = readableEntries('tasks', pages.cacheWorkflowRecords('tasks', workflowId), taskFromCache);
    const isOwn = ({ organizationId }: { readonly organizationId: string }) =>
      organizationId === active.organizationId;
    // One task of another organization or workflow rejects the whole list. This runs before the
    // filter for current tasks, so one that has been replaced counts as well. Tasks that cannot be
    // read were already left out.
    if (!isOwn(workflow) || !tasks.every((task) => isOwn(task) && task.workflowId === workflowId)) {
      throw outsideWorkflow();
    }
    return { tasks: tasks.filter(isCurrentTask), generation };
  }

  #templateTitle(branchId: string): string | undefined {
    return unlessMissing(() => {
      // With no cached template the title is undefined, and a title on the card then counts as
      // given to the item.
      const [template] = this.#context.pages.cacheLibraryContent('workflow_templates', [branchId]);
      return template && mirrorString(mirrorObject(template.payload, 'template'), 'title', 'template');
    });
  }

  #savedProject(workflowId: string): string | undefined {
    return unlessMissing(() => {
      // Undefined leaves the row without a project, and a list for one project will then drop it.
      const record = this.#context.pages.cacheRecord('workflows', workflowId);
      return record ? workflowFromCache(record).projectId : undefined;
    });
  }

  /**
   * Compares keys only, so any change of generation counts, even if the records that were read are
   * the same.
   */
  #assertUnchanged(generation: string, message: string): void {
    if (this.#context.cacheGenerationKey() !== generation) {
      throw new ProductBoundaryError('stale', message, true);
    }
  }
}

/**
 * The fields of the workflow follow the row's and win over any of the same name. The project key
 * is left out entirely when there is none.
 */
function listItem(workflow: WorkflowRecord, actor: Actor, row: ListRow): WorkflowListItem {
  return {
    ...(workflow.projectId !== undefined && { projectId: workflow.projectId }),
    ...row,
    id: workflow.id,
    title: workflow.title,
    description: workflow.description,
    completedAt: workflow.completedAt,
    archivedAt: workflow.archivedAt,
    revision: workflow.revision,
    allowedActions: workflowActions(workflow, actor, row.totalTaskCount, row.finalTaskCount),
  };
}

function byRole(left: WorkflowMembership, right: WorkflowMembership): number {
  // A manager against an editor gives 0 - 1 = -1, so the manager comes first. Equal roles give 0,
  // and the user ids decide.
  return (
    ROLE_ORDER.indexOf(left.role) - ROLE_ORDER.indexOf(right.role) || left.userId.localeCompare(right.userId)
  );
}

function savedWorkspace({ payload }: CacheRecordView): WorkspaceSelection | null {
  const settings = isPlainRecord(payload) ? payload['settings'] : null;
  // Settings that cannot be read cost the item only its workspace. The caller runs this outside
  // the lenient reading of records, so a throw here would fail the whole page.
  try {
    return isPlainRecord(settings) ? workflowUnifiedWorkspace(settings) : null;
  } catch {
    return null;
  }
}
