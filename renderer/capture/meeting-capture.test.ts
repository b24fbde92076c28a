/*
 * Drives the capture handler with scripted devices under fake timers. `startCapture` sends the
 * start command at once and keeps each device's promise and callbacks, so a test decides when a
 * source opens, fails, speaks or is unplugged. Chunks and reports go into one list as short
 * strings, which lets the tests check their order against each other.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { parseMeetingCaptureReport } from '../../main/contracts/ipc/meeting-capture.ts';
import type { MeetingSource } from '../../main/contracts/meetings/records.ts';
import { createCaptureHandler, SECOND_SOURCE_GRACE_MS, type OpenSource } from './meeting-capture.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A capture whose devices open, speak and fail when the test says so. */
function startCapture() {
  const sent: string[] = [];
  const closed: MeetingSource[] = [];
  // Holds the latest attempt for each source; a reopened device replaces the earlier entry, so
  // `open` and `fail` then act on the new one.
  const devices = new Map<MeetingSource, Parameters<OpenSource>[2] & PromiseWithResolvers<void>>();
  const handle = createCaptureHandler({
    async openSource(source, _microphoneId, events) {
      const device = { ...events, ...Promise.withResolvers<void>() };
      devices.set(source, device);
      await device.promise;
      return {
        async close() {
          // Gives out ten last samples while closing, as a device with a partly filled buffer
          // would. They show whether audio is still accepted until the close is done.
          events.onPcm(new Int16Array(10), 0);
          closed.push(source);
        },
      };
    },
    sendChunk: ({ source, sequence }) => sent.push(`${source} ${sequence}`),
    sendReport(report) {
      const { meetingId: _id, ...rest } = parseMeetingCaptureReport(report);
      // Lists turn into text here, and empty ones leave nothing between the colons:
      // 'started:::meeting' has nobody missing or denied and waits for the meeting.
      sent.push(Object.values(rest).join(':'));
    },
  });
  handle({ kind: 'start', meetingId: 'm', microphoneId: null });
  // The step has already run when this is called; advancing even by 0 ms lets the promises it
  // settled play out.
  const after = (_step: unknown, ms = 0) => vi.advanceTimersByTimeAsync(ms);
  return {
    sent,
    closed,
    command: (kind: 'pause' | 'resume' | 'stop') => after(handle({ kind, meetingId: 'm' })),
    // Goes past the grace period, so that a first source gets its 'started' report although the
    // other is still opening.
    open: (source: MeetingSource) => after(devices.get(source)?.resolve(), SECOND_SOURCE_GRACE_MS),
    fail: (source: MeetingSource, name: string) =>
      after(devices.get(source)?.reject(new DOMException('', name))),
    unplug: (source: MeetingSource) => after(devices.get(source)?.onEnded()),
    speak: (source: MeetingSource) => devices.get(source)?.onPcm(new Int16Array(100), 0.5),
  };
}

test('a late source joins where the other has got, a pause sends nothing, and the stop comes last', async () => {
  const { sent, command, open, speak } = startCapture();
  await open('you');
  speak('you');
  await command('pause');
  speak('you');
  await command('resume');
  await open('meeting');
  speak('meeting');
  await command('stop');
  // The meeting joins at 100, the samples sent for 'you' before the pause; what was said during
  // the pause is not counted. The closing chunks come before 'stopped'.
  expect(sent).toEqual([
    'started:::meeting',
    'you 0',
    'joined:meeting:100',
    'meeting 0',
    'you 1',
    'meeting 1',
    'stopped',
  ]);
});

test('an unplugged microphone is reopened, and ends the recording only when none is left', async () => {
  const { sent, fail, open, unplug } = startCapture();
  await fail('meeting', 'NotFoundError');
  await open('you');
  await unplug('you');
  await open('you');
  await unplug('you');
  await fail('you', 'NotFoundError');
  // 'you 0' is the rest from closing the unplugged device, and its 10 samples are the offset of
  // 'restored'. Numbering goes on over the reopening.
  expect(sent).toEqual([
    'started:meeting::',
    'interrupted:you',
    'you 0',
    'restored:you:10',
    'interrupted:you',
    'you 1',
    'ended:you',
  ]);
});

test.each([
  ['NotAllowedError', 'NotAllowedError', 'microphone_denied'],
  ['NotFoundError', 'NotAllowedError', 'system_audio_denied'],
  ['NotFoundError', 'NotFoundError', 'capture_failed'],
])('%s of the microphone and %s of the call fail as %s', async (you, meeting, reason) => {
  const { sent, fail } = startCapture();
  await fail('you', you);
  await fail('meeting', meeting);
  expect(sent).toEqual([`failed:${reason}`]);
});

test('a microphone that is allowed only after the stop is closed at once', async () => {
  const { sent, closed, command, open } = startCapture();
  await command('stop');
  await open('you');
  // Nothing of the late device is sent, not even its closing samples, because its track never went
  // live.
  expect([sent, closed]).toEqual([['stopped'], ['you']]);
});
