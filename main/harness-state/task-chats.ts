/** What joins a task's chat to its run: the waits that the cloud hears of, and whether the agent may pause. */
export { DesktopTaskAttention } from './task-chats/attention.ts';
export { TaskRetryVisibility } from './task-chats/retry-visibility.ts';
