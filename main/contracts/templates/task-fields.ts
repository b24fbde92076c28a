/*
 * Defines the form of each task template field once and combines the fields into a creation form,
 * a patch form and the form sent to the backend. Limits and agent guidance live with the single
 * values, while optionality is added by the combinations. The change pairs for templates and the
 * live-task schemas draw on the same values, so a limit altered here reaches them as well.
 */
import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { MAX_TASK_RETRY_LIMIT } from '../work-items/task-constants.ts';
import { ClockTimeSchema } from '../values/text-forms.ts';
import { isKnownTimeZone } from '../values/times.ts';
import { trimmedText } from '../values/trimmed-text.ts';
import { EXECUTION_TYPES, TASK_PRIORITIES } from '../work-items/records.ts';

export const ExecutionTypeSchema = z.enum(EXECUTION_TYPES);
export const TaskPrioritySchema = z.enum(TASK_PRIORITIES);

/**
 * Shared by launch delays and deadlines: whole days, with zero allowed and negatives refused.
 */
const days = z.int().min(0).max(3650);
/**
 * The abort on the length limit ends the checks there, so the time zone lookup does not run on
 * text longer than 100 characters.
 */
const timeZone = z
  .string()
  .min(1)
  .max(100, { abort: true })
  .refine(isKnownTimeZone, 'Use a valid IANA time zone, such as Europe/Madrid.');

/** When a task that the template creates starts by itself. */
const LaunchDelaySchema = z.strictObject({
  days,
  time: ClockTimeSchema,
  time_zone: timeZone,
  use_time: z
    .boolean()
    .describe(
      'false waits the whole days without a fixed clock time; keep a valid time anyway. Omit (or true) to launch at time.',
    )
    .exactOptional(),
});

/**
 * Unlike in the launch delay, the time zone may be left out, so zero days with day_kind 'business'
 * is already a complete deadline.
 */
const DeadlineSchema = z.strictObject({
  days,
  day_kind: z.enum(['business', 'calendar']),
  time_zone: timeZone.exactOptional(),
});

/** The value of each field. Definitions, patches and change pairs combine them under rules of their own. */
export const taskFieldValues = {
  title: trimmedText(240),
  description: z.string().max(20_000),
  instructions: z.string().max(50_000),
  execution_type: ExecutionTypeSchema,
  priority: TaskPrioritySchema,
  feedback_required: z
    .boolean()
    .describe(
      'Whoever completes an agent_review task must give a star rating. Default false. Copied only into future tasks. Only template authors may change it.',
    ),
  template_deadline: DeadlineSchema.describe(
    "Relative due date of new tasks, counted from the template's execution or scheduled occurrence date, not from completion. Business days leave out weekends; zero days keeps the execution date. A template that has none counts as 0 business days. Omit in an edit to keep it.",
  ),
  template_delay: LaunchDelaySchema.nullable().describe(
    'Initial automatic launch schedule; not wake-ups or the wait between them.',
  ),
  retry_limit: z
    .int()
    .min(1)
    .max(MAX_TASK_RETRY_LIMIT)
    .nullable()
    .describe(
      'Wake-ups of an agent or agent_review task: how many times the agent may pause with ostrel_tasks_retry_later and check back later on something it waits for (a reply, a file). It never re-runs a failed task. null turns wake-ups off. The number only ends endless waiting; the agent ends normally or through a named choice. Omit in an edit to keep it. Only template authors have it; it is private to the task executor. A structured task with wake-ups uses decision "feedback" with one to four completed outputs and one error output; one without uses "none" or "switch".',
    ),
  guide_source_template_id: UuidSchema.nullable(),
};

/**
 * Shared by creation and patch so that the two differ in the title alone. With exactOptional a key
 * may be absent but not explicitly undefined. Null is a value of its own for template_delay,
 * retry_limit and guide_source_template_id: in a patch, retry_limit null turns wake-ups off,
 * whereas leaving it out keeps the setting.
 */
const optionalFields = {
  description: taskFieldValues.description.exactOptional(),
  instructions: taskFieldValues.instructions.exactOptional(),
  execution_type: taskFieldValues.execution_type.exactOptional(),
  priority: taskFieldValues.priority.exactOptional(),
  feedback_required: taskFieldValues.feedback_required.exactOptional(),
  template_deadline: taskFieldValues.template_deadline.exactOptional(),
  template_delay: taskFieldValues.template_delay.exactOptional(),
  retry_limit: taskFieldValues.retry_limit.exactOptional(),
  guide_source_template_id: taskFieldValues.guide_source_template_id.exactOptional(),
};

/**
 * The title is the single required field. Dependency mentions are refused here as an unknown key
 * and enter through the server form below.
 */
export const TemplateTaskFieldsSchema = z.strictObject({ title: taskFieldValues.title, ...optionalFields });

/**
 * Every key is optional, so the refinement is what refuses an empty patch. It counts keys, not
 * values: a patch holding just template_delay set to null passes.
 */
export const TemplateTaskPatchSchema = z
  .strictObject({ title: taskFieldValues.title.exactOptional(), ...optionalFields })
  .refine((patch) => Object.keys(patch).length > 0, 'Supply at least one editable field.');

/**
 * The limit passed in bounds the mentioned list, while known may hold up to 2000 ids in either
 * use. The two lists are checked separately, and nothing here requires a mentioned id to appear
 * among the known ones.
 */
const mentions = (most: number) =>
  z.strictObject({ mentioned: z.array(UuidSchema).max(most), known: z.array(UuidSchema).max(2000) });

/** The skills and connectors that a task's text names, against those that the member's catalogue knew. */
export const TemplateDependencyMentionsSchema = z.strictObject({
  skills: mentions(32),
  connectors: mentions(64),
});
export type TemplateDependencyMentions = z.infer<typeof TemplateDependencyMentionsSchema>;

/** As sent to the backend: an agent never writes the mentions. */
export const TemplateTaskServerFieldsSchema = z.strictObject({
  ...TemplateTaskFieldsSchema.shape,
  dependency_mentions: TemplateDependencyMentionsSchema.exactOptional(),
});
export type TemplateTaskServerFields = z.infer<typeof TemplateTaskServerFieldsSchema>;
