/*
 * Turns unknown values into a recurrence save command or a list of recurrences, throwing when a
 * value does not fit. A save is read field by field first and then held to one rule that spans two
 * fields. The list relies on the shared recurrence parser and a cap on its items.
 */
import {
  parseTaskRecurrence,
  parseTaskRecurrenceSchedule,
  type TaskRecurrence,
} from '../../automations/recurrence.ts';
import {
  ProductContractError,
  named,
  nullable,
  nullableId,
  oneOf,
  optional,
  parseArray,
  parseBoolean,
  parseId,
  parsePositiveRevision,
  parseUuid,
  record,
  refusedAs,
  text,
  whole,
} from '../primitives/index.ts';

const readSave = record({
  timeZone: named('time zone', text(128)),
  dueAfterDays: refusedAs('Invalid recurrence deadline', nullable(whole(0, 3650))),
  idempotencyKey: optional(parseId),
  projectId: optional(parseUuid),
  templateBranchId: parseId,
  automationId: nullableId,
  action: named('automation action', oneOf(['save', 'delete'])),
  expectedTemplateRevision: parsePositiveRevision,
  expectedRevision: nullable(parsePositiveRevision),
  schedule: parseTaskRecurrenceSchedule,
  active: parseBoolean,
  dueDayKind: named('deadline kind', oneOf(['calendar', 'business'])),
});
export type SaveTaskRecurrence = ReturnType<typeof readSave>;

export function parseSaveTaskRecurrence(value: unknown): SaveTaskRecurrence {
  const command = readSave(value);
  // The record cannot express this rule because it joins two fields. With automationId set,
  // projectId must be left out entirely.
  if (command.projectId !== undefined && command.automationId !== null) {
    throw new ProductContractError('Only a new automation chooses its project');
  }
  return command;
}

export function parseTaskRecurrences(value: unknown): readonly TaskRecurrence[] {
  return parseArray(value, parseTaskRecurrence, 200, 'task recurrences');
}
