/*
 * Lets the model search, read, create and update automations and list their runs. A call first
 * requires the automations toolset to be loaded for its session, then goes to the automations
 * port, and the answer is checked against the request or the acting user before it is presented in
 * snake_case. Creating and updating share one save function. The descriptions are read by the
 * model and carry the order that updates depend on: search, copy the listed revisions and
 * settings, then save.
 */
import { z } from 'zod';
import { AUTOMATIONS_CAPABILITY_ID } from '../../../contracts/agents/toolsets.ts';
import { AutomationRunsSchema } from '../../../contracts/boards/build-overview.ts';
import { LibraryBranchIdSchema, UuidSchema } from '../../../contracts/values/identifiers.ts';
import { nextAction } from '../../envelope.ts';
import { mayListAutomation, type AutomationsPort } from '../../ports.ts';
import { ProjectChoiceSchema } from '../input-fields.ts';
import {
  assertInScope,
  assertWithinBounds,
  example,
  EXAMPLE_RECORD_ID,
  found,
  readTool,
  writeTool,
  type ToolCall,
} from '../tool.ts';
import {
  AutomationCreateAgentInputSchema,
  AutomationUpdateAgentInputSchema,
  type AutomationCreateInput,
  type AutomationUpdateInput,
} from './inputs.ts';
import { AutomationViewSchema, presentAutomation } from './view.ts';

/**
 * The shared reply of get, create and update, so a saved automation looks like one that was read.
 */
const AutomationDataSchema = z.strictObject({ automation: AutomationViewSchema });
/**
 * Names one automation for get and runs; runs adds its limit to it.
 */
const AutomationChoiceSchema = z.strictObject({ project_id: ProjectChoiceSchema, automation_id: UuidSchema });

/**
 * Serves the examples of both create and update. The schedule means every Monday and Friday at
 * 09:00 in Madrid.
 */
const EXAMPLE_SETTINGS = {
  template_branch_id: '60000000-0000-4000-8000-000000000001',
  expected_template_revision: 3,
  schedule: { kind: 'weekly', every: 1, days: [1, 5], time: '09:00' },
  time_zone: 'Europe/Madrid',
};

/**
 * The tools here obtain the port through this function, which puts the toolset check before any
 * use of it. If the toolset is not loaded, the check throws and the port is not touched.
 */
async function loadedAutomations({ ports, scope, signal }: ToolCall): Promise<AutomationsPort> {
  await ports.assertToolsetLoaded(scope.sessionId, AUTOMATIONS_CAPABILITY_ID, signal);
  return ports.automations;
}

const searchAutomations = readTool({
  description: [
    "List the automations the user runs or may edit: their own, every one in the project when they are its Manager, and each-member ones they run a copy of. template_branch_id filters by template. who_runs says whose computer runs it; only the project's Managers edit; never update a row with editable=false.",
    'Before update, copy automation_id, revision as expected_revision, template_branch_id and expected_template_revision from the selected row. Preserve schedule, active, time_zone, due_after_days and due_day_kind unless a change is requested; omit who_runs to keep it. template_available=false cannot be activated; null expected_template_revision is allowed only while pausing. time_zone is immutable.',
    'check shows the saved check, or null when there is none. It is left out only when it could not be confirmed: never save a check again because it is missing; search again instead. To change a check, read its script with automations.get.',
    example({}),
  ],
  input: z.strictObject({
    project_id: ProjectChoiceSchema,
    template_branch_id: LibraryBranchIdSchema.describe('Omit to list all your automations.').exactOptional(),
  }),
  output: z.strictObject({ automations: z.array(AutomationViewSchema).max(200) }),
  async execute(input, call) {
    const automations = await loadedAutomations(call);
    // Without a `template_branch_id` the filter is undefined, which asks for all the automations
    // that the tool may list.
    const rows = await automations.list(input.template_branch_id, call.signal, call.scope);
    // One row that the user may not list fails the whole search and is not quietly filtered out,
    // since it means the port answered beyond its scope. An empty list passes.
    assertInScope(rows.every((row) => mayListAutomation(row, call.actorUserId)));
    return { data: { automations: rows.map((row) => presentAutomation(row, call.actorUserId)) } };
  },
});

const getAutomation = readTool({
  description: [
    'Read one automation as automations.search lists it, with check.script. To change a check, edit the script, test it with execute_code and check_test, then save exactly the tested script with automations.update.',
    "Its runner, the project's Managers and members who run a copy read the script.",
    example({ automation_id: EXAMPLE_RECORD_ID }),
  ],
  input: AutomationChoiceSchema,
  output: AutomationDataSchema,
  async execute(input, call) {
    const automations = await loadedAutomations(call);
    // Reads the unfiltered list and picks the row from it, so an automation is found here under
    // the same listing that search uses.
    const rows = await automations.list(undefined, call.signal, call.scope);
    // The id is lowered before comparing, so one sent in capitals still matches a stored
    // lower-case id. When no row matches, `find` gives undefined, and `found` has to deal with it.
    const row = found(rows.find(({ id }) => id === input.automation_id.toLowerCase()));
    assertInScope(mayListAutomation(row, call.actorUserId));
    // The list tells whether a check exists, and the script needs a second request. That request
    // is skipped for a row without a check.
    const saved = row.check && (await automations.script(row.id, call.signal));
    // Makes sure the script belongs to the chosen row, so the script of another automation is
    // never shown under this one. Having no saved script passes.
    assertInScope(!saved || saved.automationId === row.id);
    // A null script is turned into undefined, so the view is given no script at all in that case.
    return { data: { automation: presentAutomation(row, call.actorUserId, saved?.script ?? undefined) } };
  },
});

/**
 * Borrowed from the contract for runs, so the outcomes and errors allowed in this tool's output
 * follow that contract when it changes.
 */
const { outcome, error } = AutomationRunsSchema.shape.runs.element.shape;
/**
 * A created task and a created workflow run share these fields and differ just in the name of
 * their id, which tells the model what kind of item it is.
 */
const createdItem = { title: z.string(), status: z.string() };

const automationRuns = readTool({
  description: [
    "List an automation's recent runs, newest first: when each was due, the check's outcome, item counts and error, and the tasks or workflow runs it created with their current status.",
    "Works for your automations and for others' automations in this chat's project (or the project_id one). Returns up to limit runs (default 20, at most 50).",
    example({ automation_id: EXAMPLE_RECORD_ID }),
  ],
  input: AutomationChoiceSchema.extend({ limit: z.int().min(1).max(50).default(20) }),
  output: z.strictObject({
    automation_id: UuidSchema,
    runs: z.array(
      z.strictObject({
        scheduled_for: z.string(),
        outcome,
        items_found: z.int().min(0),
        items_before_start: z.int().min(0),
        error,
        created: z.array(
          z.union([
            z.strictObject({ task_id: UuidSchema, ...createdItem }),
            z.strictObject({ workflow_run_id: UuidSchema, ...createdItem }),
          ]),
        ),
      }),
    ),
  }),
  async execute(input, call) {
    const automations = await loadedAutomations(call);
    const { automationId, runs } = await automations.runs(input.automation_id, input.limit, call.signal);
    // The port names the automation it answered for, and it must be the one requested. The request
    // is lowered first, as the port's id is expected in lower case.
    assertInScope(automationId === input.automation_id.toLowerCase());
    // Fewer runs than asked for are fine, but more are an error: with the default limit of 20, a
    // reply of 21 runs fails and is not cut short.
    assertWithinBounds(runs.length <= input.limit);
    // Keeps the order in which the port returned the runs. An item of kind `task` gets a
    // `task_id`; any other kind is presented with a `workflow_run_id`.
    const presented = runs.map((run) => ({
      scheduled_for: run.nominalAt,
      outcome: run.outcome,
      items_found: run.itemCount,
      items_before_start: run.beforeStartCount,
      error: run.error,
      created: run.created.map(({ id, kind, title, status }) =>
        kind === 'task' ? { task_id: id, title, status } : { workflow_run_id: id, title, status },
      ),
    }));
    return { data: { automation_id: automationId, runs: presented } };
  },
});

/**
 * Handles both writes. Updates are recognised by `automation_id`, which the strict create input
 * does not accept, so the two cannot be confused.
 */
async function saveAutomation(input: AutomationCreateInput | AutomationUpdateInput, call: ToolCall) {
  const automations = await loadedAutomations(call);
  const isUpdate = 'automation_id' in input;
  // The checks sit inside the callback, so an answer that does not fit the request makes the write
  // itself fail, and `call.write` never receives it as a result.
  const { value, revision, auditEventId, replayed } = await call.write(async () => {
    const saved = await automations.save(input, call.signal, call.scope);
    const { id, ownerId, templateBranchId } = saved.value;
    // Applies to both kinds of save: the stored automation must use the template branch that was
    // sent.
    assertInScope(templateBranchId === input.template_branch_id.toLowerCase());
    // A new automation has no id to compare, so its owner must be the acting user. An update is
    // matched by id and its owner is not compared, because a project's Manager may edit an
    // automation that someone else owns.
    assertInScope(isUpdate ? id === input.automation_id.toLowerCase() : ownerId === call.actorUserId);
    return saved;
  });
  // The receipt and the saved value must agree on the revision. A receipt at revision 4 with a
  // value at revision 3 fails here, so the model is never given a mismatched pair to copy.
  assertWithinBounds(revision === value.revision);
  // `replayed` marks an answer to a repeated key, which may show an older state. That is why the
  // next action sends the model back to search before it changes anything else.
  return {
    outcome: isUpdate ? 'updated' : 'created',
    data: { automation: presentAutomation(value, call.actorUserId) },
    mutation: {
      idempotency_key: input.idempotency_key,
      authoritative_revision: revision,
      audit_event_id: auditEventId,
      replayed,
    },
    next_action: nextAction(
      'agent',
      'automations.search',
      'The automation was saved, not run. Read automations.search before another change; copy its revisions and preserve every unchanged schedule, active, timezone, deadline and who-runs-it setting. Replayed receipts may describe an older state. No entity inputs were supplied: missing required template entity defaults can still reject scheduled launches.',
    ),
  };
}

/**
 * The defaults named in the description come from the create input schema, so a change to one has
 * to be made in the other as well.
 */
const createAutomation = writeTool({
  description: [
    "Create an automation of a task template in this chat's project (or the project_id one). Workflow templates are refused: to start a workflow on a schedule, automate an agent task that launches it with workflow_runs.launch.",
    'The schedule is weekly, monthly, cron or after_meeting. Weekly days: Monday=1 through Sunday=7; unique monthly days: 1–31; HH:mm uses time_zone; cron cadence is at least 15 minutes. MCP defaults: active=true, desktop time_zone, due_after_days=null (no relative deadline), due_day_kind=calendar. These differ from the defaults of the automation editor.',
    'A new automation runs as one person, the user you work for; set other runners afterwards with automations.update and who_runs. Saving does not launch immediately; desktop execution must be available. Never repeat/recreate an uncertain save.',
    'For work after every recorded meeting, create one after_meeting automation for the user (search first), never one for each meeting. Its task decides by reading meetings.read_transcript; a batch check can skip meetings that need nothing.',
    example(EXAMPLE_SETTINGS),
  ],
  input: AutomationCreateAgentInputSchema,
  output: AutomationDataSchema,
  execute: saveAutomation,
});

/**
 * The example spells out `due_after_days` as null because the update input requires that key even
 * when there is no deadline. It also shows a pause, with `active` false and the other settings
 * sent in full.
 */
const updateAutomation = writeTool({
  description: [
    "Edit an automation that automations.search lists with editable=true (or the user's own outside projects). Copy the ids, revisions and the immutable time_zone from that row. Submit the complete schedule, active flag, due_after_days and due_day_kind, preserving unchanged settings including null; no partial patches. active=false pauses; true resumes only with an available template.",
    'The app asks user permission on every edit; denial saves nothing. Do not work around denial with create. On a stale revision search again and reassess; never substitute a newer revision to overwrite. After an uncertain save, search only to inspect.',
    'check: a script that passed execute_code check_test in this chat; tasks are then created only for new items. Omit to keep, null to remove. The reply shows the check as saved.',
    'who_runs changes whose computer runs it. Send every other setting as listed; the runner change is saved alone.',
    example({
      automation_id: EXAMPLE_RECORD_ID,
      expected_revision: 2,
      ...EXAMPLE_SETTINGS,
      active: false,
      due_after_days: null,
      due_day_kind: 'calendar',
    }),
  ],
  input: AutomationUpdateAgentInputSchema,
  output: AutomationDataSchema,
  execute: saveAutomation,
});

/**
 * The descriptions and the next action mention these tools by the same names in plain strings.
 * Renaming a key therefore means changing those texts by hand, as the type checker does not
 * connect them.
 */
export const automationTools = {
  'automations.search': searchAutomations,
  'automations.get': getAutomation,
  'automations.runs': automationRuns,
  'automations.create': createAutomation,
  'automations.update': updateAutomation,
};
