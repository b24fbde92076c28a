/*
 * Pastes into a field with a limit of 10 that already holds 5 characters, and checks whether the
 * notice appears.
 */
import { expect, test } from 'vitest';
import { after, showPage } from '../testing/page.tsx';
import { useCutPasteNotice } from './cut-paste.ts';

function Page() {
  useCutPasteNotice();
  return <textarea maxLength={10} defaultValue="12345" />;
}

test.each([
  ['that fits goes in without a word', 'abcde', false],
  ['that is cut is told of', 'abcdef', true],
])('a pasted text %s', async (_case, text, isTold) => {
  await showPage(<Page />, {});
  const field = document.querySelector('textarea')!;
  // The caret is at the end with nothing selected, so 5 + 5 just fits and 5 + 6 is cut.
  field.setSelectionRange(5, 5);
  const clipboardData = { getData: () => text };
  const paste = Object.assign(new Event('paste', { bubbles: true }), { clipboardData });
  await after(() => void field.dispatchEvent(paste));
  expect(document.body.textContent.includes('this field holds 10 characters')).toBe(isTold);
});
