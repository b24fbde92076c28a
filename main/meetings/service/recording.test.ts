/*
 * Drives the meetings service from request to transcript with a harness whose calendar, capturing
 * page, timers and permissions the tests control. A test starts a recording, feeds chunks and
 * reports as the page would, then checks the commands sent to the page, the state and list that
 * the service shows, and the audio left on disk. With `world.pageAnswers` off the page stays
 * silent, so the test sends the reports or expires the timers itself. Where transcripts are read
 * after a stop, `settled()` comes first, because a stop only queues the transcription.
 */
import { readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { MeetingCaptureReport } from '../../contracts/ipc/meeting-capture.ts';
import { parseMeetingRecord } from '../../contracts/meetings/records.ts';
import { listMeetingAudio, MeetingAudioFileWriter, meetingAudioPath } from '../recording/audio-files.ts';
import { JONAS, MARA, meetingsHarness, SECOND } from '../testing/harness.ts';
import type { MeetingEvent } from './options.ts';
import { MEETING_CAPTURE_START_TIMEOUT_MS, MEETING_CAPTURE_STOP_TIMEOUT_MS } from './recorder.ts';

const EVENT: MeetingEvent = {
  id: 'evt_1',
  title: 'Review',
  endsAt: '2026-03-01T11:00:00.000Z',
  allDay: false,
  videoUrl: 'https://meet.example/abc',
  attendees: [],
};
/**
 * Any id other than `EVENT.id` finds nothing, and `changes` lets a test spoil one field of an
 * otherwise joinable event.
 */
const withEvent = (changes: Partial<MeetingEvent> = {}) =>
  meetingsHarness({ findEvent: async (id) => (id === EVENT.id ? { ...EVENT, ...changes } : null) });

test('a recording goes through pause and stop to a transcript, and its audio is deleted', async () => {
  const { service, seen, audioRoot, begin, speak, settled, words } = await meetingsHarness();
  const states: string[] = [];
  service.onStateChange((state) =>
    states.push(state.kind === 'idle' ? 'idle' : `${state.kind} ${state.title}`),
  );
  const id = await begin('   ');
  speak(id, 1);
  await service.pause();
  expect(service.list(5)).toMatchObject([{ status: 'paused' }]);
  service.rename(id, ' Prices ');
  await service.resume();
  // Both calls must share one stop: the page gets a single 'stop' command and the meeting is
  // followed up once.
  await Promise.all([service.stop(), service.stop()]);
  await settled();

  // The same state may be reported repeatedly, so the Set keeps the first of each in order. The
  // blank title has become 'Meeting', and ' Prices ' has lost its spaces.
  expect([...new Set(states)]).toEqual([
    'recording Meeting',
    'paused Meeting',
    'paused Prices',
    'recording Prices',
    'idle',
  ]);
  expect(seen.commands.map(({ kind }) => kind)).toEqual(['start', 'pause', 'resume', 'stop']);
  expect(words(id)).toEqual(['you-0']);
  expect(seen.followedUp).toEqual([id]);
  expect(await listMeetingAudio(audioRoot)).toEqual([]);
  await expect(service.writeSummary(id)).rejects.toThrow('The meeting summary did not start');
});

test('of two requests at once, one records and opens the link', async () => {
  const { service, seen } = await withEvent();
  // The recorder takes its meeting id before its first await, so the second request finds it
  // occupied although the first has not started capturing yet.
  expect(await Promise.all([service.joinAndRecord(EVENT.id), service.joinAndRecord(EVENT.id)])).toEqual([
    { meetingId: expect.any(String) },
    { unavailable: 'already_recording' },
  ]);
  expect(seen.opened).toEqual([EVENT.videoUrl]);
});

test('an event with a longer title and more guests than a meeting holds is recorded', async () => {
  const attendees = Array.from({ length: 600 }, () => ({ name: 'n'.repeat(600), address: 'a@b.example' }));
  const { service } = await withEvent({ title: 'x'.repeat(2000), attendees });
  await service.recordEvent(EVENT.id);
  // Parsing the listed record checks that what was stored fits the record contract; the title is
  // cut from 2000 to 1000 characters instead of being refused.
  expect(service.list(1).map(parseMeetingRecord)).toMatchObject([{ title: 'x'.repeat(1000) }]);
});

// The first row fails on the id although its link is good. The other two find the event, but plain
// http and a link that carries a user name do not count as video links.
test.each([
  ['evt_2', EVENT.videoUrl, 'event_not_found'],
  [EVENT.id, 'http://meet.example/abc', 'no_video_link'],
  [EVENT.id, 'https://user@meet.example/abc', 'no_video_link'],
])('event %s with link %s is refused as %s', async (eventId, videoUrl, code) => {
  const { service, seen } = await withEvent({ videoUrl });
  await expect(service.joinAndRecord(eventId)).rejects.toMatchObject({ code });
  expect(seen.opened).toEqual([]);
});

test('a meeting is neither joined nor recorded for a member who came while the calendar was read', async () => {
  const calendar = Promise.withResolvers<MeetingEvent>();
  const { service, seen, world } = await meetingsHarness({ findEvent: () => calendar.promise });
  // Both requests begin under the first member and wait for the calendar. The scope changes before
  // it answers, so the check has to be made again after the read, not only on entry.
  const joining = [service.joinAndRecord(EVENT.id), service.join(EVENT.id)];
  world.scope = JONAS;
  calendar.resolve(EVENT);
  expect(await Promise.allSettled(joining)).toMatchObject([
    { reason: { code: 'event_not_found' } },
    { reason: { code: 'event_not_found' } },
  ]);
  expect([seen.opened, service.list(5)]).toEqual([[], []]);
});

test('one blocked source still records; two do not, and open the settings', async () => {
  const { service, seen, world } = await meetingsHarness();
  world.microphone = 'denied';
  // One denied source is no reason to refuse, since the other can still be recorded. Once both are
  // blocked, the microphone is the one reported.
  expect(service.unavailableReason()).toBeNull();
  world.screen = 'restricted';
  expect(await service.recordNow('')).toEqual({ unavailable: 'microphone_denied' });
  expect(seen.permissions).toEqual(['microphone_denied']);
});

// A timeout leaves the page possibly still waiting for a permission, so it is also sent a 'stop'.
// A reported failure needs none. Only a denial returns a value; the other two reject.
test.each([
  ['timeout', { code: 'capture_failed' }, ['start', 'stop']],
  ['capture_failed', { code: 'capture_failed' }, ['start']],
  ['system_audio_denied', { unavailable: 'screen_recording_denied' }, ['start']],
] as const)('a start that ends in %s leaves nothing behind', async (reason, outcome, commands) => {
  const { service, scheduler, seen, world, audioRoot } = await meetingsHarness();
  world.pageAnswers = false;
  // Turning a rejection into a value lets one assertion cover both the thrown and the returned
  // outcomes.
  const starting = service.recordNow('').catch((error: unknown) => error);
  // The start command goes out only after the meeting is stored and both audio sinks are open, so
  // from here on there is something to clean up.
  const { meetingId } = await vi.waitUntil(() => seen.commands[0], { timeout: 20_000 });
  expect(service.captureStartPending()).toBe(true);
  if (reason === 'timeout') {
    // The first timer of this length is the session's quiet timer.
    await scheduler.expire(MEETING_CAPTURE_START_TIMEOUT_MS);
    await scheduler.expire(MEETING_CAPTURE_START_TIMEOUT_MS);
  } else service.acceptReport({ kind: 'failed', meetingId, reason });
  expect(await starting).toMatchObject(outcome);
  expect(seen.commands.map(({ kind }) => kind)).toEqual(commands);
  expect([service.list(5), await listMeetingAudio(audioRoot), service.unavailableReason()]).toEqual([
    [],
    [],
    null,
  ]);
});

test('a stop takes the last chunks, and goes on without the page’s report', async () => {
  const { service, scheduler, world, begin, speak, settled, words } = await meetingsHarness();
  const id = await begin();
  world.pageAnswers = false;
  const stopping = service.stop();
  // The session stays in place until the page reports the stop or the wait runs out, so a chunk
  // sent in between still reaches the file.
  speak(id, 1);
  // The meeting id is held until the files are closed, which keeps a new recording out during the
  // stop.
  expect(await service.recordNow('')).toEqual({ unavailable: 'already_recording' });
  await scheduler.expire(MEETING_CAPTURE_STOP_TIMEOUT_MS);
  await stopping;
  await settled();
  expect(words(id)).toEqual(['you-0']);
});

test('late, interrupted and lost audio is filled with silence, so both sources keep one timeline', async () => {
  const { service, seen, world, audioRoot } = await meetingsHarness();
  world.pageAnswers = false;
  const starting = service.recordNow('');
  const { meetingId } = await vi.waitUntil(() => seen.commands[0], { timeout: 20_000 });
  const source = 'meeting';
  const chunk = (sequence: number) =>
    service.acceptChunk({ meetingId, source, sequence, pcm: SECOND, level: 1 });
  const report = (said: MeetingCaptureReport) => service.acceptReport(said);
  // The sources are set while this report is handled, before `starting` resolves, so the next line
  // already meets a waiting source and its chunk leaves no trace in the file.
  report({ kind: 'started', meetingId, missing: [], denied: [], waiting: [source] });
  chunk(0);
  report({ kind: 'joined', meetingId, source, offsetSamples: 48_000 });
  // The last number must neither fill the file with silence up to it nor move the sequence on,
  // because chunk 3 is still taken afterwards.
  for (const sequence of [0, 0, 2, 1, 1_000_000]) chunk(sequence);
  report({ kind: 'interrupted', meetingId, source });
  report({ kind: 'restored', meetingId, source, offsetSamples: 112_000 });
  chunk(3);
  await starting;
  // Closes the files without queueing a transcription, so the audio is still there to be read.
  await service.dispose();

  const file = readFileSync(meetingAudioPath(audioRoot, meetingId, source));
  const seconds = Array.from({ length: file.length / SECOND.length }, (_, index) =>
    file.subarray(index * SECOND.length, (index + 1) * SECOND.length).equals(SECOND) ? '#' : '.',
  );
  // At 16,000 samples a second, the join at 48,000 gives three silent seconds before chunk 0. The
  // repeated 0 is dropped, the jump to 2 leaves one silent second for the missing 1, and 1 then
  // comes too late. That makes six seconds, so the restore at 112,000, second 7, adds one more
  // silence before chunk 3.
  expect(seconds.join('')).toBe('...#.#.#');
  expect(seen.codes).toContain('meeting-capture-chunks-lost-meeting');
});

test('an unplugged headset ends the recording only when nothing else is left to record', async () => {
  const { service, seen, begin } = await meetingsHarness();
  const meetingId = await begin();
  const unplug = (source: 'you' | 'meeting') => {
    service.acceptReport({ kind: 'interrupted', meetingId, source });
    // The page opens the computer's audio again without a click.
    expect(service.captureStartPending()).toBe(true);
    service.acceptReport({ kind: 'ended', meetingId, source });
  };
  unplug('you');
  expect(service.currentState()).toMatchObject({ kind: 'recording', missing: ['you'] });
  expect([service.captureStartPending(), seen.brokenOff]).toEqual([false, 0]);
  unplug('meeting');
  // Losing the last source has already begun a stop; this call joins it, so the state can be
  // checked once it is done.
  await service.stop();
  expect([service.currentState().kind, seen.brokenOff]).toEqual(['idle', 1]);
});

test('a failed write ends the recording, and what reached the disk is transcribed', async () => {
  let failure: Error | null = null;
  const { service, seen, begin, speak, settled, words } = await meetingsHarness({
    async openSink(...file) {
      // The getter reads the variable at each access, so the test can make the open writers of
      // both sources fail in the middle of a recording.
      return Object.defineProperty(await MeetingAudioFileWriter.open(...file), 'failure', {
        get: () => failure,
      });
    },
  });
  const id = await begin();
  speak(id, 1);
  failure = new Error('ENOSPC');
  // The failure is noticed after this chunk is handed over, and breaks the recording off through
  // the normal stop, which still transcribes the earlier audio.
  speak(id, 2);
  await settled();
  expect([service.currentState().kind, words(id)]).toEqual(['idle', ['you-0']]);
  expect(seen.codes).toEqual(['meeting-audio-write-failed']);
  expect(seen.brokenOff).toBe(1);
});

test('a member neither sees nor changes a colleague’s meetings', async () => {
  const { service, world, record } = await meetingsHarness();
  const id = await record(1);
  world.scope = JONAS;
  const notFound = { code: 'event_not_found' };
  expect(() => service.rename(id, 'Mine')).toThrow(expect.objectContaining(notFound));
  await expect(service.writeSummary(id)).rejects.toMatchObject(notFound);
  await expect(service.retryTranscription(id)).rejects.toMatchObject(notFound);
  expect([service.list(5), service.pendingSummaries()]).toEqual([[], []]);
  expect([service.meeting(JONAS, id), service.readTranscript(JONAS, id)]).toEqual([null, null]);
  expect(service.storageSummary()).toEqual({ meetings: 0, bytes: 0 });
  expect(await service.deleteAll()).toEqual({ deleted: 0 });
  // Read with the owner's scope after the colleague's `deleteAll`, this shows that the meeting was
  // hidden from him and not deleted.
  expect(service.readTranscript(MARA, id)).toHaveLength(1);
});
