/*
 * Runs pictures through a real engine against a scripted gateway and checks what the model is
 * sent. The tests cover pictures with a wrong type or missing bytes, a provider that refuses one,
 * and a refusal with another cause. Each test queues the gateway's replies before it asks, and
 * `shown` then reads the newest chat request back.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { createCanvas } from '@napi-rs/canvas';
import { beforeEach, expect, it } from 'vitest';
import { outline, toolResults } from './testing/engine.ts';
import { startSharedEngine } from './testing/shared-engine.ts';

/**
 * Started once for all the tests here, so they share the gateway and the folder.
 */
const { gateway, engine } = await startSharedEngine();
const canvas = createCanvas(40, 40);
/**
 * One canvas in two encodings gives content whose real type is known.
 */
const [png, jpeg] = [canvas.toBuffer('image/png'), canvas.toBuffer('image/jpeg')];
let chat: string;

/**
 * Declares image/png whatever the bytes are, which lets a test pass a JPEG under the wrong type.
 */
const picture = (displayName: string, bytes: Buffer) => ({
  uri: `file:///${displayName}`,
  dataUrl: `data:image/png;base64,${bytes.toString('base64')}`,
  mimeType: 'image/png',
  displayName,
  byteSize: bytes.length,
});
/** The pictures in the model's newest request, and what stands in the place of the others. */
const shown = async () =>
  ((await gateway.control.modelRequests()).findLast(({ purpose }) => purpose === 'chat')?.entries ?? [])
    .map((entry) => (entry.kind === 'file' ? entry.mime : 'text' in entry ? entry.text : ''))
    .flatMap((text) => /^image\/.+|".+" is (?:cut off|left out)/.exec(text)?.[0] ?? []);

// A fresh chat keeps the pictures of one test out of the requests of the next. `void` drops the
// assigned value, so the hook returns nothing to the runner.
beforeEach(async () => void (chat = await engine.newChat()));

it('sends pictures as what they are, and none that is cut off', async () => {
  // The first half keeps the PNG signature, so the file is recognisable as a picture but
  // incomplete.
  const half = png.subarray(0, png.length / 2);
  await gateway.control.answer({ steps: ['A logo.'] });
  const files = [picture('logo.png', jpeg), picture('half.png', half)];
  expect(outline(await engine.ask(chat, 'Look', { files })).at(-1)).toBe('assistant: A logo.');
  expect(await shown()).toEqual(['image/jpeg', '"half.png" is cut off']);

  // The same contents again, now as files on disk that the model opens with a tool. The third is a
  // web page under a picture's name, which should come back as numbered text.
  const saved = { 'logo.png': jpeg, 'half.png': half, 'page.png': '<p>Please sign in' };
  for (const [name, content] of Object.entries(saved)) writeFileSync(path.join(engine.folder, name), content);
  const steps = Object.keys(saved).map((filePath) => ({ call: 'read', input: { filePath } }));
  await gateway.control.answer({ steps }, { steps: ['Read.'] });
  const messages = await engine.ask(chat, 'Read them');
  expect(outline(messages).at(-1)).toBe('assistant: Read.');
  expect(toolResults(messages)).toEqual([
    expect.stringContaining('The file is attached.'),
    expect.stringContaining('The file is cut off, damaged'),
    expect.stringContaining('1: <p>Please sign in'),
  ]);
});

it('goes on without the earlier pictures when the provider refuses one', async () => {
  const ask = async (text: string, name?: string) =>
    outline(await engine.ask(chat, text, { files: name ? [picture(name, png)] : [] })).at(-1);
  const refuse = { status: 400, message: 'At least one of the image dimensions exceeds 8000 pixels' };
  // Three replies serve two questions: the refusal and the second attempt without the picture
  // belong to the first, and "Monday." answers the other.
  await gateway.control.answer({ refuse }, { steps: ['It is too large.'] }, { steps: ['Monday.'] });
  expect(await ask('Look', 'huge.png')).toBe('assistant: It is too large.');
  expect(await ask('What day is it?', 'calendar.png')).toBe('assistant: Monday.');
  // The earlier picture stays out of the later request, while the one sent after the refusal goes
  // through.
  expect(await shown()).toEqual(['"huge.png" is left out', 'image/png']);
});

it('reports a refusal that is not about a picture', async () => {
  // The status is the same as in the test before, but the message names no picture or document, so
  // the error reaches the chat. Only one reply is queued, as no second attempt is expected.
  await gateway.control.answer({ refuse: { status: 400, message: 'Unknown parameter' } });
  const messages = await engine.ask(chat, 'Look', { files: [picture('logo.png', png)] });
  expect(outline(messages).at(-1)).toBe('assistant: !APIError');
});
