/*
 * Exercises local voice end to end, with the built Whisper program, synthesised speech and a feed
 * server that can be told to misbehave. Each test opens its own user data folder and feed, spoils
 * one thing, and checks the outcome that reaches the model manager or the controller. The keeper's
 * ten-minute wait is driven by a manual scheduler, so no real time passes for it.
 */
import { chmod, cp, readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { loadWhisperRuntime } from '../engine/artifacts.ts';
import { testFolder } from '../support/testing/folder.ts';
import { ManualScheduler } from '../support/testing/scheduler.ts';
import { openLocalVoice } from './testing/local-voice.ts';
import { speak } from './testing/speech.ts';
import { keepVoiceModelInstalled, VOICE_MODEL_RETRY_DELAY_MS, voiceModelOrigin } from './model-manager.ts';

/**
 * Nothing can abort this signal, since its controller is not kept.
 */
const { signal } = new AbortController();

async function open(built?: string) {
  // Plants leftover audio in the work folder; the first test ends by requiring that folder to be
  // empty.
  const folder = testFolder({ 'voice/transcription/transcription-left/capture.wav': 'from a crash' });
  const voice = await openLocalVoice(folder, built);
  onTestFinished(() => voice.feed.close());
  return { ...voice, folder };
}

test('a cut download goes on, and speech then becomes timed words', async () => {
  const { model, controller, feed, modelPath, folder } = await open();
  const pcmWav = await readFile(speak('one two three four five', path.join(folder, 'said.wav')));
  expect(await controller.ready()).toBe(false);
  // The code is 'failed' and not 'unavailable' because preparation loads just the program. The
  // missing model shows later, when the transcription asks for its path.
  await expect(controller.transcribe({ requestId: 'a', pcmWav })).rejects.toMatchObject({ code: 'failed' });

  feed.fail(modelPath, 'cut');
  await expect(model.download()).rejects.toMatchObject({ outcome: 'download' });
  // Read between the two attempts, so the last request must ask for the range that begins exactly
  // after the bytes already kept.
  const { downloadedBytes } = model.snapshot();
  await model.download();
  expect(feed.requests.at(-1)).toBe(`${modelPath} bytes=${downloadedBytes}-`);

  const { text, language, segments } = await controller.transcribe({ requestId: 'a', pcmWav });
  expect({ text, language }).toEqual({ text: expect.stringMatching(/^[a-z' .-]{5,}$/), language: 'en' });
  expect(segments.at(-1)?.toMilliseconds).toBeGreaterThan(1000);
  // The parent folder stays, while each transcription's own folder inside it is gone.
  expect(await readdir(path.join(folder, 'voice/transcription'))).toEqual([]);
});

test('an altered model is refused, and so is an altered program', async () => {
  const { model, feed, modelPath, artifacts } = await open();
  feed.fail(modelPath, 'alter');
  await expect(model.download()).rejects.toMatchObject({ outcome: 'integrity' });
  // Zero bytes are kept, so a later attempt cannot resume from the altered content.
  expect(model.snapshot()).toMatchObject({ state: 'error', downloadedBytes: 0 });

  const built = testFolder();
  // Works on a copy, because the program is changed below and the ordinary build folder serves the
  // other tests.
  await cp(artifacts.manifestsDirectory, path.join(built, 'manifests'), { recursive: true });
  await cp(path.join(artifacts.artifactsDirectory, 'whisper'), path.join(built, 'artifacts/whisper'), {
    recursive: true,
  });
  const tampered = await open(built);
  const program = await loadWhisperRuntime(tampered.artifacts, signal);
  // Gives the owner write permission, which the append on the next line needs.
  await chmod(program, 0o700);
  await writeFile(program, '\n', { flag: 'a' });
  // The model's last check starts by loading the program, so an altered program surfaces as a
  // 'runtime' outcome of the download.
  await expect(tampered.model.download()).rejects.toMatchObject({ outcome: 'runtime' });
  // The 44 zero bytes are no WAV, but that is not reached: preparation fails first and gives
  // 'unavailable'.
  await expect(
    tampered.controller.transcribe({ requestId: 'a', pcmWav: new Uint8Array(44) }),
  ).rejects.toMatchObject({ code: 'unavailable' });
});

test.each([
  ['tries once more after ten minutes', false, 'ready'],
  ['leaves a model alone that somebody has acted on', true, 'not-downloaded'],
])('the keeper fails silently and %s', async (_, acted, state) => {
  const { model, feed, modelPath } = await open();
  feed.fail(modelPath, 'missing');
  const scheduler = new ManualScheduler();
  const failures: object[] = [];
  // Left unawaited, since the keeper does not finish until the scheduler lets its wait expire.
  const keeping = keepVoiceModelInstalled({
    model,
    signal,
    scheduler,
    onFailure: (one) => failures.push(one),
  });
  // A registered delay proves that the first attempt is over and its revision noted, so acting on
  // the model now counts as happening during the wait.
  await expect.poll(() => scheduler.delays).toEqual([VOICE_MODEL_RETRY_DELAY_MS]);
  expect(failures).toEqual([{ outcome: 'download', attempt: 1 }]);
  expect(model.snapshot().failure).toBe('none');
  // Removing the model changes its revision, which makes the keeper skip its second attempt.
  if (acted) await model.remove();
  await scheduler.expire(VOICE_MODEL_RETRY_DELAY_MS);
  await keeping;
  expect(model.snapshot().state).toBe(state);
});

test('only a plain HTTPS feed is a source of the model', () => {
  const feeds = [
    'https://feed.example:8/a/b',
    'http://feed.example',
    'https://me@feed.example',
    'https://feed.example?a',
    '',
  ];
  // The port is part of an origin and survives, while the path is dropped.
  expect(feeds.map(voiceModelOrigin)).toEqual([
    'https://feed.example:8',
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
});
