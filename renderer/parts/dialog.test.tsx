/*
 * Checks dialogs in a rendered page: that a late refusal still reaches the member, where the focus
 * begins, and which clicks beside a dialog close it.
 */
import { expect, test, vi } from 'vitest';
import { after, click, showPage } from '../testing/page.tsx';
import { Confirmation, Dialog } from './dialog.tsx';

test('a refusal is told also to a member who has closed the question meanwhile', async () => {
  // Stays pending until the test resolves it, so that the question can be gone before its answer
  // comes.
  const refused = Promise.withResolvers<string>();
  const { show } = await showPage(
    <Confirmation
      title="Delete it?"
      text="It cannot be brought back."
      action="Delete"
      onConfirm={() => refused.promise}
      onClose={() => undefined}
    />,
    {},
  );
  await click('Delete');
  // Has to come before the answer: a question still on the page would show the refusal itself, and
  // the toast would go untested.
  await show(null);
  await after(() => refused.resolve('You may not delete it.'));
  expect(document.body.textContent).toContain('You may not delete it.');
});

test.each([
  ['its first control', false],
  ['the one that asks for the focus', true],
])('a dialog begins at %s', async (_which, asks) => {
  await showPage(
    <Dialog title="Archive it?" onClose={() => undefined}>
      <input type="radio" />
      <button type="button" autoFocus={asks}>
        Cancel
      </button>
    </Dialog>,
    {},
  );
  await after(() => undefined);
  // The radio button comes first in the markup, so `BUTTON` proves that `autoFocus` outweighs the
  // order.
  expect(document.activeElement?.tagName).toBe(asks ? 'BUTTON' : 'INPUT');
});

test.each([
  ['a click beside a dialog closes it', 1, true],
  ['the second click of a double click leaves it open', 2, false],
])('%s', async (_what, detail, closes) => {
  const onClose = vi.fn<() => void>();
  await showPage(
    <Dialog title="New project" onClose={onClose}>
      {null}
    </Dialog>,
    {},
  );
  await after(() => {
    // The clicks have to hit the backdrop, as one inside the dialog would not count as beside it.
    // Their `detail` says which click of a series each is.
    const backdrop = document.querySelector('[data-backdrop]')!;
    for (const type of ['mousedown', 'mouseup', 'click'])
      backdrop.dispatchEvent(new MouseEvent(type, { bubbles: true, detail, clientX: 1, clientY: 1 }));
  });
  expect(onClose).toHaveBeenCalledTimes(closes ? 1 : 0);
});
