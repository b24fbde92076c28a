/*
 * Runs the storm program again and again in child processes against one practice cloud folder,
 * then checks what survived. The runs share their folder, databases and logs, so whatever a killed
 * run leaves behind is what the next one starts from. At the end the logged edits and creations
 * are held against the contents of the cloud and of both copies.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { removeTree } from '../../support/remove-tree.ts';
import { cloudFolderIn, filesIn, type Provider } from './testing/drive.ts';
import { COPIES, FOLDERS, type Edit, type Storm } from './testing/storm.ts';

const PROGRAM = path.join(import.meta.dirname, 'testing/storm.ts');
const RUNS = 40;

test.runIf(process.env['OSTREL_TRIALS'] === 'full').concurrent.for<[Provider, number]>([
  ['sharepoint', 1],
  ['sharepoint', 2],
  ['google', 3],
  ['google', 4],
])(
  'trial: two copies of a %s folder lose and duplicate nothing while passes are killed and cut off (seed %i)',
  { timeout: 600_000 },
  async ([provider, seed], { onTestFinished }) => {
    const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'ostrel-storm-')));
    onTestFinished(() => removeTree(folder));
    const cloud = cloudFolderIn(path.join(folder, 'drives'), provider);
    // No copy can create a folder in Google Drive.
    for (const name of provider === 'google' ? FOLDERS : [''])
      mkdirSync(path.join(cloud, name), { recursive: true });
    let kills = 0;
    const env = { NODE_COMPILE_CACHE: path.join(folder, 'compiled') };
    // Runs 0 to 39 are stormy and run 40 is calm, so the checks below see copies whose last passes
    // went undisturbed. Seed 2 gives the runs seeds 2000 to 2040, which no other row uses.
    for (let run = 0; run <= RUNS; run += 1) {
      const storm: Storm = { folder, provider, seed: seed * 1000 + run, isStormy: run < RUNS };
      await promisify(execFile)(process.execPath, [PROGRAM, JSON.stringify(storm)], { env }).catch(
        (error) => {
          if (error.signal !== 'SIGKILL') throw error;
          kills += 1;
        },
      );
    }
    const entries = (name: string): Edit[] =>
      readFileSync(path.join(folder, name), 'utf8')
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line));
    const edits = entries('edits');
    const inCloud = filesIn(cloud);
    const kept = Object.values(inCloud);
    // Content that a later edit found and replaced or deleted may rightly be gone, so it does not
    // count as lost.
    const givenUp = new Set(edits.map(({ had }) => had));
    expect(kills).toBeGreaterThan(RUNS / 2);

    const lost = edits.filter(({ wrote }) => wrote !== null && !givenUp.has(wrote) && !kept.includes(wrote));
    expect(lost).toEqual([]);
    // Each text begins with the place that wrote it. A creation whose text begins with another
    // place means that a copy sent as new what it had merely received.
    const sentUnchanged = entries('created').filter(({ place, wrote }) => !wrote?.startsWith(place));
    expect(sentUnchanged).toEqual([]);
    expect(kept.filter((content, index) => kept.indexOf(content) !== index)).toEqual([]);
    // A copy may lack what its member deleted, but holds nothing that the cloud does not.
    for (const copy of COPIES) {
      expect(
        Object.values(filesIn(path.join(folder, copy))).filter((content) => !kept.includes(content)),
      ).toEqual([]);
    }
  },
);
