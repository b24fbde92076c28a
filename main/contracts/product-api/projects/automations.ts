/*
 * Parses the automations of a project, whose entries mix an automation's definition with fields
 * that only the project adds. `parseProjectAutomation` splits each entry, gives one part to the
 * shared recurrence parser and the other to `readProjectSide`, and joins the results. Whatever the
 * recurrence parser throws comes out as one fixed sentence.
 */
import { ProjectAutomationApprovalSchema } from '../../automations/approval.ts';
import { parseTaskRecurrence } from '../../automations/recurrence.ts';
import {
  ProductContractError,
  asRecord,
  list,
  named,
  nullable,
  oneOf,
  openText,
  optional,
  parseBoolean,
  parsePositiveRevision,
  parseUuid,
  record,
  refusedAs,
} from '../primitives/index.ts';
import { MAX_PROJECT_AUTOMATIONS } from './values.ts';

/** One member runs the automation, or each member runs a copy of their own. */
export const AUTOMATION_RUN_MODES = ['one_person', 'each_member'] as const;

export const parseAutomationCopy = record({
  id: named('ownCopy.id', parseUuid),
  revision: parsePositiveRevision,
  paused: named('ownCopy.paused', parseBoolean),
});
export type AutomationCopy = ReturnType<typeof parseAutomationCopy>;

/**
 * The schema's own error is replaced, so its details do not reach the caller.
 */
export const parseProjectRunnerApprovals = refusedAs('runner approvals are invalid', (value) =>
  ProjectAutomationApprovalSchema.parse(value),
);

const readDefinition = refusedAs('project automation is invalid', parseTaskRecurrence);
const readProjectSide = record({
  ownerName: named('automation owner', openText(512)),
  editable: parseBoolean,
  runMode: oneOf(AUTOMATION_RUN_MODES),
  /** The viewer's own copy of an automation that each member runs. */
  ownCopy: nullable(parseAutomationCopy),
  runnerApprovals: optional(parseProjectRunnerApprovals),
});

function parseProjectAutomation(value: unknown) {
  // The five project fields are taken off first; any other field stays in `definition` for the
  // recurrence parser to judge.
  const { ownerName, editable, runMode, ownCopy, runnerApprovals, ...definition } = asRecord(value);
  const { projectId, ...automation } = readDefinition(definition);
  // The check also narrows the type, so `projectId` is never undefined in `ProjectAutomation`.
  if (projectId === undefined) throw new ProductContractError('project automation has no project');
  return {
    ...automation,
    projectId,
    ...readProjectSide({ ownerName, editable, runMode, ownCopy, runnerApprovals }),
  };
}
export type ProjectAutomation = ReturnType<typeof parseProjectAutomation>;

/** A project's automations as one of its members sees them. */
export const parseProjectAutomations = named(
  'project automations',
  list(parseProjectAutomation, MAX_PROJECT_AUTOMATIONS),
);
