/*
 * Three recorders are driven here with made-up reports, and the diagnostics that come out are
 * compared as short "level code" texts. The navigation and renderer-error tests go up to a limit,
 * step over it, and then move a fake clock to start a new window. The tool test sends harness
 * events, live and replayed, and checks that repeats and private content leave no trace. Reading
 * the codes also empties the list, so each comparison covers only what was recorded since the one
 * before.
 */
import { expect, test } from 'vitest';
import { notAllowedMessage } from '../../contracts/agents/approval-requests.ts';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { createHarnessEventRecorder } from './harness-events.ts';
import { createNavigationRecorder } from './navigation.ts';
import { createRendererErrorRecorder } from './renderer-errors.ts';

function setUp() {
  const records: DiagnosticRequest[] = [];
  const clock = { now: 1_000_000 };
  // `splice(0)` empties the very array that `record` pushes to, so a check on `records` itself has
  // to come before the next call of `codes()`.
  const codes = () => records.splice(0).map(({ level, code }) => `${level} ${code}`);
  return {
    codes,
    clock,
    // Reads the clock at the moment of the call, so a recorder that is already built sees later
    // changes to `clock.now`.
    now: () => clock.now,
    records,
    record: (entry: DiagnosticRequest) => void records.push(entry),
  };
}

test('a page that never stops navigating is heard 120 times a minute', () => {
  const { codes, clock, now, record } = setUp();
  const report = createNavigationRecorder(record, now);
  const go = (times: number) => {
    for (let index = 0; index < times; index += 1) report({ phase: 'requested', view: 'home' });
  };
  // The parser throws before anything is counted, which is why the 120 reports that follow still
  // all fit under the limit.
  expect(() => report({ phase: 'requested', view: 'settings' })).toThrow('Invalid navigation diagnostic');
  go(120);
  expect(codes()).toEqual(Array(120).fill('info requested'));
  // These are reports 121 to 125. Only number 121 writes the warning; the other four leave
  // nothing.
  go(5);
  expect(codes()).toEqual(['warning rate-limited']);
  // A difference of exactly 60,000 ms is no longer inside the window, so the next report starts
  // again at 1.
  clock.now += 60_000;
  go(1);
  // The clock now stands one millisecond before the window's start, which opens another window: 1
  // record from before and 120 from after make 121.
  clock.now -= 1;
  go(120);
  expect(codes()).toHaveLength(121);
});

test('30 different errors a minute are recorded, and each of them as often as it comes', () => {
  const { codes, clock, now, record, records } = setUp();
  const report = createRendererErrorRecorder(record, '1.0.0', now);
  const fail = (line: number, more = {}) =>
    report({
      kind: 'uncaught',
      surface: 'chat',
      errorName: 'TypeError',
      frames: [{ bundle: 'AbCd_-12', line, column: 2 }],
      ...more,
    });
  // Each line number gives a different signature, so this fills the set of known errors to its
  // limit of 30.
  for (let line = 1; line <= 30; line += 1) fail(line);
  fail(1);
  expect(records.at(-1)).toMatchObject({
    coalesce: true,
    attributes: { appVersion: '1.0.0', frameCount: 1, frame0: 'AbCd_-12:1:2' },
  });
  expect(codes()).toEqual(Array(31).fill('error uncaught'));
  fail(31);
  fail(2);
  expect(codes()).toEqual(['warning error-rate-limited', 'error uncaught']);
  clock.now -= 1;
  fail(31, { messageKind: 'resize-observer-loop' });
  expect(codes()).toEqual(['warning uncaught']);
});

test('a tool is recorded once in each state, without what it did', () => {
  const { codes, record, records } = setUp();
  const observe = createHarnessEventRecorder({ runId: 'run', record });
  const tool = (state: string, more = {}) => ({
    kind: 'tool',
    id: 'part',
    toolCallId: 'call_1',
    nativeTool: 'websearch',
    source: 'local',
    state,
    sources: [],
    attachments: [],
    startedAt: '2026-01-01T00:00:00.000Z',
    completedAt: '2026-01-01T00:00:02.000Z',
    error: null,
    input: 'secret plans',
    ...more,
  });
  // The events carry only the fields this test needs; `as never` lets them past the type check.
  const upsert = (part: object) =>
    observe({ kind: 'message.part.upserted', sessionId: 'chat', messageId: 'm', part } as never);
  const replay = (part: object) =>
    observe({
      kind: 'message.upserted',
      observation: 'replay',
      message: { id: 'm', sessionId: 'chat', parts: [part] },
    } as never);
  upsert(tool('running'));
  upsert(tool('running'));
  upsert(tool('completed'));
  // The fixture's two times lie two seconds apart, hence 2000 ms.
  expect(records.at(-1)?.attributes).toMatchObject({ reason: 'no-source-metadata', durationMs: 2000 });
  // Neither the tool's input nor the bare session id may turn up anywhere in the records.
  expect(JSON.stringify(records)).not.toMatch(/secret|chat"/);
  upsert(tool('failed', { error: 'The request timed out.' }));
  // The new part id makes this a part of its own, so its failure is recorded too. A refusal by the
  // member counts as info, not as an error.
  upsert({ ...tool('failed', { error: notAllowedMessage('denied') }), id: 'refused' });
  replay(tool('completed'));
  // An event without a usable part must neither throw nor add a record.
  observe({ kind: 'message.part.upserted', part: null } as never);
  expect(codes()).toEqual([
    'info tool.running',
    'warning tool.completed',
    'error tool.failed',
    'info tool.failed',
    'debug tool.replayed',
  ]);
});
