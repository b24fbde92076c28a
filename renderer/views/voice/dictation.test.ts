/*
 * Runs Dictation with a fake microphone and a recognizer that answers from a list. The helper
 * `open` records the delivered texts, the samples sent and the number of open microphones. The
 * tests cover repeated tries, the ways a dictation ends, answers without speech, and a microphone
 * that opens too late.
 */
import { expect, test } from 'vitest';
import { SPEECH_SAMPLE_RATE, WAV_HEADER_BYTES } from '../../../main/contracts/media/wav.ts';
import { Dictation, MAX_DICTATION_SECONDS } from './dictation.ts';

const ok = (value: unknown) => ({ ok: true, value });
const refused = (code: string) => ({ ok: false, error: { code } });

/**
 * Each call of `transcribe` takes the next answer. `opening` holds the microphone back until it
 * resolves.
 */
function open(answers: unknown[], opening: Promise<void> = Promise.resolve()) {
  const seen = { texts: [] as string[], samples: [] as number[], microphones: 0 };
  let say: (pcm: Int16Array, level: number) => void;
  const dictation = new Dictation({
    voice: {
      getStatus: async () => ok({ ready: true }),
      getModel: async () => ok({ state: 'ready' }),
      cancel: async () => ok(null),
      async transcribe({ pcmWav }: { pcmWav: Uint8Array }) {
        // A sample takes two bytes, so the length without the header is halved.
        seen.samples.push((pcmWav.length - WAV_HEADER_BYTES) / 2);
        return answers.shift();
      },
    } as never,
    async listen(onPcm) {
      say = onPcm;
      // Counted before the wait, so a test can see that opening has begun.
      seen.microphones += 1;
      await opening;
      return {
        async close() {
          // One more sample arrives during closing, which is why 100 spoken samples are sent as
          // 101.
          onPcm(new Int16Array(1), 0);
          seen.microphones -= 1;
        },
      };
    },
    onText: (text) => seen.texts.push(text),
  });
  // Usable only once `start` has called `listen`, which sets the inner `say`.
  return { dictation, seen, say: (samples: number) => say(new Int16Array(samples), 1) };
}

test('speech outlasts a busy recognizer and a failure, with its last samples', async () => {
  const { dictation, seen, say } = open([
    refused('conflict'),
    refused('transcription-failed'),
    ok({ text: 'Hello [BLANK_AUDIO]' }),
  ]);
  await dictation.start();
  say(100);
  // Meets the conflict, waits, tries again and fails; the second `finish` sends the same audio and
  // gets the text.
  await dictation.finish();
  expect(dictation.state.get()).toEqual({ phase: 'idle', fault: 'failed' });
  await dictation.finish();
  expect(seen).toEqual({ texts: ['Hello'], samples: [101, 101, 101], microphones: 0 });
});

test.each<[string, (given: ReturnType<typeof open>) => void, string[]]>([
  ['leaving the chat', ({ dictation }) => dictation.leave(), ['Hello']],
  ['the time limit', ({ say }) => say(MAX_DICTATION_SECONDS * SPEECH_SAMPLE_RATE), ['Hello']],
  ['discarding', ({ dictation }) => dictation.discard(), []],
])('%s closes the microphone', async (_, act, texts) => {
  const given = open([ok({ text: 'Hello' })]);
  await given.dictation.start();
  act(given);
  // Polled, because `leave` and the time limit start `finish` without handing back its promise.
  await expect.poll(() => given.dictation.state.get().phase, { timeout: 20_000 }).toBe('idle');
  expect(given.seen).toMatchObject({ texts, microphones: 0 });
});

test.each([
  ['(soft music)', []],
  ['[BLANK_AUDIO]', []],
  ['Two bags (net) each', ['Two bags (net) each']],
])('%s is heard as %j', async (text, texts) => {
  const { dictation, seen } = open([ok({ text })]);
  await dictation.start();
  await dictation.finish();
  expect(seen.texts).toEqual(texts);
});

test('a microphone that opens after the member has left is closed at once', async () => {
  const opening = Promise.withResolvers<void>();
  const { dictation, seen } = open([], opening.promise);
  const starting = dictation.start();
  // Now `listen` is pending, so `leave` comes before there is a tap to close.
  await expect.poll(() => seen.microphones).toBe(1);
  dictation.leave();
  opening.resolve();
  await starting;
  expect([seen.microphones, dictation.state.get().phase]).toEqual([0, 'idle']);
});
