import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DiagnosticAttributes, DiagnosticLevel } from '../../../contracts/diagnostics/events.ts';
import type { DesktopDiagnosticReport } from '../../../contracts/diagnostics/upload-report.ts';
import { Desktop } from '../../../../standins/backend/testing/desktop.ts';
import { startBackend } from '../../../../standins/backend/main.ts';
import { createRendererErrorRecorder } from '../../../ipc/intake/renderer-errors.ts';
import { DiagnosticRecorder } from '../recorder.ts';
import { fingerprintOf, projectDiagnosticEvent } from './projection.ts';
import { DiagnosticQueueFile, type DiagnosticScope } from './queue-file.ts';
import {
  createDiagnosticUploadTransport,
  DiagnosticReportsRefusedError,
  type SendDiagnosticReports,
} from './transport.ts';
import { DesktopDiagnosticUploader } from './uploader.ts';

const ann = {
  userId: '0190aaaa-bbbb-7ccc-8ddd-eeeeffff0001',
  organizationId: '0190aaaa-bbbb-7ccc-8ddd-eeeeffff0002',
};
/**
 * Shares the organization with ann, so a check of the organization alone would not tell them
 * apart.
 */
const bob = { ...ann, userId: '0190aaaa-bbbb-7ccc-8ddd-eeeeffff0003' };
const START = Date.parse('2026-07-01T12:00:00Z');
const DAY = 86_400;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'upload-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The clock and the scope are variables that the uploader reads through functions, so a test can
 * change them midway. Without a sender of its own a test gets one that accepts every id and keeps
 * the reports in sent. No timer runs unless the test calls start.
 */
function setUp(send?: SendDiagnosticReports) {
  let now = START;
  let scope: DiagnosticScope | null = ann;
  const sent: (readonly DesktopDiagnosticReport[])[] = [];
  const file = path.join(folder, 'private', 'queue.json');
  const uploader = new DesktopDiagnosticUploader({
    store: new DiagnosticQueueFile(file),
    currentScope: () => scope,
    application: {
      appVersion: '1.0.0',
      buildFlavor: 'release',
      platform: 'darwin',
      architecture: 'arm64',
      osRelease: '24.1.0',
      shellVersion: '140.0',
    },
    resources: () => [],
    send:
      send ??
      (async (_scope, reports) => {
        sent.push(reports);
        return reports.map(({ id }) => id);
      }),
    now: () => now,
  });
  const recorder = new DiagnosticRecorder({ capacity: 10, now: () => now });
  recorder.subscribe((event) => uploader.capture(event));
  return {
    uploader,
    recorder,
    sent,
    queue: () => JSON.parse(readFileSync(file, 'utf8')) as { report: DesktopDiagnosticReport }[],
    // Counts from START and not from the last call: at(60) followed by at(90) moves the clock by
    // 30 seconds.
    at: (seconds: number) => void (now = START + seconds * 1000),
    signIn: (next: DiagnosticScope | null) => void (scope = next),
    tell: (
      code: string,
      level: DiagnosticLevel = 'error',
      component = 'cloud',
      attributes: DiagnosticAttributes = {},
    ) => recorder.record({ level, component, code, attributes }),
  };
}

test('a report holds codes and what led to them, never a text or a name', () => {
  const { tell, queue } = setUp();
  tell('opened', 'info', 'navigation', { view: 'tasks' });
  tell('request.failed', 'error', 'cloud', {
    errorCode: 'unavailable',
    errorMessage: 'The task "Buy a house" could not be saved',
    httpStatus: 503,
    file: '/home/ann/secret.txt',
    durationMs: -1,
  });
  const text = JSON.stringify(queue());
  // Searches the whole file, so a text would also be found in the recent events and not just in
  // the failure.
  expect(text).not.toMatch(/house|secret|tasks/);
  expect(queue()[0]?.report).toMatchObject({
    event: { code: 'request.failed', attributes: { errorcode: 'unavailable', httpstatus: 503 } },
    recentEvents: [{ code: 'opened', attributes: {} }, { code: 'request.failed' }],
  });
});

test('the same failure is reported once a minute, and its fingerprint never changes', () => {
  const { tell, queue, uploader, at } = setUp();
  tell('down');
  tell('down');
  expect(uploader.snapshot()).toEqual({ queued: 1, dropped: 1, lastOutcome: 'idle' });
  // The limit asks for less than 60,000 ms since the last report, so at exactly 60 seconds the
  // failure counts as new.
  at(60);
  tell('down');
  const prints = queue().map(({ report }) => report.fingerprint);
  // Without attributes the hash covers the component, the code and sixteen nulls. Adding, removing
  // or moving a fingerprinted name changes this value, and the backend would see old failures as
  // new ones.
  expect(prints).toEqual(Array(2).fill('867f8e630be15964b3aa02d832644cd1aa1f6c9490de4b068ce011c35b6e6d3b'));
});

test('a member never explains the failures of another, and each is sent for its own', async () => {
  const { tell, queue, signIn, sent, uploader } = setUp();
  tell('first');
  signIn(bob);
  tell('second');
  // The failure of ann is still in the queue, but the context of bob starts empty.
  expect(queue()[1]?.report.recentEvents.map(({ code }) => code)).toEqual(['second']);
  await uploader.authorityChanged();
  expect(sent.map((reports) => reports.map(({ event }) => event.code))).toEqual([['second']]);
  // With nobody signed in there is no scope to file a report under, so the one left in the queue
  // is ann's.
  signIn(null);
  tell('nobody');
  expect(queue()).toHaveLength(1);
});

test('slow operations are few, and bring the state of the data folder with them', () => {
  const { tell, queue, uploader, at } = setUp();
  tell('profile.summary', 'info', 'performance', { files: 7 });
  // More ticks than a report has room for; the profile summary must outlast them although it came
  // first.
  for (let index = 0; index < 30; index += 1) tell('tick', 'info');
  // The codes differ, so none is a repeat. The fourth falls to the limit of three slow operations
  // an hour.
  for (const [index, code] of ['prompt.send', 'chat.create', 'tool.stages', 'attachments.stage'].entries()) {
    at(index);
    tell(code, 'warning', 'performance', { durationMs: 12_000 });
  }
  expect(uploader.snapshot()).toMatchObject({ queued: 3, dropped: 1 });
  const { recentEvents = [] } = queue()[0]?.report ?? {};
  expect([recentEvents.length, recentEvents[0]?.attributes.files]).toEqual([20, 7]);
});

test('whatever is not received whole is sent again, later each time', async () => {
  let tries = 0;
  const { tell, uploader, at } = setUp(async (_scope, reports) => {
    tries += 1;
    // The first two receipts lack the id of the first report, which makes them invalid for the
    // whole batch, and both reports stay queued.
    return tries < 3 ? reports.slice(1).map(({ id }) => id) : reports.map(({ id }) => id);
  });
  for (const code of ['one', 'two']) tell(code);
  // The first failure makes the uploader wait 30 seconds and the second 60, so tries happen at 0,
  // 30 and 90. A flush one second too early must not reach the sender.
  for (const [second, outcome, tried] of [
    [0, 'retrying', 1],
    [29, 'retrying', 1],
    [30, 'retrying', 2],
    [89, 'retrying', 2],
    [90, 'uploaded', 3],
  ] as const) {
    at(second);
    await uploader.flush();
    expect([uploader.snapshot().lastOutcome, tries]).toEqual([outcome, tried]);
  }
  expect(uploader.snapshot().queued).toBe(0);
});

test('a report that the backend refuses holds up no other', async () => {
  const accepted: string[] = [];
  const { tell, uploader } = setUp(async (_scope, reports) => {
    const codes = reports.map(({ event }) => event.code);
    // Throws before the codes are noted, so the refused batch of three leaves no trace in
    // accepted.
    if (codes.includes('odd')) throw new DiagnosticReportsRefusedError();
    accepted.push(...codes);
    return reports.map(({ id }) => id);
  });
  for (const code of ['before', 'odd', 'after']) tell(code);
  await uploader.flush();
  // After the refusal each report goes alone and in its old order; only the one refused by itself
  // counts as dropped.
  expect(accepted).toEqual(['before', 'after']);
  expect(uploader.snapshot()).toEqual({ queued: 0, dropped: 1, lastOutcome: 'uploaded' });
});

test('without a network the queue stays bounded, and old reports go', () => {
  const { tell, queue, uploader, at } = setUp(() => Promise.reject(new Error('offline')));
  tell('prompt.send', 'warning', 'performance');
  // One failure a minute stays clear of the limit on repeats and recent reports, so only the size
  // of the queue drops any.
  for (let index = 0; index < 120; index += 1) {
    at(index * 60);
    tell(`failure-${index}`);
  }
  expect(uploader.snapshot()).toMatchObject({ queued: 100, dropped: 21 });
  // Of 121 reports 21 had to go: first the slow operation, then failure-0 to failure-19.
  expect(queue()[0]?.report.event.code).toBe('failure-20');
  at(61 * DAY);
  // Time alone changes nothing in the file. The next report prunes before it is added, and by then
  // the youngest of the hundred is past 60 days.
  expect(new DiagnosticQueueFile(path.join(folder, 'private', 'queue.json')).load()).toHaveLength(100);
  tell('new');
  expect(queue().map(({ report }) => report.event.code)).toEqual(['new']);
});

test('a queue file that somebody changed gives what is still a report', () => {
  const { tell, queue } = setUp();
  tell('one');
  const file = path.join(folder, 'private', 'queue.json');
  const [entry] = queue();
  // An unknown field makes the schema refuse the report as a whole, so foreign text cannot ride
  // along to the backend.
  const longer = { ...entry, report: { ...entry?.report, note: 'Buy a house' } };
  writeFileSync(file, JSON.stringify([entry, longer, { ...entry, scope: { userId: 'x' } }, 7]));
  expect(new DiagnosticQueueFile(file).load()).toHaveLength(1);
  // JSON cut off in the middle must give an empty queue and not an error.
  writeFileSync(file, '{"cut');
  expect(new DiagnosticQueueFile(file).load()).toEqual([]);
});

test('the failure of an update is kept after everything else has stopped', () => {
  const { tell, queue, uploader, recorder, signIn } = setUp();
  const stop = uploader.start();
  tell('install-started', 'info', 'updater');
  // Must come before stop, since a closed uploader captures no update.
  uploader.prepareForUpdate(recorder.runId, '2.0.0');
  stop({ preserveUpdateFailures: true });
  signIn(null);
  tell('other');
  // Fits in run, level, component and code, but names another version than the prepared one, so it
  // is ignored like the event before it.
  tell('native-error', 'error', 'updater', { targetVersion: '1.9.0' });
  tell('install-handoff-failed', 'error', 'updater', { targetVersion: '2.0.0' });
  // The report carries the context saved before the stop, with the failure itself at its end.
  expect(queue().map(({ report }) => report.recentEvents.map(({ code }) => code))).toEqual([
    ['install-started', 'install-handoff-failed'],
  ]);
});

test('the backend takes the reports of a member, and nobody else brings them', async () => {
  expect(() =>
    createDiagnosticUploadTransport({
      supabaseUrl: 'http://backend.example',
      publicApiKey: 'key',
      currentScope: () => ann,
      accessToken: async () => null,
    }),
  ).toThrow('Invalid diagnostic endpoint');

  const backend = await startBackend();
  try {
    const desktop = await Desktop.signedIn(backend, 'mara');
    // Takes the organization that the backend knows for this member; ann's own is used below as
    // one that it does not accept.
    const scope = { ...ann, organizationId: await desktop.organizationId() };
    let current: DiagnosticScope | null = scope;
    const send = createDiagnosticUploadTransport({
      supabaseUrl: backend.origin,
      publicApiKey: backend.publishableKey,
      currentScope: () => current,
      accessToken: async () => desktop.token ?? null,
    });
    const { tell, queue, signIn, uploader } = setUp(send);
    signIn(scope);
    tell('down');
    const { signal } = new AbortController();
    const reports = queue().map(({ report }) => report);
    // The scope differs from the current one, so this fails in the transport, before any request.
    await expect(send({ ...scope, organizationId: ann.organizationId }, reports, signal)).rejects.toThrow(
      'Diagnostic authority unavailable',
    );
    await uploader.flush();
    expect(uploader.snapshot()).toEqual({ queued: 0, dropped: 0, lastOutcome: 'uploaded' });
    // Now the transport's own check passes, and it is the backend that turns the foreign
    // organization away.
    current = ann;
    await expect(send(ann, reports, signal)).rejects.toThrow('Diagnostic upload unavailable');
  } finally {
    await backend.close();
  }
});

test("the page's errors leave with their frames, and two of them count as two", () => {
  const recorder = new DiagnosticRecorder({ capacity: 10 });
  const report = createRendererErrorRecorder((request) => void recorder.record(request), '1.0.0');
  for (const line of [1, 2]) {
    const frames = [{ bundle: 'Ab3_-x9Z', line, column: 7 }];
    report({ kind: 'uncaught', surface: 'app', errorName: 'TypeError', frames });
  }
  const events = recorder.snapshot().flatMap((event) => projectDiagnosticEvent(event) ?? []);
  expect(events.map(({ attributes }) => attributes.frame0)).toEqual(['Ab3_-x9Z.js:1:7', 'Ab3_-x9Z.js:2:7']);
  // The two errors differ only in the line of their first frame, which is part of the fingerprint.
  expect(new Set(events.map(fingerprintOf)).size).toBe(2);
});
