/*
 * Issues and redeems one-use tokens that tie a task completion to the run its chat holds. The
 * first step authorizes the chat and stores its session and launch id behind a token; the second
 * takes the token, authorizes again and returns the launch id only if it is still the same one.
 * Both steps share one authorization routine and one closing signal.
 */
import {
  TaskCompletionArgumentsSchema,
  type TaskCompletionArguments,
} from '../../contracts/agents/product-tools.ts';
import {
  TaskCompletionContextRequestSchema,
  type TaskCompletionContextRequest,
} from '../../contracts/agents/task-completion.ts';
import { ProductMcpApplicationError, refusal } from '../../product-tools/errors.ts';
import { holdsRun, type ProductHostPorts, type ProductQueries } from '../../product-tools/ports.ts';
import type { Clock } from '../../support/clock.ts';
import { OneUseTokens } from './one-use-tokens.ts';

/**
 * Counts tokens neither used nor expired; at the cap, a further issue fails with `rate_limited`.
 */
const MAX_COMPLETION_CONTEXTS = 256;

interface CompletionContextOptions {
  readonly actorUserId: string;
  readonly queries: Pick<ProductQueries, 'loadTask'>;
  readonly resolveExecution: ProductHostPorts['resolveTaskExecution'];
  /** Whether the organization permits "tasks.finish". */
  readonly allowed: boolean;
  readonly now: Clock;
  readonly closed: AbortSignal;
}

/** Proves that a chat holds the run that it wants to finish. The agent neither chooses nor sees the launch id. */
export class TaskCompletionContexts {
  readonly #options: CompletionContextOptions;
  readonly #tokens: OneUseTokens<{ readonly sessionId: string; readonly launchId: string }>;

  constructor(options: CompletionContextOptions) {
    this.#options = options;
    this.#tokens = new OneUseTokens(MAX_COMPLETION_CONTEXTS, options.now);
  }

  async issue(request: TaskCompletionContextRequest, signal: AbortSignal): Promise<{ context: string }> {
    const { sessionId, arguments: input } = TaskCompletionContextRequestSchema.parse(request);
    const launchId = await this.#authorize(sessionId, input.task_id, signal);
    return { context: this.#tokens.issue(input, { sessionId, launchId }) };
  }

  async resolve(
    token: unknown,
    input: TaskCompletionArguments,
    signal: AbortSignal,
  ): Promise<{ launchId: string }> {
    this.#assertOpen(signal);
    // Calls are compared as JSON text, so the input is parsed first. A matching token is spent
    // here, before the second authorization: if that one refuses, a new context is needed.
    const binding = this.#tokens.take(token, TaskCompletionArgumentsSchema.parse(input));
    if (!binding) throw new ProductMcpApplicationError('permission_denied');
    const launchId = await this.#authorize(binding.sessionId, input.task_id, signal);
    if (launchId !== binding.launchId) throw refusal('permission_denied', 'superseded');
    return { launchId };
  }

  /**
   * Reads the execution, then the task, then the execution again, and returns a launch id only if
   * all three agree. If the first read gives run A and the last gives run B, the result is
   * `superseded`, even though the task still named A.
   */
  async #authorize(sessionId: string, taskId: string, signal: AbortSignal): Promise<string> {
    const { actorUserId, queries, resolveExecution } = this.#options;
    this.#assertOpen(signal);
    const before = await resolveExecution(taskId, sessionId, signal);
    const task = await queries.loadTask(taskId, signal);
    this.#assertOpen(signal);
    if (!task) throw new ProductMcpApplicationError('not_found');
    // Comes before the run check, so that a task done by a person is refused for that reason and
    // not for its run state.
    if (task.executionType === 'user') throw refusal('failed_precondition', 'agent_run_required');
    if (!holdsRun(before)) throw refusal('failed_precondition', before.state);
    const { launchId } = before;
    if (task.ownerId !== actorUserId) throw refusal('permission_denied', 'task_owner_required');
    if (launchId === undefined) throw refusal('permission_denied', 'missing');
    if (task.runId !== launchId) throw refusal('permission_denied', 'superseded');
    // The run may have been replaced while the task was read.
    const after = await resolveExecution(taskId, sessionId, signal);
    // The generation may have closed during the awaits, so this is asked again after them.
    this.#assertOpen(signal);
    if (!holdsRun(after)) throw refusal('failed_precondition', after.state);
    if (after.launchId !== launchId) throw refusal('failed_precondition', 'superseded');
    return launchId;
  }

  #assertOpen(signal: AbortSignal): void {
    signal.throwIfAborted();
    if (!this.#options.allowed || this.#options.closed.aborted)
      throw new ProductMcpApplicationError('permission_denied');
  }
}
