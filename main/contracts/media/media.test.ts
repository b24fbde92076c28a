/*
 * Checks the media contracts at their borders: the type and size limit of a file, the endpoint
 * address, and the schemas for requests, page images and stored files. Failures are followed from
 * the error through `mediaFailureResult` into the schema that reads the result.
 */
import { expect, test } from 'vitest';
import { MediaPreparationError, mediaFailureResult, mediaHttpFailure } from './failures.ts';
import { StoredMediaSchema } from './prompt-files.ts';
import { MediaBridgeSchema, MediaResultSchema, parseMediaRequest, PdfPageImagesSchema } from './requests.ts';
import { chatAttachmentByteLimit, mediaMimeForFile } from './types.ts';

// A declared type such as text/plain stands, whatever the name says; with application/octet-stream
// the name decides, and a bare 'pdf' counts as an extension. 'a.constructor' would find an
// inherited property if the lookup were a plain object access.
test.each([
  ['AUDIO/MP4', 'a.txt', 'audio/mp4'],
  ['audio/x-m4a', '', 'audio/mp4'],
  ['text/plain', 'a.png', undefined],
  ['application/octet-stream', 'clip.MOV', 'video/quicktime'],
  ['application/octet-stream', 'pdf', 'application/pdf'],
  ['application/octet-stream', 'a.constructor', undefined],
  ['', 'a.png', undefined],
])('%s named %j is %s', (mime, filename, expected) => {
  expect(mediaMimeForFile(mime, filename)).toBe(expected);
});

test('media may be 50 MB large, other files 1 GB', () => {
  const limits = [
    chatAttachmentByteLimit('audio/mpeg', 'a'),
    chatAttachmentByteLimit('application/zip', 'a.zip'),
  ];
  // Both limits are binary: 50 × 1024 × 1024 and 1024 × 1024 × 1024 bytes.
  expect(limits).toEqual([52_428_800, 1_073_741_824]);
});

// The last address starts like the loopback address but is an ordinary host name, so comparing
// prefixes would not be enough.
test.each([
  ['http://127.0.0.1:4096/media', true],
  ['http://localhost:4096/media', false],
  ['http://127.0.0.1/media/', false],
  ['http://127.0.0.1/media?a', false],
  ['http://me@127.0.0.1/media', false],
  ['https://127.0.0.1/media', false],
  ['http://127.0.0.1.example/media', false],
])('%s as the media endpoint: %s', (url, expected) => {
  expect(MediaBridgeSchema.safeParse({ url, token: 'a'.repeat(32) }).success).toBe(expected);
});

test('a media request carries whole base64 of a media type', () => {
  const request = {
    sessionId: 's',
    providerId: 'p',
    modelId: 'm',
    filename: 'a',
    mime: 'image/png',
    data: 'AAA=',
  };
  expect(parseMediaRequest(request)).toEqual(request);
  // 'AAA' is not a multiple of four characters long, and 'A===' is, but has more than the two
  // padding signs that base64 allows.
  for (const wrong of [{ data: 'AAA' }, { data: 'A===' }, { data: '' }, { mime: 'image/svg+xml' }]) {
    expect(() => parseMediaRequest({ ...request, ...wrong })).toThrow();
  }
});

// Pages 1 and 3 of 3 pass only when marked as truncated. That mark excuses gaps, but neither the
// repeated page 2 nor a page 4 of 3.
test.each([
  [3, [1, 3], false, false],
  [3, [1, 3], true, true],
  [3, [2, 2], true, false],
  [3, [3, 4], true, false],
  [2, [1, 2], false, true],
])('of %d pages the images of %j, truncated %s: %s', (totalPages, numbers, truncated, expected) => {
  const pages = numbers.map((page) => ({ page, data: 'AAAA' }));
  expect(PdfPageImagesSchema.safeParse({ totalPages, pages, truncated }).success).toBe(expected);
});

test('a failure crosses with its code and details, an unforeseen one without its words', () => {
  const failure = new MediaPreparationError('conversion_timeout', { details: { timeoutMs: 5 } });
  // The last error stands for an unforeseen one: its text contains 1234, which must not show up in
  // the result.
  for (const error of [failure, mediaHttpFailure(413), new Error('password=1234')]) {
    const result = mediaFailureResult(error);
    expect(MediaResultSchema.parse(result)).toEqual(result);
    expect(JSON.stringify(result)).not.toContain('1234');
  }
  expect(mediaFailureResult(failure)).toMatchObject({
    code: 'conversion_timeout',
    details: { timeoutMs: 5 },
  });
});

test('stored media is no image, and is of the type that its data names', () => {
  const stored = (mime: string, data: string) => ({
    uri: 'file:///a',
    mime,
    filename: 'a',
    url: `data:${data};base64,AAAA`,
  });
  const accepts = (mime: string, data: string) => StoredMediaSchema.safeParse(stored(mime, data)).success;
  expect(accepts('application/pdf', 'application/pdf')).toBe(true);
  // Two separate reasons: a data URL that names another type than the declared one, and an image,
  // which is refused although both types agree.
  expect(accepts('application/pdf', 'audio/wav') || accepts('image/png', 'image/png')).toBe(false);
});
