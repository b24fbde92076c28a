/*
 * Checks the way of launcher records from their files through reading and validation to
 * diagnostics. The helpers build record lines against a fixed time, and each test writes them into
 * a temporary folder of its own. The last test goes the whole way, with a real cursor file and a
 * second pickup that stands for the next start.
 */
import { appendFileSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DiagnosticRequest } from '../../../contracts/diagnostics/events.ts';
import { LauncherRecordCursor, LauncherRecordPickup } from './pickup.ts';
import { launcherDiagnostic, LauncherRecordSource, readLauncherRecords } from './records.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'launcher-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const NOW = Date.parse('2026-07-01T12:00:00Z');
const at = (daysAgo: number) => new Date(NOW - daysAgo * 86_400_000).toISOString();
/**
 * Makes the 32 hexadecimal digits the schema asks for: id(26) is thirty zeros and "1a".
 */
const id = (number: number) => number.toString(16).padStart(32, '0');
/**
 * A valid record from one day ago, unless more replaces a field or adds one.
 */
const line = (number: number, more: object = {}) =>
  `${JSON.stringify({ schema: 1, id: id(number), at: at(1), outcome: 'fell-back', ...more })}\n`;
const file = (name = 'launcher-events.jsonl') => path.join(folder, name);

test('only whole and valid records count, each once', () => {
  writeFileSync(file('launcher-events.1.jsonl'), line(1, { version: '1.0.0' }));
  // One fault each: a field the schema does not have, an unknown outcome and an id in capitals.
  const bad = [
    line(2, { path: '/home/ann' }),
    line(3, { outcome: 'other' }),
    line(4, { id: 'A'.repeat(32) }),
  ];
  // Record 1 stands in both files. The rotated one is read first, so its copy with the version is
  // the one that stays.
  writeFileSync(file(), [line(1), ...bad, 'not json\n', line(5), '{"schema":1'].join(''));
  expect(readLauncherRecords(folder).map((record) => [record.id, record.version])).toEqual([
    [id(1), '1.0.0'],
    [id(5), undefined],
  ]);
  rmSync(file());
  // The current file is now a link, which the reader passes over, so the result comes from the
  // rotated file alone.
  symlinkSync(file('launcher-events.1.jsonl'), file());
  // The 300,000 characters are more than the reader takes in, so it begins in the middle of that
  // line, drops the rest of it and still finds record 6.
  writeFileSync(file('launcher-events.1.jsonl'), `${'x'.repeat(300_000)}\n${line(6)}`);
  expect(readLauncherRecords(folder).map((record) => record.id)).toEqual([id(6)]);
});

test('a file that cannot be read does not hide the other one', () => {
  // A link to itself cannot be resolved, so even asking for its size fails.
  symlinkSync(file('launcher-events.1.jsonl'), file('launcher-events.1.jsonl'));
  writeFileSync(file(), line(1));
  expect(new LauncherRecordSource(folder).records()).toMatchObject([{ id: id(1) }]);
});

test.each([
  [9_999, 'info', 'full-check-completed'],
  [10_000, 'warning', 'full-check-slow'],
])('a full check of %d ms is told as %s "%s"', (ms, level, code) => {
  const record = { schema: 1, id: id(1), at: at(0), outcome: 'full-check', ms } as const;
  expect(launcherDiagnostic(record)).toMatchObject({ level, code, attributes: { durationms: ms } });
});

test('records wait for a member and are told once, also after the next start', () => {
  // At 31 days this record is past the age limit and must never be told.
  writeFileSync(file(), line(0, { at: at(31) }));
  for (let number = 1; number <= 25; number += 1) appendFileSync(file(), line(number));
  const told: DiagnosticRequest[] = [];
  let signedIn = false;
  const start = () =>
    new LauncherRecordPickup({
      signedIn: () => signedIn,
      source: new LauncherRecordSource(folder),
      cursor: new LauncherRecordCursor(path.join(folder, 'private', 'cursor.json')),
      record: (request) => told.push(request),
      now: () => NOW,
    });
  const pickup = start();
  pickup.drain();
  expect(told).toEqual([]);
  signedIn = true;
  pickup.drain();
  // 25 records are young enough, but one drain tells only the newest 20.
  expect(told).toHaveLength(20);
  appendFileSync(file(), line(26, { version: '2.0.0', kind: 'no-space' }));
  pickup.drain();
  // The new pickup remembers nothing itself and relies on the cursor file. Only record 26 may
  // follow the first twenty; the five that were passed over do not come later.
  start().drain();
  expect(told.slice(20)).toEqual([
    {
      level: 'error',
      component: 'launcher',
      code: 'fell-back',
      attributes: { observedat: at(1), targetversion: '2.0.0', reason: 'no-space' },
    },
  ]);
});
