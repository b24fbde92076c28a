/*
 * Tests the way from recorded audio to finished lines: which batches are transcribed, skipped or
 * left for later, what counts as sound, and how repetition and echo are removed. The batch tests
 * share open(), which feeds made-up audio and segments to transcribeMeetingSources and notes what
 * was asked and saved. The sound, repetition and echo tables call the filters directly. The last
 * two tests run the meeting transcriber on a LocalVoiceController with a hand-driven scheduler, so
 * the order of their expire and poll steps matters.
 */
import { expect, test } from 'vitest';
import {
  AUDIO_BATCH_SECONDS as B,
  AUDIO_OVERLAP_SECONDS as O,
  SPEECH_SAMPLE_RATE,
} from '../../contracts/media/wav.ts';
import type { MeetingSource } from '../../contracts/meetings/records.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import type { TranscriptionBatch } from '../store/meeting.ts';
import { LocalVoiceController } from '../../voice/controller.ts';
import { transcribeMeetingSources, type MeetingTranscriptionOptions } from './batches.ts';
import { dropEchoLines, mergeTranscriptLines } from './lines.ts';
import { dropRepetition } from '../../voice/repetition.ts';
import { hasSound, soundFrames } from '../../voice/sound.ts';
import {
  BUSY_RETRY_MS,
  createVoiceControllerMeetingTranscriber,
  MEETING_BATCH_DEADLINE_MS,
} from './voice-transcriber.ts';

/**
 * Takes seconds, counted from the start of the window that hears the segment, and lasts one second
 * unless told otherwise.
 */
const segment = (text: string, from = 0, to = from + 1) => ({
  text,
  fromMilliseconds: from * 1000,
  toMilliseconds: to * 1000,
});

/** Audio of so many seconds at one level, with louder stretches. */
function audio(
  seconds: number,
  level: number,
  ...loud: [from: number, to: number, level: number][]
): Uint8Array {
  const samples = new Int16Array(seconds * SPEECH_SAMPLE_RATE).fill(level);
  for (const [from, to, value] of loud)
    samples.fill(value, from * SPEECH_SAMPLE_RATE, to * SPEECH_SAMPLE_RATE);
  // The same memory seen as bytes, two for each sample, which is why open() halves the length to
  // get the sample count.
  return new Uint8Array(samples.buffer);
}

/**
 * Prepares a run over one call source. The saved array is both what finished() returns and what
 * save() appends to, so a test can start with batches already done, and outcomes() lists those as
 * well as the new ones.
 */
function open(
  pcm: Uint8Array,
  hear: (index: number) => ReturnType<typeof segment>[],
  saved: TranscriptionBatch[] = [],
) {
  const asked: string[] = [];
  const run = (options: Partial<MeetingTranscriptionOptions> = {}) =>
    transcribeMeetingSources({
      meetingId: 'm',
      signal: new AbortController().signal,
      sources: [
        {
          source: 'meeting',
          sampleCount: pcm.length / 2,
          // Start and count are in samples, the array is in bytes, hence the factor of two.
          read: async (start, count) => pcm.subarray(2 * start, 2 * (start + count)),
        },
      ],
      transcriber: {
        async transcribe({ requestId }) {
          // What remains is the batch index, with a suffix such as "-retry1" on later tries.
          // parseInt stops at the dash, so hear() gets the same index for each try.
          asked.push(requestId.replace('meeting-m-meeting-', ''));
          return { segments: hear(Number.parseInt(asked.at(-1)!)) };
        },
      },
      progress: { finished: () => saved, save: (batch) => saved.push(batch) },
      ...options,
    });
  return { run, asked, outcomes: () => saved.map(({ index, outcome }) => `${index} ${outcome}`) };
}

// Windows overlap, and window 1 begins at B - O: its segment at O - 2 is the one that window 0
// hears at B - 2, so it must appear once. Window 3 begins at 3B - O, which puts "last" at 4B - 1
// and its end at 4B + 9, cut to the 4B seconds that exist; "beyond" would start at 4B and is
// dropped. "invented" lies where the audio is silent. Window 2 has no sound at all, so it is saved
// as silent without being asked for.
test('what two windows hear is kept once, and nothing over silence or past the end', async () => {
  const { run, asked, outcomes } = open(
    audio(4 * B, 0, [B - 2, B + 3, 900], [4 * B - 2, 4 * B, 900]),
    (index) => {
      if (index === 0)
        return [segment('invented', 5), segment('before', B - 2, B - 1), segment('across', B - 1, B + 3)];
      if (index === 1) return [segment('before', O - 2, O - 1), segment('across', O - 1, O + 3)];
      return [segment('last', B + O - 1, B + O + 9), segment('beyond', B + O)];
    },
  );
  expect((await run()).map(({ text, startSeconds, endSeconds }) => [text, startSeconds, endSeconds])).toEqual(
    [
      ['before', B - 2, B - 1],
      ['across', B - 1, B + 3],
      ['last', 4 * B - 1, 4 * B],
    ],
  );
  expect(asked).toEqual(['0', '1', '3']);
  expect(outcomes()[2]).toBe('2 silent');
});

// Batch 1 is the gap between the saved 0 and 2. The run resumes there and asks for 2 again,
// although a result for it was saved.
test('a run goes on at the first gap, and a live pass stops before an unfinished window', async () => {
  const saved = [0, 2].map((index): TranscriptionBatch => ({
    source: 'meeting',
    index,
    outcome: 'silent',
    lines: [],
  }));
  // One second short of what window 3 needs with its overlap, so a live pass must leave that
  // window alone.
  const { run, asked } = open(audio(4 * B + O - 1, 900), () => [], saved);
  await run({ completeOnly: true });
  expect(asked).toEqual(['1', '2']);
});

// The columns are the batches that fail, the options, the outcomes saved in order, and the batch
// at which the run stalls, if it does. Skips are saved only once a later batch works: with 1, 2
// and 3 failing, the run stalls at 3 and only batch 0 is stored, so another run can try them
// again. In the live case window 4 is unfinished, so no success follows the skips of 2 and 3 and
// they stay unsaved.
test.each<[string, number[], Partial<MeetingTranscriptionOptions>, string[], number?]>([
  [
    'one bad batch is skipped once the next works',
    [1],
    {},
    ['transcribed', 'skipped', 'transcribed', 'transcribed', 'transcribed'],
  ],
  ['three in a row stall the run unsaved', [1, 2, 3], {}, ['transcribed'], 3],
  [
    'the last try goes on past them',
    [1, 2, 3],
    { neverStall: true },
    ['transcribed', 'skipped', 'skipped', 'skipped', 'transcribed'],
  ],
  [
    'a live pass leaves its last skips to the final run',
    [2, 3],
    { completeOnly: true },
    ['transcribed', 'transcribed'],
  ],
])('%s', async (_, bad, options, saved, stalledAt) => {
  const { run, asked, outcomes } = open(audio(5 * B, 900), (index) => {
    if (bad.includes(index)) throw new Error('crashed');
    return [];
  });
  // A run that succeeds gives undefined, which matches the rows without a fifth value.
  const stall = await run(options).then(
    () => undefined,
    (error: { batchIndex: number }) => error.batchIndex,
  );
  expect(stall).toBe(stalledAt);
  expect(outcomes()).toEqual(saved.map((outcome, index) => `${index} ${outcome}`));
  // A failing batch is tried three times in all before it is given up. Comparing by first digit
  // works because the indexes here stay below ten.
  expect(asked.filter((id) => id.startsWith(`${bad[0]}`))).toEqual(
    ['', '-retry1', '-retry2'].map((end) => bad[0] + end),
  );
});

// The threshold depends on the source and on the background: 80 over silence passes for the
// microphone but not for the call, and over a steady 400 a level of 800 fails while 1500 passes.
// Loudness alone is not enough either, as a tenth of a second at 9000 is no sound.
test.each<[string, MeetingSource, Uint8Array, boolean]>([
  ['a quiet voice in a quiet room', 'you', audio(2, 0, [0, 1, 80]), true],
  ['the same level from the call', 'meeting', audio(2, 0, [0, 1, 80]), false],
  ['a loud fan', 'you', audio(2, 400, [0, 1, 800]), false],
  ['a voice above the fan', 'you', audio(2, 400, [0, 1, 1500]), true],
  ['a click', 'meeting', audio(2, 0, [1, 1.1, 9000]), false],
])('sound: %s', (_, source, pcm, expected) => {
  expect(hasSound(soundFrames(pcm, source))).toBe(expected);
});

// The columns are the texts heard, the texts kept and whether a loop was found. Saying something
// twice is normal and stays; a third time in a row leaves only the first. Case and punctuation do
// not count as a difference. A phrase that keeps coming back between other texts discards
// everything, even the texts in between.
test.each([
  [['[BLANK_AUDIO]', ' (applause) ', ' ', ' [laughs] yes'], ['[laughs] yes'], false],
  [['thank you', 'Thank you.'], ['thank you', 'Thank you.'], false],
  [['thank you', 'Thank you.', 'thank you', 'bye'], ['thank you', 'bye'], true],
  [['I think '.repeat(6), 'so'], ['so'], true],
  [['a b c', 'd', 'a b c', 'e', 'a b c', 'f', 'a b c'], [], true],
])('repetition: %j', (heard, kept, looped) => {
  const cleaned = dropRepetition(heard.map((text) => segment(text)));
  expect([cleaned.segments.map(({ text }) => text), cleaned.looped]).toEqual([kept, looped]);
});

// The call line ends at 2 s. A reply at 3 s is within the window of 1.5 s, one at 4 s is not.
// Sharing three of five words just reaches the limit of 60 percent; five of ten misses it, as six
// are needed.
test.each([
  ['Yeah.', 'yeah', 3, true],
  ['Yeah.', 'yeah', 4, false],
  ['Yeah, right.', 'yeah', 0, false],
  ['a b c', 'a b c x y', 0, true],
  ['a b c d e', 'a b c d e v w x y z', 0, false],
])('echo: after the call says %j, %j at %d s', (said, heard, at, isEcho) => {
  // The microphone line goes in first on purpose: where both start at 0 the times are equal, and
  // only the source puts the call in front as expected below.
  const lines = mergeTranscriptLines([
    { source: 'you', startSeconds: at, endSeconds: at + 2, text: heard },
    { source: 'meeting', startSeconds: 0, endSeconds: 2, text: said },
  ]);
  expect(dropEchoLines(lines).map(({ text }) => text)).toEqual(isEcho ? [said] : [said, heard]);
});

// The voice model here never answers and rejects only on abort, so the dictation holds the
// controller until it is cancelled, and the batch after it until the deadline.
test('a batch waits for dictation, and is cancelled at its deadline', async () => {
  const { signal } = new AbortController();
  const heard: unknown[] = [];
  const controller = new LocalVoiceController({
    shutdownSignal: signal,
    prepare: async () => ({
      transcribe: (request) =>
        new Promise((_, reject) => {
          heard.push(request.conditionOnPreviousText);
          request.signal.addEventListener('abort', reject);
        }),
    }),
  });
  const scheduler = new ManualScheduler();
  const pcmWav = new Uint8Array(44);
  const dictation = controller.transcribe({ requestId: 'dictation', pcmWav }).catch(() => undefined);
  const batch = createVoiceControllerMeetingTranscriber({ controller, scheduler })
    .transcribe({ requestId: 'batch', pcmWav, signal })
    .catch((error: unknown) => error);
  await scheduler.expire(BUSY_RETRY_MS);
  // The batch was refused again and waits for its next try. Its deadline is no longer pending,
  // since each refused attempt disarms its own.
  await expect.poll(() => scheduler.delays).toEqual([BUSY_RETRY_MS]);
  controller.cancel('dictation');
  await dictation;
  await scheduler.expire(BUSY_RETRY_MS);
  // The dictation left the option unset, while the batch turned it off.
  await expect.poll(() => heard).toEqual([undefined, false]);
  await scheduler.expire(MEETING_BATCH_DEADLINE_MS);
  expect(await batch).toMatchObject({ name: 'MeetingBatchTimeoutError' });
});

// Batch 1 is held open so that the dictation is refused. Batch 2 must then pause before its first
// attempt, which leaves room for the dictation to ask again.
test('dictation that was refused during a batch comes before the next one', async () => {
  const order: string[] = [];
  const scheduler = new ManualScheduler();
  const { signal } = new AbortController();
  const firstBatch = Promise.withResolvers<void>();
  const controller = new LocalVoiceController({
    shutdownSignal: signal,
    prepare: async () => ({
      // The first byte of the audio serves as the name of the request: "d" arrives as 100 and is
      // turned back into "d".
      async transcribe({ pcmWav: [name = 0] }) {
        order.push(String.fromCharCode(name));
        if (order.length === 1) await firstBatch.promise;
        return { text: '', language: 'en', segments: [] };
      },
    }),
  });
  const request = (name: string) => ({ requestId: name, pcmWav: Buffer.from(name), signal });
  const transcriber = createVoiceControllerMeetingTranscriber({ controller, scheduler });
  const batches = transcriber.transcribe(request('1')).then(() => transcriber.transcribe(request('2')));
  await expect(controller.transcribe(request('d'))).rejects.toMatchObject({ code: 'busy' });
  firstBatch.resolve();
  // Batch 2 has to be waiting before the dictation returns, or the order would prove nothing.
  await expect.poll(() => scheduler.delays).toEqual([BUSY_RETRY_MS]);
  await controller.transcribe(request('d'));
  await scheduler.expire(BUSY_RETRY_MS);
  await batches;
  expect(order).toEqual(['1', 'd', '2']);
});
