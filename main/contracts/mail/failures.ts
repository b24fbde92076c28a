import { ProductBoundaryError } from '../product/boundary-error.ts';
import type { ProductIssue } from '../product/result.ts';

type MailCalendarErrorCode =
  | 'not_connected'
  | 'blocked'
  | 'unsupported'
  | 'not_found'
  | 'invalid_request'
  | 'busy'
  | 'invalid_response'
  | 'provider_failed';

/** What a send fails with when its answer was lost. */
export const SEND_OUTCOME_UNKNOWN = 'The message may have been sent. Look in Sent before you send it again.';

/** What the creation of an event fails with when its answer was lost. */
export const EVENT_OUTCOME_UNKNOWN =
  'The event may have been created. Look in the calendar before you save it again.';

/** The failure of everything that concerns mail and calendars. Its message is written for the member. */
export class MailCalendarError extends Error {
  override readonly name = 'MailCalendarError';
  readonly code: MailCalendarErrorCode;

  constructor(code: MailCalendarErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

const ISSUES: Readonly<Record<MailCalendarErrorCode, readonly [ProductIssue, retryable: boolean]>> = {
  not_connected: ['failed_precondition', false],
  blocked: ['forbidden', false],
  unsupported: ['incompatible', false],
  not_found: ['not_found', false],
  invalid_request: ['invalid_argument', false],
  busy: ['conflict', true],
  invalid_response: ['unavailable', true],
  provider_failed: ['unavailable', true],
};

/** The failure as the product window gets it; any other stays as it is. */
export function mailCalendarProductError(error: unknown): unknown {
  if (!(error instanceof MailCalendarError)) return error;
  const [issue, retryable] = ISSUES[error.code];
  return new ProductBoundaryError(issue, error.message, retryable);
}
