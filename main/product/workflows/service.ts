/*
 * Answers the window's requests about workflows and turns cloud and local records into views.
 * Reads that may use saved data go through runCachedRead and try the local mirror first; what the
 * mirror cannot give comes from the product reads. Whichever source is used, a workflow view is
 * built by mapWorkflow. Writes run in a fixed order: send the change with the caller's expected
 * revision and an idempotency key, refresh the cached data, then answer. Operations that workflows
 * do not support are refused as ordinary failed results.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { STALE_AFTER_WRITE } from '../../contracts/product/messages.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import { canPerformWorkflowAction } from '../../contracts/work-items/permissions.ts';
import type { CursorPageRequest } from '../../contracts/product-api/primitives/index.ts';
import type { WorkflowCommand } from '../../contracts/product-api/workflows/commands.ts';
import type {
  WorkflowLifecycleChange,
  WorkflowListTasks,
  WorkflowPage,
  WorkflowView,
} from '../../contracts/product-api/workflows/views.ts';
import {
  mirroredWorkflowStore,
  outsideWorkflow,
  unlessMissing,
} from '../../local-data/mirrored-workflows.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { WorkflowRecord } from '../../repositories/records.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import type { CloudProductReads, ProductWorkflowAggregate } from '../reads/product-reads.ts';
import { mirroredBoardNodeStates, mirroredWorkflowAggregate } from './aggregate.ts';
import { WorkflowLists, type WorkflowLifecycle } from './lists.ts';
import { actorOf, mapWorkflow } from './views.ts';

/**
 * Bounds the tries in #mirroredView. A local copy that changes during the first mapping is read
 * once more; if it changes again, the caller falls back on the product reads.
 */
const MAX_ATTEMPTS = 2;

interface WorkflowServiceOptions {
  readonly context: CloudProductContext;
  readonly cloud: Pick<
    CollaborationRepository,
    'replaceWorkflowMember' | 'listWorkflowSummaries' | 'loadWorkflowListTasks' | 'changeWorkflowLifecycle'
  >;
  readonly reads: CloudProductReads;
}

/** Workflows as the window lists, shows and ends them. They are made from templates and their steps never change. */
export class CloudWorkflowService {
  readonly #context: CloudProductContext;
  readonly #cloud: WorkflowServiceOptions['cloud'];
  readonly #reads: CloudProductReads;
  readonly #lists: WorkflowLists;

  constructor({ context, cloud, reads }: WorkflowServiceOptions) {
    this.#context = context;
    this.#cloud = cloud;
    this.#reads = reads;
    this.#lists = new WorkflowLists(context, cloud);
  }

  createWorkflow(): Promise<ProductResult<never>> {
    return this.#refuse('Create workflows from a template.');
  }

  listWorkflowEligibleMembers(): Promise<ProductResult<never>> {
    return this.#refuse('Use the visible people picker.');
  }

  saveWorkflowTemplate(): Promise<ProductResult<never>> {
    return this.#refuse('Workflow definitions are immutable. Edit a template instead.');
  }

  listWorkflows(
    lifecycle: WorkflowLifecycle,
    page: CursorPageRequest,
    projectId?: string,
  ): Promise<ProductResult<WorkflowPage>> {
    // Active and viewer lists may be answered from saved data. The other lifecycles go through run
    // and #lists.finished, so without a network they fail with the issue 'offline', while an
    // active list still opens.
    return lifecycle === 'active' || lifecycle === 'viewer'
      ? this.#context.runCachedRead(() => this.#lists.open(lifecycle, page, projectId))
      : this.#context.run(() => this.#lists.finished(lifecycle, page, projectId));
  }

  listWorkflowTasks(
    workflowId: string,
    lifecycle: WorkflowLifecycle,
  ): Promise<ProductResult<WorkflowListTasks>> {
    // Unlike the lists, tasks use the cached read for every lifecycle, so the steps of an archived
    // workflow stay readable offline.
    return this.#context.runCachedRead(() => this.#lists.tasks(workflowId, lifecycle));
  }

  loadWorkflow(workflowId: string): Promise<ProductResult<WorkflowView>> {
    return this.#context.runCachedRead(async () => {
      const active = await this.#context.active();
      // The mirror is consulted only while the context allows a cached read. An undefined view
      // means that the copy could not serve, not that the workflow is missing, so the product
      // reads decide.
      const saved = this.#context.cachedRead() ? await this.#mirroredView(workflowId, active) : undefined;
      if (saved) return saved;
      const whole = await this.#reads.workflowAggregate(workflowId);
      if (!whole) throw outsideWorkflow();
      // Checked before mapping, so that a workflow of another organization fails with the same
      // error as one that was not found.
      this.#own(whole.workflow, active);
      return this.#view(whole, active);
    });
  }

  /** The steps of a workflow, from which a template can be made. */
  loadWorkflowTemplateDraft(workflowId: string) {
    return this.#context.run(async () => {
      const active = await this.#context.active();
      const workflow = this.#own(await this.#reads.workflow(workflowId), active);
      // With null board states, mapWorkflow judges readiness by the dependencies and does not
      // count steps as closed because of the board.
      const view = await mapWorkflow(
        { ...(await this.#surroundings(workflow)), boardNodeStates: null },
        active,
        this.#context.people,
      );
      // The draft's revision is the graph revision. A workflow at revision 9 with graph revision 4
      // gives a draft with revision 4, so it must not be passed on as an expectedRevision.
      const { id, title, description, graphRevision, nodes, connections } = view;
      return { id, title, description, revision: graphRevision, nodes, connections };
    });
  }

  archiveWorkflow(workflowId: string, expectedRevision: number) {
    return this.#changeLifecycle('archive', workflowId, expectedRevision);
  }

  completeWorkflow(workflowId: string, expectedRevision: number) {
    return this.#changeLifecycle('complete', workflowId, expectedRevision);
  }

  restoreWorkflow(workflowId: string, expectedRevision: number) {
    return this.#changeLifecycle('restore', workflowId, expectedRevision);
  }

  executeWorkflow(command: WorkflowCommand): Promise<ProductResult<WorkflowView>> {
    return this.#context.run(async () => {
      // Tested before anything is read, so an unsupported command is 'forbidden' even when its
      // revision is out of date.
      if (command.kind !== 'replace_member') {
        throw new ProductBoundaryError('forbidden', 'Workflow definitions are read-only.');
      }
      const active = await this.#context.active();
      const { workflowId, expectedRevision, memberUserId: userId, role } = command;
      const workflow = this.#own(await this.#reads.workflow(workflowId), active);
      // The acting member's own membership, not that of the member being replaced, since the
      // permission depends on who asks.
      const membership = await this.#reads.workflowMembership(workflowId, active.userId);
      if (!canPerformWorkflowAction(workflow, actorOf(active, membership), 'manage_members')) {
        throw new ProductBoundaryError('forbidden', 'Workflow management is unavailable.');
      }
      const idempotencyKey = this.#context.idempotencyKey();
      const change = { workflowId, expectedRevision, userId, role, idempotencyKey };
      // The returned record must pass the same ownership check as the one read before, because its
      // id and revision drive the refresh and the answer.
      const committed = this.#own(await this.#cloud.replaceWorkflowMember(change), active);
      // Must finish before the view is made: #committedView looks in the local copy for at least
      // the committed revision.
      await this.#committed(committed);
      return this.#committedView(committed, active);
    });
  }

  /**
   * The error is thrown inside run so that it reaches the caller as a result with the issue
   * 'incompatible', like other failures.
   */
  #refuse(message: string): Promise<ProductResult<never>> {
    return this.#context.run(async () => {
      throw new ProductBoundaryError('incompatible', message);
    });
  }

  /**
   * Sends the change without judging it here; completing a workflow too early comes back as
   * 'failed_precondition'. The answer is the small change record and not a view, and its id and
   * revision are enough to make the next change.
   */
  #changeLifecycle(
    action: 'archive' | 'complete' | 'restore',
    workflowId: string,
    expectedRevision: number,
  ): Promise<ProductResult<WorkflowLifecycleChange>> {
    return this.#context.run(async () => {
      const { organizationId } = await this.#context.active();
      const idempotencyKey = this.#context.idempotencyKey();
      const change = { organizationId, workflowId, expectedRevision, idempotencyKey, action };
      const changed = await this.#cloud.changeWorkflowLifecycle(change);
      await this.#committed(changed);
      return changed;
    });
  }

  /**
   * Names the workflow with its new revision as what was changed, and lists no task for
   * refreshing.
   */
  #committed({ id, revision }: { readonly id: string; readonly revision: number }): Promise<void> {
    return this.#context.refreshAfterMutation(
      { resource: 'workflow', id, revision },
      { taskIds: [], workflowIds: [id] },
    );
  }

  async #committedView({ id, revision }: WorkflowRecord, active: ActiveMember): Promise<WorkflowView> {
    // The committed revision is the minimum. If 8 was committed and the local copy still holds 7,
    // the copy is passed over and the workflow is read again.
    const saved = await this.#mirroredView(id, active, revision);
    if (saved) return saved;
    const workflow = await this.#reads.workflow(id);
    // A null workflow lands here too, since undefined differs from the organization id. The write
    // has already succeeded by now, so the error is 'stale' and not the one for a workflow outside
    // the organization.
    if (workflow?.organizationId !== active.organizationId) {
      throw new ProductBoundaryError('stale', STALE_AFTER_WRITE, true);
    }
    return this.#view(await this.#surroundings(workflow), active);
  }

  async #surroundings(workflow: WorkflowRecord): Promise<ProductWorkflowAggregate> {
    return {
      workflow,
      tasks: await this.#reads.tasksForWorkflow(workflow.id),
      memberships: await this.#reads.workflowMemberships(workflow.id),
    };
  }

  /** Of a workflow that was read elsewhere: what is passed over on its board only the local copy knows. */
  #view(whole: ProductWorkflowAggregate, active: ActiveMember): Promise<WorkflowView> {
    const taskIds = whole.tasks.map(({ id }) => id);
    const store = this.#mirror();
    // Without a mirror the states are null, which makes mapWorkflow work from the dependencies
    // instead.
    const boardNodeStates = store ? mirroredBoardNodeStates(store, whole.workflow.id, taskIds, active) : null;
    return mapWorkflow({ ...whole, boardNodeStates }, active, this.#context.people);
  }

  /** The whole view from the local copy; undefined when it has a gap, is too old or keeps changing. */
  async #mirroredView(
    workflowId: string,
    active: ActiveMember,
    minRevision = 0,
  ): Promise<WorkflowView | undefined> {
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
      const store = this.#mirror();
      if (!store) return undefined;
      // Taken before the content is read, so that a change at any point from here on shows in the
      // comparison below.
      const generation = this.#context.cacheGenerationKey();
      const content = mirroredWorkflowAggregate(store, workflowId, active);
      if (!content || content.workflow.revision < minRevision) return undefined;
      const view = await mapWorkflow(content, active, this.#context.people);
      // Loading people takes time, and the copy may change meanwhile. A view is returned only if
      // the generation is still the same; otherwise it is dropped and the loop starts over with a
      // fresh store.
      if (unlessMissing(() => this.#context.cacheGenerationKey()) === generation) return view;
    }
    return undefined;
  }

  /**
   * Looked up for each use instead of being kept in a field. Callers take undefined to mean that
   * there is no local copy to read.
   */
  #mirror() {
    return unlessMissing(() => mirroredWorkflowStore(this.#context.readableLocalAccess()));
  }

  /**
   * A null workflow has no organization id to match, so missing and foreign workflows end in the
   * same error. The type parameter keeps the caller's narrower record type.
   */
  #own<Workflow extends WorkflowRecord>(
    workflow: Workflow | null,
    { organizationId }: ActiveMember,
  ): Workflow {
    if (workflow?.organizationId === organizationId) return workflow;
    throw outsideWorkflow();
  }
}
