/*
 * Cuts a service off at the moments that `atEveryEnd` supplies while it stops a recording, then
 * starts another on the same folder and checks that the meeting comes out the same.
 */
import { expect, test } from 'vitest';
import { atEveryEnd } from '../support/testing/sudden-ends.ts';
import { testFolder } from '../support/testing/folder.ts';
import { listMeetingAudio } from './recording/audio-files.ts';
import { meetingsHarness } from './testing/harness.ts';

test('a meeting is transcribed once and waits for its summary, wherever its runtime ends', () =>
  atEveryEnd(async (live, moment) => {
    const folder = testFolder();
    // Both harnesses share the folder, so the second finds only what the first had put on disk.
    const before = await meetingsHarness({}, folder);
    const id = await before.begin();
    before.speak(id, 1);
    await live(
      async () => {
        await before.service.stop();
        await before.settled();
      },
      () => before.service.dispose(),
    );

    const after = await meetingsHarness({}, folder);
    await after.settled();
    // Follow-ups of both runtimes are counted together, since a repeat could be split between
    // them. None at all is accepted, as long as the summary is still pending.
    const followedUp = [...before.seen.followedUp, ...after.seen.followedUp];
    expect({
      moment,
      words: after.words(id),
      audio: await listMeetingAudio(after.audioRoot),
      pending: after.service.pendingSummaries().map((meeting) => meeting.id),
      isRepeated: followedUp.length > 1,
    }).toEqual({ moment, words: ['you-0'], audio: [], pending: [id], isRepeated: false });
  }));
