// Cards for what a product tool created or changed. An unreadable result gives no card, never a failure.
import type { z } from 'zod';
import {
  AutomationNavigationCardSchema,
  InlineUiPartSchema,
  TaskNavigationCardSchema,
  WorkflowRunNavigationCardSchema,
} from '../../contracts/chat/cards.ts';
import { TemplateNavigationCardSchema, TemplateResultSchema } from '../../contracts/templates/results.ts';
import { ExecutionTypeSchema, TaskPrioritySchema } from '../../contracts/templates/task-fields.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { boundedJson, defined, listOf, recordOf, recordsOf, textOf } from './fields.ts';
import type { TransportToolState } from './records.ts';
import { productToolName } from './tool-lookup.ts';

/**
 * These limits are compared with `text.length` in `boundedJson`, so they count UTF-16 units. Text
 * of exactly 65,536 units is still parsed; one more gives undefined and thus no card.
 */
const AUTOMATION_RESULT_MAX_BYTES = 65_536;
const RUN_RESULT_MAX_BYTES = 65_536;
const TASK_RESULT_MAX_BYTES = 262_144;
const TEMPLATE_RESULT_MAX_BYTES = 262_144;
const MAX_STEPS = 6;
const MAX_STATES = 30;

/**
 * Keys are typed `unknown` so that a value straight from a parsed result can be looked up without
 * a cast; anything unlisted gives undefined.
 */
type Actions = ReadonlyMap<unknown, string>;
const AUTOMATION_OUTCOMES: Actions = new Map([
  ['automations.create', 'created'],
  ['automations.update', 'updated'],
]);
const RUN_ACTIONS: Actions = new Map([
  ['workflow_runs.launch', 'launched'],
  ['workflow_runs.move', 'moved'],
  ['workflow_runs.update_fields', 'updated'],
]);
const TASK_ACTIONS: Actions = new Map([
  ['tasks.create', 'created'],
  ['tasks.update', 'updated'],
  ['tasks.start', 'started'],
  ['tasks.finish', 'finished'],
  ['tasks.skip', 'skipped'],
  ['tasks.cancel', 'cancelled'],
]);
/**
 * Tested against the raw tool name, not the one from `productToolName`. It accepts, for example,
 * `ostrel_templates_task_create` and `ostrel_templates_fork`, and the anchors refuse longer names.
 */
const TEMPLATE_MUTATION = /^ostrel_templates_(?:(?:task|workflow)_(?:create|update)|fork)$/;

/**
 * Picks at most one kind of card by the tool's name. Builders return undefined when they can't
 * make a card, and `defined` then drops the key, so the caller can spread the result without
 * overwriting anything with undefined.
 */
export function projectCards(tool: string, input: PlainRecord, output: string): Partial<TransportToolState> {
  const name = productToolName(tool);
  if (AUTOMATION_OUTCOMES.has(name)) return defined({ automationCards: automationCards(output) });
  if (RUN_ACTIONS.has(name)) return defined({ workflowRunCards: workflowRunCards(name, input, output) });
  if (TASK_ACTIONS.has(name)) return defined({ taskCards: taskCards(name, output) });
  if (TEMPLATE_MUTATION.test(tool)) return defined({ templateCards: templateCards(tool, output) });
  if (tool !== 'show_ui') return {};
  // The interface program comes from the call's input, not its output. A failed parse has no
  // `data`, so the key is left out.
  return defined({ inlineUi: InlineUiPartSchema.safeParse({ program: input.ui }).data });
}

/**
 * The outcome is looked up by the tool name inside the result, so this builder isn't passed the
 * called name as the run and task builders are.
 */
function automationCards(output: string) {
  const result = successfulResult(output, AUTOMATION_RESULT_MAX_BYTES);
  const automation = recordOf(recordOf(result?.data)?.automation);
  // A successful result still gives no card unless it also holds a mutation record.
  if (!automation || !recordOf(result?.mutation)) return undefined;
  return card(AutomationNavigationCardSchema, {
    automationId: automation.automation_id,
    title: automation.title,
    outcome: AUTOMATION_OUTCOMES.get(result?.toolName),
    active: automation.active,
    nextRunAt: automation.next_run_at,
    schedule: automation.schedule,
    timeZone: automation.time_zone,
    dueAfterDays: automation.due_after_days,
    dueDayKind: automation.due_day_kind,
  });
}

function workflowRunCards(name: string | undefined, input: PlainRecord, output: string) {
  const result = successfulResult(output, RUN_RESULT_MAX_BYTES);
  const data = recordOf(result?.data);
  const run = recordOf(data?.workflow_run);
  // The result must name the tool that was called; otherwise the action on the card could belong
  // to a different operation.
  if (!run || result?.toolName !== name || !recordOf(result?.mutation)) return undefined;
  // Stages may sit in the data or at the top level of the result; the data's win. The stage whose
  // id equals the run's is marked as current.
  const stages = namedStates(data?.stages ?? result?.stages, (stage) => ({
    current: stage.stage_id === run.stage_id,
  }));
  // Fields may come as a list or as a record keyed by name, and either way only their number is
  // used: `{ a: 1, b: 2 }` counts as 2. A count of zero, or another action, becomes undefined and
  // is left out.
  const fields = listOf(input.fields) ?? Object.keys(recordOf(input.fields) ?? {});
  return card(
    WorkflowRunNavigationCardSchema,
    {
      workflowRunId: run.workflow_run_id,
      action: RUN_ACTIONS.get(name),
      stage: excerpt(run.stage_name, 120) ?? null,
    },
    {
      stages: stages.length > 0 ? stages : undefined,
      fieldCount: (name === 'workflow_runs.update_fields' && fields.length) || undefined,
    },
  );
}

function taskCards(name: string | undefined, output: string) {
  const result = successfulResult(output, TASK_RESULT_MAX_BYTES);
  const data = recordOf(result?.data);
  const task = recordOf(data?.task);
  if (!task || result?.toolName !== name) return undefined;
  // Status and priority are parsed on their own, so an unknown value drops only its own key. Left
  // to the card's schema, it could cost the card all its extras.
  return card(
    TaskNavigationCardSchema,
    {
      taskId: task.task_id,
      // A task's title may be twice as long as a card's.
      title: excerpt(task.title, 240),
      executionType: task.execution_type,
      suggestion: name === 'tasks.create' && data?.suggestion === true,
      action: TASK_ACTIONS.get(name),
    },
    {
      description: excerpt(task.description),
      status: TaskNavigationCardSchema.shape.status.safeParse(task.status).data,
      priority: TaskPrioritySchema.safeParse(task.priority).data,
      dueOn: textOf(task.due_on),
    },
  );
}

function templateCards(tool: string, output: string) {
  const result = TemplateResultSchema.safeParse(boundedJson(output, TEMPLATE_RESULT_MAX_BYTES)).data;
  // Needs a receipt as well as success. Templates have their own result schema, so
  // `successfulResult` isn't used here.
  const data = result?.ok && result.receipt ? recordOf(result.data) : undefined;
  if (!data) return undefined;
  return card(
    TemplateNavigationCardSchema,
    { kind: data.kind, templateId: data.template_id, branchId: data.branch_id, title: data.title },
    {
      outcome: tool.endsWith('_update') ? 'updated' : 'created',
      description: excerpt(data.description),
      ...(data.kind === 'workflow_template'
        ? workflowOutline(data)
        : {
            execution: execution(data.execution_type),
            priority: TaskPrioritySchema.safeParse(data.priority).data,
          }),
    },
  );
}

/**
 * `stepCount` counts all nodes, while `steps` holds at most six that have both a title and a known
 * execution type. Nine nodes with one untitled give six steps and a count of 9.
 */
function workflowOutline(data: PlainRecord) {
  const nodes = recordsOf(data.nodes);
  const steps = nodes
    .map((node) => ({ title: excerpt(node.title, 160), execution: execution(node.execution_type) }))
    .filter((step) => step.title && step.execution);
  // A missing list leaves the key out of the card, whereas an empty list stays as an empty list.
  const states = listOf(recordOf(data.workflow_board)?.states);
  return {
    ...(nodes.length > 0 && { steps: steps.slice(0, MAX_STEPS), stepCount: nodes.length }),
    states: states && namedStates(states),
  };
}

/**
 * Nameless entries are removed before the cut, so they don't use up the thirty places. `more` adds
 * fields computed from the raw entry.
 */
function namedStates(list: unknown, more?: (state: PlainRecord) => object) {
  return recordsOf(list)
    .map((state) => ({ name: excerpt(state.name, 120), final: state.final === true, ...more?.(state) }))
    .filter(({ name }) => name)
    .slice(0, MAX_STATES);
}

/**
 * Results may say `human` where the schema's word is `user`; other values pass unchanged and give
 * undefined if the schema refuses them.
 */
function execution(value: unknown) {
  return ExecutionTypeSchema.safeParse(value === 'human' ? 'user' : value).data;
}

/**
 * `ok` must be exactly true; a truthy string or number doesn't count as success.
 */
function successfulResult(output: string, maximum: number): PlainRecord | undefined {
  const result = recordOf(boundedJson(output, maximum));
  return result?.ok === true ? result : undefined;
}

/** A card whose extras don't fit is still worth showing without them. */
function card<Card>(schema: z.ZodType<Card>, base: object, extras: object = {}): Card[] | undefined {
  const valid =
    schema.safeParse(defined({ ...base, ...extras })).data ?? schema.safeParse(defined(base)).data;
  return valid ? [valid] : undefined;
}

/**
 * Whitespace is collapsed before measuring, and one place is kept for the ellipsis. With a maximum
 * of 120, the cut moves back to the last space only if that lies beyond position 72. A space at
 * 110 ends the text there, while one at 40 would lose too much, so the word is cut instead.
 */
function excerpt(value: unknown, maximum = 280): string | undefined {
  const text = textOf(value)?.replaceAll(/\s+/g, ' ').trim();
  if (!text || text.length <= maximum) return text || undefined;
  const start = cutWhole(text, maximum - 1);
  const space = start.lastIndexOf(' ');
  return `${(space > maximum * 0.6 ? start.slice(0, space) : start).trimEnd()}…`;
}
