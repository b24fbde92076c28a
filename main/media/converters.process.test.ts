/*
 * Runs MediaConverters with real child processes, ffmpeg and speech recognition, and checks the
 * results, the error codes and what stays on disk. Each test opens its own converters over a
 * folder that already holds an input file from an earlier run, so an empty listing at the end
 * proves both the sweep at startup and the cleanup after a conversion. Deadlines hang on a manual
 * scheduler and pass only when a test says so, however slow the machine is.
 */
import { execFileSync } from 'node:child_process';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { crc32, deflateSync } from 'node:zlib';
import { loadImage } from '@napi-rs/canvas';
import { expect, onTestFinished, test } from 'vitest';
import { CHAT_IMAGE_EDGE } from '../contracts/agents/engine-names.ts';
import type { MediaMime } from '../contracts/media/types.ts';
import { isProcessAlive } from '../support/process-alive.ts';
import { testFolder } from '../support/testing/folder.ts';
import { ManualScheduler } from '../support/testing/scheduler.ts';
import { pdfOf, photoOf, pictureOf } from './testing/documents.ts';
import { openLocalVoice } from '../voice/testing/local-voice.ts';
import { speak } from '../voice/testing/speech.ts';
import { MediaConverters } from './converters.ts';

/**
 * Never aborted, so a rejection in these tests comes from the converters and not from a caller
 * that gave up.
 */
const { signal } = new AbortController();

async function open(executablePath = process.execPath) {
  const folder = testFolder({ 'media/convert-left/input.pdf': 'from a crash' });
  const { model, artifacts, feed } = await openLocalVoice(folder);
  const root = path.join(folder, 'media');
  const scheduler = new ManualScheduler();
  const converters = new MediaConverters({ model, artifacts, root, executablePath, scheduler });
  onTestFinished(() => feed.close());
  // The sweep removes the root and only a conversion creates it again, so a missing root counts as
  // empty.
  return { converters, model, folder, scheduler, leftovers: () => readdir(root).catch(() => []) };
}

/** A valid black PNG of 144 million pixels in a few kilobytes. */
function pixelBomb(): Buffer {
  // At one bit a pixel, a row is 1 filter byte and 12,000 / 8 = 1,500 bytes of pixels. The image
  // data is therefore 12,000 × 1,501 = 18,012,000 zero bytes, which deflate shrinks about a
  // thousandfold.
  const side = 12_000;
  const number = (value: number) => Buffer.from(value.toString(16).padStart(8, '0'), 'hex');
  const chunk = (type: string, data: Buffer) => {
    // The checksum covers the type and the data but not the length, as PNG requires.
    const body = Buffer.concat([Buffer.from(type), data]);
    return Buffer.concat([number(data.length), body, number(crc32(body))]);
  };
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', Buffer.concat([number(side), number(side), Buffer.from([1, 0, 0, 0, 0])])),
    chunk('IDAT', deflateSync(Buffer.alloc(side * (side / 8 + 1)))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

test('a PDF gives its own text, the text of its scans, and pictures of its pages', async () => {
  const { converters, leftovers } = await open();
  const pdf = pdfOf('Forty bags from Huila', { scan: 'Signed in Bogota on Monday' });
  expect(await converters.pdfPageCount(pdf, signal)).toBe(2);
  const { text, truncated, pdfImages } = await converters.extract(pdf, 'application/pdf', signal, {
    pdfImages: true,
  });
  // Page 2 holds nothing but a JPEG, so its line can only come from reading the picture.
  expect(text).toBe('[Page 1]\nForty bags from Huila\n\n[Page 2]\nSigned in Bogota on Monday');
  expect([truncated, pdfImages?.pages.length, pdfImages?.truncated]).toEqual([false, 2, false]);
  // Reading the returned picture back proves that it shows page 1, not merely that some picture
  // came.
  const firstPage = Buffer.from(pdfImages?.pages[0]?.data ?? '', 'base64');
  expect((await converters.extract(firstPage, 'image/png', signal)).text).toBe('Forty bags from Huila');
  expect(await leftovers()).toEqual([]);
});

test.each(['jpeg', 'webp'] as const)('a %s picture gives its text', async (format) => {
  const { converters } = await open();
  const { text } = await converters.extract(pictureOf('Total 1250 EUR', format), `image/${format}`, signal);
  expect(text).toBe('Total 1250 EUR');
});

test('a phone photo is made small enough for a chat', async () => {
  const { converters } = await open();
  const photo = photoOf(3300, 2200);
  expect(photo.length).toBeGreaterThan(5_000_000);
  const { mime, data } = await converters.chatPicture(photo, 'image/jpeg', signal);
  // The photo is wider than high, so the width is the side held to the limit and the height
  // follows from it.
  const { width, height } = await loadImage(Buffer.from(data, 'base64'));
  expect([mime, width, height]).toEqual(['image/jpeg', CHAT_IMAGE_EDGE, 1046]);
});

test('a huge PDF gives its beginning', async () => {
  const { converters } = await open();
  // The clauses add up to about 244,000 characters (from page 1000 on, each page has 12 × 7 = 84),
  // so the text has to be cut at 100,000.
  const pages = Array.from({ length: 3000 }, (_, page) => `Clause ${page} `.repeat(7));
  const { text, truncated } = await converters.extract(pdfOf(...pages), 'application/pdf', signal);
  expect([text.length, truncated]).toEqual([100_000, true]);
});

// The first two are broken off. The other two are well formed, so they have to be refused for
// their real type or their size.
test.each<[string, MediaMime, () => Buffer]>([
  ['a cut PDF', 'application/pdf', () => pdfOf('Forty bags').subarray(0, 60)],
  ['a cut picture', 'image/png', () => pictureOf('Total').subarray(0, 30)],
  [
    'a drawing that calls itself a PNG',
    'image/png',
    () => Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'),
  ],
  ['a pixel bomb', 'image/png', pixelBomb],
])('%s cannot be extracted', async (_, mime, make) => {
  const { converters, leftovers } = await open();
  await expect(converters.extract(make(), mime, signal)).rejects.toMatchObject({
    code: 'document_extraction_failed',
  });
  expect(await leftovers()).toEqual([]);
});

test('a recording needs the model, is heard from any second, and cannot name other files', async () => {
  const { converters, model, folder, leftovers } = await open();
  const said = speak('one two three four five', path.join(folder, 'said.flac'));
  const late = path.join(folder, 'late.m4a');
  // The words start only after 70 seconds, so a transcription from 0 has to get past the silence
  // before them.
  execFileSync('ffmpeg', ['-v', 'error', '-i', said, '-af', 'adelay=70s', late]);
  const transcribe = async (startSeconds = 0) =>
    converters.transcribe(await readFile(late), 'audio/mp4', signal, { startSeconds });
  await expect(transcribe()).rejects.toMatchObject({ code: 'whisper_model_not_installed' });

  await model.download();
  expect(await transcribe()).toEqual({ text: expect.stringMatching(/\w+ \w+/), truncated: false });
  // A start beyond the end gives an empty last page, not an error.
  expect(await transcribe(500)).toEqual({ text: '', truncated: false });
  // The playlist names a real recording. A decoder that followed it would find sound, and the
  // expected failure would not come.
  const playlist = `#EXTM3U\n#EXT-X-TARGETDURATION:99\n#EXT-X-MEDIA-SEQUENCE:0\n#EXTINF:9,\n${said}\n#EXT-X-ENDLIST\n`;
  for (const content of ['not audio', playlist]) {
    await expect(converters.transcribe(Buffer.from(content), 'audio/mpeg', signal)).rejects.toMatchObject({
      code: 'audio_decode_failed',
    });
  }
  expect(await leftovers()).toEqual([]);
});

test('a worker that hangs is ended at its deadline', async () => {
  const host = path.join(testFolder(), 'host');
  // `exec` keeps the shell's process id for the sleep, so the number in the file belongs to the
  // process that must die.
  await writeFile(host, '#!/bin/sh\necho $$ > "$0.pid"\nexec /bin/sleep 600\n', { mode: 0o700 });
  const { converters, scheduler, leftovers } = await open(host);
  // Caught at once, because the rejection may arrive while the test still waits for the scheduler
  // and would then count as unhandled.
  const counting = converters.pdfPageCount(pdfOf('a'), signal).catch((error: unknown) => error);
  // A file that exists but is still empty gives 0, so the poll below goes on until the id is
  // written.
  const pid = async () => Number(await readFile(`${host}.pid`, 'utf8'));
  await expect.poll(pid, { timeout: 30_000 }).toBeGreaterThan(0);
  // Comes after the worker is known to run; otherwise the deadline could pass before there was a
  // process to end.
  await scheduler.expire(30_000);
  expect(await counting).toMatchObject({ code: 'conversion_timeout', details: { timeoutMs: 30_000 } });
  expect([isProcessAlive(await pid()), await leftovers()]).toEqual([false, []]);
});
