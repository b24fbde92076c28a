import { z } from 'zod';
import { ExecutionTypeSchema, TaskPrioritySchema } from '../templates/task-fields.ts';
import { TaskIdSchema, UuidSchema } from '../values/identifiers.ts';
import { DateOnlySchema } from '../values/times.ts';
import { trimmedText } from '../values/trimmed-text.ts';

const title = trimmedText(240);
const stageName = trimmedText(120);

/** A task that an agent created or changed; the chat links to it. */
export const TaskNavigationCardSchema = z.strictObject({
  taskId: TaskIdSchema,
  title,
  executionType: ExecutionTypeSchema,
  /** The agent proposed the task and left it to the member to start it. */
  suggestion: z.boolean(),
  /** Cards from before this field was added all mean "created". */
  action: z.enum(['created', 'updated', 'started', 'finished', 'skipped', 'cancelled']).exactOptional(),
  description: z.string().max(280).exactOptional(),
  status: z
    .enum([
      'not_started',
      'in_progress',
      'waiting',
      'needs_attention',
      'blocked',
      'error',
      'completed',
      'cancelled',
    ])
    .exactOptional(),
  priority: TaskPrioritySchema.exactOptional(),
  dueOn: DateOnlySchema.nullable().exactOptional(),
});
export type TaskNavigationCard = z.infer<typeof TaskNavigationCardSchema>;

/** For display only, so the hours and minutes are not checked. */
const time = z.string().regex(/^\d{2}:\d{2}$/);

export const AutomationCardScheduleSchema = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('weekly'),
    /** Every so many weeks. */
    every: z.int().min(1).max(52),
    days: z.array(z.int().min(1).max(7)).min(1).max(7),
    time,
  }),
  z.strictObject({
    kind: z.literal('monthly'),
    days: z.array(z.int().min(1).max(31)).min(1).max(31),
    time,
  }),
  z.strictObject({ kind: z.literal('cron'), expression: z.string().min(1).max(128) }),
]);

export const AutomationNavigationCardSchema = z.strictObject({
  automationId: UuidSchema,
  title,
  outcome: z.enum(['created', 'updated']),
  active: z.boolean(),
  nextRunAt: z.string().max(64).nullable(),
  /** Left out where the schedule is of a kind that the card does not know. */
  schedule: AutomationCardScheduleSchema.exactOptional(),
  timeZone: z.string().min(1).max(64).exactOptional(),
  dueAfterDays: z.int().min(0).max(3650).nullable().exactOptional(),
  dueDayKind: z.enum(['calendar', 'business']).exactOptional(),
});
export type AutomationNavigationCard = z.infer<typeof AutomationNavigationCardSchema>;

export const WorkflowRunNavigationCardSchema = z.strictObject({
  workflowRunId: UuidSchema,
  action: z.enum(['launched', 'moved', 'updated']),
  /** The state that the run is in after the change. */
  stage: stageName.nullable(),
  /** All states in the order of the board. */
  stages: z
    .array(z.strictObject({ name: stageName, final: z.boolean(), current: z.boolean() }))
    .max(30)
    .exactOptional(),
  /** How many fields an update changed. */
  fieldCount: z.int().min(1).max(200).exactOptional(),
});
export type WorkflowRunNavigationCard = z.infer<typeof WorkflowRunNavigationCardSchema>;

export const INLINE_UI_PROGRAM_MAX_LENGTH = 20_000;

/** A small interface that an agent shows in the chat, as the program that draws it. */
export const InlineUiPartSchema = z.strictObject({
  program: z.string().min(1).max(INLINE_UI_PROGRAM_MAX_LENGTH),
});
export type InlineUiPart = z.infer<typeof InlineUiPartSchema>;
