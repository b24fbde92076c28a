import { HarnessApprovalRequestSchema, type HarnessApprovalRequest } from '../../harness/approvals.ts';
import { list, nullable, refusedAs, text } from '../primitives/index.ts';

export const APPROVAL_TEXT_MAX_LENGTH = 240;

/** A plain-language explanation of what an agent asks for; null when there is none. */
export const parseApprovalText = refusedAs('Invalid approval text', nullable(text(APPROVAL_TEXT_MAX_LENGTH)));

const parseApprovals = list(
  refusedAs('Pending approval is invalid', (value) => HarnessApprovalRequestSchema.parse(value)),
  100,
);

export function parsePendingApprovals(value: unknown): readonly HarnessApprovalRequest[] {
  return parseApprovals(value, 'pending approvals');
}

/** Under this name the engine asks whether a call that the agent makes over and over may run again. */
export const REPEATED_CALL = 'doom_loop';

/** The other approvals have cards of their own that already say what they ask. */
export function approvalTextEligible(approval: HarnessApprovalRequest): boolean {
  const { browserRun, computerRun, browserDownload, automation, display } = approval;
  return (
    !browserRun && !computerRun && !browserDownload && !automation && display?.toolName !== REPEATED_CALL
  );
}
