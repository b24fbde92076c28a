/*
 * Builds an earlier output folder with set file times and lets keepChunks carry its chunks into an
 * empty draft. Age is measured against the earlier folder's own time, not against now.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { keepChunks } from './outputs.ts';

test('a new build keeps the chunks of the one that it replaces, however old that is, and drops much older ones', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'outputs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [earlier, draft] = [path.join(folder, 'main'), path.join(folder, 'draft')];
  const yesterday = Date.now() / 1000 - 86_400;
  mkdirSync(draft);
  mkdirSync(earlier);
  for (const [name, time] of [
    ['entry.js', yesterday],
    ['chat-Ab3_-x9Z.js', yesterday],
    ['chat-00000000.js', yesterday - 86_400],
  ] as const) {
    writeFileSync(path.join(earlier, name), '');
    utimesSync(path.join(earlier, name), time, time);
  }
  // Must follow the writes, since adding files renews the folder's time.
  utimesSync(earlier, yesterday, yesterday);
  keepChunks(earlier, draft);
  // entry.js has no eight-character hash in its name, and the other chunk is a day older than the
  // build, beyond the hour allowed.
  expect(readdirSync(draft)).toEqual(['chat-Ab3_-x9Z.js']);
});
