/*
 * Drives the meetings service through a harness and checks what becomes of a recording when its
 * transcription is cut off, fails or cannot run. Several tests open a second harness on the same
 * folder, which plays the part of a restart. Batches are named by source and index, such as
 * `you-1`, so the lists of words show which were transcribed and which were skipped.
 */
import { mkdirSync, utimesSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { AUDIO_BATCH_SECONDS as BATCH, AUDIO_OVERLAP_SECONDS as OVERLAP } from '../../contracts/media/wav.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import { listMeetingAudio, meetingAudioPath } from '../recording/audio-files.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { JONAS, MARA, meetingsHarness } from '../testing/harness.ts';
import { MEETING_TRANSCRIPTION_MAX_STALLS } from './queue.ts';

type Harness = Awaited<ReturnType<typeof meetingsHarness>>;

/**
 * Waits until the work has settled, because `retryTranscription` only queues the pass.
 */
async function retry({ service, settled }: Harness, meetingId: string): Promise<void> {
  await service.retryTranscription(meetingId);
  await settled();
}

/**
 * Replaces the current `onBatch`, so a later call overrides an earlier pattern.
 */
function failBatches({ world }: Harness, pattern: RegExp, error = new Error('The program crashed.')): void {
  world.onBatch = (batch) => {
    if (pattern.test(batch)) throw error;
  };
}

test('after a crash the meeting ends with its last write, and goes on after its saved batches', async () => {
  const before = await meetingsHarness();
  // Three days back, so an end taken from the clock of the restart would clearly differ from the
  // last write.
  before.world.now = Date.now() - 3 * DAY_MS;
  const id = await before.begin();
  // Enough for one complete batch and a rest: batch 0 is saved during the recording, and batch 1
  // is left for the restart.
  before.speak(id, BATCH + OVERLAP + 2);
  await vi.waitUntil(() => before.store.transcriptionBatches(id).length > 0, { timeout: 20_000 });
  await before.service.dispose();
  // Rounded up to a whole second so that the file time reads back exactly, and 67 seconds later so
  // that it lies after the recording's start.
  const lastWrite = new Date(Math.ceil(before.world.now / 1000) * 1000 + 67_000);
  for (const source of ['you', 'meeting'] as const) {
    utimesSync(meetingAudioPath(before.audioRoot, id, source), lastWrite, lastWrite);
  }
  // A folder that no meeting owns; the restart has to remove it.
  mkdirSync(path.join(before.audioRoot, 'left-over'));

  const after = await meetingsHarness({}, before.folder);
  await after.settled();
  // Batch 0 was saved before the crash, so the second run sends only batch 1 to the transcriber.
  expect(after.seen.batches).toEqual(['you-1']);
  expect(after.words(id)).toEqual(['you-0', 'you-1']);
  expect(after.store.get(id)?.endedAt).toBe(lastWrite.toISOString());
  expect(await listMeetingAudio(after.audioRoot)).toEqual([]);
});

test('audio stays when the list of meetings that could name its owner was damaged', async () => {
  const folder = testFolder({ 'durable/meetings.sqlite3': 'x'.repeat(8192), 'audio/lost/you.pcm': 'speech' });
  // The second start reports no damage any more and still keeps the folder, so the loss has to be
  // remembered from one start to the next.
  for (const codes of [['meetings-store-damaged'], []]) {
    const { audioRoot, seen } = await meetingsHarness({}, folder);
    expect([seen.codes, await listMeetingAudio(audioRoot)]).toEqual([codes, ['lost']]);
  }
});

test.each<[string, (harness: Harness) => unknown]>([
  ['a missing model', ({ world }) => (world.hasModel = false)],
  ['a program that fails on every batch', (harness) => failBatches(harness, /./)],
  [
    'a disk that fills up before the last batch',
    (harness) => {
      // The code sits on the cause, not on the error itself, so the check for a full disk has to
      // look inside.
      const cause = Object.assign(new Error('write'), { code: 'ENOSPC' });
      failBatches(harness, /-1/, new Error('failed', { cause }));
    },
  ],
  [
    'a locked database',
    ({ store }) =>
      vi.spyOn(store, 'saveTranscriptionBatch').mockImplementationOnce(() => {
        // Fails a single save; the retry then reaches the real method.
        throw new Error('database is locked');
      }),
  ],
])('%s keeps the audio, and a retry transcribes all of it', async (_name, cause) => {
  const harness = await meetingsHarness();
  cause(harness);
  const id = await harness.record(BATCH + 2);
  expect(harness.store.get(id)?.status).toBe('transcribing');
  Object.assign(harness.world, { hasModel: true, onBatch: () => undefined });
  await retry(harness, id);
  expect(harness.words(id)).toEqual(['you-0', 'you-1']);
});

test('a recording outlasts a speech program that cannot run, and is transcribed whole once it can', async () => {
  const before = await meetingsHarness();
  const id = await before.begin();
  before.speak(id, BATCH + OVERLAP);
  await vi.waitUntil(() => before.store.transcriptionBatches(id).length > 0, { timeout: 20_000 });
  failBatches(before, /./);
  // Brings the recording to 600 seconds in all, of which only the first part was transcribed live.
  before.speak(id, 600 - BATCH - OVERLAP);
  await before.service.stop();
  await before.settled();
  const broken = { transcribe: () => Promise.reject(new Error('The program cannot run.')) };
  // Five starts with one retry each make ten failed passes, far more than the limit of stalls, and
  // the count must still be 0.
  for (let start = 0; start < 5; start += 1) {
    const later = await meetingsHarness({ transcriber: broken }, before.folder);
    await later.settled();
    await retry(later, id);
    expect(later.store.get(id)).toMatchObject({ status: 'transcribing', transcriptionStalls: 0 });
    await later.service.dispose();
  }
  const repaired = await meetingsHarness({}, before.folder);
  await repaired.settled();
  expect(repaired.words(id)).toEqual(
    Array.from({ length: Math.ceil(600 / BATCH) }, (_, index) => `you-${index}`),
  );
});

test.each([
  [/-[123]/, { status: 'transcribed' }, ['you-0', 'you-4']],
  [/-[1-4]/, { status: 'transcribed' }, ['you-0']],
])('the last try skips the stuck batches %s and goes on to the end', async (stuck, outcome, words) => {
  const harness = await meetingsHarness();
  failBatches(harness, stuck);
  // Makes five batches, 0 to 4. In the first row batch 4 still gets through after three stuck
  // ones; in the second only batch 0 has words.
  const id = await harness.record(4 * BATCH + 2);
  // With a limit of 3, the pass after the recording leaves one stall and the first retry two. The
  // second retry is the last try, which skips what is stuck.
  for (let stalls = 1; stalls < MEETING_TRANSCRIPTION_MAX_STALLS; stalls += 1) {
    expect(harness.store.get(id)).toMatchObject({ status: 'transcribing', transcriptionStalls: stalls });
    await retry(harness, id);
  }
  expect(harness.store.get(id)).toMatchObject(outcome);
  expect(harness.words(id)).toEqual(words);
});

test('a quit during a pass counts no stall and skips no batch', async () => {
  const { store, quit, world, record } = await meetingsHarness();
  world.onBatch = () => {
    // The quit comes before the error, so the failure arrives when the signal has already fired.
    quit.abort();
    throw new Error('Local voice is shutting down');
  };
  const id = await record(1);
  expect(store.get(id)).toMatchObject({ status: 'transcribing', transcriptionStalls: 0 });
  expect(store.transcriptionBatches(id)).toEqual([]);
});

test('a recording without audio fails, and stays failed', async () => {
  const harness = await meetingsHarness();
  const id = await harness.record(0);
  await retry(harness, id);
  expect(harness.store.get(id)).toMatchObject({ status: 'failed', failure: 'no_audio' });
});

test('no summary starts while somebody else is signed in', async () => {
  const { service, seen, world, record } = await meetingsHarness();
  // Changes the member while the batch is being transcribed, so the hand-over meets another scope
  // than the meeting's.
  world.onBatch = () => (world.scope = JONAS);
  const id = await record(1);
  await expect.poll(() => seen.codes).toContain('meeting-follow-up-other-scope');
  world.scope = MARA;
  // The meeting was not followed up, but it still waits as a pending summary for its owner.
  expect([seen.followedUp, service.pendingSummaries()]).toMatchObject([[], [{ id }]]);
});
