// The whole way: the card's page, its bridge script and the main process, in the real browser.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, expect, test } from 'vitest';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { CalendarEvent } from '../../contracts/mail/calendar.ts';
import type { MeetingJoinResult } from '../../contracts/meetings/methods.ts';
import { MeetingRecordingError } from '../../contracts/meetings/recording-error.ts';
import { DEFAULT_MEETING_SETTINGS } from '../../contracts/product-api/settings/meeting-settings.ts';
import { en } from '../../shell/native-texts/en.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import { bundlePageScript } from '../../../platform/page-scripts.ts';
import type { HostPort, PowerPort } from '../../../platform/ports.ts';
import { driveWindow } from '../../../platform/testing/driver.ts';
import { openTestView } from '../../../platform/testing/window.ts';
import { createMeetingReminders, type MeetingReminders } from '../reminders.ts';
import { event } from './testing/events.ts';

const TEXT = en.meetings.reminder;
/**
 * 3725 seconds are 1 h, 2 min and 5 s. The tests leave the seconds open while the recording runs,
 * but expect exactly 1:02:05 once it is paused.
 */
const RECORDING = {
  kind: 'recording',
  meetingId: 'm1',
  eventId: null,
  missing: [],
  waiting: [],
  title: 'Lease',
  startedAt: '2026-10-14T10:00:00.000Z',
  elapsedSeconds: 3725,
  levels: { you: 0, meeting: 0 },
} as const;

/**
 * Window, page and bridge answer asynchronously, so what they show is polled for up to 40 s.
 */
const eventually = (read: () => unknown) => expect.poll(read, { timeout: 40_000 });
const inMinutes = (minutes: number) => Date.now() + minutes * 60_000;
const folder = mkdtempSync(path.join(tmpdir(), 'reminder-card-'));
const bridgeScriptPath = path.join(folder, 'bridge.js');
// The card window reads this file each time it opens, so it is built before the first test and
// removed after the last.
writeFileSync(
  bridgeScriptPath,
  await bundlePageScript(path.resolve(import.meta.dirname, '../../../bridge/meeting-reminder.ts')),
);
const here = openTestView({ '/index.html': '<h1>Product</h1>' });
/**
 * The product window of the test view is in the same list; being floating is what tells a card
 * from it.
 */
const cards = () => here.view.windows.all().filter(({ floating }) => floating);
/**
 * Looked up anew at each use, because a card's window is destroyed and another one opened within a
 * single test.
 */
const card = () => driveWindow(cards()[0] ?? expect.unreachable());
/**
 * With no card open the read throws, and the poll simply tries again until one appears.
 */
const shown = () => eventually(async () => card().evaluate('document.body.innerText'));
let reminders: MeetingReminders;

/**
 * Builds reminders with real windows and the real clock, but with timers that move only when a
 * test expires them. The service reads record, pause and join from the returned world at each
 * call, so a test can swap one while the card is open.
 */
function remindOf(...events: CalendarEvent[]) {
  const world = {
    scope: { accountId: 'mara', organizationId: 'northfold' } as LocalDataScope | null,
    timers: new ManualScheduler(),
    /** What the service was asked, the notices for the product window and the diagnostics. */
    log: [] as unknown[],
    // Reports the running recording before it answers, and the meetingId in the answer is what
    // makes the card take the start as a success.
    record: async (): Promise<MeetingJoinResult> => (reminders.setRecording(RECORDING), { meetingId: 'm1' }),
    pause: async () => reminders.setRecording({ ...RECORDING, kind: 'paused' }),
    join: async (id: string) => void world.log.push(`join ${id}`),
  };
  reminders = createMeetingReminders({
    desktop: {
      ...here.view.ports,
      host: { system: 'win32', packaged: true } as HostPort,
      power: { on: () => () => {} } as unknown as PowerPort,
    },
    bridgeScriptPath,
    now: Date.now,
    scheduler: world.timers,
    // With ten minutes' notice, events seven to nine minutes away are due at once, and no timer
    // has to expire before the card appears.
    settings: () => ({ ...DEFAULT_MEETING_SETTINGS, reminderMinutes: 10, onlyWithVideoLink: false }),
    scope: () => world.scope,
    // After a sign-out there are no events, so planning again cannot bring a reminder back.
    upcomingEvents: async () => (world.scope ? events : []),
    locale: () => 'en',
    text: () => TEXT,
    service: () => ({
      unavailableReason: () => null,
      join: (id) => world.join(id),
      joinAndRecord: () => world.record(),
      // This call and recordNow leave an entry in the log, while joinAndRecord leaves none.
      recordEvent: (id) => (world.log.push(`record ${id}`), world.record()),
      recordNow: (title) => (world.log.push(`record now ${title}`), world.record()),
      pause: () => world.pause(),
      resume: async () => reminders.setRecording(RECORDING),
      stop: async () => reminders.setRecording({ kind: 'idle' }),
      keepRecording: async () => void world.log.push('keep'),
    }),
    onNotice: (notice) => void world.log.push(notice),
    diagnostics: { record: (code) => void world.log.push(code) },
  });
  reminders.replan();
  return world;
}

afterEach(() => reminders.dispose());
afterAll(async () => {
  // The window closes before the folder with its script goes. The faults are compared last, so
  // they include those raised while closing.
  await here.close();
  rmSync(folder, { recursive: true });
  expect(here.faults).toEqual([]);
});

test('a member joins, records, is asked whether it has ended, and stops', async () => {
  // The markup in the title has to appear as literal text, which shows that the page does not read
  // it as HTML.
  const world = remindOf(event('lease', inMinutes(9), { title: '<b>Lease</b>' }));
  await shown().toMatch(/^<b>Lease<\/b>\s+in \d min[^]*· Zoom/);
  await card().click('button', 'Join');
  // Joining moves the focus to the Record button, so the Enter below starts the recording without
  // another click.
  await eventually(() => card().evaluate('document.activeElement.textContent')).toBe('Record');
  await card().press('Enter');
  await shown().toMatch(/Recording\s+1:02:\d\d/);

  await card().click('button', 'Close');
  await eventually(cards).toEqual([]);
  // The member has closed the card, but the recording goes on; the question whether the meeting
  // has ended must open a new window.
  reminders.setQuiet(true, inMinutes(1));
  await shown().toMatch(/Recording stops in \d+ s/);
  await card().click('button', 'Keep recording');
  await shown().not.toMatch(/Recording stops|Keep recording/);

  const { pause } = world;
  // The failed pause changes no state and sends no new view. It shows up only as a diagnostic code
  // in the log.
  world.pause = () => Promise.reject(new Error('The disk is full.'));
  await card().click('button', 'Pause');
  // Record was pressed after joining, so the service was asked for the event by its id and not to
  // join again.
  await eventually(() => world.log).toEqual([
    'join lease',
    'record lease',
    'keep',
    'meeting-recording-pause-failed',
  ]);
  // The view has not changed, and the buttons still come back.
  await eventually(() => card().evaluate(`document.querySelector('#pause').disabled`)).toBe(false);
  world.pause = pause;
  await card().click('button', 'Pause');
  await shown().toMatch(/Paused\s+1:02:05[^]*Resume/);
  await card().click('button', 'Stop');
  await eventually(cards).toEqual([]);
});

test('what concerns the running recording comes before a waiting reminder, which goes with its meeting', async () => {
  // The meeting starts in 15 s and ends in 20 s, short enough for the test to wait for its real
  // end.
  const endsAt = new Date(Date.now() + 20_000).toISOString();
  const world = remindOf(
    event('brief', Date.now() + 15_000, { endsAt }),
    event('lease', inMinutes(8)),
    event('next', inMinutes(9)),
  );
  reminders.setRecording(RECORDING);
  await shown().toContain('brief');
  // The question covers the reminder without using it up: once it is answered, the same reminder
  // is back. The same holds for showRecording and Close below.
  reminders.setQuiet(true, inMinutes(1));
  await shown().toMatch(/Recording stops in \d+ s/);
  await card().click('button', 'Keep recording');
  await shown().toContain('brief');
  expect(world.log).toEqual(['keep']);
  reminders.showRecording();
  await shown().toMatch(/Recording\s+1:02:\d\d/);
  await card().click('button', 'Close');

  await shown().toContain('brief');
  // The scheduler reads the real clock, so the end must really have passed before the timers are
  // expired by hand.
  await eventually(() => Date.now() > Date.parse(endsAt)).toBe(true);
  // Expires only the short timers, which belong to the brief meeting. The filter makes its list
  // first, so timers set during the loop are not touched.
  for (const delay of world.timers.delays.filter((one) => one <= 20_000)) await world.timers.expire(delay);
  await shown().toContain('lease');
  // The recording now belongs to the event whose reminder is showing, so that reminder goes and
  // the next one takes its place.
  reminders.setRecording({ ...RECORDING, eventId: 'lease', meetingId: 'm2' });
  await shown().toContain('next');
});

test('a meeting without a video link can be recorded, but not joined', async () => {
  // Without a link the view cannot be joined, and record falls back to recordNow with the title,
  // as the log shows. The pattern ends right after Snooze, so no further button may follow.
  const world = remindOf(event('Tasting', inMinutes(9), { videoUrl: null }));
  await shown().toMatch(/Tasting[^]*Record\s+Snooze$/);
  expect(await card().findAll('button', /^Join/)).toEqual([]);
  await card().click('button', 'Record');
  await shown().toMatch(/Recording\s+1:02:\d\d/);
  expect(world.log).toEqual(['record now Tasting']);
});

test('a recording that does not start says why, and can be tried again', async () => {
  const world = remindOf(event('lease', inMinutes(9)));
  await shown().toContain('lease');
  // The host is win32, hence the Windows text for the microphone. The two cases with the same text
  // are kept apart by another one, so the poll cannot pass on a notice left over from the round
  // before.
  for (const [record, notice] of [
    [async () => ({ unavailable: 'microphone_denied' }) as const, TEXT.microphoneDeniedWindows],
    [() => Promise.reject(new MeetingRecordingError('capture_failed')), TEXT.startFailed],
    [async () => ({ unavailable: 'screen_recording_denied' }) as const, TEXT.screenRecordingDenied],
    [() => Promise.reject(new Error('No browser.')), TEXT.startFailed],
  ] as const) {
    world.record = record;
    await card().click('button', 'Join and record');
    await shown().toContain(notice);
  }
  // The last error is not a MeetingRecordingError, so record throws it on: the product window gets
  // no notice, and the card records a failure code instead.
  expect(world.log).toEqual([
    { kind: 'unavailable', reason: 'microphone_denied' },
    { kind: 'failed', code: 'capture_failed' },
    { kind: 'unavailable', reason: 'screen_recording_denied' },
    'meeting-reminder-join_and_record-failed',
  ]);
});

test('a meeting that does not open can be joined again', async () => {
  const world = remindOf(event('lease', inMinutes(9)));
  const { join } = world;
  world.join = () => Promise.reject(new Error('No browser.'));
  await shown().toContain('lease');
  await card().click('button', 'Join');
  await shown().toContain(TEXT.joinFailed);
  world.join = join;
  await card().click('button', 'Join');
  await eventually(() => world.log).toEqual(['meeting-reminder-join-failed', 'join lease']);
  // A join that works also clears the notice of the failed one.
  await shown().not.toContain(TEXT.joinFailed);
});

// The events are given out of order, and the cards come by start time: 7, 8, then 9 minutes.
// Closing the window moves on to the next reminder just as Snooze does.
test('reminders take turns, and a sign-out drops the waiting and the snoozed ones', async () => {
  const world = remindOf(
    event('third', inMinutes(9)),
    event('first', inMinutes(7)),
    event('second', inMinutes(8)),
  );
  await shown().toContain('first');
  await card().click('button', 'Snooze');
  await shown().toContain('second');
  await cards()[0]?.requestClose();
  await shown().toContain('third');
  // The scope is still the same, so nothing may be dropped: the snoozed reminder keeps its timer
  // of 300,000 ms.
  reminders.scopeChanged();
  expect(world.timers.delays).toContain(300_000);

  // With the scope gone, both the open card and the timer of the snoozed reminder have to go.
  world.scope = null;
  reminders.scopeChanged();
  await eventually(cards).toEqual([]);
  expect(world.timers.delays).not.toContain(300_000);
});

test('the card stays on its page, and no other page gets an answer', async () => {
  const world = remindOf(event('lease', inMinutes(9)));
  await shown().toContain('lease');
  await card().evaluate(`location.href = 'https://example.invalid/'`);
  await eventually(() => world.log).toEqual(['meeting-reminder-navigation-denied']);

  // Gives the product page a way to call the card's channels directly, so the requests below come
  // from a page that is not the card's.
  const { window, driver } = here.open(`bridge.publish('ask', (...words) => bridge.ask(...words))`);
  await window.page.load('ostrel-app://renderer/index.html');
  // The second request names the reminder on show and a plain dismissal, yet gets the same
  // refusal, because the sender is checked first.
  for (const request of [`'meeting-reminder:load'`, `'meeting-reminder:action', 'lease', 'dismiss'`]) {
    const answer = await driver.evaluate(`ask(${request}).catch((error) => error.message)`);
    expect(answer).toBe('Untrusted meeting reminder sender.');
  }
});
