import { execFileSync } from 'node:child_process';
import { chmodSync, linkSync, readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import type { ToolContext } from '../../main/contracts/engine/tool.ts';
import { SerialQueue } from '../../main/support/serial-queue.ts';
import { testFolder } from '../../main/support/testing/folder.ts';
import { writingTools } from './write.ts';

const MAX_BYTES = 2_000;
const TEXT = `${'old '.repeat(200)}\nThe last line\n`;
const LONGER = 'new '.repeat(MAX_BYTES);

const limitFiles = (bytes: number | string) =>
  execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${bytes}:`]);
const onFullDisk = <Value>(work: () => Promise<Value>) => {
  limitFiles(MAX_BYTES);
  return work().finally(() => limitFiles('unlimited'));
};

async function run(directory: string, name: string, args: Record<string, unknown>) {
  const context = { directory, abort: new AbortController().signal, ask: async () => undefined };
  const tool = writingTools(new SerialQueue())[name]!;
  return tool.execute(args, context as Partial<ToolContext> as ToolContext);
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
  linkSync(at('letter.txt'), at('other-name.txt'));
  const contents = () => readdirSync(directory).map((file) => [file, readFileSync(at(file), 'utf8')]);
  const before = contents();
  await expect(onFullDisk(() => run(directory, name, args))).rejects.toThrow('EFBIG');
  expect(contents()).toEqual(before);

  await run(directory, name, args);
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
  await expect(onFullDisk(() => run(directory, 'apply_patch', { patchText }))).rejects.toThrow(
    `Written before that: ${directory}/short.txt`,
  );
});
