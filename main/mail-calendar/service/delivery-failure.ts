import { failedBeforeSubmission } from '../../cloud/http.ts';
import { ConnectorFileFailure } from '../../cloud-client/transfers.ts';
import { connectorExecutionFailure } from '../../connectors/member-access.ts';
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import type { MailOutboxFailure } from '../../contracts/mail/mail-records.ts';
import { MemberChangedError } from '../connector-port.ts';
import { saysOutage } from '../connectors/results.ts';

/** Replies with which the gateway rejects a call for now, without running it. */
const PASSING_REFUSALS = new Set([
  'connector_initialization_failed',
  'limit_exceeded',
  'gateway_authorization_invalid',
]);

/** "later": it did not go out, and another try may work. "interrupted": nobody knows whether it went out. */
export function deliveryFailure(error: unknown, wasSubmitted: boolean): MailOutboxFailure | 'later' {
  if (error instanceof MemberChangedError) return 'later';
  if (saysOutage(error)) return wasSubmitted ? 'interrupted' : 'later';
  if (error instanceof MailCalendarError) {
    return error.code === 'not_connected' || error.code === 'blocked' || error.code === 'unsupported'
      ? error.code
      : 'rejected';
  }
  if (error instanceof ConnectorFileFailure)
    return error.code === 'file_upload_failed' ? 'later' : 'rejected';
  const { code } = connectorExecutionFailure(error);
  if (code !== 'connector_execution_failed') return PASSING_REFUSALS.has(code) ? 'later' : 'rejected';
  return wasSubmitted && !failedBeforeSubmission(error) ? 'interrupted' : 'later';
}
