/*
 * Puts the event dialog through a save against a service that refuses it, and looks at the guest
 * list that was sent.
 */
import { expect, test } from 'vitest';
import type { CalendarAttendee, CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
import { click, refusal, showPage, type } from '../../testing/page.tsx';
import { EventDialog } from './event-dialog.tsx';

/**
 * Only the fields that these guests need; the cast covers the rest of the type.
 */
const guest = (name: string) => ({ name: null, address: `${name}@x.example` }) as CalendarAttendee;
const eventWith = (...names: string[]): CalendarEvent => ({
  id: 'e1',
  title: 'Visit',
  startsAt: '2031-06-02T09:00:00.000Z',
  endsAt: '2031-06-02T10:00:00.000Z',
  attendees: names.map(guest),
  calendarId: 'c1',
  allDay: false,
  location: null,
  description: null,
  videoUrl: null,
  recurrence: null,
  myResponse: null,
});

test('saving one more guest leaves those alone whom others have invited or taken off meanwhile', async () => {
  const saved: string[][] = [];
  const dialogFor = (subject: CalendarEvent) => (
    <EventDialog
      subject={subject}
      accounts={[]}
      calendars={[]}
      onSaved={() => undefined}
      onClose={() => undefined}
    />
  );
  const { show } = await showPage(dialogFor(eventWith('ann', 'bo')), {
    'mail.updateEvent': ({ draft }: { draft: { attendees: string[] } }) => {
      saved.push(draft.attendees);
      // A refusal is enough, since the draft has been noted by then and nothing after the save
      // matters here.
      return refusal('conflict');
    },
  });
  await type('Guests', 'cy@x.example');
  // The same event id, so the typed guest stays while the event beneath it changes: bo is gone and
  // dee is new.
  await show(dialogFor(eventWith('ann', 'dee')));
  await click('Save');
  // cy comes last because the address is still loose text during the merge, and becomes a guest
  // only when the draft is made.
  expect(saved).toEqual([['ann@x.example', 'dee@x.example', 'cy@x.example']]);
});
