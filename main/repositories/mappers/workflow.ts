/*
 * Maps workflow rows and workflow membership rows to typed records. Field lists take their readers
 * from a RowKit, so they can be reused with another kit; the mappers built here use CLOUD_ROW.
 */
import type { PlainRecord } from '../../contracts/values/records.ts';
import { ACCESS_ROLES } from '../../contracts/work-items/records.ts';
import { rowMapper, wholeRow } from '../shared/row-mapper.ts';
import { projectOf } from '../shared/row-values.ts';
import { CLOUD_ROW, type RowKit } from './row-kit.ts';
import { mapSource } from './task.ts';

function workflowSource(row: PlainRecord) {
  const source = mapSource(row, 'Workflow');
  if (source === null) return null;
  // The lineage's revision is renamed because a workflow record already has a revision of its own.
  const { revision: sourceRevision, ...lineage } = source;
  return { ...lineage, sourceRevision };
}

export function workflowColumns({ text, textOrNull, textOrEmpty, time, timeOrNull, revision }: RowKit) {
  return {
    archivedAt: timeOrNull,
    archivedBy: textOrNull,
    completedAt: timeOrNull,
    completedBy: textOrNull,
    createdAt: time,
    description: textOrEmpty,
    graphRevision: revision,
    id: text,
    organizationId: text,
    revision,
    title: text,
    updatedAt: time,
  };
}

const mapWorkflowColumns = rowMapper({
  ...workflowColumns(CLOUD_ROW),
  sourceLineage: wholeRow(workflowSource),
});

export interface WorkflowRecord extends ReturnType<typeof mapWorkflowColumns> {
  readonly projectId?: string;
}

export function mapWorkflow(row: PlainRecord): WorkflowRecord {
  return { ...projectOf(row), ...mapWorkflowColumns(row) };
}

export type WorkflowMembership = ReturnType<typeof mapWorkflowMembership>;
/**
 * This call stands above the function it uses, which works because function declarations are
 * hoisted. As a const arrow function, workflowMembershipMapper would make the module throw while
 * loading.
 */
export const mapWorkflowMembership = workflowMembershipMapper(CLOUD_ROW);

export function workflowMembershipMapper({ text, oneOf }: RowKit) {
  return rowMapper({ role: oneOf(ACCESS_ROLES), userId: text, workflowId: text });
}
