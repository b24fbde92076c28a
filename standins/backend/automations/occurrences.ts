/*
 * Decides whether an automation may run at a given moment or for a given event, and starts its
 * work. Each request is first turned into a run with an id derived from the automation and the
 * occasion, so a repeated report finds the stored run and starts nothing twice. Automations
 * without a check are admitted directly; those with one must report the check's result, which
 * determines how much work begins. Either way the run is remembered, and the list of runs is read
 * from those rows.
 */
import { z } from 'zod';
import {
  AutomationCheckOutputSchema,
  type AutomationCheckDefinition,
  type AutomationCheckRunSummary,
} from '../../../main/contracts/automations/check.ts';
import { automationOccurrence } from '../../../main/contracts/automations/schedule.ts';
import { givenTime } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember, procedure, uuid } from '../procedures/procedure.ts';
import { revision } from '../procedures/task-definition.ts';
import { type Automation, findOwnAutomation } from '../projects/automations.ts';
import { seen } from '../tables/sight.ts';
import { occurrenceId, startWork } from './starts.ts';
import { checkOf, cursorOf, lastCheckRun, timingOf } from './state.ts';

const toolCalls = z.int().min(0);
/**
 * The ok field picks the form: a success carries the check's output, a failure its error. Both
 * have to state how many tool calls were made.
 */
const checkResult = z.discriminatedUnion('ok', [
  AutomationCheckOutputSchema.extend({ ok: z.literal(true), toolCalls }),
  z.strictObject({
    ok: z.literal(false),
    error: z.object({ kind: z.string(), message: z.string() }),
    toolCalls,
  }),
]);

/**
 * Shared by the plain admission and the check report, so both pass through the same tests in
 * timedRun.
 */
const timed = {
  target_organization_id: uuid,
  target_automation_id: uuid,
  definition_revision: revision,
  template_revision: revision,
  nominal_at: z.iso.datetime({ offset: true }),
  created_at: z.iso.datetime({ offset: true }),
};
const event = { p_automation_id: uuid, p_event_key: z.string().min(1).max(512), p_trigger_data: z.json() };

/**
 * The known field has three states: undefined for a new run, null for one admitted without a
 * check, and a summary for one with a check. Code that asks whether a run is new must compare with
 * undefined, as null is known too.
 */
interface Run {
  readonly automation: Automation;
  readonly id: string;
  readonly nominalAt: number;
  /** Set when the run was reported before: null for one without a check. */
  readonly known?: AutomationCheckRunSummary | null;
}

/** A run of an automation of the member's own. One that is known is never refused. */
function findRun(context: Context, automationId: string, occasion: string | number, nominalAt: number): Run {
  const automation = findOwnAutomation(context, automationId);
  // The same automation and occasion give the same id, which is what makes a retry recognizable.
  const id = occurrenceId(automation.id, occasion);
  const row = context.store.database.get<{ summary: string | null }>(
    'SELECT summary FROM automation_runs WHERE id = :id',
    { id },
  );
  // An empty summary column is parsed as the text null, so known becomes null and not undefined.
  // This return stands before the approval test, so a retry still gets its answer after the
  // approval has lapsed.
  if (row) return { automation, id, nominalAt, known: JSON.parse(row.summary ?? 'null') };
  if (automation.runner_state !== 'approved') throw refuse.notAllowed('automation_approval_required');
  return { automation, id, nominalAt };
}

function timedRun(context: Context, input: z.output<z.ZodObject<typeof timed>>): Run {
  const nominalAt = Date.parse(input.nominal_at);
  // The occasion is counted in whole seconds: 1,700,000,000,999 milliseconds become 1,700,000,000.
  // Two reports within the same second therefore mean the same run.
  const run = findRun(context, input.target_automation_id, Math.floor(nominalAt / 1_000), nominalAt);
  if (run.known !== undefined) return run;
  const { automation } = run;
  if (nominalAt > context.clock.now()) throw refuse.state('automation_occurrence_not_due');
  // Without a runs_from the moment is compared with itself, so that last condition never refuses.
  const isRefused =
    automation.revision !== input.definition_revision ||
    !automation.active ||
    automation.run_mode === 'each_member' ||
    nominalAt < Date.parse(automation.runs_from ?? input.nominal_at);
  if (isRefused) throw refuse.argument('automation_occurrence_rejected');
  // The schedule has to give exactly this moment. A time that is off by a millisecond is refused.
  if (automationOccurrence(timingOf(automation), nominalAt, true) !== nominalAt) {
    throw refuse.argument('invalid_automation_occurrence');
  }
  // No earlier versions of a template are kept here.
  const template = context.store.find('library_branches', automation.template_branch_id);
  // Only a template that still exists undeleted at another revision is refused. One that is
  // missing or deleted passes this test.
  if (template?.deleted_at === null && template.revision !== input.template_revision) {
    throw refuse.state('automation_snapshot_unavailable');
  }
  return run;
}

function eventRun(context: Context, input: z.output<z.ZodObject<typeof event>>): Run {
  // An event has no planned time, so the backend's present time stands in for it.
  const run = findRun(context, input.p_automation_id, input.p_event_key, context.clock.now());
  if (run.known === undefined && !run.automation.active) throw refuse.conflict('automation_paused');
  return run;
}

function remember(
  { store }: Context,
  { id, automation, nominalAt }: Run,
  summary?: AutomationCheckRunSummary,
) {
  // Written once per run, as the callers return early for a known one. Leaving the summary null is
  // what later marks the run as one without a check.
  store.database.run('INSERT INTO automation_runs VALUES (:id, :automationId, :nominalAt, :summary)', {
    id,
    automationId: automation.id,
    nominalAt: givenTime(nominalAt),
    summary: summary ? JSON.stringify(summary) : null,
  });
}

function admit(context: Context, run: Run, trigger?: unknown): string {
  if (run.known !== undefined) return run.id;
  // An automation with a check cannot skip it by asking for plain admission. Known runs have
  // already returned, so a check added afterwards does not affect a retry.
  if (checkOf(context.store, run.automation)) throw refuse.argument('automation_occurrence_rejected');
  remember(context, run);
  startWork(context, run.automation, run.id, run.nominalAt, trigger);
  return run.id;
}

/** Marks the keys as processed, and starts the work that the new items call for. */
function recordCheck(
  context: Context,
  run: Run,
  check: AutomationCheckDefinition,
  result: z.output<typeof checkResult>,
  meeting?: unknown,
): AutomationCheckRunSummary {
  const { store } = context;
  const { automation, id, nominalAt } = run;
  // Asks and marks in one step: the insert is ignored for a key that is already there. If a result
  // names the same key twice, only the first counts as new.
  const isNew = (key: string) =>
    store.database.run('INSERT OR IGNORE INTO automation_keys VALUES (:id, :key)', {
      id: automation.id,
      key,
    });
  const { items = [], processed = [] } = result.ok ? result : {};
  // A meeting's items concern that meeting alone.
  const unseen = meeting === undefined ? items.filter(({ key }) => isNew(key)) : items;
  // Items older than startFrom start no work, but their keys are already marked and will not come
  // up again. Of three unseen items with one too old, two are due and beforeStartCount is 1.
  const due = unseen.filter(
    ({ at }) => meeting !== undefined || Date.parse(at) >= Date.parse(check.startFrom),
  );
  // A failed check brings no items. If the definition says run, one piece of work is started all
  // the same, with an empty list.
  const ranAnyway = !result.ok && check.onFailure === 'run';
  // Three due items make three batches in per_item mode and otherwise one batch of three. With
  // nothing due there is no batch at all, rather than an empty one.
  const batches = check.mode === 'per_item' ? due.map((item) => [item]) : due.length > 0 ? [due] : [];
  const instanceIds = (ranAnyway ? [[]] : batches).map((checkItems, index) => {
    // The first piece of work takes the run's own id, the others one derived from it and their
    // index, so each has a stable id of its own.
    const instanceId = index === 0 ? id : occurrenceId(automation.id, `${id}:${index}`);
    startWork(context, automation, instanceId, nominalAt, { meeting, checkItems });
    return instanceId;
  });
  // Has to be read before this run is remembered, or the run would be taken for its own
  // predecessor. After two failures a third gives 3, and a success sets the count back to 0.
  const failuresBefore = lastCheckRun(store, automation.id)?.summary.consecutiveFailures ?? 0;
  const failed = ranAnyway ? 'ran_anyway' : 'failed';
  // The processed keys are marked only here, after the items. For a timed run, a key that is in
  // both lists is therefore not counted as processed.
  const summary: AutomationCheckRunSummary = {
    outcome: result.ok ? (due.length > 0 ? 'created' : 'nothing_new') : failed,
    itemCount: items.length,
    beforeStartCount: unseen.length - due.length,
    processedCount: processed.filter(isNew).length,
    createdCount: instanceIds.length,
    instanceIds,
    consecutiveFailures: result.ok ? 0 : failuresBefore + 1,
    toolCalls: result.toolCalls,
    error: result.ok ? null : result.error,
  };
  remember(context, run, summary);
  return summary;
}

export const OCCURRENCE_PROCEDURES = {
  admit_template_automation_instance: procedure(timed, (context, input) =>
    admit(context, timedRun(context, input)),
  ),

  admit_template_automation_event: procedure(event, (context, input) => {
    // The test below also covers a failed check that started nothing. A run admitted without a
    // check has no createdCount and goes on to admit, which returns its id.
    const run = eventRun(context, input);
    // A check found nothing new in this meeting.
    if (run.known?.createdCount === 0) throw refuse.conflict('automation_event_skipped');
    return admit(context, run, { meeting: input.p_trigger_data });
  }),

  record_template_automation_check: procedure(
    { ...timed, expected_cursor_revision: z.int().min(0), result: checkResult },
    (context, { expected_cursor_revision: expected, result, ...input }) => {
      const { store } = context;
      const run = timedRun(context, input);
      // A repeated report gets the stored summary before the cursor is compared. Otherwise it
      // would be refused because of the move that it caused itself.
      if (run.known) return run.known;
      const { id } = run.automation;
      const check = checkOf(store, run.automation);
      if (!check || run.known === null) throw refuse.argument('automation_occurrence_rejected');
      // Two reports that began from the same cursor cannot both count: the first moves revision 4
      // to 5, and the second, still expecting 4, is refused.
      if (cursorOf(store, id).cursorRevision !== expected) throw refuse.conflict('automation_cursor_changed');
      // A failed check, or one that returns no cursor, leaves the cursor where it was, so the next
      // check starts from the same place.
      if (result.ok && result.cursor !== undefined) {
        const moved = { id, cursor: JSON.stringify(result.cursor), next: expected + 1 };
        store.database.run('INSERT OR REPLACE INTO automation_cursors VALUES (:id, :cursor, :next)', moved);
      }
      return recordCheck(context, run, check, result);
    },
  ),

  record_template_automation_event_check: procedure(
    { ...event, p_definition_revision: revision, p_result: checkResult },
    (context, { p_definition_revision: expected, p_result: result, ...input }) => {
      const run = eventRun(context, input);
      if (run.known) return run.known;
      const check = checkOf(context.store, run.automation);
      // Refused if the check is gone, if the meeting was already admitted without one, or if the
      // automation has changed since the check ran.
      if (!check || run.known === null || run.automation.revision !== expected) {
        throw refuse.conflict('automation_check_changed');
      }
      // Passing on the trigger data is what makes this a meeting's check: its items are neither
      // compared with earlier keys nor with startFrom.
      return recordCheck(context, run, check, result, input.p_trigger_data);
    },
  ),

  list_template_automation_runs: procedure(
    { target_organization_id: uuid, target_automation_id: uuid, max_runs: z.int().min(1).max(200) },
    (context, { target_organization_id: organizationId, target_automation_id: id, max_runs: limit }) => {
      assertMember(context, organizationId);
      const { store, sight } = context;
      // The visibility condition is part of the query, so an automation that the caller may not
      // see gives an empty list and no refusal.
      const runs = store.database.all<{ id: string; nominal_at: string; summary: string | null }>(
        `SELECT run.id, run.nominal_at, run.summary FROM automation_runs run
         JOIN records ON records.collection = 'template_automations' AND records.id = run.automation_id
         WHERE run.automation_id = :id AND ${seen('template_automations', 'records')}
         ORDER BY run.nominal_at DESC LIMIT :limit`,
        { ...sight, id, limit },
      );
      // Work can be a task or a workflow under the same kind of id. If neither is found any more,
      // the entry is left out and the run itself stays in the list.
      const createdOf = (instanceId: string) => {
        const task = store.find('tasks', instanceId);
        if (task) return [{ id: instanceId, kind: 'task', title: task.title, status: task.status }];
        const workflow = store.find('workflows', instanceId);
        const status = workflow?.completed_at ? 'completed' : 'open';
        return workflow ? [{ id: instanceId, kind: 'workflow', title: workflow.title, status }] : [];
      };
      return {
        automationId: id,
        runs: runs.map((run) => {
          // A run without a check has no summary, so the defaults apply: its outcome is 'started',
          // and the work is looked up under the run's own id.
          const summary = JSON.parse(run.summary ?? '{}') as Partial<AutomationCheckRunSummary>;
          const { outcome = 'started', itemCount = 0, beforeStartCount = 0, error = null } = summary;
          const created = (summary.instanceIds ?? [run.id]).flatMap(createdOf);
          return { nominalAt: run.nominal_at, outcome, itemCount, beforeStartCount, error, created };
        }),
      };
    },
  ),
};
