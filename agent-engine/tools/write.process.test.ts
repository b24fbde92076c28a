/*
 * Runs the reading and writing tools on real files, as one chat would use them. A size limit on
 * the test's own process stands in for a full disk, to show that a failed write leaves the old
 * content. The last test follows which reads entitle a chat to replace a file, through changes
 * from outside, paging, cut lines and patches.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  linkSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import type { ToolContext, ToolDefinition } from '../../main/contracts/engine/tool.ts';
import { SerialQueue } from '../../main/support/serial-queue.ts';
import { testFolder } from '../../main/support/testing/folder.ts';
import { KnownTexts } from './known-texts.ts';
import { ToolOutputs } from './output.ts';
import { readTool } from './read.ts';
import { writingTools } from './write.ts';

const MAX_BYTES = 2_000;
/**
 * 815 bytes, well below the limit, so this file can be put back while the limit holds. `LONGER`
 * has 8,000 and cannot be written.
 */
const TEXT = `${'old '.repeat(200)}\nThe last line\n`;
const LONGER = 'new '.repeat(MAX_BYTES);

/**
 * The colon at the end sets only the soft limit, which the process may raise again afterwards. It
 * holds for the whole process, so nothing else may write large files meanwhile.
 */
const limitFiles = (bytes: number | string) =>
  execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${bytes}:`]);
const onFullDisk = <Value>(work: () => Promise<Value>) => {
  limitFiles(MAX_BYTES);
  // Lifted after a failure as well, or later writes in this process would fail too.
  return work().finally(() => limitFiles('unlimited'));
};

/** The tools as one chat has them. */
function chatIn(directory: string) {
  const context = {
    directory,
    sessionID: 'ses_1',
    abort: new AbortController().signal,
    // Grants everything; permissions are not the subject here.
    ask: async () => undefined,
  };
  // One record for both kinds of tools, or no read would count for a write.
  const known = new KnownTexts();
  // Ten lines a page make a file of 15 lines need two reads.
  const outputs = new ToolOutputs(directory, { max_bytes: 5_000, max_lines: 10 });
  const tools: Record<string, ToolDefinition> = {
    read: readTool(outputs, new Set(), known),
    ...writingTools(new SerialQueue(), known),
  };
  return (name: string, args: Record<string, unknown>) =>
    tools[name]!.execute(args, context as Partial<ToolContext> as ToolContext);
}
const patch = (...lines: string[]) => ({
  patchText: ['*** Begin Patch', ...lines, '*** End Patch'].join('\n'),
});

test.for([
  ['write', 'an existing file', { filePath: 'letter.txt', content: LONGER }],
  ['write', 'a new file', { filePath: 'new.txt', content: LONGER }],
  ['edit', 'an existing file', { filePath: 'letter.txt', oldString: 'The last line', newString: LONGER }],
  [
    'apply_patch',
    'an existing file',
    patch('*** Update File: letter.txt', '@@', '-The last line', `+${LONGER}`),
  ],
] as const)('on a full disk, %s of %s fails and changes nothing', async ([name, , args]) => {
  const directory = testFolder({ 'letter.txt': TEXT });
  const at = (file: string) => path.join(directory, file);
  chmodSync(at('letter.txt'), 0o640);
  // A second name for the same file shows whether it is written in place: a new file moved over it
  // would have only one link.
  linkSync(at('letter.txt'), at('other-name.txt'));
  // Lists the whole folder, so a leftover temporary file would be noticed too.
  const contents = () => readdirSync(directory).map((file) => [file, readFileSync(at(file), 'utf8')]);
  const before = contents();
  const run = chatIn(directory);
  const read = () => run('read', { filePath: 'letter.txt' });
  await read();
  await expect(onFullDisk(() => run(name, args))).rejects.toThrow('EFBIG');
  expect(contents()).toEqual(before);

  await read();
  // The same call succeeds without the limit, so the failure above came from the disk and not from
  // the arguments.
  await run(name, args);
  expect(contents()).not.toEqual(before);
  const facts = statSync(at('letter.txt'));
  expect([facts.mode & 0o777, facts.nlink]).toEqual([0o640, 2]);
});

test('a patch that fails half-way says which files it has written', async () => {
  const directory = testFolder({ 'letter.txt': TEXT });
  const { patchText } = patch(
    '*** Add File: short.txt',
    '+Short',
    '*** Update File: letter.txt',
    '@@',
    '-The last line',
    `+${LONGER}`,
  );
  // The short file fits under the limit and is written first; the update then fails. The message
  // has to name what is already changed.
  await expect(onFullDisk(() => chatIn(directory)('apply_patch', { patchText }))).rejects.toThrow(
    `Written before that: ${directory}/short.txt`,
  );
});

test('a file is replaced only by a chat that has seen all it holds now, and keeps its form', async () => {
  // In latin1 the "ü" is a single byte that is not valid UTF-8.
  const table = Buffer.from('Müller;1\r\n', 'latin1');
  // The middle line has 2,500 characters and is cut at 2,000, while the whole file stays below the
  // 5,000 bytes of a page. So the cut alone keeps it from counting as seen.
  const long = `First\n${'word '.repeat(500)}\nLast\n`;
  const directory = testFolder({
    'notes.md': '\u{feff}One\r\nTwo\r\n',
    'pages.md': 'Line\n'.repeat(15),
    'unseen.md': 'One\nTwo\n',
    'long.md': long,
  });
  const at = (file: string) => path.join(directory, file);
  const contentOf = (file: string) => readFileSync(at(file), 'utf8');
  writeFileSync(at('table.csv'), table);
  const run = chatIn(directory);
  const write = (filePath: string) => run('write', { filePath, content: 'New\nText\n' });
  const read = (filePath: string, more = {}) => run('read', { filePath, ...more });

  await expect(write('notes.md')).rejects.toThrow('you have not seen all');
  await expect(run('apply_patch', patch('*** Add File: notes.md', '+New'))).rejects.toThrow('not seen all');
  // Updating a file in the same patch does not count as having seen it.
  const twice = patch('*** Update File: notes.md', '-Two', '+2', '*** Add File: notes.md', '+New');
  await expect(run('apply_patch', twice)).rejects.toThrow('not seen all');
  await read('notes.md');
  appendFileSync(at('notes.md'), 'The member adds this\r\n');
  await expect(write('notes.md')).rejects.toThrow('not seen all');
  expect(contentOf('notes.md')).toContain('The member adds this');
  await read('notes.md');
  await write('notes.md');
  // Needs no new read, since the chat knows what it has just written.
  await write('notes.md');
  expect(contentOf('notes.md')).toBe('\u{feff}New\r\nText\r\n');

  await read('pages.md');
  await expect(write('pages.md')).rejects.toThrow('not seen all');
  // The two pages together cover the file, so the write that was refused before now passes.
  await read('pages.md', { offset: 11 });
  await write('pages.md');
  expect(contentOf('pages.md')).toBe('New\nText\n');

  // An update needs no earlier read, but the rest of the file remains unseen, also under its new
  // name.
  await run('apply_patch', patch('*** Update File: unseen.md', '*** Move to: moved.md', '-Two', '+2'));
  await expect(write('moved.md')).rejects.toThrow('not seen all');

  for (const file of ['long.md', 'table.csv']) await read(file);
  await expect(write('long.md')).rejects.toThrow('not seen all');
  await expect(write('table.csv')).rejects.toThrow('not UTF-8');
  expect([contentOf('long.md'), readFileSync(at('table.csv'))]).toEqual([long, table]);
});
