/*
 * Renders the event popover with a fixed one-hour visit and checks it from the outside, by its
 * buttons and by the text that the page shows. One group of cases covers when recording is
 * offered, the other what follows when the service refuses an answer to the invitation.
 */
import { expect, test, vi } from 'vitest';
import type { CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
import { click, refusal, showPage } from '../../testing/page.tsx';
import { EventPopover } from './popover.tsx';

const VISIT: CalendarEvent = {
  id: 'e1',
  title: 'Visit',
  startsAt: '2031-06-02T09:00:00.000Z',
  endsAt: '2031-06-02T10:00:00.000Z',
  attendees: [],
  calendarId: 'c1',
  allDay: false,
  location: null,
  description: null,
  videoUrl: null,
  recurrence: null,
  myResponse: 'needs_action',
};

const HANDLERS = { onEdit: vi.fn(), onDelete: vi.fn(), onClose: vi.fn() };

// The two moments are the edges of the event: its start already counts as during it, its end no
// longer does.
test.each([
  [VISIT.startsAt, true],
  [VISIT.endsAt, false],
])('at %s, an event without a video link can be recorded: %s', async (now, canRecord) => {
  await showPage(
    <EventPopover
      event={VISIT}
      calendar={{ name: 'Work', color: '#000000' } as never}
      recordings={[]}
      anchor={document.body}
      now={new Date(now)}
      onGone={vi.fn()}
      {...HANDLERS}
    />,
    {},
  );
  const buttons = Array.from(document.querySelectorAll('button'), ({ textContent }) => textContent);
  expect(buttons.includes('Record')).toBe(canRecord);
});

// Only an event that is gone leaves the page and is named in a warning. After another refusal the
// popover stays, and the region of warnings has no text.
test.each([
  ['not_found', 1, '“Visit” is no longer in the calendar.'],
  ['conflict', 0, undefined],
])('an answer that meets "%s" closes the event %i times', async (issue, closed, told) => {
  const onGone = vi.fn();
  await showPage(
    <EventPopover
      event={VISIT}
      calendar={undefined}
      recordings={[]}
      anchor={document.body}
      now={new Date(0)}
      onGone={onGone}
      {...HANDLERS}
    />,
    { 'mail.respond': async () => refusal(issue) },
  );
  await click('Yes');
  expect(onGone).toHaveBeenCalledTimes(closed);
  expect(document.querySelector('[role=region] p')?.textContent).toBe(told);
});
