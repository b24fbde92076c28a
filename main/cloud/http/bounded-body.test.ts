/*
 * Checks that reading a reply stops at the limit on pieces or bytes and cancels the stream, and
 * that bytes come back only when all of them fit. The replies declare no length, so the limits are
 * met while reading.
 */
import { expect, test } from 'vitest';
import { parseSuccess, readBoundedResponseBytes } from './bounded-body.ts';

/** A reply in pieces that also tells whether its rest was let go of. */
function reply(pieces: number, text = ' ') {
  let cancelled = false;
  let sent = 0;
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      // Counts pulls, not pieces: the pull after the last piece closes the stream.
      sent += 1;
      if (sent <= pieces) controller.enqueue(new TextEncoder().encode(text));
      else controller.close();
    },
    cancel() {
      cancelled = true;
    },
  });
  return { response: new Response(body), isCancelled: () => cancelled };
}

test('a reply in too many pieces or bytes is refused, and the rest of it not read', async () => {
  // One piece over the 65,536 allowed, at one byte each.
  const scattered = reply(65_537);
  await expect(parseSuccess(scattered.response)).rejects.toThrow('chunk limit');
  // 65 pieces of 1 MiB pass the 64 MiB limit by one piece.
  const large = reply(65, 'x'.repeat(1024 * 1024));
  await expect(parseSuccess(large.response)).rejects.toThrow('byte limit');
  expect([scattered.isCancelled(), large.isCancelled()]).toEqual([true, true]);
});

test('bytes are answered whole or refused in the words of the operation', async () => {
  const faults = { tooLarge: 'The package is too large.', tooManyPieces: 'x', unreadable: 'x' };
  expect(await readBoundedResponseBytes(reply(3, 'ab').response, 6, faults)).toEqual(Buffer.from('ababab'));
  await expect(readBoundedResponseBytes(reply(3, 'ab').response, 5, faults)).rejects.toThrow(faults.tooLarge);
});
