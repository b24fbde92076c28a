/*
 * Runs the recorder, the file sink and the reader of earlier failures against each other. Most
 * tests take a recorder from setUp, whose sink is a plain array and whose clock moves only when
 * the test says so; the last two use a real file sink. Those write below a temporary folder that
 * is made before each test and removed after it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DiagnosticEvent } from '../../contracts/diagnostics/events.ts';
import { createBoundedDiagnosticFileSink } from './file-sink.ts';
import { readDiagnosticFailures } from './previous-failures.ts';
import { DiagnosticRecorder } from './recorder.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'diagnostics-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The clock starts at zero and at() sets it in seconds, so expected times can be worked out by
 * hand: at(80) is 80,000 ms, which prints as 1970-01-01T00:01:20.000Z.
 */
function setUp(capacity = 200) {
  let time = 0;
  const written: DiagnosticEvent[] = [];
  const recorder = new DiagnosticRecorder({
    capacity,
    now: () => time,
    sink: (event) => written.push(event),
  });
  return { recorder, written, at: (seconds: number) => (time = seconds * 1000) };
}

test('a repeated failure is written once a minute with its count, and the rest at the end', () => {
  const { recorder, written, at } = setUp();
  const heard: DiagnosticEvent[] = [];
  recorder.subscribe((event) => heard.push(event));
  for (const second of [0, 10, 70, 80]) {
    at(second);
    recorder.record({ level: 'error', component: 'cloud', code: 'request.failed', coalesce: true });
  }
  // Second 0 is written at once with count 1. Second 10 falls within the same minute and is held
  // back, second 70 is written with the count so far, 3, and second 80 waits again.
  expect(written.map(({ attributes }) => attributes?.['occurrences'])).toEqual([1, 3]);
  recorder.flushCoalesced();
  // A second flush has nothing left to write, so the total stays at three lines: counts 1, 3 and
  // 4.
  recorder.flushCoalesced();
  expect(written).toHaveLength(3);
  expect(written[2]?.attributes).toEqual({
    occurrences: 4,
    firstseenat: '1970-01-01T00:00:00.000Z',
    lastseenat: '1970-01-01T00:01:20.000Z',
  });
  // Subscribers hear all four records as they come, also those the sink did not get, and the
  // flushes add nothing to what they hear.
  expect(heard).toHaveLength(4);
  expect(recorder.supportHistory().failures).toMatchObject([{ occurrences: 4, sequence: 3 }]);
});

test('everyday events become one line for each quarter of an hour', () => {
  const { recorder, written, at } = setUp();
  for (const [index, durationMs] of [5, 9, 7].entries()) {
    at(index);
    recorder.record({
      level: 'info',
      component: 'sync',
      code: 'page',
      attributes: { stage: 'tasks', durationMs },
      summarize: ['stage'],
    });
  }
  // 900 seconds is a full quarter of an hour. The next event ends the period even though it comes
  // from another component, and the summary is written ahead of it.
  at(900);
  recorder.record({ level: 'info', component: 'other', code: 'tick' });
  expect(written.map(({ code, attributes }) => [code, attributes])).toEqual([
    [
      'page.summary',
      {
        stage: 'tasks',
        count: 3,
        maxdurationms: 9,
        firstseenat: '1970-01-01T00:00:00.000Z',
        lastseenat: '1970-01-01T00:00:02.000Z',
      },
    ],
    ['tick', undefined],
  ]);
});

test('a failing window is recorded with the way that led there, and its bounds hold', () => {
  const { recorder } = setUp(2);
  // The clock is never moved here, so all views carry the same time and only their order tells
  // them apart.
  for (let view = 1; view <= 10; view += 1) {
    recorder.record({
      level: 'info',
      component: 'navigation',
      code: 'view',
      attributes: { view: `v${view}` },
    });
  }
  const { attributes } = recorder.record({
    level: 'error',
    component: 'product-window',
    code: 'renderer-gone',
  });
  // Eight of the ten views stay with the failure, so the oldest one left is v3.
  expect(Object.keys(attributes ?? {})).toHaveLength(8);
  expect(attributes?.['navigation0']).toBe('1970-01-01T00:00:00.000Z 2 view v3');
  // The capacity of 2 limits what the snapshot holds, not the count: ten views and one failure
  // make 11.
  expect(recorder.snapshot()).toHaveLength(2);
  expect(recorder.supportHistory().totalEvents).toBe(11);
});

test('a log file stays within its size, keeps the one before and gives the failures back', () => {
  const filePath = path.join(folder, 'logs', 'failures.jsonl');
  const sink = createBoundedDiagnosticFileSink({ filePath, maxBytes: 1024 });
  const recorder = new DiagnosticRecorder({ capacity: 10, sink });
  const fail = (code: string) =>
    recorder.record({ level: 'error', component: 'cloud', code, attributes: { stage: 'x'.repeat(150) } });
  for (const code of ['one', 'two', 'two', 'three']) fail(code);
  // Thirty values of 100 characters are about three times the limit of 1024 bytes, and still the
  // file must not outgrow it.
  const attributes = Object.fromEntries(
    Array.from({ length: 30 }, (_, index) => [`a${index}`, 'x'.repeat(100)]),
  );
  recorder.record({ level: 'warning', component: 'cloud', code: 'large', attributes });
  expect(readFileSync(filePath).byteLength).toBeLessThanOrEqual(1024);
  // Leaves half a line at the end, as a crash in the middle of a write would. The reader has to
  // skip it and still return the others, with the repeated 'two' only once.
  writeFileSync(filePath, '{"cut', { flag: 'a' });
  expect(readDiagnosticFailures(filePath).map(({ code }) => code)).toEqual(['one', 'two', 'three', 'large']);
});

test('a log that cannot be written is given up without a word', () => {
  // A plain file stands where the log needs a folder, so the sink already fails while it is being
  // created. It must report that through isWritable and not throw, neither then nor when an event
  // is recorded.
  writeFileSync(path.join(folder, 'file'), '');
  const sink = createBoundedDiagnosticFileSink({
    filePath: path.join(folder, 'file', 'log'),
    maxBytes: 1024,
  });
  new DiagnosticRecorder({ capacity: 1, sink }).record({ level: 'info', component: 'a', code: 'b' });
  expect(sink.isWritable()).toBe(false);
});
