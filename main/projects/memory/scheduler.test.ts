/*
 * Checks when a pass falls due and how the scheduler carries it out, without waiting out real
 * delays. The first tests call the schedule functions directly with fixed instants. The later ones
 * go through `friday`, which puts a real scheduler on a clock moved by hand, a set of captured
 * timers and two switches for the engine and agent runs. They start the scheduler, let it come to
 * rest on a timer or a log entry, and then compare the projects worked on or the saved state.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { wallInstant } from '../../contracts/values/wall-time.ts';
import { ACME, MARA, OTHER } from '../../harness-state/testing/device.ts';
import { memoryPass } from '../testing/memory.ts';
import type { MemoryJobs } from './jobs.ts';
import { nextSlot, readProjectMemoryState, type ScheduleState } from './schedule.ts';
import { ProjectMemoryScheduler } from './scheduler.ts';

const FRESH: ScheduleState = { lastRunDate: null, digestedUntil: {}, retry: null };
/**
 * Keeps month to minute: 2026-03-27T08:40:00.000Z becomes "03-27T08:40".
 */
const utc = (instant: number) => new Date(instant).toISOString().slice(5, 16);
const retry = (failures: number, time: string) => ({
  retry: { date: '2026-03-27', failures, after: `2026-03-27T${time}Z` },
});

// Friday, 27 March 2026, in Berlin: the clocks go forward on Sunday. The planned minute is 09:40.
test.each([
  ['07:00', {}, '03-27T08:40'],
  ['16:59', {}, '03-27T08:40'],
  ['17:00', {}, '03-30T07:40'],
  ['10:00', { lastRunDate: '2026-03-27' }, '03-30T07:40'],
  ['10:00', retry(2, '11:00'), '03-27T11:00'],
  ['10:00', retry(3, '11:00'), '03-30T07:40'],
  ['16:45', retry(1, '17:15'), '03-30T07:40'],
])('at %s UTC with %j the next slot is %s', (time, state, slot) => {
  // 09:40 in Berlin is 08:40 UTC on this Friday but 07:40 UTC on Monday, in summer time. The
  // window closes at 18:00 local time, 17:00 UTC on Friday, so a look at exactly that instant goes
  // on to Monday, and so does a retry set for 17:15.
  expect(
    utc(nextSlot({ ...FRESH, ...state }, Date.parse(`2026-03-27T${time}Z`), 'Europe/Berlin', () => 40)),
  ).toBe(slot);
});

// Minute 150 of the day is 02:30. Berlin skips that time in March, and the result is the instant
// of the change; in October it comes twice, and the earlier one, still at UTC+2, counts.
test.each([
  ['2026-03-29', 'Europe/Berlin', '03-29T01:00'],
  ['2026-10-25', 'Europe/Berlin', '10-25T00:30'],
  ['2026-03-29', 'America/St_Johns', '03-29T05:00'],
])('02:30 on %s in %s is %s UTC', (day, zone, instant) => {
  expect(utc(wallInstant(day, 150, zone))).toBe(instant);
});

test('a damaged schedule loses only what is damaged', () => {
  const { device } = memoryPass();
  const until = '2026-03-27T10:00:00.000Z';
  const digestedUntil = { good: until, 'a/b': until, bad: 'soon' };
  // Each field breaks in its own way: a number for a date, a project ID with a slash, a time that
  // does not parse, and a failure count below the minimum of 1.
  device.plant('project-memory', 'schedule', 1, { lastRunDate: 7, digestedUntil, ...retry(0, '11:00') });
  expect(readProjectMemoryState(device.access ?? expect.unreachable())).toEqual({
    ...FRESH,
    digestedUntil: { good: until },
  });
});

/** Two projects on a Friday at 10:00, when the pass is due. A project's work begins with asking for its chats. */
function friday(work: (projectId: string) => unknown = () => undefined) {
  const worked: string[] = [];
  const chats: MemoryJobs['chats'] = async (_scope, projectId) => {
    // `time` is declared further down, which works because this runs only once the scheduler has
    // started. The slice drops the month, leaving "01T10:00 one".
    worked.push(`${utc(time.now).slice(3)} ${projectId}`);
    await work(projectId);
    return [];
  };
  const { device, pass, time, project } = memoryPass({ chats });
  time.now = Date.parse('2026-05-01T10:00Z');
  const gates = { ready: true, busy: false };
  const log: DiagnosticRequest[] = [];
  const timers = new Set<{ readonly at: number; readonly callback: () => void }>();
  const scheduler = new ProjectMemoryScheduler({
    ...pass,
    // Read anew on each call, so a sign-in during a test reaches the running scheduler.
    access: () => device.access,
    subscribe: device.session.subscribe,
    ready: () => gates.ready,
    busy: () => gates.busy,
    projects: async () => ['one', 'two'].map((id) => ({ ...project, id })),
    record: (event) => void log.push(event),
    clock: {
      ...pass.clock,
      schedule(delay, callback) {
        const timer = { at: time.now + delay, callback };
        timers.add(timer);
        return () => void timers.delete(timer);
      },
    },
  });
  onTestFinished(() => scheduler.stop());
  // No timer is set while a pass runs, so the presence of one means that the scheduler has
  // finished its work and planned the next look.
  const resting = () => vi.waitUntil(() => timers.values().next().value, { timeout: 20_000 });
  const nextLook = async () => {
    const timer = await resting();
    timers.delete(timer);
    // The clock has to move before the callback runs, or the scheduler would find the slot still
    // ahead and set the timer again.
    time.now = timer.at;
    timer.callback();
    await resting();
  };
  return { device, gates, log, worked, scheduler, resting, nextLook };
}

test('a failing project is tried three times, the other once, and Monday starts afresh', async () => {
  const { scheduler, worked, nextLook } = friday((id) => id === 'two' && Promise.reject(new Error('No.')));
  scheduler.start();
  // The looks are at 10:30, at 11:30 after the doubled delay, and on Monday, because three
  // failures use up Friday.
  for (let look = 0; look < 3; look += 1) await nextLook();
  expect(worked).toEqual([
    '01T10:00 one',
    '01T10:00 two',
    '01T10:30 two',
    '01T11:30 two',
    '04T09:00 one',
    '04T09:00 two',
  ]);
});

test('the pass waits for the engine, yields to an agent’s run, and goes on where it stopped', async () => {
  // Working on "one" makes the agent busy, so the pass stops before "two" and looks again 15
  // minutes later.
  const { scheduler, worked, gates, resting, nextLook, device } = friday((id) => (gates.busy = id === 'one'));
  gates.ready = false;
  scheduler.start();
  gates.ready = true;
  expect(worked).toEqual([]);
  scheduler.wake();
  await resting();
  gates.busy = false;
  await nextLook();
  expect(worked).toEqual(['01T10:00 one', '01T10:15 two']);
  expect(readProjectMemoryState(device.access ?? expect.unreachable())).toEqual({
    lastRunDate: '2026-05-01',
    digestedUntil: { one: '2026-05-01T10:00:00.000Z', two: '2026-05-01T10:15:00.000Z' },
    retry: null,
  });
});

test('a change of organization ends the pass, and nothing of it is saved for the new one', async () => {
  const { scheduler, worked, gates, log, device } = friday(() => {
    // With the engine not ready, the new organization's own pass can't start. It would otherwise
    // save a state and hide what the check below is looking for.
    gates.ready = false;
    device.signIn(MARA, OTHER);
  });
  scheduler.start();
  await expect.poll(() => log.map(({ code }) => code)).toContain('wait.started');
  expect(worked).toEqual(['01T10:00 one']);
  for (const organizationId of [OTHER, ACME]) {
    device.signIn(MARA, organizationId);
    expect(readProjectMemoryState(device.access ?? expect.unreachable())).toEqual(FRESH);
  }
});
