/** By these a task or chat asks for a kind of model in place of naming one. */
export const MODEL_ROLES = ['default', 'small', 'reasoning', 'writing'] as const;
export type ModelRole = (typeof MODEL_ROLES)[number];

/** The most wake-ups that an agent task may be given. */
export const MAX_TASK_RETRY_LIMIT = 50;

export const TASK_RUN_STATUSES = [
  'queued',
  'starting',
  'running',
  'waiting_for_input',
  'succeeded',
  'failed',
  'cancelled',
  'reconciling',
] as const;
export type TaskRunStatus = (typeof TASK_RUN_STATUSES)[number];
