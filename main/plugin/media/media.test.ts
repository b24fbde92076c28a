/*
 * Tests the media path from end to end, with a loopback HTTP server in the place of the main
 * process. Message rewriting is checked by sending lists through the transform hook and comparing
 * the texts and file names that remain. The read_media tool is called through a loaded plugin, and
 * the memo is tested on its own. The requests that the server records show what was converted,
 * what came from the memo and what was refused beforehand.
 */
import { truncate } from 'node:fs/promises';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { PDF_READER_AGENT } from '../../contracts/agents/engine-names.ts';
import type { EngineMessage } from '../../contracts/engine/parts.ts';
import type { EngineClient } from '../../contracts/engine/plugin.ts';
import { STORED_MEDIA_METADATA_KEY } from '../../contracts/media/prompt-files.ts';
import { MediaRequestSchema, type MediaRequest } from '../../contracts/media/requests.ts';
import { MAX_MEDIA_SOURCE_BYTES } from '../../contracts/media/types.ts';
import { TOKEN } from '../../governance/testing/resources.ts';
import { LoopbackServer, readRequestBody } from '../../support/loopback-server.ts';
import { CHAT, loadPlugin, startBridge } from '../testing/plugin.ts';
import { createMediaHooks } from './hooks.ts';
import { MediaMemo } from './memo.ts';
import { MEDIA_REQUEST_BYTES } from './outgoing.ts';
import { OwnAttachmentReads } from './own-attachments.ts';

const model = { providerID: 'p', modelID: 'm' };
const converted = (text: string, more = {}) => ({
  kind: 'text',
  text,
  method: 'LiteParse',
  truncated: false,
  ...more,
});
const native = (mime = 'image/png', more = {}) => ({ kind: 'native', mime, ...more });

/** The main process answers by file name: a result, an HTTP status, or never. */
async function open(answers: Record<string, object | number>) {
  const bridge = await startBridge({
    'work/a.mp3': 'sound',
    'work/a.pdf': 'pdf',
    'work/a.txt': 'text',
    'work/big.png': '',
  });
  // Filled in the order of arrival. Tests compare it to see which conversions were really
  // requested, and empty it between two sends.
  const asked: MediaRequest[] = [];
  const http = await LoopbackServer.start({
    async handle({ request, response }) {
      const media = MediaRequestSchema.parse(JSON.parse(String(await readRequestBody(request, 2 ** 26))));
      asked.push(media);
      const answer = answers[media.filename];
      // A name without an answer leaves the response open, which is how the file called slow stays
      // in conversion until it is aborted.
      if (typeof answer === 'number') response.writeHead(answer).end();
      else if (answer) response.end(`\n\n${JSON.stringify(answer)}`);
    },
  });
  onTestFinished(() => http.close());
  const media = { url: `${http.origin}/media`, token: TOKEN };
  // The tool asks for the message that it runs in to learn the model, and refuses any role but
  // assistant.
  const client = { session: { message: async () => ({ data: { info: { role: 'assistant', ...model } } }) } };
  const { call } = await loadPlugin(bridge, { media }, client as unknown as EngineClient);
  const directory = bridge.disk.at('work');
  // These hooks are a second set beside the loaded plugin, so what call converts is not in the
  // memo that send uses. The office service is left out, so no test may zoom through them.
  const hooks = createMediaHooks({
    options: { media },
    directory,
    ownAttachments: new OwnAttachmentReads(),
  } as never);
  /** Each message as the texts and file names that the model gets. */
  const send = async (...given: object[]) => {
    // The transform rewrites messages and parts in place. Without the copy, a second send of the
    // same parts would start from already converted ones.
    const messages = structuredClone(given) as EngineMessage[];
    await hooks['experimental.chat.messages.transform']?.({}, { messages });
    return messages.map(({ parts }) =>
      parts.map((part: any) =>
        part.type === 'file' ? `<${part.filename}>` : (part.text ?? part.state.output),
      ),
    );
  };
  // Builds the stored form of a PDF or recording: a text part with empty text that carries the
  // file in its metadata. The hook has to turn it back into a file part before it can convert it.
  const stored = (filename: string, mime = 'application/pdf') => {
    const uri = pathToFileURL(`${directory}/${filename}`).href;
    const metadata = {
      [STORED_MEDIA_METADATA_KEY]: { uri, mime, filename, url: file(filename, 4, mime).url },
    };
    return { id: filename, sessionID: CHAT, messageID: 'u', type: 'text', text: '', metadata };
  };
  return { asked, call, send, stored, hooks, disk: bridge.disk };
}

function file(filename: string, size = 4, mime = 'image/png') {
  // The size counts only the base64 characters. For image/png the prefix adds 22 more, so a file
  // of size 4 has a URL of 26 characters.
  const url = `data:${mime};base64,${'A'.repeat(size)}`;
  return { id: filename, sessionID: CHAT, messageID: 'u', type: 'file', mime, filename, url };
}
const user = (parts: object[], more = {}) => ({
  info: { id: 'u', sessionID: CHAT, role: 'user', agent: 'build', model, ...more },
  parts,
});
/**
 * Without names this is an assistant message with no parts, which still counts as a reply to
 * everything before it.
 */
const reads = (...names: string[]) => ({
  info: { id: 'a', role: 'assistant' },
  parts: names.map((filePath) => ({
    id: `read-${filePath}`,
    type: 'tool',
    tool: 'read_media',
    state: {
      status: 'completed',
      input: { filePath },
      output: 'Read.',
      attachments: [file(filePath)],
      time: {},
    },
  })),
});
const having = (text: string) => expect.stringContaining(text);

test('attachments become text or notes for each model once, and a failure is tried again', async () => {
  // Only page 2 of two pages was rendered. The notice therefore says that pages 2 of 2 are
  // included, and that coverage is incomplete because one image is fewer than two pages.
  const pdfImages = { totalPages: 2, pages: [{ page: 2, data: 'AAAA' }], truncated: true };
  const { send, stored, asked } = await open({
    'a.pdf': converted('Forty bags', { pdfImages }),
    'a.mp3': converted('Hello', { nextStartSeconds: 600 }),
    'b.png': { kind: 'error', code: 'empty_extraction', message: '' },
    'c.png': 503,
    'd.png': { kind: 'strange' },
    'e.png': native('image/png', { picture: { mime: 'image/jpeg', data: 'small' } }),
  });
  const parts = [
    stored('a.pdf'),
    stored('a.mp3', 'audio/mpeg'),
    file('b.png'),
    file('c.png'),
    file('d.png'),
    file('e.png'),
  ];
  expect(await send(user(parts))).toEqual([
    [
      expect.stringMatching(
        /^Forty bags\n.*pages 2 of 2\. Visual coverage is incomplete.*read_media\({"filePath":"a.pdf"/s,
      ),
      '<a.pdf-page-2.png>',
      having('Continue transcription with startSeconds: 600.'),
      having('historical message.\n[empty_extraction] No text'),
      having('[media_service_unavailable]'),
      having('[invalid_media_response]'),
      '<e.png>',
    ],
  ]);
  // The same parts again for the same model: the two texts and the native image come from the
  // memo, and only the three failures are requested anew. The send for another model then converts
  // a.pdf once more, since the model is part of the memo key.
  asked.length = 0;
  await send(user(parts));
  await send(user(parts.slice(0, 1), { model: { ...model, modelID: 'other' } }));
  expect(asked.map(({ filename, modelId }) => `${filename} ${modelId}`)).toEqual([
    'b.png m',
    'c.png m',
    'd.png m',
    'a.pdf other',
  ]);
});

test('PDFs that are long together are left out, and an uncounted one is not', async () => {
  // Six pages pass alone, but two such files make 12 and exceed the limit for one message. The
  // third file reports no page count, so it is neither added to the total nor left out.
  const six = native('application/pdf', { pdfPages: 6 });
  const { send, stored } = await open({ 'a.pdf': six, 'b.pdf': six, 'c.pdf': converted('Uncounted') });
  expect(await send(user([stored('a.pdf')]))).toEqual([['<a.pdf>', having('saved locally')]]);
  const long = having('the 2 PDFs of this message have 12 together');
  expect(await send(user(['a.pdf', 'b.pdf', 'c.pdf'].map((name) => stored(name))))).toEqual([
    [long, long, having('Uncounted')],
  ]);
});

test('the oldest media make room, and the model is told whether it saw them', async () => {
  const { send } = await open({ seen: native(), unseen: native(), kept: native(), giant: native() });
  // Each URL is half the limit plus its 22 characters of prefix, so no two fit together. Adding
  // unseen pushes out seen, adding kept pushes out unseen, and giant is refused because it exceeds
  // the limit even alone.
  const half = MEDIA_REQUEST_BYTES / 2;
  const later = [file('unseen', half), file('kept', half), file('giant', 2 * half)];
  // The empty assistant message stands between the first file and the later ones, which is why
  // only the first is reported as seen.
  expect(await send(user([file('seen', half)]), reads(), user(later))).toEqual([
    [having('You saw it')],
    [],
    [having('you have not seen it'), '<kept>', having('too large')],
  ]);
});

test('what read_media opened follows as a user message; a PDF reader keeps only its current page', async () => {
  const { send } = await open({ one: native(), two: native() });
  const introduction = having('Source media returned by read_media');
  expect(await send(user([]), reads('one', 'two'))).toEqual([
    [],
    ['Read.', 'Read.'],
    [introduction, '<one>', '<two>'],
  ]);
  // For the reader agent only the path that was read last is promoted. The other read keeps its
  // output with a note, and its picture is gone.
  expect(await send(user([], { agent: PDF_READER_AGENT }), reads('one', 'two'))).toEqual([
    [],
    [having('no longer sent'), 'Read.'],
    [introduction, '<two>'],
  ]);
});

test('a chat that is stopped ends its conversion', async () => {
  const { send, hooks, asked } = await open({});
  // The rejection is turned into a value at once. It arrives while the test awaits the event, when
  // nothing else would be handling it.
  const sending = send(user([file('slow')])).catch((error: unknown) => error);
  // Waits until the server holds the request, so that the idle event hits a conversion in
  // progress.
  await expect.poll(() => asked).toHaveLength(1);
  await hooks.event?.({
    event: { type: 'session.status', properties: { sessionID: CHAT, status: { type: 'idle' } } },
  });
  expect(await sending).toMatchObject({ name: 'AbortError' });
});

test('read_media names the next page of a transcript, and the way through a long PDF', async () => {
  const { call, asked } = await open({
    'a.mp3': converted('Hello', { nextStartSeconds: 600 }),
    'a.pdf': { kind: 'long_pdf', totalPages: 40 },
  });
  // The path comes back as it was given, with ./ in front, and the media type is filled in from
  // the extension.
  expect((await call('read_media', { filePath: './a.mp3', startSeconds: 0 })).output).toBe(
    'Hello\nContinue with read_media({"filePath":"./a.mp3","mime":"audio/mpeg","startSeconds":600}).',
  );
  // An offset of 0 must arrive as 0 and not be dropped as if it were missing, because it asks for
  // local transcription.
  expect(asked[0]).toMatchObject({ startSeconds: 0, modelId: 'm', data: btoa('sound') });
  expect((await call('read_media', { filePath: 'a.pdf' })).output).toMatch(/40 pages.*skill:ostrel-long-pdf/);
});

// The fourth case also sends its region as a JSON string. It is parsed first and then refused,
// because left and right are both 0.5 and the part would have no width.
test.each([
  [{ filePath: 'a.txt' }, 'Unsupported media format'],
  [{ filePath: 'big.png' }, 'larger than 50 MB'],
  [{ filePath: '.', mime: 'image/png' }, 'not an ordinary file'],
  [{ filePath: 'a.pdf', region: '[0.5, 0, 0.5, 1]' }, 'left before right'],
  [{ filePath: 'a.mp3', region: [0, 0, 1, 1] }, 'Zoom works on images'],
])('read_media refuses %j', async (args, message) => {
  const { call, asked, disk } = await open({});
  // Sets the length to one byte above the limit, so that the test need not write the content.
  await truncate(disk.at('work/big.png'), MAX_MEDIA_SOURCE_BYTES + 1);
  await expect(call('read_media', args)).rejects.toThrow(message);
  // Every refusal has to come before the bridge is asked to convert anything.
  expect(asked).toEqual([]);
});

test('the memo evicts the chat that was used longest ago', () => {
  // With a limit of 10, a and b take 8. Reading a makes b the oldest, so adding c reaches 12 and
  // evicts b, which leaves 8. The value of d has size 11 and is never stored, so it evicts nobody.
  const memo = new MediaMemo<string>(10);
  for (const chat of ['a', 'b']) memo.set(chat, 'key', chat, 4);
  memo.get('a', 'key');
  memo.set('c', 'key', 'c', 4);
  memo.set('d', 'key', 'd', 11);
  expect(['a', 'b', 'c', 'd'].map((chat) => memo.get(chat, 'key'))).toEqual(['a', undefined, 'c', undefined]);
});
