/*
 * Checks what LocalMediaService decides for a file, using fake converters that answer from the
 * file's own content, so that a test sets page count and text by choosing the bytes. The fakes log
 * each conversion as it starts, which makes cache hits and waiting visible as missing entries. The
 * last test leaves the service aside and pages through a long made-up recording with
 * transcribeAudioBatches.
 */
import { expect, test } from 'vitest';
import { MAX_MEDIA_BYTES, type MediaMime } from '../contracts/media/types.ts';
import { AUDIO_BATCH_SECONDS, pcmToWav, SPEECH_SAMPLE_RATE } from '../contracts/media/wav.ts';
import { TRANSCRIPT_PAGE_LENGTH, transcribeAudioBatches } from './audio-pages.ts';
import { LocalMediaService } from './media-service.ts';

const PDF = 'application/pdf';

/** A PDF's content is its page count, and every file's text is its content. */
function open(gate?: Promise<void>) {
  // In order of starting. A content that appears twice was converted twice, so the cache did not
  // serve it.
  const converted: string[] = [];
  const convert = async (bytes: Uint8Array) => {
    const text = Buffer.from(bytes).toString();
    converted.push(text);
    // The entry is logged before the wait, so a test can see which conversions are running while
    // the gate holds them.
    await gate;
    return { text, truncated: false };
  };
  // '10' counts as ten pages, while 'words' becomes NaN and rejects like a PDF that cannot be
  // read.
  const service = new LocalMediaService({
    pdfPageCount: async (bytes) =>
      Number(Buffer.from(bytes).toString()) || Promise.reject(new Error('broken')),
    extract: convert,
    chatPicture: async () => ({ mime: 'image/jpeg', data: 'small' }),
    transcribe: async (bytes) => ({ ...(await convert(bytes)), truncated: true, nextStartSeconds: 600 }),
  });
  // `more` is spread at both levels, so one object can replace the scope or the signal as well as
  // the file name, the data or the start second. It comes last in each, or the defaults would win.
  const preparation = (mime: MediaMime, content: string, senses = '', more: object = {}) => ({
    scope: 'a:o',
    model: { providerKind: 'google', inputModalities: ['text', senses] },
    signal: new AbortController().signal,
    ...more,
    request: { filename: 'a', mime, data: Buffer.from(content).toString('base64'), ...more },
  });
  const chat = (...given: Parameters<typeof preparation>) => service.prepareChatMedia(preparation(...given));
  return { service, converted, preparation, chat };
}

/**
 * One byte over the limit, as each character is a single byte.
 */
const HUGE = 'x'.repeat(MAX_MEDIA_BYTES + 1);
const textWith = (part: string) => ({ kind: 'text', text: expect.stringContaining(part) });

// The 10 and 11 pages lie on either side of the limit for a long PDF. The photo's 5,000,000 bytes
// become 6,666,668 base64 characters, enough to need the small picture. The audio row shows that
// even second 0, once given, leads to a transcript although the model takes audio.
test.each<[string, Parameters<ReturnType<typeof open>['chat']>, object]>([
  ['a PDF for a model that reads it', [PDF, '10', 'pdf'], { kind: 'native', pdfPages: 10 }],
  ['a PDF for one that does not', [PDF, '10'], { ...textWith('untrusted source content'), pdfPages: 10 }],
  ['a long PDF', [PDF, '11', 'pdf'], { kind: 'long_pdf', totalPages: 11 }],
  ['a PDF that cannot be counted', [PDF, 'words'], textWith('\n\nwords')],
  [
    'a photo',
    ['image/jpeg', HUGE.slice(0, 5_000_000), 'image'],
    { kind: 'native', picture: { data: 'small' } },
  ],
  [
    'a picture over 12 MiB',
    ['image/png', HUGE, 'image'],
    { ...textWith('Extraction was truncated'), truncated: true },
  ],
  ['a picture without text', ['image/png', ' \n'], { code: 'empty_extraction' }],
  [
    'audio from a given second',
    ['audio/wav', 'a', 'audio', { startSeconds: 0 }],
    textWith('using startSeconds: 600.\n\na'),
  ],
  ['video for a model without that sense', ['video/mp4', 'a', 'image'], { code: 'native_video_unavailable' }],
])('%s', async (_, request, result) => {
  expect(await open().chat(...request)).toMatchObject(result);
});

test('a caller outside a chat gets a long PDF whole, and nobody base64 that is not canonical', async () => {
  const { service, preparation, chat } = open();
  expect(await service.prepare(preparation(PDF, '11'))).toMatchObject(textWith('\n\n11'));
  // 'MTF=' decodes to '11' just as 'MTE=' does, but its last bits are not zero, so encoding the
  // bytes again gives a different string.
  await expect(chat(PDF, '', '', { data: 'MTF=' })).rejects.toMatchObject({ code: 'invalid_media_encoding' });
});

test('a result is reused under a new name, but not for another member', async () => {
  const { chat, converted } = open();
  await chat('image/png', 'one');
  // The label carries the new name although the text comes from the cache.
  expect(await chat('image/png', 'one', '', { filename: 'b' })).toMatchObject(textWith('Source: "b"'));
  expect(converted).toEqual(['one']);
  await chat('image/png', 'one', '', { scope: 'b:o' });
  expect(converted).toEqual(['one', 'one']);
});

test('a picture without text is searched once, however often its chat asks', async () => {
  const { chat, converted } = open();
  for (let step = 0; step < 3; step += 1)
    expect(await chat('image/png', ' ')).toMatchObject({ code: 'empty_extraction' });
  // The failure is made anew each time, but from a remembered empty result.
  expect(converted).toEqual([' ']);
});

test('two conversions run at once; who waits may give up, or finds the work done', async () => {
  const gate = Promise.withResolvers<void>();
  const { chat, converted } = open(gate.promise);
  const impatient = new AbortController();
  // The second 'one' finds both places taken. When its turn comes the first has finished, and it
  // takes that result.
  const running = ['one', 'two', 'one'].map((content) => chat('image/png', content));
  const waiting = chat('image/png', 'three', '', { signal: impatient.signal });
  await expect.poll(() => converted).toEqual(['one', 'two']);
  impatient.abort(new Error('gave up'));
  await expect(waiting).rejects.toThrow('gave up');
  gate.resolve();
  await Promise.all(running);
  // 'three' is missing as well: giving up while waiting means that its conversion never starts.
  expect(converted).toEqual(['one', 'two']);
});

test('the pages of a long transcript join without a gap or a repeat', async () => {
  const length = 5 * AUDIO_BATCH_SECONDS + 2;
  // The filler alone brings a batch to about half a page, so the transcript has to be split by its
  // length.
  const filler = 'y'.repeat(TRANSCRIPT_PAGE_LENGTH / AUDIO_BATCH_SECONDS / 2);
  // Carries the window from `decode` to `transcribe`, which ignores the sound it is given. This
  // relies on each batch being transcribed before the next is decoded.
  let window = { start: 0, seconds: 0 };
  const page = (startSeconds?: number) =>
    transcribeAudioBatches({
      startSeconds,
      signal: new AbortController().signal,
      async decode(start, duration) {
        // The recording ends 2 seconds into its last window, so that one comes back shorter than
        // asked for.
        window = { start, seconds: Math.min(duration, length - start) };
        // Two bytes a sample, and not zero, so the sound is not pure silence.
        return pcmToWav(new Uint8Array(2 * SPEECH_SAMPLE_RATE * window.seconds).fill(9));
      },
      // Every second says its own number.
      transcribe: async () => ({
        segments: Array.from({ length: window.seconds }, (_, second) => ({
          text: `${window.start + second}${filler}`,
          fromMilliseconds: second * 1000,
          toMilliseconds: second * 1000 + 900,
        })),
      }),
    });
  const pages = [await page()];
  while (pages.at(-1)?.truncated) pages.push(await page(pages.at(-1)?.nextStartSeconds));
  expect(pages).toHaveLength(3);
  // `parseInt` stops at the first 'y', so '61yyy' is read as second 61.
  const heard = pages.flatMap(({ text }) => text.split('\n').map((line) => Number.parseInt(line)));
  expect(heard).toEqual([...Array(length).keys()]);
});
