/*
 * Answers what product views ask about workflows, tasks, members and Library items, from the cloud
 * or the local copy. Most public methods hand `read` a key, a cloud loader and a local loader, and
 * `read` decides which runs first and when the other may replace it. The workflow loaders all go
 * through `#aggregate`, and each picks its part from that one answer. Local loaders turn cache
 * records into domain records and must tell undefined, for not held, from null, for known to be
 * absent. `boardWorkflow` is synchronous and uses the copy alone.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { isCloudTransportUnavailable } from '../../cloud/errors.ts';
import { CACHE_RECORD_BATCH_MAX_IDS } from '../../local-data/cache.ts';
import {
  jsonRecord,
  libraryBranchFromCache,
  nullableString,
  requiredString,
  taskFromCache,
  workflowFromCache,
  workflowMembershipFromCache,
} from '../../local-data/records.ts';
import type { LibraryBranch, LibraryRepository } from '../../repositories/library.ts';
import type { CloudProductMcpRepository, WorkflowAggregate } from '../../repositories/product-tools.ts';
import type { TaskRecord, WorkflowMembership, WorkflowRecord } from '../../repositories/records.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import type { CloudProductContext } from '../context/context.ts';

/**
 * The three parts belong to one workflow and come from one source, either a single cloud answer or
 * the local copy, never a mixture.
 */
export interface ProductWorkflowAggregate {
  readonly workflow: WorkflowRecord;
  readonly tasks: readonly TaskRecord[];
  readonly memberships: readonly WorkflowMembership[];
}

/**
 * Just the cloud calls used here, so a test or another caller can supply a small object.
 */
interface ProductReadsCloud {
  readonly productMcp: Pick<CloudProductMcpRepository, 'loadWorkflowAggregate'>;
  readonly library: Pick<
    LibraryRepository,
    'loadBranch' | 'loadSkills' | 'loadTaskTemplateByBranch' | 'loadWorkflowTemplateByBranch'
  >;
}

/**
 * `description` is an empty string, never null, when the item has none.
 */
interface LibraryContent {
  readonly title: string;
  readonly description: string;
}

/**
 * Reads what product views refer to. What only shows data takes it from the local copy and asks the cloud for what the
 * copy lacks; everything else asks the cloud, and the copy stands in while the cloud is out of reach.
 */
export class CloudProductReads {
  readonly #context: CloudProductContext;
  readonly #cloud: ProductReadsCloud;

  constructor(context: CloudProductContext, cloud: ProductReadsCloud) {
    this.#context = context;
    this.#cloud = cloud;
  }

  /** `saved` returns undefined for what the local copy does not hold. */
  async read<Value>(
    key: string,
    online: (organizationId: string) => Promise<Value>,
    saved: () => Value | undefined,
    savedFirst: boolean = this.#context.cachedRead(),
  ): Promise<Value> {
    // Resolved first because the key below carries the user and organization: the same item read
    // for another member gets another key.
    const active = await this.#context.active();
    const { organizationId, userId } = active;
    return this.#context.read(`${userId}:${organizationId}:${key}`, async () => {
      // Outside the `try`, so when the copy is asked first, an error in reading it reaches the
      // caller and the cloud is not asked.
      const value = savedFirst ? saved() : undefined;
      // Only undefined moves on to the cloud. Null, an empty list and false are answers.
      if (value !== undefined) return value;
      try {
        const answer = await online(organizationId);
        // The member may have changed while the cloud was answering, so the answer is handed out
        // only after this check passes.
        await this.#context.assertSameMember(active);
        return answer;
      } catch (error) {
        // Only an unreachable cloud lets the copy stand in; a refusal, for example, is thrown on.
        // If the copy fails too or holds nothing, the caller gets the cloud's error, not the
        // copy's.
        const standIn = isCloudTransportUnavailable(error) ? valueOrNothing(saved) : undefined;
        if (standIn === undefined) throw error;
        return standIn;
      }
    });
  }

  /**
   * Null means that the cloud knows no such workflow. A workflow missing from the copy is
   * undefined, which lets `read` go on.
   */
  async workflow(workflowId: string): Promise<WorkflowRecord | null> {
    return this.read<WorkflowRecord | null>(
      `workflow:${workflowId}`,
      async () => (await this.#aggregate(workflowId))?.workflow ?? null,
      () => this.#savedWorkflow(workflowId),
    );
  }

  async workflowMembership(workflowId: string, userId: string): Promise<WorkflowMembership | null> {
    return this.read<WorkflowMembership | null>(
      `membership:${workflowId}:${userId}`,
      async () =>
        (await this.#aggregate(workflowId))?.memberships.find((member) => member.userId === userId) ?? null,
      () => {
        // Member records are stored under the workflow id and user id joined by a colon.
        const record = this.#record('workflow_members', `${workflowId}:${userId}`);
        if (record) return workflowMembershipFromCache(record);
        // A copy that holds the workflow holds its members too.
        return this.#savedWorkflow(workflowId) && null;
      },
    );
  }

  /**
   * An empty list from the copy counts only when the copy holds the workflow itself. Without that
   * check, a workflow that was never saved would look like one without tasks.
   */
  async tasksForWorkflow(workflowId: string): Promise<readonly TaskRecord[]> {
    return this.read<readonly TaskRecord[]>(
      `tasks:${workflowId}`,
      async () => (await this.#aggregate(workflowId))?.tasks ?? [],
      () => this.#savedWorkflow(workflowId) && this.#savedTasks(workflowId),
    );
  }

  /**
   * Follows the same rule as the tasks: no saved workflow, no saved answer, so the cloud is asked.
   */
  async workflowMemberships(workflowId: string): Promise<readonly WorkflowMembership[]> {
    return this.read<readonly WorkflowMembership[]>(
      `memberships:${workflowId}`,
      async () => (await this.#aggregate(workflowId))?.memberships ?? [],
      () => this.#savedWorkflow(workflowId) && this.#savedMemberships(workflowId),
    );
  }

  /** All of a workflow at once. Only the cloud knows that it is whole, so the copy just stands in for it. */
  async workflowAggregate(workflowId: string): Promise<ProductWorkflowAggregate | null> {
    // The final argument, false, overrides the context's choice, so the cloud is asked first even
    // where other reads start with the copy.
    return this.read<ProductWorkflowAggregate | null>(
      `whole:${workflowId}`,
      () => this.#aggregate(workflowId),
      () => {
        const workflow = this.#savedWorkflow(workflowId);
        return (
          workflow && {
            workflow,
            tasks: this.#savedTasks(workflowId),
            memberships: this.#savedMemberships(workflowId),
          }
        );
      },
      false,
    );
  }

  /** The tasks whose results feed this one, as far as they can be seen. */
  async upstreamTasks(task: TaskRecord): Promise<readonly TaskRecord[]> {
    const { workflowId, inputConnections } = task;
    // A task outside a workflow, or one without inputs, is answered without touching the cloud or
    // the copy.
    if (workflowId === null || inputConnections.length === 0) return [];
    // Two connections from the same task would otherwise ask for it twice.
    const ids = [...new Set(inputConnections.map(({ fromTaskId }) => fromTaskId))];
    return this.read<readonly TaskRecord[]>(
      `upstream:${task.id}`,
      async () => (await this.#aggregate(workflowId))?.tasks.filter(({ id }) => ids.includes(id)) ?? [],
      () => this.#savedWorkflow(workflowId) && this.#savedUpstream(workflowId, ids),
    );
  }

  /** Being a board is settled when a workflow is made, so the local copy alone can tell. */
  boardWorkflow(workflowId: string): boolean {
    return this.#context.read(`board:${workflowId}`, () => {
      try {
        const record = this.#record('workflows', workflowId);
        // A missing record and missing settings both become null, which the test below answers
        // with false.
        const settings = record && (jsonRecord(record.payload, 'workflow')['settings'] ?? null);
        // Only the presence of the key counts, not its value, so `workflow_board` set to null
        // still makes a board.
        return (
          settings !== null && Object.hasOwn(jsonRecord(settings, 'workflow.settings'), 'workflow_board')
        );
      } catch (error) {
        // Settings or a payload of the wrong shape mean no board, and so does a copy that refuses
        // the read with this error. Other errors are thrown on.
        if (error instanceof ProductBoundaryError) return false;
        throw error;
      }
    });
  }

  async libraryBranch(branchId: string): Promise<LibraryBranch | null> {
    return this.read<LibraryBranch | null>(
      `branch:${branchId}`,
      (organizationId) => this.#cloud.library.loadBranch(organizationId, branchId),
      () => {
        const record = this.#record('library_branches', branchId);
        return record ? libraryBranchFromCache(record) : undefined;
      },
    );
  }

  /** A branch and everything that it lies in, from the inside out. */
  async libraryBranches(root: LibraryBranch): Promise<ReadonlyMap<string, LibraryBranch>> {
    const branches = new Map([[root.id, root]]);
    let next = root.containerBranchId;
    // The `has` check ends a loop in the data: if A lies in B and B lies in A, the walk from A
    // adds B and stops.
    while (next !== null && !branches.has(next)) {
      const branch = await this.libraryBranch(next);
      // A container that cannot be found ends the walk, and the branches gathered so far are still
      // returned.
      if (!branch) break;
      branches.set(next, branch);
      next = branch.containerBranchId;
    }
    // A Map keeps the order of insertion, so the root comes first and the outermost container
    // last.
    return branches;
  }

  /** What a Library item is called. */
  async libraryContent(branch: LibraryBranch): Promise<LibraryContent> {
    return this.read(
      `content:${branch.id}`,
      async (organizationId) => {
        const { library } = this.#cloud;
        const { id, componentType } = branch;
        // Skills have a loader that takes a list of ids, so one id goes in and the first result is
        // taken. An item that the cloud does not return gets a placeholder title instead of an
        // error.
        if (componentType === 'skill') {
          const [skill] = await library.loadSkills(organizationId, [id]);
          return skill ? contentOf(skill.displayName, skill.description) : UNAVAILABLE_SKILL;
        }
        const template =
          componentType === 'task_template'
            ? await library.loadTaskTemplateByBranch(organizationId, id)
            : await library.loadWorkflowTemplateByBranch(organizationId, id);
        return template ? contentOf(template.title, template.description) : UNAVAILABLE_TEMPLATE;
      },
      () => this.#savedContent(branch),
    );
  }

  /** One call to the cloud for all that an operation asks of a workflow. */
  async #aggregate(workflowId: string): Promise<WorkflowAggregate | null> {
    const { organizationId, userId } = await this.#context.active();
    // All workflow methods share this key, which is separate from the keys they give to `read`.
    // Changing it in one place only would split the shared call.
    return this.#context.read(`${userId}:${organizationId}:aggregate:${workflowId}`, () =>
      this.#cloud.productMcp.loadWorkflowAggregate(organizationId, workflowId),
    );
  }

  /**
   * Undefined, not null, for a missing record: the other local loaders test this result to learn
   * whether the copy may answer for the workflow.
   */
  #savedWorkflow(workflowId: string): WorkflowRecord | undefined {
    const record = this.#record('workflows', workflowId);
    return record ? workflowFromCache(record) : undefined;
  }

  #savedTasks(workflowId: string): readonly TaskRecord[] {
    const records = this.#context.pages.cacheWorkflowRecords('tasks', workflowId);
    return readableEntries('tasks', records, taskFromCache);
  }

  #savedMemberships(workflowId: string): readonly WorkflowMembership[] {
    const records = this.#context.pages.cacheWorkflowRecords('workflow_members', workflowId);
    return readableEntries('workflow_members', records, workflowMembershipFromCache);
  }

  #savedUpstream(workflowId: string, ids: readonly string[]): readonly TaskRecord[] {
    const { cache, scope } = this.#context.readableLocalAccess();
    const tasks: TaskRecord[] = [];
    // The ids go out in slices of the cache's batch limit; one id above the limit takes two calls.
    for (let start = 0; start < ids.length; start += CACHE_RECORD_BATCH_MAX_IDS) {
      const batch = ids.slice(start, start + CACHE_RECORD_BATCH_MAX_IDS);
      const records = cache.recordsByIds({ scope, collection: 'tasks', ids: batch });
      tasks.push(...readableEntries('tasks', [...records.values()], taskFromCache));
    }
    // Records are fetched by id alone, so a task of another workflow is dropped here. Ids that the
    // copy lacks are simply absent from the result.
    return tasks.filter((task) => task.workflowId === workflowId);
  }

  #savedContent({ id, componentType }: LibraryBranch): LibraryContent {
    if (componentType === 'skill') {
      const record = this.#record('skills', id);
      if (!record) return UNAVAILABLE_SKILL;
      const row = jsonRecord(record.payload, 'skill');
      return contentOf(
        requiredString(row, 'display_name', 'skill'),
        nullableString(row, 'description', 'skill'),
      );
    }
    const collection = componentType === 'task_template' ? 'task_templates' : 'workflow_templates';
    // One branch should have one content record. A second makes it unclear which title is right,
    // so the read throws instead of choosing.
    const [record, another] = this.#context.pages.cacheLibraryContent(collection, [id]);
    if (another) throw new ProductBoundaryError('unavailable', 'Library content data is inconsistent.');
    if (!record) return UNAVAILABLE_TEMPLATE;
    const row = jsonRecord(record.payload, collection);
    return contentOf(
      requiredString(row, 'title', collection),
      nullableString(row, 'description', collection),
    );
  }

  /**
   * Every single-record read shares this key form, so `boardWorkflow` and `#savedWorkflow` ask for
   * the same workflow record under the same key.
   */
  #record(collection: string, id: string) {
    return this.#context.read(`saved:${collection}:${id}`, () =>
      this.#context.pages.cacheRecord(collection, id),
    );
  }
}

/**
 * `contentOf` is a function declaration and therefore hoisted, so it can be called here above its
 * body. The null description becomes an empty string.
 */
const UNAVAILABLE_SKILL = contentOf('Unavailable skill', null);
const UNAVAILABLE_TEMPLATE = contentOf('Unavailable template', null);

function contentOf(title: string, description: string | null): LibraryContent {
  return { title, description: description ?? '' };
}

/**
 * Used only after the cloud has failed, where an error from the copy must not hide the first one.
 * Undefined makes `read` throw the cloud's error.
 */
function valueOrNothing<Value>(read: () => Value | undefined): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
