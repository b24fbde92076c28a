/*
 * Lists, changes and saves automations and their checks for agents, over remote procedures. The
 * project calls lean on the projects module and reduce a member's own copy to a yes or no. Both
 * saves send a command key and pass their reply through one shared check, which requires the
 * reported revision to match that of the automation returned. Arguments are checked before the
 * request that uses them, replies before they are handed on.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import {
  AutomationCheckScriptSchema,
  AutomationCheckSummarySchema,
} from '../../contracts/automations/check.ts';
import { parseTaskRecurrence, type TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { automationSettings, type AutomationSettings } from '../collaboration/automations.ts';
import * as projects from '../projects/automations.ts';
import { checkedProjectId } from '../shared/argument-checks.ts';
import { checkedReply } from '../shared/replies.ts';
import { positiveRevision } from '../shared/row-schemas.ts';
import { asJsonObject, invalidRow } from '../shared/row-values.ts';

/** As agents see it: that the member has a copy of their own, not which. */
export type AgentAutomation = Omit<projects.ProjectAutomation, 'ownCopy'> & { readonly ownCopy: boolean };

export async function listProjectAutomations(
  transport: CloudTransport,
  projectId: string,
  templateBranchId?: string,
  signal?: AbortSignal,
): Promise<readonly AgentAutomation[]> {
  checkedProjectId(projectId);
  const automations = await projects.listAutomations(transport, projectId, signal);
  // Without a branch the comparison sets the automation's own branch against itself, so everything
  // passes; with one, just the automations of that branch remain.
  return automations
    .filter((automation) => (templateBranchId ?? automation.templateBranchId) === automation.templateBranchId)
    .map((automation) => ({ ...automation, ownCopy: automation.ownCopy !== null }));
}

export async function setAutomationRunner(
  transport: CloudTransport,
  input: projects.AutomationRunner,
  signal?: AbortSignal,
): Promise<AgentAutomation> {
  checkedProjectId(input.projectId);
  const automation = await projects.setAutomationRunner(transport, input, signal);
  // `ownCopy` follows from the run mode that was asked for, not from the reply: `each_member`
  // gives true, any other mode false.
  return { ...automation, ownCopy: input.runMode === 'each_member' };
}

/** Never with a check's script or bookmark. */
export async function listProjectAutomationChecks(
  transport: CloudTransport,
  projectId: string,
  signal?: AbortSignal,
) {
  const input = { target_project_id: checkedProjectId(projectId) };
  const reply = await transport.rpc('list_project_template_automation_checks', input, signal);
  if (!Array.isArray(reply)) return invalidRow('Invalid project automation checks');
  // One check that does not fit the summary schema fails the whole list, rather than silently
  // going missing from it.
  return reply.map((check) => AutomationCheckSummarySchema.parse(check));
}

export async function loadAutomationCheckScript(
  transport: CloudTransport,
  automationId: string,
  signal?: AbortSignal,
) {
  const input = { target_automation_id: automationId };
  const reply = await transport.rpc('get_template_automation_check_script', input, signal);
  return AutomationCheckScriptSchema.parse(reply);
}

export interface AgentAutomationSave extends AutomationSettings {
  readonly schedule: PlainRecord;
}

/**
 * Being strict, this refuses a reply with extra keys. `value` and `auditEventId` stay unknown here
 * because they are examined elsewhere: the first by `parseTaskRecurrence`, the second in
 * `saveAutomation` alone.
 */
const SavedSchema = z.strictObject({
  value: z.unknown(),
  revision: positiveRevision,
  auditEventId: z.unknown(),
  replayed: z.boolean(),
});

export interface AutomationCheckSaveResult {
  readonly value: TaskRecurrence;
  readonly revision: number;
  readonly replayed: boolean;
}

export interface AutomationSaveResult extends AutomationCheckSaveResult {
  readonly auditEventId: string;
}

/**
 * The label also makes the error text: 'Automation result' becomes 'Invalid automation result',
 * which the tests match. The automation is parsed before the envelope, so when both are bad, the
 * automation's own error is the one that surfaces. A reply with revision 2 around an automation of
 * revision 1 is refused, as a caller could not tell which to expect at its next save.
 */
function mapSaved(reply: unknown, label: string) {
  const saved = asJsonObject(reply, label);
  const value = parseTaskRecurrence(saved['value']);
  const malformed = `Invalid ${label.toLowerCase()}`;
  const { revision, replayed, auditEventId } = checkedReply(SavedSchema, saved, malformed);
  return revision === value.revision ? { value, revision, replayed, auditEventId } : invalidRow(malformed);
}

export async function saveAutomation(
  transport: CloudTransport,
  organizationId: string,
  input: AgentAutomationSave,
  commandKey: string,
  signal?: AbortSignal,
): Promise<AutomationSaveResult> {
  const automation = {
    target_organization_id: organizationId,
    template_branch_id: input.templateBranchId,
    target_automation_id: input.automationId,
    ...automationSettings(input, asJsonObject(input.schedule, 'Automation schedule'), commandKey),
  };
  // A project counts just for a new automation, one whose `automationId` is null. For an existing
  // one it is dropped without an error, and the save goes through the call that takes no project.
  const projectId = input.automationId === null ? input.projectId : undefined;
  const reply = await (projectId === undefined
    ? transport.rpc('save_agent_automation', automation, signal)
    : transport.rpc(
        'save_agent_automation_in_project',
        { ...automation, target_project_id: checkedProjectId(projectId) },
        signal,
      ));
  const saved = mapSaved(reply, 'Automation result');
  // `mapSaved` leaves the audit id unchecked, so it has to be proven a UUID here before the result
  // can promise a string.
  return {
    ...saved,
    auditEventId: checkedReply(UuidSchema, saved.auditEventId, 'Invalid automation result'),
  };
}

export interface AgentAutomationCheck {
  readonly automationId: string;
  readonly expectedRevision: number;
  /** Null removes the check. */
  readonly check: PlainRecord | null;
}

export async function saveAutomationCheck(
  transport: CloudTransport,
  organizationId: string,
  { automationId, expectedRevision, check }: AgentAutomationCheck,
  commandKey: string,
  signal?: AbortSignal,
): Promise<AutomationCheckSaveResult> {
  // A null `check` is sent on as it is, since that is how a check gets removed; leaving the key
  // out would be a different request.
  const input = {
    target_organization_id: organizationId,
    target_automation_id: automationId,
    expected_revision: expectedRevision,
    check_definition: check,
    command_key: commandKey,
  };
  const reply = await transport.rpc('save_agent_automation_check', input, signal);
  // The audit id is left behind here and, unlike in `saveAutomation`, not checked, because this
  // result does not offer it.
  const { value, revision, replayed } = mapSaved(reply, 'Automation check result');
  return { value, revision, replayed };
}
