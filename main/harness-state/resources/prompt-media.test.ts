/*
 * Checks on real files that content decides the type sent with a prompt, and that an unrecognized
 * picture stays without a data URL.
 */
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { TestDevice } from '../testing/device.ts';
import { withPromptImageBytes } from './prompt-media.ts';

test.each([
  ['a picture of another format', 'logo.png', 'image/png', 'GIF89a', 'image/gif', 'R0lGODlh'],
  ['half a download', 'photo.jpg', 'image/jpeg', '\xff\xd8\xff', 'image/jpeg', undefined],
  ['a recording', 'call.wav', 'audio/wav', 'RIFF', 'audio/wav', 'UklGRg=='],
])('%s is sent by its content', async (_case, displayName, mimeType, content, type, base64) => {
  const uri = pathToFileURL(new TestDevice().write(displayName, content)).href;
  // Must count bytes, as another size than the file's throws: '\xff\xd8\xff' has 3 characters but
  // 6 bytes in UTF-8.
  const file = { uri, mimeType, displayName, byteSize: Buffer.byteLength(content) };
  expect(await withPromptImageBytes(file)).toEqual({
    ...file,
    mimeType: type,
    ...(base64 && { dataUrl: `data:${type};base64,${base64}` }),
  });
});
