/*
 * Lists the automations of a project and sets who runs them. Both paths end in one parser, which
 * separates the fields that a project adds from the recurrence itself, checks each part and joins
 * them again. The parser also ties an automation to the project that the caller asked about.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import {
  ProjectAutomationApprovalSchema,
  type ProjectAutomationApproval,
} from '../../contracts/automations/approval.ts';
import { parseTaskRecurrence, type TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { MAX_PROJECT_AUTOMATIONS } from '../../contracts/product-api/projects/values.ts';
import { checkedId, checkedRevision } from '../shared/argument-checks.ts';
import { asRow, checkedReply, invalidArgument } from '../shared/replies.ts';
import { positiveRevision } from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';

/**
 * `ownCopy` has to be present, if only as null; a reply without the key is malformed.
 */
const runnerSchema = z.strictObject({
  runMode: z.enum(['one_person', 'each_member']),
  /** The member's own copy, when each member runs one. */
  ownCopy: z.strictObject({ id: UuidSchema, revision: positiveRevision, paused: z.boolean() }).nullable(),
});

export type ProjectAutomation = TaskRecurrence &
  z.infer<typeof runnerSchema> & {
    readonly projectId: string;
    readonly ownerName: string;
    /** Whether the member may change it. */
    readonly editable: boolean;
    readonly runnerApprovals?: ProjectAutomationApproval;
  };

export function parseProjectAutomation(value: unknown, projectId: string): ProjectAutomation {
  const malformed = 'Project automation is malformed.';
  if (!isPlainRecord(value)) return invalidRow(malformed);
  // The fields that a project adds are taken off first, so that the recurrence parser gets only
  // the rest. `projectId` stays in that rest and is compared below.
  const { ownerName, editable, runMode, ownCopy, runnerApprovals, ...definition } = value;
  const runner = checkedReply(runnerSchema, { runMode, ownCopy }, malformed);
  // Absent approvals leave the key out of the result; present ones must be valid.
  const approvals =
    runnerApprovals === undefined
      ? {}
      : { runnerApprovals: checkedReply(ProjectAutomationApprovalSchema, runnerApprovals, malformed) };
  let automation: TaskRecurrence;
  try {
    // The parser reports by throwing, so its error is turned into the common message and kept as
    // the cause.
    automation = parseTaskRecurrence(definition);
  } catch (cause) {
    return invalidRow(malformed, cause);
  }
  // Ownership and the remaining project fields share one message, so this refusal can also mean a
  // missing owner name or a non-boolean `editable`.
  if (
    automation.projectId !== projectId ||
    typeof ownerName !== 'string' ||
    ownerName.length > 512 ||
    typeof editable !== 'boolean'
  ) {
    return invalidRow('Project automation crossed its project scope.');
  }
  return { ...automation, projectId, ownerName, editable, ...runner, ...approvals };
}

export async function listAutomations(
  transport: CloudTransport,
  projectId: string,
  signal?: AbortSignal,
): Promise<readonly ProjectAutomation[]> {
  const input = { target_project_id: checkedId(projectId, 'Project') };
  const reply = await transport.rpc('list_project_template_automations_v4', input, signal);
  // A list over the limit is refused, not shortened.
  if (!Array.isArray(reply) || reply.length > MAX_PROJECT_AUTOMATIONS) {
    return invalidRow('Project automations are malformed.');
  }
  // One bad automation fails the whole list.
  const automations = reply.map((value) => parseProjectAutomation(value, projectId));
  if (hasDuplicates(automations.map(({ id }) => id))) invalidRow('Project automations are duplicated.');
  return automations;
}

export interface AutomationRunner {
  readonly projectId: string;
  readonly automationId: string;
  readonly expectedRevision: number;
  readonly runMode: 'one_person' | 'each_member';
  /** Null when each member runs a copy. */
  readonly runnerId: string | null;
  readonly idempotencyKey: string;
}

export async function setAutomationRunner(
  transport: CloudTransport,
  input: AutomationRunner,
  signal?: AbortSignal,
): Promise<ProjectAutomation> {
  const { runMode, runnerId } = input;
  // Both sides must agree: `one_person` needs a runner and `each_member` must have none.
  // `one_person` with null gives true against false and throws; `each_member` with an id gives
  // false against true and throws too.
  if ((runMode === 'one_person') !== (runnerId !== null)) {
    throw invalidArgument('Choose one person, or each member.');
  }
  // The project is not part of the input. Its id serves only to check the answer.
  const choice = {
    target_automation_id: checkedId(input.automationId, 'Automation'),
    expected_revision: checkedRevision(input.expectedRevision, 'Project revision'),
    mode: runMode,
    runner_id: runnerId === null ? null : checkedId(runnerId, 'Runner'),
    command_key: input.idempotencyKey,
  };
  const reply = asRow(
    await transport.rpc('set_template_automation_runner', choice, signal),
    'Project automation is malformed.',
  );
  // The requested mode replaces whatever the reply says, and the null supplies the `ownCopy` key
  // that the parser demands. A member's own copy therefore never shows in this result, but can in
  // `listAutomations`.
  return parseProjectAutomation({ ...reply, runMode, ownCopy: null }, input.projectId);
}
