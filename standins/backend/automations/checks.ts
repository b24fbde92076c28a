/*
 * Stores the checks that decide whether an automation has anything to do, and answers questions
 * about them. Definitions lie in a table of their own, apart from the automation, while the
 * revision that guards changes is the automation's. Reading is open to the owner of the automation
 * or of a copy, and to those whose role in the project allows it. Saving goes by the expected
 * revision and renews the approval state of the automation and its copies. The keys and cursors
 * read here are written when a check's result is recorded.
 */
import { z } from 'zod';
import {
  AUTOMATION_CHECK_SEEN_MAX_KEYS,
  AutomationCheckDefinitionSchema,
} from '../../../main/contracts/automations/check.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember, command, procedure, uuid } from '../procedures/procedure.ts';
import { revision } from '../procedures/task-definition.ts';
import { type Automation, copiesOf, definitionOf, findAutomation } from '../projects/automations.ts';
import { findProject, roleRefusal } from '../projects/rights.ts';
import { approvalAfterChange, checkOf, cursorOf, lastCheckRun } from './state.ts';

/**
 * Counts only if neither the request nor the check already stored names a number of days.
 */
const DEFAULT_LOOKBACK_DAYS = 7;

/**
 * Ownership is tried first, and owning any copy is enough. Only then does the role in the project
 * decide, where no refusal means yes.
 */
function mayReadCheck(context: Context, automation: Automation): boolean {
  const runs = [automation, ...copiesOf(context.store, automation.id)].some(
    ({ owner_id: owner }) => owner === context.caller.id,
  );
  return runs || !roleRefusal(context, findProject(context, automation.project_id ?? ''), 'automations');
}

function findReadable(context: Context, id: string): Automation {
  const automation = context.store.find('template_automations', id);
  // A missing automation and a forbidden one get the same refusal, so the answer does not give
  // away which ids exist.
  if (!automation || !mayReadCheck(context, automation)) throw refuse.notAllowed('automation_access_denied');
  return automation;
}

function stateOf({ store }: Context, { id, revision: current }: Automation) {
  const lastRun = lastCheckRun(store, id);
  // An automation whose check has never run counts as having no failures.
  const consecutiveFailures = lastRun?.summary.consecutiveFailures ?? 0;
  return { automationId: id, revision: current, consecutiveFailures, lastRun };
}

export const AUTOMATION_CHECK_PROCEDURES = {
  list_template_automation_checks_v2_page: procedure(
    {
      target_organization_id: uuid,
      after_automation_id: uuid.nullable(),
      page_limit: z.int().min(1).max(200),
    },
    (context, { target_organization_id: organizationId, after_automation_id: after, page_limit: limit }) => {
      assertMember(context, organizationId);
      return context.store
        .list('template_automations', { organization_id: organizationId, owner_id: context.caller.id })
        .filter(({ id }) => id > (after ?? ''))
        .toSorted((left, right) => (left.id < right.id ? -1 : 1))
        .flatMap((automation) => {
          // Automations without a check drop out here, before the slice, so they take no places on
          // the page. The caller gets the next page by sending the last id of this one, which
          // works because the list is sorted by id.
          const check = checkOf(context.store, automation);
          return check
            ? [{ ...stateOf(context, automation), check, ...cursorOf(context.store, automation.id) }]
            : [];
        })
        .slice(0, limit);
    },
  ),

  list_project_template_automation_checks: procedure({ target_project_id: uuid }, (context, input) =>
    context.store
      .list('template_automations', { project_id: findProject(context, input.target_project_id).id })
      .flatMap((automation) => {
        // Copies are left out, as only the original stands for the project's automation.
        const saved = automation.copy_of === null && checkOf(context.store, automation);
        if (!saved || !mayReadCheck(context, automation)) return [];
        // The list goes without the script, which has a procedure of its own. The last run is
        // likewise cut down to its time and outcome.
        const { script: _script, ...check } = saved;
        const { lastRun: last, ...state } = stateOf(context, automation);
        return [{ ...state, check, lastRun: last && { nominalAt: last.nominalAt, outcome: last.outcome } }];
      }),
  ),

  get_template_automation_check_script: procedure({ target_automation_id: uuid }, (context, input) => {
    const automation = findReadable(context, input.target_automation_id);
    const script = checkOf(context.store, automation)?.script ?? null;
    return { automationId: automation.id, revision: automation.revision, script };
  }),

  preview_template_automation_check: procedure(
    {
      target_organization_id: uuid,
      target_automation_id: uuid,
      item_keys: z.array(z.string().min(1).max(512)).max(AUTOMATION_CHECK_SEEN_MAX_KEYS),
    },
    (context, { target_automation_id: id, item_keys: keys }) => {
      const { store } = context;
      findReadable(context, id);
      const sql = 'SELECT 1 FROM automation_keys WHERE automation_id = :id AND key = :key';
      // Only looks and marks nothing, so a preview can be repeated freely. With a stored, the keys
      // a and b give just b as new.
      return { ...cursorOf(store, id), newKeys: keys.filter((key) => !store.database.get(sql, { id, key })) };
    },
  ),

  save_agent_automation_check: command(
    'command_key',
    {
      target_organization_id: uuid,
      target_automation_id: uuid,
      expected_revision: revision,
      check_definition: AutomationCheckDefinitionSchema.partial({
        startFrom: true,
        lookbackDays: true,
      }).nullable(),
      command_key: uuid,
    },
    (context, { target_automation_id: id, expected_revision: expected, check_definition: check }) => {
      const { store, clock } = context;
      const automation = findAutomation(context, id, expected, 'automations');
      // A check on meetings hands over its items together, so one piece of work per item is
      // refused for this schedule.
      if (check?.mode === 'per_item' && automation.schedule['kind'] === 'after_meeting') {
        throw refuse.argument('automation_check_unsupported');
      }
      const defaults = { startFrom: timestamp(clock.now()), lookbackDays: DEFAULT_LOOKBACK_DAYS };
      // Later parts win: the request over the stored check, and that over the defaults. An edit
      // that leaves out startFrom keeps the old one, while a first check starts from now. The
      // stored check has to be read before the delete below.
      const definition = JSON.stringify({ ...defaults, ...checkOf(context.store, automation), ...check });
      // Saving replaces the row, and a null check stops after the delete. Cursor and processed
      // keys stay, so items handled earlier do not count as new under the changed check.
      store.database.run('DELETE FROM automation_checks WHERE automation_id = :id', { id });
      if (check)
        store.database.run('INSERT INTO automation_checks VALUES (:id, :definition)', { id, definition });
      const askAgain = (row: Automation) =>
        store.save('template_automations', {
          id: row.id,
          ...approvalAfterChange(context.caller.id, row.owner_id),
        });
      // The copies run the same check, so their approval is reconsidered along with the
      // original's, each by its own owner.
      copiesOf(store, id).forEach(askAgain);
      const saved = askAgain(automation);
      return {
        value: definitionOf(context, saved),
        revision: saved.revision,
        auditEventId: null,
        replayed: false,
      };
    },
    (reply) => ({ ...reply, replayed: true }),
  ),
};
