/*
 * Connects requests about a task's agent with the executor on this device. A launch runs directly
 * in the product context, while reset and relaunch go through the task service, which receives the
 * executor's work as a callback and answers with a view of the task.
 */
import type { ProductResult } from '../../contracts/product/result.ts';
import type { HarnessSession } from '../../contracts/harness/sessions.ts';
import type { TaskLaunchNotice } from '../../contracts/ipc/task-launch-notice.ts';
import type { TaskView } from '../../contracts/product-api/tasks/views.ts';
import type { CloudProductContext } from '../context/context.ts';
import type { TaskExecutor } from './executor.ts';
import type { CloudTaskService } from './service.ts';

/** Hands what a member asks of a task's agent to the executor. */
export class CloudTaskExecutionService {
  readonly #context: CloudProductContext;
  readonly #tasks: CloudTaskService;
  readonly #executor: TaskExecutor;

  constructor(context: CloudProductContext, tasks: CloudTaskService, executor: TaskExecutor) {
    this.#context = context;
    this.#tasks = tasks;
    this.#executor = executor;
  }

  subscribeTaskLaunchNotices(listener: (notice: TaskLaunchNotice) => void): () => void {
    return this.#executor.subscribeLaunchNotices(listener);
  }

  /**
   * The answer is a session or null, not a task, so the task service has no part in it.
   */
  launchTaskAgent(taskId: string, revision: number): Promise<ProductResult<HarnessSession | null>> {
    return this.#context.run(() => this.#executor.launch(taskId, revision));
  }

  resetTaskAgent(taskId: string, revision: number): Promise<ProductResult<TaskView>> {
    // The id goes to the service as well as to the executor, so that the returned record can be
    // compared with the task that was asked for. The revision goes to the executor alone.
    return this.#tasks.resetTaskAgent(taskId, () => this.#executor.reset(taskId, revision));
  }

  relaunchUnstartedTask(taskId: string, revision: number): Promise<ProductResult<TaskView | null>> {
    return this.#tasks.relaunchUnstartedTask(taskId, () =>
      this.#executor.relaunchUnstarted(taskId, revision),
    );
  }
}
