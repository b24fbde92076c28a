/*
 * Defines what can be said about a live task: its creation fields, its current editable values,
 * before/after changes to them, conflicts and operation receipts. Creation reuses the template
 * field schemas and adds an absolute schedule and due date. Changes come in a whole-text form and
 * an agent form that also takes partial text edits, and both pass through the same check of
 * related fields. A separate lookup turns misplaced template settings into messages that name the
 * live-task alternative.
 */
import { z } from 'zod';
import { RevisionSchema, TaskIdSchema, UuidSchema } from '../values/identifiers.ts';
import { JsonValueSchema } from '../values/json.ts';
import { DateOnlySchema, OffsetDateTimeSchema, UtcTimestampSchema } from '../values/times.ts';
import { TemplateWorkspaceSchema } from '../workspaces/task-workspace.ts';
import { onceValid, requireRelatedChanges, samePair } from './changes.ts';
import { TEMPLATE_FOLDER_GUIDANCE } from './folder-setting.ts';
import {
  commonTaskChanges,
  editableTextChanges,
  savedText,
  savedTitle,
  wholeTextChanges,
} from './task-changes.ts';
import { ExecutionTypeSchema, TaskPrioritySchema, TemplateTaskFieldsSchema } from './task-fields.ts';

/**
 * Null means that no execution time is set. Optionality is added where the schema is used, so
 * leaving the key out of a patch stays different from sending null.
 */
const scheduledFor = OffsetDateTimeSchema.nullable();
const dueOn = DateOnlySchema.nullable();
/**
 * These come with the optionality they have in the template form, so title is the one required
 * field. Picking them by name keeps template_delay, template_deadline, retry_limit and
 * feedback_required out of live tasks.
 */
const { title, description, instructions, execution_type, priority, guide_source_template_id } =
  TemplateTaskFieldsSchema.shape;

/**
 * Holds the field forms without the rules between fields, which LiveTaskDefinitionSchema adds.
 * Being strict, it reports a template setting such as template_deadline as an unrecognized key.
 */
export const LiveTaskFieldsSchema = z.strictObject({
  title,
  description,
  instructions,
  execution_type,
  priority,
  guide_source_template_id,
  scheduled_for: scheduledFor
    .describe(
      "Optional future execution time including Z or a UTC offset. Only agent/agent_review may be scheduled. Agent work created without it starts right away, unless suggestion is true. In a patch, omission preserves scheduling and null unschedules. The owner's desktop must be available; launches expire after 24 hours.",
    )
    .exactOptional(),
  due_on: dueOn
    .describe(
      'Optional absolute deadline (YYYY-MM-DD); use due_on for live tasks. Relative template_deadline belongs to templates. Does not authorize execution.',
    )
    .exactOptional(),
});
export type LiveTaskFields = z.infer<typeof LiveTaskFieldsSchema>;

/**
 * The cross-field rules run once the single fields have parsed without issues, so an agent sees
 * basic faults first and these on a later attempt.
 */
export const LiveTaskDefinitionSchema = LiveTaskFieldsSchema.superRefine(
  onceValid((task, report) => {
    // An omitted execution_type counts as not for an agent. A task with just a title and a
    // scheduled_for time is therefore refused on scheduled_for.
    const isForAgent = task.execution_type === 'agent' || task.execution_type === 'agent_review';
    // Instructions made of spaces alone count as missing, just like an omitted key.
    if (isForAgent && (task.instructions ?? '').trim() === '') {
      report('instructions', 'Agent tasks require instructions.');
    }
    // Null and an omitted key both mean unscheduled here, so a task for a person may send
    // scheduled_for as null.
    if (!isForAgent && (task.scheduled_for ?? null) !== null) {
      report('scheduled_for', 'Scheduled execution requires agent or agent_review.');
    }
  }),
);

/** The current values of everything that can be edited. */
export const LiveTaskEditValuesSchema = z.strictObject({
  title: savedTitle,
  description: savedText,
  instructions: savedText,
  execution_type: ExecutionTypeSchema,
  priority: TaskPrioritySchema,
  workspace: TemplateWorkspaceSchema.nullable(),
  guide_source_template_id: JsonValueSchema,
  scheduled_for: scheduledFor,
  due_on: dueOn,
});
export type LiveTaskEditValues = z.infer<typeof LiveTaskEditValuesSchema>;

/**
 * The workspace appears among the edit values but not here, so a change that names it is refused
 * as an unrecognized key.
 */
const liveTaskChanges = {
  ...commonTaskChanges,
  scheduled_for: samePair(scheduledFor).exactOptional(),
  due_on: samePair(dueOn).exactOptional(),
};
/**
 * A change to instructions alone must also bring an execution_type pair, even one with equal
 * sides. If that pair goes from agent to agent_review, pairs for instructions and scheduled_for
 * are required too; if its sides are equal, nothing more is. A changed guide_source_template_id
 * calls for the execution type, but a new type does not call for the guide. An empty object is
 * refused by the same rule.
 */
const requireExecutionContext = onceValid(
  requireRelatedChanges({
    dependent: ['instructions', 'guide_source_template_id', 'scheduled_for'],
    context: ['instructions', 'scheduled_for'],
    guarded: 'the execution context',
  }),
);

/**
 * Takes each text as a full before/after pair. The refinement is shared with the agent form so
 * that both demand the same companions.
 */
export const LiveTaskChangesSchema = z
  .strictObject({ ...liveTaskChanges, ...wholeTextChanges })
  .superRefine(requireExecutionContext);
export type LiveTaskChanges = z.infer<typeof LiveTaskChangesSchema>;

/** As an agent writes them: long texts may be edited in part. */
export const LiveTaskAgentChangesSchema = z
  .strictObject({ ...liveTaskChanges, ...editableTextChanges })
  .superRefine(requireExecutionContext);
export type LiveTaskAgentChanges = z.infer<typeof LiveTaskAgentChangesSchema>;

/**
 * Derived from the edit values, so a field added there can be reported as a conflict without
 * another list to maintain. Its option count also caps the conflict array, currently at nine
 * entries.
 */
const fieldNames = LiveTaskEditValuesSchema.keyof();

/** The fields whose current value is neither what the agent read nor what it wants. */
export const LiveTaskFieldConflictsSchema = z
  .array(
    z.strictObject({
      field: fieldNames,
      before: JsonValueSchema,
      current: JsonValueSchema,
      after: JsonValueSchema,
    }),
  )
  .max(fieldNames.options.length);

/** What became of one task operation. */
export const TaskOperationReceiptSchema = z.strictObject({
  operation_id: UuidSchema,
  commit_state: z.enum(['committed', 'unknown']),
  task_id: TaskIdSchema.nullable(),
  comment_id: UuidSchema.nullable(),
  authoritative_revision: RevisionSchema.nullable(),
  completed_at: UtcTimestampSchema.nullable(),
});

/** What the task tools read of a task beside its record. */
export const TaskToolContextSchema = z.strictObject({
  edit_values: LiveTaskEditValuesSchema.exactOptional(),
  attention: z.enum(['question', 'permission', 'stopped', 'unknown']).nullable(),
  revision: RevisionSchema,
  can_edit: z.boolean(),
  dependencies_satisfied: z.boolean(),
  workflow_archived: z.boolean(),
});
export type TaskToolContext = z.infer<typeof TaskToolContextSchema>;

/**
 * The key type includes undefined so that the result of a failed path match can be looked up
 * directly and simply finds nothing.
 */
const TEMPLATE_ONLY_FIELDS: ReadonlyMap<string | undefined, string> = new Map([
  [
    'template_deadline',
    'template_deadline is unsupported for live tasks; use due_on (YYYY-MM-DD) for an absolute deadline.',
  ],
  [
    'template_delay',
    'template_delay is unsupported for live tasks; use scheduled_for for an explicit future execution time.',
  ],
  ['workspace', `Omit workspace. ${TEMPLATE_FOLDER_GUIDANCE}`],
  ...['retry_limit', 'feedback_required'].map(
    (field) =>
      [
        field,
        `${field} is a template-only setting and cannot be supplied to live-task creation or updates.`,
      ] as const,
  ),
]);

/** Corrects an agent that gives a live task a setting of templates; null for any other place in its arguments. */
export function liveTaskTemplateFieldIssue(
  path: string,
): { readonly field: string; readonly message: string } | null {
  // Expects the slash-separated form that results.ts gives to issue paths. '/patch/workspace'
  // yields 'workspace', while '/patch/template_deadline/days' yields undefined, because the
  // pattern allows one name directly below definition or patch and no further slash.
  const field = /^\/(?:definition|patch)\/([a-z_]+)$/.exec(path)?.[1];
  const message = TEMPLATE_ONLY_FIELDS.get(field);
  // The returned field is the full path, not the bare name, so it still points into the arguments.
  return message === undefined ? null : { field: path, message };
}
