/*
 * Plays a recording on fake time and checks at which second it asks, withdraws the question and
 * stops. Each case maps seconds to steps: the test moves the clock to each, carries it out, then
 * lets the remaining timers run. The noted events are joined into one string, so their order and
 * times must match exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MeetingSource } from '../../contracts/meetings/records.ts';
import { systemClock } from '../../support/clock.ts';
import { systemScheduler } from '../../support/deadline.ts';
import { MeetingRecordingSession } from './session.ts';

// Starting at zero makes `Date.now()` the time since the recording began.
beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

type Step = MeetingSource | 'pause' | 'resume' | 'keepRecording' | 'callEnded' | 'callResumed';

/** The member speaks every half minute for six minutes. */
const MONOLOGUE = Object.fromEntries(
  Array.from({ length: 12 }, (_, index) => [30 * index + 5, 'you' as const]),
);

// The monologue's last sound is at 335 s. With call audio present but quiet since 0 s, the
// question comes at 300 s and the member's voice cannot withdraw it. Without call audio the
// microphone counts as the call, so it comes at 335 + 60 = 395 s.
test.each<[string, Record<number, Step>, string, MeetingSource[]?]>([
  ['silence', {}, 'asked 60, silence 70'],
  ['sound during the countdown', { 65: 'you' }, 'asked 60, withdrawn 65, asked 125, silence 135'],
  ['only the member speaks', MONOLOGUE, 'asked 300, silence 310'],
  ['only the member speaks, without call audio', MONOLOGUE, 'asked 395, silence 405', ['meeting']],
  ['keep recording', { 65: 'keepRecording' }, 'asked 60, withdrawn 65, asked 125, silence 135'],
  ['the call ends, with sound after it', { 20: 'callEnded', 25: 'meeting' }, 'asked 20, call_ended 30'],
  ['the call ends during the countdown', { 65: 'callEnded' }, 'asked 60, call_ended 70'],
  [
    'the call comes back',
    { 20: 'callEnded', 25: 'callResumed' },
    'asked 20, withdrawn 25, asked 85, silence 95',
  ],
  ['a long pause', { 65: 'pause', 500: 'resume' }, 'asked 60, withdrawn 500, asked 560, silence 570'],
  ['a pause without end', { 10: 'pause', 20: 'callEnded' }, 'max_duration 14400'],
])('when a recording ends by itself: %s', (_name, steps, expected, missing = []) => {
  const events: string[] = [];
  const note = (event: string) => events.push(`${event} ${Date.now() / 1000}`);
  const sink = { bytes: 0, failure: null, append() {}, async flushed() {}, async close() {} };
  const session: MeetingRecordingSession = new MeetingRecordingSession({
    meeting: { id: 'm', eventId: null, title: '', startedAt: new Date().toISOString() },
    sinks: { you: sink, meeting: sink },
    now: systemClock,
    scheduler: systemScheduler,
    onQuiet: (quiet) => note(quiet ? 'asked' : 'withdrawn'),
    onAutoStop(reason) {
      note(reason);
      // Closing cancels the length limit before its first await; otherwise `runAllTimers` would go
      // on to note "max_duration" too.
      void session.close();
    },
    onChange() {},
    onChunksLost() {},
  });
  session.setSources(missing, []);
  // One counter is enough because no case uses both sources; mixing them would look like lost
  // chunks.
  let sequence = 0;
  // Whole-number keys are listed in ascending order, so the clock only moves forward.
  for (const [second, step] of Object.entries(steps)) {
    vi.advanceTimersByTime(Number(second) * 1000 - Date.now());
    if (step !== 'you' && step !== 'meeting') session[step]();
    else
      session.accept({
        meetingId: 'm',
        source: step,
        sequence: sequence++,
        pcm: new Uint8Array(2),
        level: 0.02,
      });
  }
  vi.runAllTimers();
  expect(events.join(', ')).toBe(expected);
});
