import { choice, listOf, strictVariants } from '../values/strict-records.ts';

const PROVIDERS = ['gmail', 'outlook', 'google_calendar', 'outlook_calendar'] as const;

/** Whether a page can show anything, and if not, what the member has to do. */
export const parseMailCalendarAvailability = strictVariants('availability', {
  ready: {},
  not_connected: { providers: listOf('availability', PROVIDERS.length, choice('availability', PROVIDERS)) },
  /** The member set the tool that reads to ask each time, or blocked it. */
  blocked: { reason: choice('availability', ['tool_asks', 'tool_blocked']) },
});
export type MailCalendarAvailability = ReturnType<typeof parseMailCalendarAvailability>;
