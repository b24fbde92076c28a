import type { PlainRecord } from '../../contracts/values/records.ts';
import { labelled, rowMapper } from '../shared/row-mapper.ts';
import {
  asHash,
  asJsonObject,
  asNumber,
  asOptionalHash,
  asOptionalTimestamp,
  asRevision,
  asText,
  asTextList,
  asTimestamp,
  invalidRow,
  optionalDecimal,
  orNull,
} from '../shared/row-values.ts';

const textOrNull = orNull(asText);
const numberOrNull = orNull(asNumber);

const auditColumns = rowMapper({
  actorKind: asText,
  actorUserId: textOrNull,
  afterHash: asOptionalHash,
  beforeHash: asOptionalHash,
  createdAt: asTimestamp,
  decision: textOrNull,
  effectivePolicyGroupIds: orNull(asTextList),
  eventMetadata: labelled(asJsonObject, 'Audit event metadata'),
  eventType: asText,
  id: asText,
  latencyMs: numberOrNull,
  managedConfigurationRevision: numberOrNull,
  mcpServerId: textOrNull,
  mcpToolId: textOrNull,
  modelId: textOrNull,
  occurredAt: asTimestamp,
  providerId: textOrNull,
  reasonCode: textOrNull,
  resourceId: textOrNull,
  resourceType: textOrNull,
  runtimeEventId: textOrNull,
  subjectUserId: textOrNull,
  taskId: textOrNull,
  terminalStatus: textOrNull,
});

export type AuditEvent = ReturnType<typeof mapAuditEvent>;
export function mapAuditEvent(row: PlainRecord, organizationId: string) {
  return { ...auditColumns(row), organizationId };
}

const callColumns = rowMapper({
  cachedInputReadTokens: numberOrNull,
  cachedInputWriteTokens: numberOrNull,
  completedAt: asTimestamp,
  costSource: textOrNull,
  createdAt: asTimestamp,
  effectivePolicyGroupIds: orNull(asTextList),
  estimatedCostUsd: optionalDecimal,
  finalCostUsd: optionalDecimal,
  id: asText,
  inputTokens: numberOrNull,
  latencyMs: numberOrNull,
  managedConfigurationRevision: numberOrNull,
  modelId: textOrNull,
  outputTokens: numberOrNull,
  pricingSource: textOrNull,
  providerId: textOrNull,
  providerReportedCostUsd: optionalDecimal,
  reasoningTokens: numberOrNull,
  runtimeEventId: textOrNull,
  startedAt: asTimestamp,
  status: asText,
  taskId: textOrNull,
  totalTokens: numberOrNull,
  userId: textOrNull,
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
    return { byteSize, contentHash: asHash(sha256), mimeType, objectPath };
  });
}

export type BugReport = ReturnType<typeof mapBugReport>;
export const mapBugReport = rowMapper({
  category: asText,
  classificationCode: textOrNull,
  createdAt: asTimestamp,
  description: asText,
  diagnosticMetadata: labelled(asJsonObject, 'Bug diagnostic metadata'),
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
