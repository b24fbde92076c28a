/*
 * Defines what the model may send to create or update an automation, with both inputs built from
 * one set of setting fields. Creating fills in defaults for omitted settings, whereas updating
 * demands the schedule, the active flag, the deadline settings and the time zone, so an omission
 * cannot quietly reset a saved value. Unknown keys are rejected in both. A schedule is checked
 * first for its shape and then by the shared recurrence parser.
 */
import { z } from 'zod';
import {
  AUTOMATION_CHECK_LOOKBACK_MAX_DAYS,
  AutomationCheckDefinitionSchema,
} from '../../../contracts/automations/check.ts';
import { parseTaskRecurrenceSchedule } from '../../../contracts/automations/recurrence.ts';
import { LibraryBranchIdSchema, RevisionSchema, UuidSchema } from '../../../contracts/values/identifiers.ts';
import { ClockTimeSchema } from '../../../contracts/values/text-forms.ts';
import { isKnownTimeZone, OffsetDateTimeSchema } from '../../../contracts/values/times.ts';
import { ProjectChoiceSchema, type WithKey } from '../input-fields.ts';

const time = ClockTimeSchema.describe("Local 24-hour HH:mm in the automation's time zone.");
/**
 * `days(7)` takes one to seven numbers from 1 to 7, and `days(31)` does the same for days of the
 * month. Entries are not compared with one another here.
 */
const days = (last: number) => z.array(z.int().min(1).max(last)).min(1).max(last);

/**
 * `kind` selects the variant, so a weekly schedule without `every` is reported as just that and
 * not as a failure of all four variants.
 */
export const AutomationScheduleSchema = z
  .discriminatedUnion('kind', [
    z.strictObject({ kind: z.literal('weekly'), every: z.int().min(1).max(52), days: days(7), time }),
    z.strictObject({ kind: z.literal('monthly'), days: days(31), time }),
    z.strictObject({
      kind: z.literal('cron'),
      expression: z.string().min(1).max(128).describe('Five numeric fields; no names.'),
    }),
    z.strictObject({ kind: z.literal('after_meeting') }),
  ])
  .refine(isRecurrence, {
    error: 'Invalid recurrence; minimum cron cadence is 15 minutes.',
    // The recurrence parser runs only on a schedule of the right shape. Otherwise a malformed one
    // would also get the general recurrence message on top of its exact errors.
    when: ({ issues }) => issues.length === 0,
  });

/**
 * The parser reports a bad schedule by throwing, while a refinement needs a boolean. The parser's
 * own message is lost, which is why the schema supplies a fixed one.
 */
function isRecurrence(schedule: unknown): boolean {
  try {
    // The parsed result is dropped, so the schema passes the schedule on as it was sent.
    parseTaskRecurrenceSchedule(schedule);
    return true;
  } catch {
    return false;
  }
}

/**
 * Holds no defaults, because the update input spreads these fields and must require them; a
 * default added here would reach updates too. In `time_zone`, `abort` stops at an overlong string,
 * so the zone lookup never sees it.
 */
const settings = {
  project_id: ProjectChoiceSchema,
  template_branch_id: LibraryBranchIdSchema.describe(
    "The template's branch_id from a template read, never a template id or a live workflow or task id.",
  ),
  expected_template_revision: RevisionSchema.describe('The template revision that you read.'),
  schedule: AutomationScheduleSchema,
  active: z.boolean().describe('true enables future occurrences, false pauses.'),
  due_after_days: z
    .int()
    .min(0)
    .max(3650)
    .nullable()
    .describe("Relative deadline in days; null means none, 0 the occurrence's own local date."),
  due_day_kind: z.enum(['calendar', 'business']),
  time_zone: z
    .string()
    .min(1)
    .max(128, { abort: true })
    .refine(isKnownTimeZone, 'Use a valid timezone')
    .describe('An IANA name such as Europe/Madrid. Immutable after creation.'),
};

/**
 * The overrides must follow the spread to take effect. An omitted `due_after_days` becomes null,
 * meaning no deadline, while 0 would mean the day of the occurrence. `time_zone` has no default
 * here: it may be absent, but an explicit undefined is rejected.
 */
export const AutomationCreateAgentInputSchema = z
  .strictObject({
    ...settings,
    active: settings.active.default(true),
    due_after_days: settings.due_after_days.default(null),
    due_day_kind: settings.due_day_kind.default('calendar'),
    time_zone: settings.time_zone.exactOptional(),
  })
  .describe(
    'MCP defaults: active=true, desktop time_zone, due_after_days=null, due_day_kind=calendar. IDs and current-user ownership are app-owned. There are no inputs for entity data, variable values, task assignment or reviewers; who runs it is set with automations.update. The project and its folder are applied automatically. Workflow occurrences use saved template entity and assignment defaults, and missing required entity values reject a launch even after a successful save; lists do not expose those values. Never invent parameters or change template definitions to work around missing setup.',
  );

/**
 * Taken from the check contract, so the tool accepts the same scripts, modes and failure settings
 * as the stored definition.
 */
const { script, mode, onFailure } = AutomationCheckDefinitionSchema.shape;

/**
 * An absent `check` keeps the saved one, null removes it and an object replaces it. The final
 * refinement ties two fields together: a null template revision passes with `active` false and
 * fails with `active` true, while revision 3 passes with either.
 */
export const AutomationUpdateAgentInputSchema = z
  .strictObject({
    automation_id: UuidSchema,
    expected_revision: RevisionSchema.describe('The listed revision.'),
    ...settings,
    expected_template_revision: RevisionSchema.nullable().describe('As listed; null only while pausing.'),
    check: z
      .strictObject({
        script,
        mode,
        on_failure: onFailure,
        start_from: OffsetDateTimeSchema.describe('Items dated earlier never start work.').exactOptional(),
        lookback_days: z.int().min(1).max(AUTOMATION_CHECK_LOOKBACK_MAX_DAYS).exactOptional(),
      })
      .nullable()
      .describe('Omit to keep the saved check; null removes it.')
      .exactOptional(),
    who_runs: z
      .discriminatedUnion('mode', [
        z.strictObject({
          mode: z.literal('one_person'),
          user_id: UuidSchema.describe('From projects.members.'),
        }),
        z.strictObject({ mode: z.literal('each_member') }),
      ])
      .describe(
        "Managers of a shared project only. one_person runs it on that member's computer with their connections; each_member gives every Manager, Editor and Collaborator their own copy. Omit to keep.",
      )
      .exactOptional(),
  })
  .refine((input) => input.expected_template_revision !== null || !input.active, {
    path: ['expected_template_revision'],
    error: 'An automation whose template is unavailable can only be paused: send active=false.',
  });

/**
 * `z.infer` gives the type after parsing, so settings with defaults, such as `active`, are present
 * and need no fallback in the code that saves them.
 */
export type AutomationCreateInput = z.infer<typeof AutomationCreateAgentInputSchema> & WithKey;
export type AutomationUpdateInput = z.infer<typeof AutomationUpdateAgentInputSchema> & WithKey;
