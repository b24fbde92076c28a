/*
 * Renders the bell against stubbed methods and checks that marking all still succeeds when a
 * listed notification has gone in the meantime.
 */
import { expect, test } from 'vitest';
import { NavigationProvider } from '../../app/route.tsx';
import { click, refusal, showPage, value } from '../../testing/page.tsx';
import { Notifications } from './notifications.tsx';

const notification = (id: string, read = false) => ({
  id,
  kind: 'share',
  title: 'Skill shared with you',
  body: `Jo shared ${id}.`,
  occurredAt: '2026-01-01T00:00:00.000Z',
  read,
  route: 'library',
});

test('what was withdrawn while the list showed does not keep the others unread', async () => {
  let listed = ['a', 'b', 'c'];
  const read = new Set<string>();
  await showPage(
    <NavigationProvider>
      <Notifications onChoose={() => undefined} />
    </NavigationProvider>,
    {
      'notifications.list': () => value(listed.map((id) => notification(id, read.has(id)))),
      'notifications.markRead'({ notificationIds }: { readonly notificationIds: readonly string[] }) {
        // One unknown id refuses the whole request and marks nothing, which is what makes
        // `markRead` read the list again.
        if (!notificationIds.every((id) => listed.includes(id))) return refusal('forbidden');
        for (const id of notificationIds) read.add(id);
        return value(null);
      },
    },
  );
  await click('Notifications');
  // The view still holds all three, so its first request names a, b and c and is refused; the
  // second names a and c.
  listed = ['a', 'c'];
  await click('Mark all as read');
  expect([...read]).toEqual(['a', 'c']);
  // The button goes because the list is read again after marking and then holds nothing unread.
  expect(document.body.textContent).not.toContain('Mark all as read');
});
