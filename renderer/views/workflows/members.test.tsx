/*
 * Checks that keyboard focus stays within the members dialog when the focused button disappears
 * together with its row.
 */
import { expect, test } from 'vitest';
import { click, control, showPage } from '../../testing/page.tsx';
import { MembersDialog } from './members.tsx';

const person = (id: string, name: string) => ({ id, name, initials: name[0]!, role: 'editor' as const });
const jo = person('jo', 'Jo');
const kim = person('kim', 'Kim');

test('removing somebody leaves the keyboard in the dialog', async () => {
  const dialog = (members: readonly (typeof jo)[]) => (
    <MembersDialog
      mayManage
      title="People"
      members={members}
      fault={null}
      onChange={() => Promise.resolve(null)}
      onClose={() => undefined}
    />
  );
  const { show } = await showPage(dialog([jo, kim]), {});
  // Focused explicitly, so that the element about to vanish is the one holding the focus.
  control('Remove Kim').focus();
  await click('Remove Kim');
  // The stubbed onChange alters nothing, so the shorter list is rendered by hand.
  await show(dialog([jo]));
  expect(document.querySelector('[role=dialog]')?.contains(document.activeElement)).toBe(true);
});
