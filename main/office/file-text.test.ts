import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../support/testing/folder.ts';
import { readFileText } from './file-text.ts';
import { workbookParts, zip } from './text/testing/packages.ts';

test('a file is read by its extension, and a long text is cut between characters', async () => {
  const folder = testFolder({ 'long.txt': `\uFEFF${'a'.repeat(999_999)}😀` });
  writeFileSync(path.join(folder, 'sums.XLSM'), zip(workbookParts('<row><c><v>7</v></c></row>')));
  const read = (name: string) => readFileText(path.join(folder, name), name);
  expect(await read('absent.PDF')).toEqual({ kind: 'pdf' });
  expect(await read('sums.XLSM')).toEqual({
    kind: 'text',
    text: expect.stringContaining('| 1 | 7 |'),
    truncated: false,
  });
  expect(await read('long.txt')).toEqual({ kind: 'text', text: 'a'.repeat(999_999), truncated: true });
});

test.for([
  ['pipe.docx', 'pipe.docx is not a file.'],
  ['folder.md', 'folder.md is not a file.'],
  ['big.log', 'big.log is 4097 KB, too large to read as text (limit 4096 KB).'],
  ['old.doc', 'can be read as text. old.doc is none of these.'],
  ['false.pptx', 'false.pptx: The file is not a readable Office Open XML package.'],
] as const)('%s is refused by its label', async ([name, sentence]) => {
  const folder = testFolder({ 'folder.md/': '', 'big.log': 'a'.repeat(4_194_305), 'false.pptx': 'text' });
  execFileSync('mkfifo', [path.join(folder, 'pipe.docx')]);
  await expect(readFileText(path.join(folder, name), name)).rejects.toThrow(sentence);
});
