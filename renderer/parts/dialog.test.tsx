import { expect, test } from 'vitest';
import { after, click, showPage } from '../testing/page.tsx';
import { Confirmation } from './dialog.tsx';

test('a refusal is told also to a member who has closed the question meanwhile', async () => {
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
  await show(null);
  await after(() => refused.resolve('You may not delete it.'));
  expect(document.body.textContent).toContain('You may not delete it.');
});
