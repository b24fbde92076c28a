/*
 * Turns the reply of a workflow command into a workflow record. The envelope is checked first,
 * then its `value` is checked as a workflow row, and the envelope's revision has to equal the
 * counter in that row which the caller's `kind` picks.
 */
import { z } from 'zod';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { mapWorkflow, type WorkflowRecord } from '../mappers/workflow.ts';
import { checkedReply } from '../shared/replies.ts';
import { positiveRevision, workflowRowSchema } from '../shared/row-schemas.ts';
import { asJsonObject, invalidRow } from '../shared/row-values.ts';

/** A command on the workflow itself counts its revision; one on its tasks counts the graph's. */
type RevisionKind = 'revision' | 'graph_revision';

export const CommandResultSchema = z.strictObject({
  auditEventId: UuidSchema,
  replayed: z.boolean(),
  revision: positiveRevision,
  value: z.unknown(),
});

// The replies of workflow commands name no project, so the record says nothing of one either.
const { project_id: _, ...workflowShape } = workflowRowSchema.shape;
/**
 * Strict, so a reply that does carry `project_id`, or any other unlisted key, is refused.
 */
const CommandWorkflowSchema = z.strictObject({
  ...workflowShape,
  created_by: UuidSchema,
  settings: z.unknown(),
});

interface WorkflowCommandResult {
  readonly auditEventId: string;
  readonly replayed: boolean;
  readonly workflow: WorkflowRecord;
}

export function mapWorkflowCommandResult(reply: unknown, kind: RevisionKind): WorkflowCommandResult {
  const { auditEventId, replayed, revision, value } = checkedReply(
    CommandResultSchema,
    asJsonObject(reply, 'Workflow command result'),
    'Workflow command result is malformed.',
  );
  return { auditEventId, replayed, workflow: mapWorkflowCommandWorkflow(value, kind, revision) };
}

export function mapWorkflowCommandWorkflow(
  value: unknown,
  kind: RevisionKind,
  revision: number,
): WorkflowRecord {
  const malformed = 'Workflow command value is malformed.';
  const row = checkedReply(
    CommandWorkflowSchema,
    asJsonObject(value, 'Workflow command workflow'),
    malformed,
  );
  // With kind `graph_revision`, an envelope revision of 7 passes only when the row's
  // `graph_revision` is 7, whatever its plain `revision` says.
  if (row[kind] !== revision) invalidRow(malformed);
  // The schema takes settings as unknown, so this call is made for its check alone and its result
  // is dropped.
  asJsonObject(row.settings, 'Workflow command settings');
  return mapWorkflow(row);
}
