/*
 * Answers requests about boards, from the local copy where it can and from the cloud otherwise. A
 * request is parsed first; the three mirrored reads are then tried against the local stores, and a
 * gap there sends the same request on to the cloud. On its way, the completion of an agent review
 * gets the hash of the result that it accepts. A mutation that succeeded is followed by a refresh
 * of the local copy, aimed at targets worked out from the request and its response.
 */
import { CloudSupabaseError, type CloudErrorCode } from '../../cloud/errors.ts';
import type { WorkflowBoardsRepository } from '../../cloud/edge.ts';
import {
  WorkflowBoardRequestSchema,
  isWorkflowBoardMutation,
  type WorkflowBoardRequest,
} from '../../contracts/boards/requests.ts';
import { WorkflowBoardResponseSchema, type WorkflowBoardResponse } from '../../contracts/boards/responses.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductIssue, ProductResult } from '../../contracts/product/result.ts';
import {
  boardDefinitionReader,
  mirroredBranchWorkflowIds,
  mirroredWorkflowStore,
  mustSurfaceMirrorError,
  unlessMissing,
} from '../../local-data/mirrored-workflows.ts';
import { taskFromCache } from '../../local-data/records.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { completionRefusal } from '../tasks/completion.ts';
import { workflowBoardCommitTargets } from './commit-targets.ts';
import { boardContext, type BoardRead } from './mirrored-boards.ts';
import { finishPipelinePage, pipelinePage } from './page.ts';
import { pipelineMetadata } from './pipeline.ts';

/**
 * A local answer that was overtaken by a new cache generation is built once more; if that one is
 * overtaken too, the cloud answers.
 */
const MAX_ATTEMPTS = 2;

type MirroredRequest = Extract<WorkflowBoardRequest, { action: 'context' | 'pipeline' | 'pipeline.page' }>;

/** The backend tells in a sentence why it refused these, which says more than a general one. */
const EXPLAINED_REFUSALS: Partial<Record<CloudErrorCode, ProductIssue>> = {
  stale_revision: 'conflict',
  conflict: 'conflict',
  invalid_argument: 'invalid_argument',
  failed_precondition: 'failed_precondition',
};

/** Boards and their items. The screens that are open most are drawn from the local copy, all else is the cloud's. */
export class CloudWorkflowBoardService {
  readonly #context: CloudProductContext;
  readonly #repository: WorkflowBoardsRepository;
  readonly #tasks: Pick<CollaborationRepository, 'loadTask'>;

  constructor(
    context: CloudProductContext,
    repository: WorkflowBoardsRepository,
    tasks: Pick<CollaborationRepository, 'loadTask'>,
  ) {
    this.#context = context;
    this.#repository = repository;
    this.#tasks = tasks;
  }

  workflowBoardRequest(payload: WorkflowBoardRequest): Promise<ProductResult<WorkflowBoardResponse>> {
    const answer = () => this.#answer(payload);
    // The runner is picked by the action alone, before the payload is parsed, so a payload with
    // bad fields fails inside the runner and not in this call.
    return isMirroredBoardRead(payload) ? this.#context.runCachedRead(answer) : this.#context.run(answer);
  }

  async #answer(payload: WorkflowBoardRequest): Promise<WorkflowBoardResponse> {
    const active = await this.#context.active();
    const repository = this.#repository;
    const request = withRunState(WorkflowBoardRequestSchema.parse(payload));
    // Both must hold: a mirrored action can still arrive here when the context does not allow a
    // cached read, and then goes straight to the cloud.
    if (isMirroredBoardRead(request) && this.#context.cachedRead()) {
      const saved = await this.#readMirrored(request, active);
      if (saved) return saved;
    }
    const response = await this.#askCloud(repository, await this.#withResult(request, active), active);
    // Reached only when the cloud accepted the request, since #askCloud throws on a refusal.
    if (isWorkflowBoardMutation(request)) await this.#catchUp(request, response);
    return response;
  }

  /** From the local copy; undefined when it has a gap or keeps changing while people's names are read. */
  async #readMirrored(
    request: MirroredRequest,
    active: ActiveMember,
  ): Promise<WorkflowBoardResponse | undefined> {
    const { pages, people } = this.#context;
    try {
      for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
        // Taken before the stores are read. Loading names for a page awaits, and the local copy
        // may be replaced meanwhile; the comparison after parsing then discards the answer.
        const generation = this.#context.cacheGenerationKey();
        // Built anew in each attempt, so the second one reads from the stores that are readable
        // then and not from those of the first.
        const read: BoardRead = {
          store: mirroredWorkflowStore(this.#context.readableLocalAccess()),
          templates: (branchId) => pages.cacheLibraryContent('workflow_templates', [branchId]),
          actor: active,
          readDefinition: boardDefinitionReader(),
          projectId: request.action === 'context' ? undefined : request.projectId,
        };
        const answer =
          request.action === 'pipeline.page'
            ? await finishPipelinePage(pipelinePage(read, request), (ids) =>
                people.loadPeople(active.organizationId, ids),
              )
            : request.action === 'pipeline'
              ? { pipeline: pipelineMetadata(read, request) }
              : { context: boardContext(read, request) };
        // An answer that does not fit the schema throws here and is handled by the catch below,
        // like a failed read.
        const response = WorkflowBoardResponseSchema.parse(answer);
        if (this.#context.cacheGenerationKey() === generation) return response;
      }
    } catch (error) {
      // An error that need not surface ends as undefined, which makes #answer ask the cloud.
      if (mustSurfaceMirrorError(error)) throw error;
    }
    return undefined;
  }

  /** Who accepts an agent's result accepts just that one. The window knows it by the task's revision only. */
  async #withResult(
    request: WorkflowBoardRequest,
    { organizationId }: ActiveMember,
  ): Promise<WorkflowBoardRequest> {
    // A null hash counts as given; only a missing one is looked up.
    if (request.action !== 'task.complete' || request.outputHash !== undefined) return request;
    const { taskId, expectedRevision } = request;
    const saved = unlessMissing(() => {
      const record = this.#context.pages.cacheRecord('tasks', taskId);
      return record && taskFromCache(record);
    });
    // The saved task serves only at the very revision that the member saw. With expectedRevision 7
    // and a saved revision 6, its hash could belong to another result, so the task is loaded
    // through the repository.
    const task =
      saved?.revision === expectedRevision ? saved : await this.#tasks.loadTask(organizationId, taskId);
    // A task that is not found, is no agent review or has no result yet leaves the request as it
    // is.
    const isReview = task?.executionType === 'agent_review' && task.outputHash !== null;
    return isReview ? { ...request, outputHash: task.outputHash } : request;
  }

  async #askCloud(
    repository: WorkflowBoardsRepository,
    request: WorkflowBoardRequest,
    { organizationId, userId }: ActiveMember,
  ): Promise<WorkflowBoardResponse> {
    try {
      // The await keeps a rejection inside this try. Only mutations carry a key, which comes out
      // the same when a command is repeated under its id.
      return await repository.request({
        organizationId,
        request: withoutMine(request),
        commandKey: isWorkflowBoardMutation(request) ? this.#context.idempotencyKey() : undefined,
        expectedActorUserId: userId,
      });
    } catch (error) {
      throw explainedRefusal(error);
    }
  }

  async #catchUp(request: WorkflowBoardRequest, response: WorkflowBoardResponse): Promise<void> {
    // Branches are resolved to workflow ids from the local copy as it stands before the refresh.
    const targets = workflowBoardCommitTargets(request, response, (branchId) =>
      unlessMissing(() => mirroredBranchWorkflowIds(this.#context.readableLocalAccess(), branchId)),
    );
    // The change stands, whatever becomes of the local copy.
    await this.#context.refreshAfterMutation(undefined, targets).catch(() => undefined);
  }
}

/** Some reasons are single words meant for programs; those get the sentence that they get everywhere. */
function explainedRefusal(error: unknown): unknown {
  // Errors of other kinds pass unchanged, among them the one that withoutMine throws inside the
  // same try.
  if (!(error instanceof CloudSupabaseError)) return error;
  const issue = EXPLAINED_REFUSALS[error.code];
  // A space is the whole test: for a listed code, 'Stop the running task before archiving it.' is
  // passed on word for word, while 'task_superseded' goes to completionRefusal.
  const isSentence = error.message.includes(' ');
  return issue && isSentence ? new ProductBoundaryError(issue, error.message) : completionRefusal(error);
}

/**
 * The list must name the same actions as MirroredRequest. The compiler takes the guard at its
 * word, and #readMirrored treats whatever is neither a page nor a pipeline as a context request.
 */
function isMirroredBoardRead(request: WorkflowBoardRequest): request is MirroredRequest {
  return ['context', 'pipeline', 'pipeline.page'].includes(request.action);
}

/** Cards that show their current task always say how its run is doing. */
function withRunState(request: WorkflowBoardRequest): WorkflowBoardRequest {
  // Only true turns the footer task off; with the field false or left out, the page still asks for
  // the run state.
  const showsTask =
    request.action === 'cards' || (request.action === 'pipeline.page' && request.omitFooterTask !== true);
  return showsTask ? { ...request, includeTaskRunState: true } : request;
}

/** Only this device can pick out the member's own items. */
function withoutMine(request: WorkflowBoardRequest): WorkflowBoardRequest {
  if (request.action !== 'pipeline.page') return request;
  // The field is taken out even when it is false, so it does not reach the backend. Dropping a
  // true one silently would pass everybody's items off as the member's, hence the refusal.
  const { mine, ...rest } = request;
  if (mine === true) {
    throw new ProductBoundaryError('unavailable', 'Your items show once saved data is ready.');
  }
  return rest;
}
