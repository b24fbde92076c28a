/*
 * Swaps a folder for a link while `atExactPath` holds it, then calls again with the link already
 * in place, to check that neither case reaches `secret`.
 */
import { existsSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import { atExactPath } from './exact-path.ts';
import { testFolder } from './testing/folder.ts';

test.runIf(process.platform === 'linux')(
  'a link that takes the place of a folder is followed neither before nor during the work',
  async () => {
    const base = testFolder({ 'open/a': 'open', 'secret/a': 'secret' });
    const at = (name: string) => path.join(base, name);
    // Afterwards `open` leads to `secret`, and the original folder lives on as `moved`.
    const swap = () => {
      renameSync(at('open'), at('moved'));
      symlinkSync('secret', at('open'));
    };
    const read = async (folder: string) => {
      // The handle was opened before this swap, so both the write and the read must land in
      // `moved`.
      swap();
      await writeFile(path.join(folder, 'b'), 'new');
      return readFile(path.join(folder, 'a'), 'utf8');
    };
    expect(await atExactPath(at('open'), read)).toBe('open');
    expect([existsSync(at('moved/b')), existsSync(at('secret/b'))]).toEqual([true, false]);

    const write = async (folder: string) => writeFileSync(path.join(folder, 'c'), 'new');
    await expect(atExactPath(at('open/sub'), write, { makeFolders: true })).rejects.toThrow(at('open'));
    // Opening this path at once succeeds through the link; comparing where it led with the path
    // asked for rejects it.
    await expect(atExactPath(at('open/a'), (place) => readFile(place))).rejects.toThrow(at('open/a'));
    expect(existsSync(at('secret/sub'))).toBe(false);
  },
);
