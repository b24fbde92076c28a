import { notAllowedMessage } from './approval-requests.ts';
import { CAPABILITY_FAILURES } from './capability-failure-table.ts';
import { COMPUTER_NOT_APPROVED } from './computer-access.ts';

const DECISIONS: ReadonlyMap<string | null, 'refused' | 'cancelled'> = new Map([
  [notAllowedMessage('denied'), 'refused'],
  [COMPUTER_NOT_APPROVED, 'refused'],
  [notAllowedMessage('cancelled'), 'cancelled'],
  [CAPABILITY_FAILURES.cancelled.message, 'cancelled'],
]);

/** What the member decided about a tool call, if its error says only that; otherwise the call went wrong. */
export function memberDecision(error: string | null): 'refused' | 'cancelled' | null {
  return DECISIONS.get(error) ?? null;
}
