import { createHash } from 'node:crypto';
import { z } from 'zod';
import { refuse } from '../http/errors.ts';
import { contentOf, findBranch } from '../library/branches.ts';
import { makeTask } from '../library/materialization.ts';
import { type Context, assertMember, procedure, uuid } from '../procedures/procedure.ts';
import { revision } from '../procedures/task-definition.ts';
import type { Automation } from '../projects/automations.ts';
import { readyToStart } from '../runs/starts.ts';
import { seen } from '../tables/sight.ts';

const DAY = 86_400_000;
const WEEKEND = new Set([0, 6]);

/** Devices work out the same name for what they are about to start, and so never start it twice. */
function occurrenceId(automationId: string, occasion: string | number): string {
  const digits = createHash('md5').update(`automation:${automationId}:${occasion}`).digest('hex');
  return `${digits.slice(0, 8)}-${digits.slice(8, 12)}-5${digits.slice(13, 16)}-8${digits.slice(17, 20)}-${digits.slice(20)}`;
}

function dueDate(
  { due_after_days: days, due_day_kind: kind, time_zone: timeZone }: Automation,
  from: number,
) {
  if (days === null) return null;
  const day = new Date(new Intl.DateTimeFormat('sv-SE', { timeZone }).format(from));
  for (let left = days; left > 0;) {
    day.setTime(day.getTime() + DAY);
    if (kind === 'calendar' || !WEEKEND.has(day.getUTCDay())) left -= 1;
  }
  return day.toISOString().slice(0, 10);
}

/** An automation that the member is to run. */
function findOwn({ store, caller }: Context, id: string): Automation {
  const automation = store.find('template_automations', id);
  if (automation?.owner_id !== caller.id) throw refuse.notAllowed('automation_access_denied');
  if (automation.runner_state !== 'approved') throw refuse.notAllowed('automation_approval_required');
  return automation;
}

function start(context: Context, automation: Automation, id: string, nominalAt: number): string {
  const { store, caller } = context;
  const isNew = store.database.run(
    'INSERT OR IGNORE INTO automation_runs VALUES (:id, :automationId, :nominalAt)',
    { id, automationId: automation.id, nominalAt: new Date(nominalAt).toISOString() },
  );
  if (!isNew) return id;
  // Workflows are started by their boards here.
  if (automation.template_kind !== 'task_template') {
    throw refuse.notAllowed('automation_template_unavailable');
  }
  const branch = findBranch(context, automation.template_branch_id);
  const template = contentOf(store, branch.id, 'task_template');
  const order = {
    command_key: id,
    target_organization_id: automation.organization_id,
    target_template_id: template.id,
    expected_template_revision: template.revision,
    expected_template_content_hash: template.content_hash,
    target_workflow_id: null,
    task_canvas_position: { x: 0, y: 0 },
    task_title: template.title,
    task_owner_id: caller.id,
    task_reviewer_id: automation.reviewer_id,
    task_due_on: dueDate(automation, nominalAt),
    task_scheduled_for: null,
  };
  const task = makeTask(context, order, automation.project_id ?? undefined, id);
  if (task.execution_type !== 'human') store.save('tasks', { id, ...readyToStart(store, task) });
  return id;
}

export const OCCURRENCE_PROCEDURES = {
  admit_template_automation_instance: procedure(
    {
      target_organization_id: uuid,
      target_automation_id: uuid,
      definition_revision: revision,
      template_revision: revision,
      nominal_at: z.iso.datetime({ offset: true }),
      created_at: z.iso.datetime({ offset: true }),
    },
    (context, input) => {
      const automation = findOwn(context, input.target_automation_id);
      const nominalAt = Date.parse(input.nominal_at);
      if (nominalAt > context.clock.now()) throw refuse.state('automation_occurrence_not_due');
      const isRefused =
        !automation.active || (automation.runs_from !== null && nominalAt < Date.parse(automation.runs_from));
      if (isRefused) throw refuse.argument('automation_occurrence_rejected');
      const id = occurrenceId(automation.id, Math.floor(nominalAt / 1_000));
      return start(context, automation, id, nominalAt);
    },
  ),

  admit_template_automation_event: procedure(
    { p_automation_id: uuid, p_event_key: z.string().min(1).max(512), p_trigger_data: z.json() },
    (context, { p_automation_id: automationId, p_event_key: key }) => {
      const automation = findOwn(context, automationId);
      if (!automation.active) {
        throw refuse.conflict('automation_paused');
      }
      return start(context, automation, occurrenceId(automation.id, key), context.clock.now());
    },
  ),

  list_template_automation_runs: procedure(
    { target_organization_id: uuid, target_automation_id: uuid, max_runs: z.int().min(1).max(200) },
    (context, { target_organization_id: organizationId, target_automation_id: id, max_runs: limit }) => {
      assertMember(context, organizationId);
      const { store, sight } = context;
      const runs = store.database.all<{ id: string; nominal_at: string }>(
        `SELECT run.id, run.nominal_at FROM automation_runs run JOIN records
         ON records.collection = 'template_automations' AND records.id = run.automation_id
         WHERE run.automation_id = :id AND ${seen('template_automations', 'records')}
         ORDER BY run.nominal_at DESC LIMIT :limit`,
        { ...sight, id, limit },
      );
      return {
        automationId: id,
        runs: runs.map(({ id: taskId, nominal_at: nominalAt }) => {
          const task = store.find('tasks', taskId);
          const created = task ? [{ id: taskId, kind: 'task', title: task.title, status: task.status }] : [];
          return { nominalAt, outcome: 'started', itemCount: 0, beforeStartCount: 0, error: null, created };
        }),
      };
    },
  ),
};
