import { mailCalendarProductError } from '../../contracts/mail/failures.ts';
import type { MailCalendarInvocation } from '../../contracts/mail/methods.ts';
import type { MeetingInvocation } from '../../contracts/meetings/methods.ts';
import { MeetingRecordingError } from '../../contracts/meetings/recording-error.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type { CloudProductContext } from '../context/context.ts';

type Run<Invocation> = (invocation: Invocation, signal: AbortSignal) => Promise<unknown>;

export interface MailAndMeetingsOptions {
  readonly context: Pick<CloudProductContext, 'run'>;
  readonly mailCalendar: Run<MailCalendarInvocation>;
  readonly meetings: Run<MeetingInvocation>;
}

/** Lets the window reach mail, calendars and the meeting recorder as it reaches everything else. */
export class MailAndMeetingsGateway {
  readonly #options: MailAndMeetingsOptions;

  constructor(options: MailAndMeetingsOptions) {
    this.#options = options;
  }

  invokeMailCalendar(
    invocation: MailCalendarInvocation,
    signal: AbortSignal,
  ): Promise<ProductResult<unknown>> {
    const { context, mailCalendar } = this.#options;
    return context.run(async () => {
      return mailCalendar(invocation, signal).catch((error: unknown) => {
        throw mailCalendarProductError(error);
      });
    });
  }

  invokeMeetings(invocation: MeetingInvocation, signal: AbortSignal): Promise<ProductResult<unknown>> {
    const { context, meetings } = this.#options;
    return context.run(async () => {
      return meetings(invocation, signal).catch((error: unknown) => {
        throw error instanceof MeetingRecordingError
          ? new ProductBoundaryError('failed_precondition', `meeting_recording:${error.code}`)
          : error;
      });
    });
  }
}
