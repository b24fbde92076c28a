/*
 * Turns plain rows for audit events, model calls and bug reports into typed records. Each mapper
 * pairs field names with the readers that check them, and the exported types are inferred from the
 * mappers, so changing a reader changes the type its callers see. Audit events and model calls get
 * their organization id from the caller, while a bug report reads it from its own row.
 */
import { named, nullable } from '../../contracts/values/field-kit.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { rowMapper } from '../shared/row-mapper.ts';
import {
  asHash,
  asJsonObject,
  asNumberOrNull,
  asOptionalHash,
  asOptionalTimestamp,
  asRevision,
  asText,
  asTextList,
  asTextOrNull,
  asTimestamp,
  invalidRow,
  optionalDecimal,
} from '../shared/row-values.ts';

const auditColumns = rowMapper({
  actorKind: asText,
  actorUserId: asTextOrNull,
  afterHash: asOptionalHash,
  beforeHash: asOptionalHash,
  createdAt: asTimestamp,
  decision: asTextOrNull,
  effectivePolicyGroupIds: nullable(asTextList),
  eventMetadata: named('Audit event metadata', asJsonObject),
  eventType: asText,
  id: asText,
  latencyMs: asNumberOrNull,
  managedConfigurationRevision: asNumberOrNull,
  mcpServerId: asTextOrNull,
  mcpToolId: asTextOrNull,
  modelId: asTextOrNull,
  occurredAt: asTimestamp,
  providerId: asTextOrNull,
  reasonCode: asTextOrNull,
  resourceId: asTextOrNull,
  resourceType: asTextOrNull,
  runtimeEventId: asTextOrNull,
  subjectUserId: asTextOrNull,
  taskId: asTextOrNull,
  terminalStatus: asTextOrNull,
});

export type AuditEvent = ReturnType<typeof mapAuditEvent>;
/**
 * The organization id is spread in last, so the caller's value ends up in the record whatever the
 * columns contain.
 */
export function mapAuditEvent(row: PlainRecord, organizationId: string) {
  return { ...auditColumns(row), organizationId };
}

/**
 * Token totals and costs are read, not computed: totalTokens has its own column and is not summed
 * from the input and output counts, and the estimated, final and provider-reported costs stay
 * separate fields.
 */
const callColumns = rowMapper({
  cachedInputReadTokens: asNumberOrNull,
  cachedInputWriteTokens: asNumberOrNull,
  completedAt: asTimestamp,
  costSource: asTextOrNull,
  createdAt: asTimestamp,
  effectivePolicyGroupIds: nullable(asTextList),
  estimatedCostUsd: optionalDecimal,
  finalCostUsd: optionalDecimal,
  id: asText,
  inputTokens: asNumberOrNull,
  latencyMs: asNumberOrNull,
  managedConfigurationRevision: asNumberOrNull,
  modelId: asTextOrNull,
  outputTokens: asNumberOrNull,
  pricingSource: asTextOrNull,
  providerId: asTextOrNull,
  providerReportedCostUsd: optionalDecimal,
  reasoningTokens: asNumberOrNull,
  runtimeEventId: asTextOrNull,
  startedAt: asTimestamp,
  status: asText,
  taskId: asTextOrNull,
  totalTokens: asNumberOrNull,
  userId: asTextOrNull,
});

export type LlmApiCall = ReturnType<typeof mapLlmApiCall>;
export function mapLlmApiCall(row: PlainRecord, organizationId: string) {
  return { ...callColumns(row), organizationId };
}

/** A file that belongs to a bug report, checked and stored. */
export interface EvidenceReference {
  readonly byteSize: number;
  readonly contentHash: string;
  readonly mimeType: string;
  readonly objectPath: string;
}

/**
 * Any malformed entry rejects the whole value instead of being dropped, so a mapped report never
 * has a silently shortened list. An empty array is valid and gives an empty list.
 */
function mapEvidence(value: unknown): readonly EvidenceReference[] {
  if (!Array.isArray(value)) return invalidRow('Bug report evidence references must be an array.');
  return value.map((entry) => {
    const evidence = asJsonObject(entry, 'Bug report evidence reference');
    const { objectPath, sha256, byteSize, mimeType } = evidence;
    if (
      typeof objectPath !== 'string' ||
      typeof sha256 !== 'string' ||
      typeof byteSize !== 'number' ||
      typeof mimeType !== 'string'
    ) {
      return invalidRow('Bug report contains malformed evidence metadata.');
    }
    // Builds a new object, so other keys in the stored entry do not travel further, and the stored
    // sha256 is renamed to contentHash once asHash has read it.
    return { byteSize, contentHash: asHash(sha256), mimeType, objectPath };
  });
}

export type BugReport = ReturnType<typeof mapBugReport>;
export const mapBugReport = rowMapper({
  category: asText,
  classificationCode: asTextOrNull,
  createdAt: asTimestamp,
  description: asText,
  diagnosticMetadata: named('Bug diagnostic metadata', asJsonObject),
  evidenceReferences: mapEvidence,
  id: asText,
  organizationId: asText,
  resolvedAt: asOptionalTimestamp,
  revision: asRevision,
  status: asText,
  submittedBy: asText,
  summary: asText,
  updatedAt: asTimestamp,
});
