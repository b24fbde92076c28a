/*
 * A finished 45-minute meeting for tests, with quotes in its title, no calendar event, and one
 * guest with a name and one without.
 */
import type { MeetingRecord } from '../records.ts';

export const MEETING: MeetingRecord = {
  id: 'm1',
  eventId: null,
  title: 'The "Lindholm" lease',
  startedAt: '2026-10-14T12:00:00.000Z',
  endedAt: '2026-10-14T12:45:00.000Z',
  attendees: [
    { name: 'Ingrid', address: 'ingrid@example.com' },
    { name: null, address: 'sam@example.com' },
  ],
  status: 'transcribed',
  summarySessionId: null,
  failure: null,
  summaryPath: 'Meetings/lease/summary.md',
};
