/*
 * Checks on fake timers that a still which failed once is retried and sent exactly once.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { PictureStream } from './picture-stream.ts';

test.each([false, true])('a sharp picture that failed is taken again; zoomed: %s', async (isScaled) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const sent: string[] = [];
  const captureStill = vi.fn(async () => 'sharp').mockRejectedValueOnce(new Error('busy'));
  const stream = new PictureStream({
    session: { on: () => () => undefined, post: () => undefined, send: async () => undefined } as never,
    captureStill,
    isScaled: () => isScaled,
    send: (picture) => sent.push(picture),
  });
  stream.start({ width: 100, height: 100 });
  // Covers the rest of 150 or 400 ms and the retry 1,000 ms later, with time left for an unwanted
  // third still to show.
  await vi.advanceTimersByTimeAsync(5_000);
  expect([sent, captureStill.mock.calls.length]).toEqual([['sharp'], 2]);
  stream.stop();
});
