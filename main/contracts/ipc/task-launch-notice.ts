import { nullable } from '../values/field-kit.ts';
import { choice, flag, invalid, strictRecord } from '../values/strict-records.ts';
import { isUuidShaped } from '../values/uuid-shape.ts';
import { optional } from '../values/record-reader.ts';

const NOTICE = 'task launch notice';

/** How far an automatic launch came before it stopped. */
export const TASK_LAUNCH_STAGES = [
  'task_read',
  'dependencies',
  'workspace',
  'runtime',
  'catalog',
  'claim',
  'dispatch',
] as const;
export type TaskLaunchStage = (typeof TASK_LAUNCH_STAGES)[number];

function parseIdentity(value: unknown): string {
  if (!isUuidShaped(value)) throw invalid(`${NOTICE} identity`);
  return value;
}

const readNotice = strictRecord(
  NOTICE,
  {
    /** The task had changed or was launched elsewhere. */
    claimLost: optional(choice(`${NOTICE} outcome`, [true])),
    /** A launch that a member asked for began or ended. */
    launching: optional(flag(`${NOTICE} progress`)),
    /** Null when the launch moved on. */
    stage: nullable(choice('task launch stage', TASK_LAUNCH_STAGES)),
    organizationId: parseIdentity,
    userId: parseIdentity,
    taskId: parseIdentity,
  },
  `${NOTICE} fields`,
);
export type TaskLaunchNotice = ReturnType<typeof readNotice>;

export function parseTaskLaunchNotice(value: unknown): TaskLaunchNotice {
  const notice = readNotice(value);
  const { claimLost, launching, stage } = notice;
  if (claimLost && stage !== 'task_read' && stage !== 'claim') throw invalid(`${NOTICE} outcome`);
  if (launching !== undefined && (stage !== null || claimLost)) throw invalid(`${NOTICE} progress`);
  return notice;
}
