/*
 * Pins what becomes of an agent's handoff: where summaries are cut, which file entries are kept,
 * rewritten or dropped, and what is read back from a finished task.
 */
import { expect, test } from 'vitest';
import { normalizeTaskHandoff, shortenAtWord, taskHandoff } from './handoff.ts';

test.each([
  ['one two three', 13, 'one two three'],
  ['one two three', 11, 'one two…'],
  ['a bcdefghijklmno', 10, 'a bcdefgh…'],
  ['abcd😀efg', 6, 'abcd…'],
])('%j within %d characters', (text, limit, expected) => {
  // With limit 11, ten characters are kept, "one two th", and the space at index 7 lies past 6.6,
  // so the cut falls there. With limit 10 the only space is at index 1, too early, so the word is
  // split.
  expect(shortenAtWord(text, limit)).toBe(expected);
});

test('a long summary ends at a word and says so', () => {
  const { summary, summaryShortened } = normalizeTaskHandoff({ summary: ` ${'word '.repeat(400)}` });
  expect(summary).toMatch(/ word…$/);
  expect(summary?.length).toBeLessThanOrEqual(1500);
  expect(summaryShortened).toBe(true);
});

test.each([
  ['out\\\\a/./b.pdf', 'out/a/b.pdf'],
  ['HTTPS://example.com/a', 'HTTPS://example.com/a'],
  ['a/../b', null],
  ['a/ .. /b', null],
  ['/etc/passwd', null],
  ['\\\\server\\share', null],
  ['~/notes', null],
  ['C:\\notes', null],
  ['http://example.com', null],
  ['javascript:alert(1)', null],
  ['https://example.com/a b', null],
  ['https:example.com', null],
  ['a\u0000b', null],
  ['./', null],
])('the result file %j', (entry, expected) => {
  // A refused entry must come back exactly as written.
  const { files, droppedFiles } = normalizeTaskHandoff({ files: [entry] });
  expect({ files, droppedFiles }).toEqual(
    expected === null ? { files: [], droppedFiles: [entry] } : { files: [expected], droppedFiles: [] },
  );
});

test('ten files fit; repeated and blank ones are not reported', () => {
  const names = Array.from({ length: 11 }, (_, index) => `${index}.txt`);
  // "./0.txt" becomes "0.txt", which is already listed, so it is skipped even though the list is
  // full.
  const { files, droppedFiles } = normalizeTaskHandoff({ files: [...names, './0.txt', '  '] });
  expect(files).toEqual(names.slice(0, 10));
  expect(droppedFiles).toEqual(['10.txt']);
});

test.each([
  ['  ', null, null],
  ['  ', { handoff: { files: 'a.txt' } }, null],
  [' Done ', { handoff: { files: [1, ' ', 'a.txt'] } }, { summary: 'Done', files: ['a.txt'] }],
])('read back from a finished task: %j, %j', (resultText, resultData, expected) => {
  // A files value that is not an array reads as no files, and unusable entries within an array are
  // left out.
  expect(taskHandoff({ resultText, resultData })).toEqual(expected);
});
