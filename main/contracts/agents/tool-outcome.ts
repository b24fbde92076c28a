import { z } from 'zod';
import { trimmedText } from '../values/trimmed-text.ts';
import { CAPABILITY_FAILURES } from './capability-failure-table.ts';
import {
  CONNECTOR_FAILURE_REASONS,
  ConnectorDiagnosticsSchema,
  ConnectorFailureCodeSchema,
  type ConnectorFailureCode,
} from './connector-failures.ts';
import { CapabilityFailureCodeSchema, type CapabilityFailureCode } from './failures.ts';
import { TOOL_OUTCOME_REASONS, toolIssueReason, type ToolOutcomeReason } from './tool-issue-reason.ts';

/** One item that failed or was skipped, shown under the tool call. */
export const ToolOutcomeIssueSchema = z.strictObject({
  /** Null when the issue concerns the call as a whole. */
  label: trimmedText(160).nullable(),
  status: z.enum(['failed', 'skipped']),
  failureCode: z.union([CapabilityFailureCodeSchema, ConnectorFailureCodeSchema]).exactOptional(),
  connectorDiagnostics: ConnectorDiagnosticsSchema.exactOptional(),
  reason: z.enum(TOOL_OUTCOME_REASONS),
});
export type ToolOutcomeIssue = z.infer<typeof ToolOutcomeIssueSchema>;

export const ShellExitOutcomeSchema = z.enum(['succeeded', 'failed', 'timed_out', 'cancelled', 'unknown']);
export type ShellExitOutcome = z.infer<typeof ShellExitOutcomeSchema>;

type FailurePresentation = { readonly reason: ToolOutcomeReason };

const reasons: ReadonlyMap<string, ToolOutcomeReason> = new Map([
  ...Object.entries(CONNECTOR_FAILURE_REASONS),
  ...Object.entries(CAPABILITY_FAILURES).flatMap(([code, { reason }]) =>
    reason ? [[code, reason] as const] : [],
  ),
]);

/** How a chat shows a failure code; a code without a presentation is read by `toolIssueReason`. */
export function capabilityFailurePresentation(
  code: CapabilityFailureCode | ConnectorFailureCode,
): FailurePresentation | undefined {
  const reason = reasons.get(code);
  return reason && { reason };
}

/** The reason of an issue: its code's own one, else what its code or, without a code, its text says. */
export function toolOutcomeReason(
  code: CapabilityFailureCode | ConnectorFailureCode | undefined,
  text: string,
): ToolOutcomeReason {
  return code
    ? (capabilityFailurePresentation(code)?.reason ?? toolIssueReason(code))
    : toolIssueReason(text);
}
