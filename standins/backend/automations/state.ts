// What the backend knows of an automation besides its row.
import type {
  AutomationCheckDefinition,
  AutomationCheckRunSummary,
} from '../../../main/contracts/automations/check.ts';
import { parseTaskRecurrenceSchedule } from '../../../main/contracts/automations/recurrence.ts';
import { automationOccurrence } from '../../../main/contracts/automations/schedule.ts';
import type { JsonValue } from '../../../main/contracts/values/json.ts';
import { givenTime } from '../clock.ts';
import type { RowOf } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';

type Automation = RowOf<'template_automations'>;

export const timingOf = ({ schedule, anchor_date: anchorDate, time_zone: timeZone }: Automation) => ({
  schedule: parseTaskRecurrenceSchedule(schedule),
  anchorDate,
  timeZone,
});

export const effectiveAt = (automation: Automation) => automation.effective_at ?? automation.created_at;

/** The first run that no computer has reported; it lies in the past while the runner's is off. */
export function nextRunAt({ database }: RowStore, automation: Automation): string | null {
  if (!automation.active) return null;
  const sql = 'SELECT max(nominal_at) AS at FROM automation_runs WHERE automation_id = :id';
  const last = database.get<{ at: string | null }>(sql, { id: automation.id })?.at;
  const since = Math.max(Date.parse(effectiveAt(automation)), last ? Date.parse(last) : 0);
  const next = automationOccurrence(timingOf(automation), since);
  return next === null ? null : givenTime(next);
}

/** A member's copy runs the check of its original. */
export function checkOf({ database }: RowStore, { id, copy_of: original }: Automation) {
  const sql = 'SELECT definition FROM automation_checks WHERE automation_id = :id';
  const row = database.get<{ definition: string }>(sql, { id: original ?? id });
  return row && (JSON.parse(row.definition) as AutomationCheckDefinition);
}

export function lastCheckRun({ database }: RowStore, id: string) {
  const row = database.get<{ nominal_at: string; summary: string }>(
    `SELECT nominal_at, summary FROM automation_runs WHERE automation_id = :id AND summary IS NOT NULL
     ORDER BY nominal_at DESC LIMIT 1`,
    { id },
  );
  if (!row) return null;
  const summary = JSON.parse(row.summary) as AutomationCheckRunSummary;
  return { nominalAt: row.nominal_at, outcome: summary.outcome, summary };
}

export function cursorOf({ database }: RowStore, id: string) {
  const sql = 'SELECT cursor, revision FROM automation_cursors WHERE automation_id = :id';
  const row = database.get<{ cursor: string; revision: number }>(sql, { id });
  return { cursor: JSON.parse(row?.cursor ?? 'null') as JsonValue, cursorRevision: row?.revision ?? 0 };
}

/** As lists of automations carry it: without the script. */
export function checkOutline(store: RowStore, automation: Automation) {
  const check = checkOf(store, automation);
  if (!check) return undefined;
  const { script: _script, tools, ...settings } = check;
  const last = lastCheckRun(store, automation.id);
  return {
    ...settings,
    tools: tools.map(({ name }) => name),
    consecutiveFailures: last?.summary.consecutiveFailures ?? 0,
    lastOutcome: last?.outcome ?? null,
    lastRunAt: last?.nominalAt ?? null,
  };
}

/** After a change of what is run: whoever runs it must agree again, unless the change is their own. */
export function approvalAfterChange(callerId: string, runnerId: string) {
  return { runner_state: runnerId === callerId ? 'approved' : 'waiting', set_up_by: callerId } as const;
}
