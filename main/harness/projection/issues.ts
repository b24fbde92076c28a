// The items of a completed call that failed or were skipped.
import {
  ConnectorFailureCodeSchema,
  ConnectorFailureEnvelopeSchema,
} from '../../contracts/agents/connector-failures.ts';
import { CapabilityFailureEnvelopeSchema } from '../../contracts/agents/failures.ts';
import { toolIssueReason } from '../../contracts/agents/tool-issue-reason.ts';
import { NativeToolNameSchema } from '../../contracts/agents/tool-names.ts';
import {
  capabilityFailurePresentation,
  toolOutcomeReason,
  type ToolOutcomeIssue,
} from '../../contracts/agents/tool-outcome.ts';
import { publicSummary } from '../../contracts/safety/public-text.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { boundedJson, listOf, recordOf, recordsOf, textOf } from './fields.ts';
import type { TransportToolState } from './records.ts';

/**
 * Bounds the text output when it has to be parsed; metadata.structuredContent is used first and is
 * not measured here.
 */
const MAX_OUTPUT_LENGTH = 262_144;
/**
 * Applied to each of the three lists by itself. A longer list sets the truncated flag, because its
 * later entries are not examined.
 */
const MAX_ITEMS = 200;
/**
 * Shared by all three lists together, so many failed items can leave no room for skipped ones.
 */
const MAX_ISSUES = 20;

type Issues = Pick<TransportToolState, 'issues' | 'issuesTruncated'>;
type Status = ToolOutcomeIssue['status'];

/**
 * A coded failure of the whole call wins, and the item lists are then not read. Otherwise the
 * items speak for themselves, and the call's own failure flag counts only when no item was
 * reported. So { ok: false } gives one issue for the call, while { ok: false, results: [{ ok:
 * false }] } gives one for the item. An empty object means there is nothing to report.
 */
export function projectToolIssues(tool: string, output: string, metadata: PlainRecord): Issues {
  // The skill tools return their refusals as results; other native tools throw.
  if (NativeToolNameSchema.safeParse(tool).success && !tool.startsWith('ostrel_skills_')) return {};
  const result = recordOf(metadata.structuredContent ?? boundedJson(output, MAX_OUTPUT_LENGTH));
  if (!result) return {};
  const coded = codedFailure(result);
  if (coded) return { issues: [coded] };
  const { issues, truncated } = itemIssues(result);
  if (issues.length === 0 && (isUnsuccessful(result) || result.isError === true)) {
    issues.push({ label: labelOf(result), status: 'failed', reason: reasonOf(result) });
  }
  // Truncation is told only beside issues: 250 results that all succeeded give an empty object,
  // although the last 50 were not examined.
  return issues.length === 0 ? {} : { issues, ...(truncated && { issuesTruncated: true }) };
}

/** The failure of the whole call, when a connector or a capability names it by code. */
function codedFailure(result: PlainRecord): ToolOutcomeIssue | undefined {
  const content = listOf(result.content);
  // Error text is taken only from a lone content entry of a result marked isError. With two
  // entries neither is read as the code.
  const only = result.isError === true && content?.length === 1 ? recordOf(content[0]) : undefined;
  const errorText = only?.type === 'text' ? textOf(only.text) : undefined;
  // One candidate is checked: the first of these that is not null. A structuredContent of another
  // shape is not followed by a try of the text here, but the text may still be a bare code below.
  const connector = ConnectorFailureEnvelopeSchema.safeParse(
    result.structuredContent ?? boundedJson(errorText ?? '', 4096) ?? result,
  ).data;
  if (connector) return failure(connector.code, connector.diagnostics);
  const code = ConnectorFailureCodeSchema.safeParse(errorText).data;
  if (code) return failure(code);
  const capability = CapabilityFailureEnvelopeSchema.safeParse(result.structuredContent ?? result).data;
  // This only adds connector diagnostics to a capability failure. When it does not parse, the
  // failure is reported without them.
  const cause = ConnectorFailureEnvelopeSchema.safeParse(recordOf(result['_meta'])?.connectorFailure).data;
  return capability && failure(capability.error.code, cause?.diagnostics);
}

function failure(
  failureCode: NonNullable<ToolOutcomeIssue['failureCode']>,
  connectorDiagnostics?: ToolOutcomeIssue['connectorDiagnostics'],
): ToolOutcomeIssue {
  const reason = toolOutcomeReason(failureCode, '');
  return {
    label: null,
    status: 'failed',
    failureCode,
    reason,
    ...(connectorDiagnostics && { connectorDiagnostics }),
  };
}

/**
 * Membership of the failed or skipped list settles an item's status. Entries of the mixed results
 * list must show it themselves, and those that do not are passed over.
 */
function itemIssues(result: PlainRecord): { issues: ToolOutcomeIssue[]; truncated: boolean } {
  const groups: [unknown, Status | undefined][] = [
    [result.failedItems ?? result.failed_items, 'failed'],
    [result.skippedItems ?? result.skipped_items, 'skipped'],
    [result.results ?? result.items, undefined],
  ];
  const issues: ToolOutcomeIssue[] = [];
  const seen = new Set<string>();
  let truncated = false;
  for (const [items, groupStatus] of groups) {
    if (Array.isArray(items) && items.length > MAX_ITEMS) truncated = true;
    for (const item of recordsOf(items, MAX_ITEMS)) {
      const status = groupStatus ?? statusOf(item);
      if (!status) continue;
      const issue = itemIssue(item, status);
      const key = JSON.stringify(issue);
      // The key is the whole issue, so one name that both failed and was skipped stays twice.
      // Unnamed entries are all kept, since two of them may be different items: names a, a and two
      // without a name give three issues.
      if (issue.label !== null && seen.has(key)) continue;
      seen.add(key);
      // The loop goes on when the list is full, so that a further distinct issue sets the flag
      // while a repeated named one does not.
      if (issues.length < MAX_ISSUES) issues.push(issue);
      else truncated = true;
    }
  }
  return { issues, truncated };
}

function itemIssue(item: PlainRecord, status: Status): ToolOutcomeIssue {
  const version = item.schemaVersion === 2 && { schemaVersion: 2 };
  // The item's error is wrapped as if it were a failed call of its own, so the envelope schema can
  // check it. Spreading false adds no key, which leaves schemaVersion out unless it is 2.
  const error = CapabilityFailureEnvelopeSchema.safeParse({ ...version, ok: false, error: item.error }).data
    ?.error;
  if (!error) return { label: labelOf(item), status, reason: reasonOf(item) };
  const reason = capabilityFailurePresentation(error.code)?.reason ?? toolIssueReason(error.message);
  return { failureCode: error.code, label: labelOf(item), status, reason };
}

function statusOf(item: PlainRecord): Status | undefined {
  // Tested first, so an item with status skipped and ok false counts as skipped.
  if (item.status === 'skipped') return 'skipped';
  return item.status === 'failed' || item.status === 'error' || isUnsuccessful(item) ? 'failed' : undefined;
}

function isUnsuccessful(record: PlainRecord): boolean {
  // Only an explicit false counts; a record without either field is not a failure.
  return record.ok === false || record.success === false;
}

function labelOf(record: PlainRecord): string | null {
  return publicSummary(textOf(record.name ?? record.label ?? record.title), 160);
}

function reasonOf(record: PlainRecord): ToolOutcomeIssue['reason'] {
  // The error may be a record or a plain string. A code in the record decides alone; otherwise the
  // texts found are joined, so reason "a" and error "b" are judged as "a b".
  const error = recordOf(record.error);
  const words = [record.reason, record.error, error?.message].filter((text) => typeof text === 'string');
  return toolIssueReason(textOf(error?.code) ?? words.join(' '));
}
