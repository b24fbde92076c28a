import type { ChatTaskSource } from '../../contracts/chat/chat-task.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type { HarnessSession } from '../../contracts/harness/sessions.ts';
import type { TaskLaunchNotice } from '../../contracts/ipc/task-launch-notice.ts';
import type { TaskView } from '../../contracts/product-api/tasks/views.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { CloudProductContext } from '../context/context.ts';
import type { CloudTaskService } from './service.ts';

/** Runs the agents of tasks on this device. */
export interface TaskExecutor {
  /** Null while the launch waits for its confirmation and goes on in the background. */
  launch(taskId: string, expectedRevision: number): Promise<HarnessSession | null>;
  reset(taskId: string, expectedRevision: number): Promise<TaskRecord>;
  relaunchUnstarted(taskId: string, expectedRevision: number): Promise<TaskRecord | null>;
  prepareChatTask(sessionId: string, modelId: string | null): Promise<ChatTaskSource>;
  /** Makes the chat the task's first run, and returns the task as it is then. */
  adoptChatTask(task: TaskRecord, sessionId: string): Promise<TaskRecord>;
  /** The owner completed the task on this device, so its run has to be wound up. */
  ownerClosed(taskId: string): void;
  ownerClosed(taskId: string): void;
  subscribeLaunchNotices(listener: (notice: TaskLaunchNotice) => void): () => void;
}

/** Hands what a member asks of a task's agent to the executor, which is there only once agents can run. */
export class CloudTaskExecutionService {
  readonly #context: CloudProductContext;
  readonly #tasks: CloudTaskService;
  readonly #executor: () => TaskExecutor | null;

  constructor(context: CloudProductContext, tasks: CloudTaskService, executor: () => TaskExecutor | null) {
    this.#context = context;
    this.#tasks = tasks;
    this.#executor = executor;
  }

  subscribeTaskLaunchNotices(listener: (notice: TaskLaunchNotice) => void): () => void {
    return this.#executor()?.subscribeLaunchNotices(listener) ?? (() => undefined);
  }

  launchTaskAgent(taskId: string, revision: number): Promise<ProductResult<HarnessSession | null>> {
    return this.#context.run(async () => present(this.#executor()).launch(taskId, revision));
  }

  resetTaskAgent(taskId: string, revision: number): Promise<ProductResult<TaskView>> {
    const executor = this.#executor();
    return this.#tasks.resetTaskAgent(taskId, async () => present(executor).reset(taskId, revision));
  }

  relaunchUnstartedTask(taskId: string, revision: number): Promise<ProductResult<TaskView | null>> {
    const executor = this.#executor();
    return this.#tasks.relaunchUnstartedTask(
      taskId,
      async () => executor && executor.relaunchUnstarted(taskId, revision),
    );
  }
}

function present(executor: TaskExecutor | null): TaskExecutor {
  if (!executor) throw new Error('The local task execution service is unavailable.');
  return executor;
}
