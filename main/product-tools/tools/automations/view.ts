/*
 * Maps an automation to the snake_case view that tools return, and defines the strict schema that
 * the view has to satisfy. presentAutomation copies the plain fields and leaves the check, the
 * runners' approvals and the question of who runs the work to three helpers. The `you` flags come
 * from comparing ids with the given user, so the same automation can give different views to
 * different people.
 */
import { z } from 'zod';
import { AutomationApprovalStateSchema } from '../../../contracts/automations/approval.ts';
import { AutomationCheckOutcomeSchema } from '../../../contracts/automations/check.ts';
import type { TaskRecurrenceCheck } from '../../../contracts/automations/recurrence.ts';
import { UuidSchema } from '../../../contracts/values/identifiers.ts';
import { templateRevision, type Automation } from '../../ports.ts';
import { AutomationScheduleSchema } from './inputs.ts';

/**
 * Strict objects reject unknown keys, so a field added to presentAutomation has to be added here
 * too, or parsing the view fails.
 */
export const AutomationViewSchema = z.strictObject({
  automation_id: UuidSchema,
  template_branch_id: UuidSchema,
  template_kind: z.enum(['task_template', 'workflow_template']),
  title: z.string().max(512),
  revision: z.int().positive(),
  expected_template_revision: z.int().positive().nullable(),
  schedule: z.unknown().pipe(AutomationScheduleSchema),
  active: z.boolean(),
  time_zone: z.string(),
  due_after_days: z.int().nullable(),
  due_day_kind: z.enum(['calendar', 'business']),
  next_run_at: z.string().nullable(),
  template_available: z.boolean(),
  check: z
    .strictObject({
      mode: z.enum(['per_item', 'batch']),
      on_failure: z.enum(['skip', 'run']),
      start_from: z.string(),
      lookback_days: z.int().min(1),
      tools: z.array(z.string()).readonly(),
      failed_in_a_row: z.int().min(0),
      last_outcome: AutomationCheckOutcomeSchema.nullable(),
      last_run_at: z.string().nullable(),
      script: z.string().optional(),
    })
    .nullable()
    .optional(),
  runner_approval: z
    .array(
      z.strictObject({
        name: z.string().optional(),
        you: z.boolean(),
        status: AutomationApprovalStateSchema,
        automatic: z.boolean(),
      }),
    )
    .optional(),
  who_runs: z
    .discriminatedUnion('mode', [
      z.strictObject({ mode: z.literal('each_member'), your_copy: z.boolean() }),
      z.strictObject({
        mode: z.literal('one_person'),
        user_id: UuidSchema,
        name: z.string().optional(),
        you: z.boolean(),
      }),
    ])
    .optional(),
  editable: z.boolean().optional(),
});
/**
 * The input side of the schema is used because schedule is piped from unknown: the mapper may hand
 * over any value, and AutomationScheduleSchema checks it when the view is parsed.
 */
type AutomationView = z.input<typeof AutomationViewSchema>;

/** Fields that are undefined here never reach the agent. */
export function presentAutomation(automation: Automation, userId: string, script?: string): AutomationView {
  // The check has three outcomes: undefined when checkUnknown is set, null when there is no check,
  // an object otherwise. Test checkUnknown first, or an unknown check would be reported as none.
  const { check, checkUnknown } = automation;
  return {
    automation_id: automation.id,
    template_branch_id: automation.templateBranchId,
    template_kind: automation.templateKind,
    title: automation.title,
    revision: automation.revision,
    expected_template_revision: templateRevision(automation),
    schedule: automation.schedule,
    active: automation.active,
    time_zone: automation.timeZone,
    due_after_days: automation.dueAfterDays,
    due_day_kind: automation.dueDayKind,
    next_run_at: automation.nextRunAt,
    template_available: automation.templateSnapshot !== null,
    check: checkUnknown ? undefined : check ? presentCheck(check, script) : null,
    runner_approval: runnerApproval(automation, userId),
    who_runs: whoRuns(automation, userId),
    editable: automation.editable,
  };
}

/**
 * Runs only when a check exists, so a script passed along with a missing or unknown check is
 * dropped.
 */
function presentCheck(check: TaskRecurrenceCheck, script: string | undefined): AutomationView['check'] {
  return {
    mode: check.mode,
    on_failure: check.onFailure,
    start_from: check.startFrom,
    lookback_days: check.lookbackDays,
    tools: check.tools,
    failed_in_a_row: check.consecutiveFailures,
    last_outcome: check.lastOutcome,
    last_run_at: check.lastRunAt,
    script,
  };
}

function runnerApproval({ runnerApprovals, approval }: Automation, userId: string) {
  const runners = runnerApprovals?.runners.map(({ name, userId: runnerId, state, automatic }) => ({
    name,
    you: runnerId === userId,
    status: state,
    automatic,
  }));
  // An empty runners list is kept, because ?? falls back only on null or undefined. The fallback
  // wraps the single approval as one nameless entry for the user.
  return runners ?? (approval && [{ you: true, status: approval.state, automatic: approval.automatic }]);
}

function whoRuns(
  { runMode, ownCopy, ownerId, ownerName }: Automation,
  userId: string,
): AutomationView['who_runs'] {
  // your_copy is a required boolean, so the comparison turns an undefined ownCopy into false.
  if (runMode === 'each_member') return { mode: runMode, your_copy: ownCopy === true };
  // Without a runMode this yields undefined and who_runs is left out.
  return runMode && { mode: runMode, user_id: ownerId, name: ownerName, you: ownerId === userId };
}
