/** Makes templates run on their schedule. */
export type { DueCheck, SchedulerOptions } from './schedule/options.ts';
export { TaskRecurrenceScheduler } from './schedule/scheduler.ts';
