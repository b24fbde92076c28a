/*
 * Runs the hand-written automation parser against tables of accepted and refused values, then the
 * zod schemas for the output and the summary of a check. A refused value is mostly a valid base
 * object spread with one property changed, so the expected message points at that property. Since
 * parseTaskRecurrence stops at its first fault, the messages also pin the order in which it tests
 * things. The zod schemas report a list of issues instead, so their tests look at messages or at
 * how many there are.
 */
import { describe, expect, test } from 'vitest';
import { AutomationCheckOutputSchema, AutomationCheckSummarySchema } from './check.ts';
import { cronField, parseTaskRecurrence, parseTaskRecurrenceSchedule } from './recurrence.ts';

const cron = (expression: string) => ({ kind: 'cron', expression });
const weekly = { kind: 'weekly', every: 2, days: [3, 1], time: '09:30' };
const monthly = { kind: 'monthly', days: [31, 1], time: '00:00' };

// A row with one element expects its input back unchanged, through the default of the second
// parameter. The padded cron row gives its own result, with runs of spaces reduced to one.
test.each([
  [{ kind: 'after_meeting' }],
  [cron('*/15 * * * *')],
  [cron('30 9 * * 1-5')],
  [cron('  0   9 1,15 */2 0-7/2 '), cron('0 9 1,15 */2 0-7/2')],
  [weekly],
  [monthly],
])('the schedule %j', (schedule, expected: unknown = schedule) => {
  expect(parseTaskRecurrenceSchedule(schedule)).toEqual(expected);
});

const FIELDS = 'Invalid recurrence fields';
const NUMBER = 'Invalid recurrence number';
const OFTEN = 'Minimum recurrence is 15 minutes';
test.each([
  [cron('*/10 * * * *'), OFTEN],
  [cron('0,5 9 * * *'), OFTEN],
  [cron('*/14 * * * *'), OFTEN],
  [cron('0 9 * *'), 'Use five cron fields'],
  [cron('60 * * * *'), NUMBER],
  [cron('10-5 * * * *'), NUMBER],
  [cron('*/0 * * * *'), NUMBER],
  [cron('0 9 * * MON'), 'Invalid cron field'],
  [cron('1,,2 9 * * *'), 'Invalid cron field'],
  [cron(`0 9 * * ${' '.repeat(128)}1`), 'Invalid cron expression'],
  [{ ...weekly, every: undefined, days: [1, 1] }, 'Duplicate recurrence day'],
  [{ kind: 'weekly', days: [1], time: '09:30' }, FIELDS],
  [{ ...weekly, days: [8] }, NUMBER],
  [{ ...weekly, days: [] }, 'Select recurrence days'],
  [{ ...weekly, every: '1' }, NUMBER],
  [{ ...monthly, every: 1 }, FIELDS],
  [{ ...monthly, time: '24:00' }, 'Invalid recurrence time'],
  [{ kind: 'constructor' }, 'Invalid recurrence kind'],
])('no schedule: %j', (schedule, message) => {
  // An error instance is compared by its whole message, while a plain string, as used for
  // automations below, may match just a part.
  expect(() => parseTaskRecurrenceSchedule(schedule)).toThrow(new TypeError(message));
});

test('a single cron number with a step runs to the upper bound', () => {
  // The item 5/20 gives 5, 25 and 45, and the lone 7 is merged in ascending order.
  expect(cronField('5/20,7', 0, 59)).toEqual([5, 7, 25, 45]);
});

describe('an automation', () => {
  const automation = {
    id: 'a',
    templateBranchId: 'branch',
    templateKind: 'task_template',
    anchorDate: '2026-03-01',
    effectiveAt: '2026-03-01T00:00:00.123456+00:00',
    templateSnapshot: { branch: { id: 'branch', revision: 1 }, content: {} },
    title: 'Weekly report',
    ownerId: 'me',
    reviewerId: null,
    revision: 1,
    active: true,
    schedule: cron(' 0 9 * * 1'),
    timeZone: 'Europe/Lisbon',
    nextRunAt: null,
    dueAfterDays: null,
    dueDayKind: 'business',
  };
  const check = {
    mode: 'batch',
    onFailure: 'skip',
    startFrom: '2026-03-01',
    lookbackDays: 7,
    tools: [],
    consecutiveFailures: 0,
    lastOutcome: null,
    lastRunAt: null,
  };
  const approval = {
    state: 'waiting',
    fingerprint: 'a'.repeat(64),
    runsFrom: null,
    automatic: false,
    setUpByName: null,
  };

  test('comes back whole, with its schedule in normal form', () => {
    const whole = { ...automation, projectId: 'p', check, approval };
    expect(parseTaskRecurrence(whole)).toEqual({ ...whole, schedule: cron('0 9 * * 1') });
    expect(parseTaskRecurrence(automation)).not.toHaveProperty('check');
  });

  // The text is 400,000 characters, far below the snapshot limit, so the refusal comes from the
  // nesting: JSON.stringify throws on it and the length counts as infinite.
  const deep = JSON.parse(`${'['.repeat(200_000)}${']'.repeat(200_000)}`) as unknown;
  // One row adds an unknown key and the next drops nextRunAt: a field that may be null must still
  // be present.
  const { nextRunAt, ...withoutNextRun } = automation;
  test.each([
    [{ ...automation, extra: nextRunAt }, FIELDS],
    [withoutNextRun, FIELDS],
    [{ ...automation, projectId: null }, 'Invalid automation project'],
    [{ ...automation, check: { ...check, lookbackDays: 0 } }, NUMBER],
    [{ ...automation, check: { ...check, lastOutcome: 'started' } }, 'Invalid automation check'],
    [
      { ...automation, approval: { ...approval, fingerprint: 'A'.repeat(64) } },
      'Invalid automation approval',
    ],
    [{ ...automation, title: '' }, 'Invalid recurrence identity'],
    [{ ...automation, templateBranchId: 'other' }, 'Template snapshot identity mismatch'],
    [
      { ...automation, templateSnapshot: { ...automation.templateSnapshot, content: { deep } } },
      'Template snapshot too large',
    ],
    [{ ...automation, anchorDate: '2026-02-30' }, 'Invalid automation dates'],
    [{ ...automation, effectiveAt: 'May 5' }, 'Invalid automation dates'],
    [{ ...automation, active: 'true' }, 'Invalid recurrence state'],
    [{ ...automation, revision: 0 }, NUMBER],
    [{ ...automation, dueAfterDays: 3651 }, NUMBER],
    [{ ...automation, timeZone: 'Mars/Base' }, 'Invalid time zone specified: Mars/Base'],
  ])('is refused: %#, %s', (value, message) => {
    expect(() => parseTaskRecurrence(value)).toThrow(message);
  });
});

describe('what a check script returns', () => {
  const item = { key: 'mail-1', at: '2026-03-01' };
  // Gives undefined when the output is accepted, otherwise the message of each issue.
  const issues = (output: unknown) =>
    AutomationCheckOutputSchema.safeParse(output).error?.issues.map((issue) => issue.message);

  test('is accepted within its bounds', () => {
    // Exactly at the limit: é takes two bytes in UTF-8, so 4095 of them and two quotes make 8192
    // bytes. One more é makes 8194.
    const full = { ...item, at: '2026-03-01T09:00:00+01:00', data: 'é'.repeat(4095) };
    expect(issues({ items: [item, full], processed: ['old'], cursor: null })).toBeUndefined();
  });

  const cyclic: Record<string, unknown> = {};
  cyclic['self'] = cyclic;
  test.each([
    [{ items: [{ ...item, data: 'é'.repeat(4096) }] }, "Each item's data must stay under 8192 bytes."],
    [{ items: [], cursor: 'x'.repeat(8191) }, 'The cursor must stay under 8192 bytes.'],
    [{ items: [{ ...item, data: cyclic }] }, 'Expected a JSON value.'],
    [{ items: [], cursor: { when: new Date(0) } }, 'Expected a JSON value.'],
  ])('is refused beyond them: %#', (output, message) => {
    expect(issues(output)).toContain(message);
  });

  test.each([
    [{ items: [{ ...item, at: '2026-03-01T09:00:00' }] }],
    [{ items: Array.from({ length: 201 }, () => item) }],
    [{ items: [], processed: Array.from({ length: 5001 }, () => 'x') }],
    [{ items: [], other: 1 }],
  ])('is refused as a whole: %#', (output) => {
    // A list that is too long gives one issue for the list, not one for each element.
    expect(issues(output)).toHaveLength(1);
  });
});

test('other members never see the script of a check', () => {
  const summary = {
    automationId: '0190aaaa-bbbb-7ccc-8ddd-eeeeffff0001',
    revision: 1,
    check: { tools: [], mode: 'batch', onFailure: 'run', startFrom: '2026-03-01T00:00:00Z', lookbackDays: 1 },
    consecutiveFailures: 0,
    lastRun: null,
  };
  expect(AutomationCheckSummarySchema.safeParse(summary).success).toBe(true);
  // The strict object refuses an unknown key instead of dropping it, so a summary that carries a
  // script fails to parse.
  const leaking = { ...summary, check: { ...summary.check, script: 'run()' } };
  expect(AutomationCheckSummarySchema.safeParse(leaking).success).toBe(false);
});
