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

  launchTaskAgent(taskId: string, revision: number): Promise<ProductResult<HarnessSession | null>> {
    return this.#context.run(() => this.#executor.launch(taskId, revision));
  }

  resetTaskAgent(taskId: string, revision: number): Promise<ProductResult<TaskView>> {
    return this.#tasks.resetTaskAgent(taskId, () => this.#executor.reset(taskId, revision));
  }

  relaunchUnstartedTask(taskId: string, revision: number): Promise<ProductResult<TaskView | null>> {
    return this.#tasks.relaunchUnstartedTask(taskId, () =>
      this.#executor.relaunchUnstarted(taskId, revision),
    );
  }
}
