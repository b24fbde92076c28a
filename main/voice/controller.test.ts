/*
 * Drives the controller with hand-made transcribers, so no model, file or process takes part. Each
 * test builds a fresh controller beside the AbortController whose signal it takes for shutdown.
 * Where timing matters, the transcriber hangs on a promise that the test resolves or an abort
 * rejects, which holds the controller busy for as long as the test needs.
 */
import { expect, test } from 'vitest';
import { LocalVoiceController, type Transcriber } from './controller.ts';

const pcmWav = new Uint8Array(44);
const done = { text: 'Hello', language: 'en', segments: [] };
/**
 * Compares the name and code alone, so a message or cause may vary without breaking a test.
 */
const refusal = (code: string) => expect.objectContaining({ name: 'LocalVoiceControllerError', code });

function setUp(prepare: () => Promise<Transcriber>) {
  const shutdown = new AbortController();
  return { shutdown, voice: new LocalVoiceController({ shutdownSignal: shutdown.signal, prepare }) };
}

/** Transcribes until it is told to stop, or to answer. */
function endless() {
  const answer = Promise.withResolvers<typeof done>();
  const transcriber: Transcriber = {
    transcribe: ({ signal }) => {
      // The rejection is a plain Error, so the expected 'cancelled' code has to come from the
      // controller checking its signal.
      signal.addEventListener('abort', () => answer.reject(new Error('stopped')));
      return answer.promise;
    },
  };
  return { answer, ...setUp(async () => transcriber) };
}

test('one transcription runs at a time, whatever its id', async () => {
  const { voice, answer } = endless();
  const first = voice.transcribe({ requestId: 'a', pcmWav });
  await expect(voice.transcribe({ requestId: 'a', pcmWav })).rejects.toEqual(refusal('busy'));
  // Nothing runs under 'b', so this must do nothing; had it aborted the running transcription,
  // `first` would reject below.
  voice.cancel('b');
  answer.resolve(done);
  expect(await first).toEqual(done);
  expect(await voice.transcribe({ requestId: 'b', pcmWav })).toEqual(done);
});

test.each<[string, (given: ReturnType<typeof endless>) => unknown]>([
  ['its member', ({ voice }) => voice.cancel('a')],
  ['the end of the desktop', ({ shutdown }) => shutdown.abort()],
  ['the end of the controller', ({ voice }) => voice.dispose()],
])('a transcription is cancelled by %s', async (_who, cancel) => {
  const given = endless();
  // The expectation is attached before the cancelling, so the rejection has a handler by the time
  // it happens.
  const running = expect(given.voice.transcribe({ requestId: 'a', pcmWav })).rejects.toEqual(
    refusal('cancelled'),
  );
  await cancel(given);
  await running;
});

test('what was missing is looked for again at the next try', async () => {
  let present = false;
  const { voice, shutdown } = setUp(async () => {
    if (!present) throw new Error('no model');
    return { transcribe: async () => done };
  });
  expect(await voice.ready()).toBe(false);
  await expect(voice.transcribe({ requestId: 'a', pcmWav })).rejects.toEqual(refusal('unavailable'));
  present = true;
  expect(await voice.ready()).toBe(true);
  expect(await voice.transcribe({ requestId: 'a', pcmWav })).toEqual(done);
  // Shutdown outranks a successful preparation: the stored transcriber still exists, yet both
  // calls refuse from here on.
  shutdown.abort();
  expect(await voice.ready()).toBe(false);
  await expect(voice.transcribe({ requestId: 'a', pcmWav })).rejects.toThrow('Local voice is shutting down');
});
