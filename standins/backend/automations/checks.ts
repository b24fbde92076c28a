import { z } from 'zod';
import {
  AutomationCheckDefinitionSchema,
  type AutomationCheckDefinition,
} from '../../../main/contracts/automations/check.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Context, command, procedure, uuid } from '../procedures/procedure.ts';
import { revision } from '../procedures/task-definition.ts';
import { type Automation, copiesOf, definitionOf, findAutomation } from '../projects/automations.ts';
import { findProject, roleRefusal } from '../projects/rights.ts';

const DEFAULT_LOOKBACK_DAYS = 7;

/** A member's copy runs the check of its original. */
function checkOf({ store }: Context, { id, copy_of: original }: Automation) {
  const row = store.database.get<{ definition: string }>(
    'SELECT definition FROM automation_checks WHERE automation_id = :id',
    { id: original ?? id },
  );
  return row && (JSON.parse(row.definition) as AutomationCheckDefinition);
}

function mayReadCheck(context: Context, automation: Automation): boolean {
  const runs = [automation, ...copiesOf(context.store, automation.id)].some(
    ({ owner_id: owner }) => owner === context.caller.id,
  );
  return runs || !roleRefusal(context, findProject(context, automation.project_id ?? ''), 'automations');
}

/** Runs of checks are not recorded here, so every check is as good as new. */
const stateOf = ({ id, revision: current }: Automation) => ({
  automationId: id,
  revision: current,
  consecutiveFailures: 0,
  lastRun: null,
});

export const AUTOMATION_CHECK_PROCEDURES = {
  list_template_automation_checks_v2_page: procedure(
    {
      target_organization_id: uuid,
      after_automation_id: uuid.nullable(),
      page_limit: z.int().min(1).max(200),
    },
    (context, { target_organization_id: organizationId, after_automation_id: after, page_limit: limit }) =>
      context.store
        .list('template_automations', { organization_id: organizationId, owner_id: context.caller.id })
        .filter(({ id }) => id > (after ?? ''))
        .toSorted((left, right) => (left.id < right.id ? -1 : 1))
        .flatMap((automation) => {
          const check = checkOf(context, automation);
          return check ? [{ ...stateOf(automation), check, cursor: null, cursorRevision: 0 }] : [];
        })
        .slice(0, limit),
  ),

  list_project_template_automation_checks: procedure({ target_project_id: uuid }, (context, input) =>
    context.store
      .list('template_automations', { project_id: findProject(context, input.target_project_id).id })
      .flatMap((automation) => {
        const saved = automation.copy_of === null && checkOf(context, automation);
        if (!saved || !mayReadCheck(context, automation)) return [];
        const { script: _script, ...check } = saved;
        return [{ ...stateOf(automation), check }];
      }),
  ),

  get_template_automation_check_script: procedure({ target_automation_id: uuid }, (context, input) => {
    const automation = context.store.find('template_automations', input.target_automation_id);
    if (!automation || !mayReadCheck(context, automation))
      throw refuse.notAllowed('automation_access_denied');
    const script = checkOf(context, automation)?.script ?? null;
    return { automationId: automation.id, revision: automation.revision, script };
  }),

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
      if (check?.mode === 'per_item' && automation.schedule['kind'] === 'after_meeting') {
        throw refuse.argument('automation_check_unsupported');
      }
      const defaults = { startFrom: timestamp(clock.now()), lookbackDays: DEFAULT_LOOKBACK_DAYS };
      const definition = JSON.stringify({ ...defaults, ...checkOf(context, automation), ...check });
      store.database.run('DELETE FROM automation_checks WHERE automation_id = :id', { id });
      if (check)
        store.database.run('INSERT INTO automation_checks VALUES (:id, :definition)', { id, definition });
      const saved = store.save('template_automations', { id });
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
