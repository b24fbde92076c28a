/*
 * Compares taking a snapshot of an unchanged folder with the two git commands that give the same
 * tree. A temporary work folder is filled with small text files, and both ways run once before the
 * measurement, so the timed runs find nothing new.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { execGit, gitEnvironment } from '../main/support/snapshots/git.ts';
import { WorkTreeSnapshots } from '../main/support/snapshots/snapshots.ts';
import { removeTree } from '../main/support/remove-tree.ts';
import type { Row } from '../tooling/bench/row.ts';

const FILES_PER_FOLDER = 50;

export const rows: readonly Row[] = [
  {
    name: 'a snapshot of 5,000 unchanged files, against git add and write-tree',
    limit: 1.5,
    async prepare(brief) {
      const base = mkdtempSync(path.join(tmpdir(), 'ostrel-bench-'));
      const cwd = path.join(base, 'work');
      for (let index = 0; index < (brief ? 100 : 5000); index += 1) {
        // File 4,999 lands in folder 99, so the full run has 100 folders of 50 files.
        const folder = path.join(cwd, `folder-${Math.floor(index / FILES_PER_FOLDER)}`);
        mkdirSync(folder, { recursive: true });
        writeFileSync(path.join(folder, `file-${index}.txt`), `Line ${index}\n`.repeat(40));
      }
      // With the home folder moved here, a `.gitconfig` in the real one does not affect the
      // outcome.
      const env = gitEnvironment({ ...process.env, HOME: base });
      const git = (...words: string[]) => promisify(execFile)('git', words, { cwd, env });
      // The snapshots lie beside the work folder and not in it, or `git add` would take them in as
      // files.
      const snapshots = new WorkTreeSnapshots(
        path.join(base, 'snapshots'),
        execGit(env),
        async () => undefined,
      );
      const plain = async () => {
        await git('add', '-A', '.');
        return (await git('write-tree')).stdout.trim();
      };
      await git('init', '--quiet');
      // Equal tree ids prove that both ways saw the same names and contents. This also fills git's
      // index, so later runs can skip files that have not changed.
      if ((await plain()) !== (await snapshots.track(cwd))) throw new Error('The two trees differ.');
      return { plain, ours: () => snapshots.track(cwd), end: () => removeTree(base) };
    },
  },
];
