/*
 * Saves a download in a child process that may not write any bytes to a file, since the limit must
 * not bind the test runner, then checks the error code and what the folder holds.
 */
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import process from 'node:process';
import { expect, test } from 'vitest';
import { testFolder } from './testing/folder.ts';

const MODULE = new URL('downloads-folder.ts', import.meta.url).href;
const PROGRAM = `
  const { downloadsFolderFiles } = await import('${MODULE}');
  const attachment = { name: 'invoice.pdf', bytes: new Uint8Array(9) };
  await downloadsFolderFiles(process.argv[1]).saveDownload(attachment).catch((error) => console.log(error.code));
`;

test('an attachment that meets a full disk leaves no part of itself', () => {
  const folder = testFolder({ 'plan.md': '' });
  const node = [process.execPath, '--input-type=module', '--eval', PROGRAM, folder];
  // The second `sh` fills `$0`, so that `"$@"` starts with the path of Node.js.
  const { stdout, stderr } = spawnSync('sh', ['-c', 'ulimit -f 0; exec "$@"', 'sh', ...node], {
    encoding: 'utf8',
  });
  expect(stdout.trim(), stderr).toBe('EFBIG');
  expect(readdirSync(folder)).toEqual(['plan.md']);
});
