import { parseMailCalendarInvocation } from '../../mail/methods.ts';
import { parseMeetingInvocation } from '../../meetings/methods.ts';
import { optionalOperation } from './operation.ts';
import { productUnavailableResult } from './unavailable.ts';

// Each method of these two services has its own answer; the window holds it to the method's own parser.
const methodAnswer = { value: (value: unknown) => value, unserved: () => productUnavailableResult } as const;

export const mailAndMeetingOperations = {
  'mailCalendar.invoke': optionalOperation(parseMailCalendarInvocation, {
    method: 'invokeMailCalendar',
    args: (invocation, signal) => [invocation, signal],
    ...methodAnswer,
  }),
  'meetings.invoke': optionalOperation(parseMeetingInvocation, {
    method: 'invokeMeetings',
    args: (invocation, signal) => [invocation, signal],
    ...methodAnswer,
  }),
};
