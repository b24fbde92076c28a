// What the stand-in never sends.
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../../support/testing/folder.ts';
import type { PlanTurnInput } from '../runner.ts';
import { recordingSink } from '../testing/sink.ts';
import { ToolDrafts } from './drafts.ts';
import { LazyClaudeRunner } from './lazy-runner.ts';
import { claudePermissions } from './permissions.ts';
import { userMessage } from './prompt-queue.ts';
import { ClaudePlanRunner } from './runner.ts';

const signal = new AbortController().signal;
/**
 * The least that the runner takes as a successful end of a turn.
 */
const SUCCESS = { type: 'result', subtype: 'success' };

/**
 * The cast lets a test leave out fields, which are then undefined, such as sessionId.
 */
function inputWith(changes: Partial<PlanTurnInput> = {}) {
  return {
    text: 'Hello',
    images: [],
    documents: [],
    signal,
    sink: recordingSink().sink,
    ...changes,
  } as PlanTurnInput;
}

/**
 * Takes the place of the library's query: it yields the given messages, ignores the prompt and
 * ends.
 */
function playing(...messages: unknown[]) {
  return new ClaudePlanRunner(async function* () {
    yield* messages;
  });
}

// The baseline is what the session had cost before: 1.75 - 1.5 = 0.25. With a baseline of 2 the
// difference would be negative, and the cost is held at 0.
test.each([
  [1.5, 0.25],
  [2, 0],
])("a turn costs what it adds to the session's total of %d", async (costBaseline, costUsd) => {
  const result = await playing({ ...SUCCESS, total_cost_usd: 1.75 }).run(inputWith({ costBaseline }));
  expect(result).toMatchObject({ costUsd, costTotal: 1.75 });
});

test('malformed messages do not fail a turn, but a turn without a result is no success', async () => {
  const malformed = [
    null,
    7,
    { type: 'assistant', message: { content: [null, { type: 'tool_use' }] } },
    { type: 'stream_event' },
  ];
  expect((await playing(...malformed, SUCCESS).run(inputWith())).status).toBe('completed');
  // The same messages without the final result: the stream ends quietly, yet the turn must count
  // as failed.
  expect(await playing(...malformed).run(inputWith())).toMatchObject({
    status: 'failed',
    failureCode: 'tool_error',
  });
});

test('a failed request ends the turn although it never answered the message steered into it', async () => {
  // The opening message has no uuid, so the loop steers a second one into the same prompt stream.
  // That one carries a uuid and is met with the error, so it is never answered.
  const runner = new ClaudePlanRunner(async function* ({ prompt }) {
    for await (const { uuid } of prompt) {
      if (uuid) yield { type: 'result', subtype: 'error_during_execution', queued_turn_count: 0 };
      else await runner.steer('ses_1', 'And this', 'msg_2');
    }
  });
  expect((await runner.run(inputWith({ sessionId: 'ses_1' }))).status).toBe('failed');
});

test('an error text does not become the title', async () => {
  // The subtype says success, but is_error is set, so the text is an error message and the title
  // must be null.
  const refusal = { type: 'assistant', message: { content: [{ type: 'text', text: 'Not logged in' }] } };
  const runner = playing(refusal, { ...SUCCESS, is_error: true });
  expect(await runner.title({ ...inputWith(), onUsage: () => undefined })).toBeNull();
});

test('the path that the policy approved replaces the one asked for, and a failed approval refuses', async () => {
  const { sink } = recordingSink({
    async authorize({ tool, input }) {
      if (tool === 'bash') throw new Error('The bridge is gone.');
      return { allowed: true, updatedInput: { ...input, filePath: '/text/a.txt' } };
    },
  });
  const { canUseTool } = claudePermissions(sink);
  // The policy works with filePath and the tool with file_path, so the approved path has to be
  // translated back. The limit, which the policy left alone, must survive.
  expect(await canUseTool('Read', { file_path: '/a.docx', limit: 5 }, { signal, toolUseID: 'a' })).toEqual({
    behavior: 'allow',
    updatedInput: { file_path: '/text/a.txt', limit: 5 },
  });
  // An exception while asking counts as a refusal, and its message is passed on to the model.
  expect(await canUseTool('Bash', {}, { signal, toolUseID: 'b' })).toEqual({
    behavior: 'deny',
    message: 'The bridge is gone.',
  });
});

test('a streamed call shows its file once that is complete, and its long tail is not read', () => {
  const drafts = new ToolDrafts();
  drafts.read('', {
    type: 'content_block_start',
    content_block: { type: 'tool_use', id: 'a', name: 'Write' },
  });
  // The quote at the end of the first piece is escaped, so the path is not complete until the
  // second piece closes it as /a"b. The long content and the description after it bring no further
  // update.
  const inputs = [
    '{"file_path":"/a\\"',
    'b"',
    `,"content":"${'x'.repeat(4096)}`,
    '","description":"Late"}',
  ].map(
    (json) =>
      drafts.read('', {
        type: 'content_block_delta',
        delta: { type: 'input_json_delta', partial_json: json },
      })?.input,
  );
  // The path is given under both spellings, the tool's own and the one that the cards use.
  expect(inputs).toEqual([undefined, { file_path: '/a"b', filePath: '/a"b' }, undefined, undefined]);
});

test('a tool call whose request broke off while it was written is no longer at work', async () => {
  const { sink, cards } = recordingSink();
  const write = (id: string) => ({ type: 'tool_use', id, name: 'Write', input: {} });
  const stream = (event: object) => ({ type: 'stream_event', event });
  const started = (id: string) => [
    stream({ type: 'message_start' }),
    stream({ type: 'content_block_start', content_block: write(id) }),
  ];
  const whole = { type: 'assistant', message: { content: [write('second')] } };
  // The second message_start finds the first call unfinished and fails it. The second call has
  // arrived whole by the time of the third message_start, so it stays running, and nothing follows
  // the third.
  await playing(...started('first'), ...started('second'), whole, ...started('third')).run(
    inputWith({ sink }),
  );
  expect(cards()).toMatchObject([
    { callId: 'first', status: 'failed' },
    { callId: 'second', status: 'running' },
    { callId: 'third', status: 'running' },
  ]);
});

test('a message holds documents, then the images that the model reads, then the text', () => {
  // With the MIME type left empty, the type has to come from the data URL. The SVG is dropped and
  // the PNG kept.
  const images = ['svg+xml', 'png'].map((type) => ({
    mimeType: '',
    dataUrl: `data:image/${type};base64,AA==`,
  }));
  const documents = [{ name: 'n'.repeat(300), dataUrl: 'data:application/pdf;base64,BB==' }];
  // The name of 300 characters is cut to a title of 255.
  expect(userMessage('Hi', images, documents).message.content).toMatchObject([
    { type: 'document', title: 'n'.repeat(255), source: { data: 'BB==' } },
    { type: 'image', source: { media_type: 'image/png', data: 'AA==' } },
    { type: 'text', text: 'Hi' },
  ]);
});

test('a failed load of the library is tried again', async () => {
  // The library file does not exist yet, so the first run must fail. The same runner is used again
  // after the file is written, which shows that the failure is not remembered.
  const library = path.join(testFolder(), 'library.mjs');
  const runner = new LazyClaudeRunner(library);
  await expect(runner.run(inputWith())).rejects.toThrow('library.mjs');
  writeFileSync(library, `export async function* query() { yield ${JSON.stringify(SUCCESS)}; }`);
  expect((await runner.run(inputWith())).status).toBe('completed');
});
