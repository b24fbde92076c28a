import type { ChatTaskSource } from '../../contracts/chat/chat-task.ts';
import type { HarnessSession } from '../../contracts/harness/sessions.ts';
import type { TaskLaunchNotice } from '../../contracts/ipc/task-launch-notice.ts';
import type { TaskRecord } from '../../repositories/records.ts';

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
  subscribeLaunchNotices(listener: (notice: TaskLaunchNotice) => void): () => void;
}
