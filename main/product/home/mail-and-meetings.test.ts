import { expect, test } from 'vitest';
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { MeetingRecordingError } from '../../contracts/meetings/recording-error.ts';
import { runProductOperation } from '../context/results.ts';
import { MailAndMeetingsGateway } from './mail-and-meetings.ts';

const context = { run: runProductOperation };
const signal = new AbortController().signal;

test('failures of mail and meetings reach the window in words that it can show', async () => {
  const fail = (error: Error) => async () => {
    throw error;
  };
  const failing = new MailAndMeetingsGateway({
    context,
    mailCalendar: fail(new MailCalendarError('busy', 'The mailbox is busy.')),
    meetings: fail(new MeetingRecordingError('no_video_link')),
  });
  expect(await failing.invokeMailCalendar({} as never, signal)).toMatchObject({
    issue: 'conflict',
    message: 'The mailbox is busy.',
    retryable: true,
  });
  expect(await failing.invokeMeetings({} as never, signal)).toMatchObject({
    issue: 'failed_precondition',
    message: 'meeting_recording:no_video_link',
  });
});
