/*
 * Runs `readMeetings` against a stub recorder with one meeting per case, and checks the status and
 * the stuck mark that it derives from the two answers.
 */
import { expect, test } from 'vitest';
import { readMeetings } from './use-meetings.ts';

test.each([
  ['recording', true, 'recording', false],
  ['transcribing', false, 'transcribing', true],
  ['transcribed', true, 'summarizing', false],
  ['transcribed', false, 'transcribed', false],
  ['summarized', false, 'summarized', false],
])(
  'a meeting that is %s (worked on: %s) is shown as %s, stuck: %s',
  async (status, isRunning, shown, isStuck) => {
    const answers = { list: [{ id: 'm', status }], transcribingNow: isRunning ? ['m'] : [] };
    // Each answer sits in two `ok` envelopes, which `settle` opens before `readMeetings` uses it.
    const invoke = async (method: keyof typeof answers) => ({
      ok: true,
      value: { ok: true, value: answers[method] },
    });
    expect(await readMeetings({ invoke } as never)).toEqual([{ id: 'm', status: shown, isStuck }]);
  },
);
