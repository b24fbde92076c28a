import type { HarnessSessionUiEntry } from '../contracts/harness/ui-state.ts';

/** Whether a task's chat still holds messages of the member, other than the task's own prompt, that will be sent. */
export function taskChatHasQueuedWork(
  entry: HarnessSessionUiEntry | null | undefined,
  promptMessageId: string,
): boolean {
  if (!entry) return false;
  if (entry.ordinarySend && entry.ordinarySend.messageId !== promptMessageId) return true;
  return entry.followUps.some(
    ({ messageId, deliveryState = 'queued' }) =>
      messageId !== promptMessageId &&
      (deliveryState === 'queued' ? !entry.queuePaused : deliveryState !== 'failed'),
  );
}
