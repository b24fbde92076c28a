/*
 * Checks how patches are parsed and applied and how single texts are replaced, with line endings
 * and ambiguous places as the main concern.
 */
import { expect, it } from 'vitest';
import { applyHunks, parsePatch, replaceText } from './text-changes.ts';

const wrap = (body: string) => `*** Begin Patch\n${body}\n*** End Patch\n`;

/**
 * Applies the hunks of the first change only. Anything but an update would leave the content as it
 * is.
 */
function patched(content: string, hunks: string): string {
  const [change] = parsePatch(wrap(`*** Update File: a.txt\n${hunks}`));
  return applyHunks(content, change?.kind === 'update' ? change.hunks : []);
}

// Each row holds a title, the content, the hunks and the result. In the last one, "a" matches "
// a" only after trimming, yet the file's two spaces stay.
it.each([
  ['the place below an anchor', 'A\nx\nB\nx\n', '@@ B\n-x\n+y', 'A\nx\nB\ny\n'],
  ['hunks in order', 'x\nx\n', '@@\n-x\n+1\n@@\n-x\n+2', '1\n2\n'],
  ['the end of the file', 'x\nx', '-x\n+y\n*** End of File', 'x\ny'],
  ['an addition without context', 'a\n', '+b', 'a\nb\n'],
  ['a row from Excel, whose cells have other breaks', 'a;"1\n2"\r\nb\r\n', '-b\n+c', 'a;"1\n2"\r\nc\r\n'],
  ['Windows line endings and the indentation of kept lines', '  a\r\nb\r\n', ' a\n-b\n+c', '  a\r\nc\r\n'],
])('patches %s', (_, content, hunks, expected) => {
  expect(patched(content, hunks)).toBe(expected);
});

// The tool policy reads the headings by itself, and must find the same files.
it.each([
  '*** Add File: .env ',
  '*** Add File:  .env',
  ' *** Add File: .env',
  '*** Add File: a\r.env',
  '*** add file: .env',
])('takes %j for no heading', (heading) =>
  expect(() => parsePatch(wrap(`${heading}\n+x`))).toThrow('does not belong'),
);

it('replaces only what is unambiguous, and keeps Windows line endings', () => {
  // The file has "\r\n" where the given text has "\n", so both the search and the replacement must
  // be respelled.
  expect(replaceText('a\r\nb\r\n', 'a\nb', 'a\nc', false)).toBe('a\r\nc\r\n');
  expect(replaceText('x x', 'x', 'y', true)).toBe('y y');
  expect(() => replaceText('x x', 'x', 'y', false)).toThrow('occurs 2 times');
  expect(() => replaceText('x', 'z', 'y', false)).toThrow('not found');
});
