import { expect, test, vi } from 'vitest';
import { click, refusal, showPage } from '../../testing/page.tsx';
import { EventPopover } from './popover.tsx';

const VISIT = {
  id: 'e1',
  title: 'Visit',
  startsAt: '2031-06-02T09:00:00.000Z',
  endsAt: '2031-06-02T10:00:00.000Z',
  attendees: [],
  myResponse: 'needs_action',
} as never;

test.each([
  ['not_found', 1, '“Visit” is no longer in the calendar.'],
  ['conflict', 0, undefined],
])('an answer that meets "%s" closes the event %i times', async (issue, closed, told) => {
  const onGone = vi.fn();
  const others = { onEdit: vi.fn(), onDelete: vi.fn(), onClose: vi.fn() };
  await showPage(
    <EventPopover
      event={VISIT}
      calendar={undefined}
      recordings={[]}
      anchor={document.body}
      now={new Date(0)}
      onGone={onGone}
      {...others}
    />,
    { 'mail.respond': async () => refusal(issue) },
  );
  await click('Yes');
  expect(onGone).toHaveBeenCalledTimes(closed);
  expect(document.querySelector('[role=region] p')?.textContent).toBe(told);
});
