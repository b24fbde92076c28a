/*
 * Builds a meetings service for tests on a real store and real audio files, with the capture page,
 * the transcriber and the clock replaced. Tests steer it through `world`, push audio with `speak`,
 * and read from `seen` what the service asked of its surroundings. Passing the folder of an
 * earlier harness starts a new service on the same data.
 */
import path from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { MeetingCaptureCommand } from '../../contracts/ipc/meeting-capture.ts';
import { SPEECH_SAMPLE_RATE } from '../../contracts/media/wav.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import { MeetingsService, type MeetingScope } from '../service.ts';
import type { MeetingsServiceOptions } from '../service/options.ts';
import { MeetingsStore } from '../store/meetings-store.ts';

/**
 * Both share an organization, so a test that keeps them apart proves that the account counts too.
 */
export const MARA: MeetingScope = { accountId: 'mara', organizationId: 'northfold' };
export const JONAS: MeetingScope = { accountId: 'jonas', organizationId: 'northfold' };

/** One second of a loud tone with a gap: a steady one would count as room noise. */
export const SECOND = new Uint8Array(
  Int16Array.from({ length: SPEECH_SAMPLE_RATE }, (_, index) =>
    index < 11_000 ? 8000 * Math.sin(index / 5) : 0,
  ).buffer,
);

/** A service over a real store and real files, with a page that obeys and a transcriber that names its batch. */
export async function meetingsHarness(
  overrides: Partial<MeetingsServiceOptions> = {},
  folder = testFolder(),
) {
  const scheduler = new ManualScheduler();
  const quit = new AbortController();
  const seen = {
    commands: [] as MeetingCaptureCommand[],
    codes: [] as string[],
    batches: [] as string[],
    permissions: [] as string[],
    opened: [] as string[],
    brokenOff: 0,
    followedUp: [] as string[],
  };
  const store = await MeetingsStore.open(folder, () => seen.codes.push('meetings-store-damaged'));
  // The service reads these through functions at each call, so a test can change them while it
  // runs. `now` stands still until a test moves it.
  const world = {
    scope: MARA as MeetingScope | null,
    now: Date.now(),
    pageAnswers: true,
    hasModel: true,
    microphone: 'granted',
    screen: 'granted',
    /** Runs before a batch such as "you-0" is answered, and may throw. */
    onBatch: (_batch: string): unknown => undefined,
  };
  const audioRoot = path.join(folder, 'audio');
  // `overrides` are spread in last, so a test can replace any of these options, including a whole
  // group such as `capture`.
  const service: MeetingsService = new MeetingsService({
    store,
    audioRoot,
    scheduler,
    now: () => world.now,
    scope: () => world.scope,
    microphoneId: () => null,
    keepDays: () => null,
    findEvent: async () => null,
    availability: {
      systemAudioSupported: true,
      microphoneStatus: () => world.microphone,
      screenRecordingStatus: () => world.screen,
      modelReady: async () => world.hasModel,
      ensureModel: async () => world.hasModel,
    },
    openExternal: async (url) => void seen.opened.push(url),
    capture: {
      open: async () => undefined,
      send(command) {
        seen.commands.push(command);
        // The command is still accepted, but no report follows, as with a page that hangs.
        if (!world.pageAnswers) return true;
        const { kind, meetingId } = command;
        const sources = { missing: [], denied: [], waiting: [] };
        // Reports are queued as microtasks so that `send` returns before its answer arrives, as it
        // would with a separate page.
        if (kind === 'start')
          queueMicrotask(() => service.acceptReport({ kind: 'started', meetingId, ...sources }));
        if (kind === 'stop') queueMicrotask(() => service.acceptReport({ kind: 'stopped', meetingId }));
        return true;
      },
    },
    transcriber: {
      async transcribe({ requestId }) {
        // Takes "you-0" out of "meeting-<id>-you-0-retry1". The lookahead wants the end or
        // "-retry" after the digits, so the leading "meeting-" isn't mistaken for a source when
        // the id starts with digits.
        const [batch = ''] = /(you|meeting)-\d+(?=$|-retry)/.exec(requestId) ?? [];
        // Noted before `onBatch` may throw, so failed attempts show up too, and a batch tried
        // three times is listed three times.
        seen.batches.push(batch);
        await world.onBatch(batch);
        // A later window opens with audio that belongs to the batch before it. A segment there at
        // 0 to 900 ms has its midpoint at 450 ms and could be dropped as the other batch's, so it
        // is placed 5 seconds in.
        const [fromMilliseconds, toMilliseconds] = batch.endsWith('-0') ? [0, 900] : [5000, 5900];
        return { segments: [{ fromMilliseconds, toMilliseconds, text: batch }] };
      },
    },
    onTranscribed: async ({ id }) => seen.followedUp.push(id),
    startSummary: async () => false,
    showRecording: () => undefined,
    onQuiet: () => undefined,
    onBrokenOff: () => void (seen.brokenOff += 1),
    onPermissionNeeded: (reason) => seen.permissions.push(reason),
    diagnostics: { record: (code) => seen.codes.push(code) },
    quitSignal: quit.signal,
    ...overrides,
  });
  // Registered before `start`, so cleaning up also happens when starting fails. The service goes
  // first because it may still use the store while it shuts down.
  onTestFinished(async () => {
    await service.dispose();
    store.close();
  });
  await service.start();

  // Numbering goes on across calls: `speak(id, 2)` and then `speak(id, 1)` send chunks 0, 1 and 2.
  const sequences = new Map<string, number>();
  const harness = {
    service,
    store,
    scheduler,
    quit,
    seen,
    world,
    folder,
    audioRoot,
    begin: async (title = 'Review'): Promise<string> => {
      const result = await service.recordNow(title);
      if ('meetingId' in result) return result.meetingId;
      throw new Error(result.unavailable);
    },
    // Sends whole one-second chunks at once, without waiting for real time to pass.
    speak: (meetingId: string, seconds: number): void => {
      for (let second = 0; second < seconds; second += 1) {
        const sequence = sequences.get(meetingId) ?? 0;
        sequences.set(meetingId, sequence + 1);
        service.acceptChunk({ meetingId, source: 'you', sequence, pcm: SECOND, level: 0.5 });
      }
    },
    // Polls in real time and returns at once when nothing is being transcribed, so call it after
    // the step that starts the work.
    settled: () =>
      vi.waitUntil(() => service.transcribingNow().length === 0, { timeout: 20_000, interval: 2 }),
    /** Records, stops, and waits for the final pass to end. */
    record: async (seconds: number): Promise<string> => {
      const meetingId = await harness.begin();
      harness.speak(meetingId, seconds);
      await service.stop();
      await harness.settled();
      return meetingId;
    },
    // Undefined while no transcript is stored, which differs from an empty list.
    words: (meetingId: string) => store.transcript(meetingId)?.map(({ text }) => text),
  };
  return harness;
}
