import type { PlainRecord } from '../../contracts/values/records.ts';
import { ACCESS_ROLES } from '../../contracts/work-items/records.ts';
import { rowMapper, wholeRow } from '../shared/row-mapper.ts';
import {
  asOptionalTimestamp,
  asRevision,
  asText,
  asTextOrNull,
  asTimestamp,
  emptyForNull,
  oneOf,
  projectOf,
} from '../shared/row-values.ts';
import { mapSource } from './task.ts';

function workflowSource(row: PlainRecord) {
  const source = mapSource(row, 'Workflow');
  if (source === null) return null;
  const { revision: sourceRevision, ...lineage } = source;
  return { ...lineage, sourceRevision };
}

const mapWorkflowColumns = rowMapper({
  archivedAt: asOptionalTimestamp,
  archivedBy: asTextOrNull,
  completedAt: asOptionalTimestamp,
  completedBy: asTextOrNull,
  createdAt: asTimestamp,
  description: emptyForNull,
  graphRevision: asRevision,
  id: asText,
  organizationId: asText,
  revision: asRevision,
  sourceLineage: wholeRow(workflowSource),
  title: asText,
  updatedAt: asTimestamp,
});

export interface WorkflowRecord extends ReturnType<typeof mapWorkflowColumns> {
  readonly projectId?: string;
}

export function mapWorkflow(row: PlainRecord): WorkflowRecord {
  return { ...projectOf(row), ...mapWorkflowColumns(row) };
}

export type WorkflowMembership = ReturnType<typeof mapWorkflowMembership>;
export const mapWorkflowMembership = rowMapper({
  role: oneOf(ACCESS_ROLES),
  userId: asText,
  workflowId: asText,
});
