/*
 * Checks that a long recording does not make the app grow. A real desktop session starts a
 * recording, then the page pushes made-up call audio through the bridge minute by minute while a
 * second database connection shows how far transcription has come. Memory is read after the first
 * minute and again after the last, all during preparation, so the measured sides merely return the
 * two figures.
 */
import { readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { SPEECH_SAMPLE_RATE } from '../main/contracts/media/wav.ts';
import { SqliteConnection } from '../main/local-data/sqlite.ts';
import { finishedBatches } from '../main/meetings/transcription/batches.ts';
import { Desktop } from '../roads/testing/desktop.ts';
import { commandOf, processTree, statusOf } from '../roads/testing/process-tree.ts';
import { serveVoiceModel, speak } from '../roads/testing/voice.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

const CHUNK_SAMPLES = 4000;
/**
 * At a rate of 16,000 samples a second, for instance, this would be 240 chunks of a quarter second
 * each.
 */
const CHUNKS_PER_MINUTE = (60 * SPEECH_SAMPLE_RATE) / CHUNK_SAMPLES;
const PATIENCE_MS = 120_000;

/**
 * The condition is tried before the clock is looked at, so one that already holds passes at once.
 * Otherwise it is tried again every 100 ms until the patience runs out.
 */
async function until(what: string, condition: () => Promise<unknown>): Promise<void> {
  const deadline = performance.now() + PATIENCE_MS;
  while (!(await condition())) {
    if (performance.now() > deadline) throw new Error(`Timed out waiting for ${what}.`);
    await wait(100);
  }
}

/** The runtime and its pages; no collection is forced. */
function residentMegabytes(pid: number): number {
  const pages = processTree(pid).filter((one) => commandOf(one).includes('--type=renderer'));
  const sizes = [pid, ...pages].map((one) => statusOf(one, 'VmRSS'));
  // Linux reports `VmRSS` in kilobytes, hence the division. Pages shared between the processes are
  // counted once for each of them.
  return sizes.reduce((sum, size) => sum + size) / 1024;
}

/**
 * A recording in the real window, faster than real time: the page sends the call's audio through the bridge, a minute
 * at a time with a sentence in each, and the next minute follows when the live transcription has caught up.
 */
async function prepareRecording(brief: boolean): Promise<Prepared> {
  const desktop = await Desktop.create();
  const { page } = desktop;
  try {
    const file = speak('We will order the coffee next week.', `${desktop.dataFolder}.wav`);
    desktop.onDispose(() => rm(file));
    // Set before the start, since a running app would not see a change to the settings it was
    // started with.
    desktop.settings['OSTREL_DEVELOPMENT_MICROPHONE_FILE'] = file;
    await serveVoiceModel(desktop);
    await desktop.start();
    await desktop.signInWithPassword('tomas');
    await desktop.chooseOrganization();
    await page.click('button', 'Meetings');
    await page.click('button', 'Record a meeting');
    await page.click('button', 'Record');
    await page.find('region', 'Current recording');
    // The samples begin after the 44 bytes of a plain WAV header, which would otherwise be heard
    // as noise.
    const speech = (await readFile(file)).subarray(44).toString('base64');
    // A sample takes two bytes, so a chunk has 8,000. Chunks 0 to 39 stay silent, chunk 40 starts
    // the speech at byte 0 and chunk 41 goes on at 8,000; past the end the slice is empty and
    // silence follows. The sequence runs on across minutes. Every twentieth chunk waits for an
    // answer from the other side, which keeps unsent chunks from piling up.
    await page.evaluate(`(async () => {
      const { meetingId } = (await ostrelDesktop.meetings.invoke('state')).value.value;
      const speech = Uint8Array.fromBase64('${speech}');
      let sequence = 0;
      globalThis.sendMinute = async () => {
        for (let index = 0; index < ${CHUNKS_PER_MINUTE}; index += 1) {
          const pcm = new Uint8Array(${2 * CHUNK_SAMPLES});
          const offset = (index - 40) * pcm.length;
          if (offset >= 0) pcm.set(speech.subarray(offset, offset + pcm.length));
          ostrelDesktop.meetings.sendChunk({ meetingId, source: 'meeting', sequence: sequence++, pcm, level: Math.random() });
          if (index % 20 === 0) await ostrelDesktop.meetings.invoke('state');
        }
      };
    })()`);

    const database = SqliteConnection.open(path.join(desktop.dataFolder, 'durable', 'meetings.sqlite3'));
    desktop.onDispose(async () => database.close());
    // Counts the finished batches of the call's audio only, not those of the microphone.
    const transcribed = () =>
      database.all(
        `SELECT 1 FROM meeting_transcription_batches WHERE source = 'meeting' AND outcome = 'transcribed'`,
      ).length;
    let minutes = 0;
    // The minute count outlives the call: `after(1)` sends one minute, and `after(60)` then sends
    // the 59 that are missing.
    const after = async (total: number) => {
      for (; minutes < total; minutes += 1) {
        await page.evaluate('sendMinute()');
        // The number of batches that all the audio so far should have closed, not just those of
        // this minute, which fits the running count in the database.
        const due = finishedBatches((minutes + 1) * 60 * SPEECH_SAMPLE_RATE);
        await until(`batch ${due}`, async () => transcribed() >= due);
        // The microphone has fallen silent, which would end the recording after a minute.
        await page.evaluate(
          `ostrelDesktop.meetings.invoke('pause').then(() => ostrelDesktop.meetings.invoke('resume'))`,
        );
      }
      return residentMegabytes(desktop.pid ?? 0);
    };
    // The order matters, as the early figure must be taken before the later minutes are sent. A
    // brief run stops at three.
    const [early, late] = [await after(1), await after(brief ? 3 : 60)];
    return { plain: () => early, ours: () => late };
  } finally {
    // The session ends here even on success, because both figures are plain numbers by then.
    await desktop.dispose();
  }
}

export const rows: readonly Row[] = [
  {
    name: 'memory of runtime and window after an hour of recording, against a minute',
    unit: 'MB',
    limit: 1.25,
    prepare: prepareRecording,
  },
];
