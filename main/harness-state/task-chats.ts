/** What joins a task's chat to its run: the waits reported to the cloud, and whether the agent may pause. */
export { DesktopTaskAttention } from './task-chats/attention.ts';
export { TaskRetryVisibility } from './task-chats/retry-visibility.ts';
