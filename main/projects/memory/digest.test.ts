/*
 * Runs digestProject on invented chats and a scripted model, while rules, facts and the digest
 * itself are real files. chatWith pages the messages out, keeps every prompt in asked and lets the
 * test choose the answer or throw. The tests compare the prompts, the returned progress and the
 * files left behind.
 */
import { expect, test, vi } from 'vitest';
import { MemoryModelTextError } from '../../chat/models/one-shot.ts';
import { at, MARA } from '../../harness-state/testing/device.ts';
import { fact, MEMORY, memoryPass, message } from '../testing/memory.ts';
import { digestProject } from './digest.ts';

const DIGEST_FILE = `digests/2026-05-02/${MARA}.md`;
const END = '2026-05-02T10:00:00.000Z';

function chatWith(
  messages: readonly ReturnType<typeof message>[],
  answer: (text: string) => string = () => 'A digest.',
) {
  const asked: string[] = [];
  const rig = memoryPass({
    async readMessages(_sessionId, before) {
      // A call gives at most the 200 latest messages before the cursor, so the chat of 250 has to
      // be read in more than one page.
      return messages.filter(({ id }) => before === null || id < before).slice(-200);
    },
    async digest(_scope, text) {
      asked.push(text);
      return answer(text);
    },
  });
  const onProgress = vi.fn();
  const digest = (since: string | null = null) => digestProject(rig.pass, rig.project, since, onProgress);
  return { ...rig, asked, onProgress, digest };
}

/**
 * The number opens the text too, so a test can tell from a prompt which messages it holds and in
 * what order.
 */
const talk = (count: number, text = 'Hello') =>
  Array.from({ length: count }, (_, number) => message(number, `${number} ${text}`));

// Message 2 is as old as the starting point and is left out, as is the summary. Line breaks and
// double spaces shrink to one space, so a message can't pose as several lines of the prompt.
test('the model gets what is known and what is new, and its answers gather in the member’s file without secrets', async () => {
  const error = { code: 'limit', message: 'Too  long', retryable: false };
  const messages = [
    ...talk(3),
    message(3, 'Sixty\nkilos'),
    message(4, 'Noted.', { role: 'assistant' }),
    message(5, 'Half an answer', { role: 'assistant', state: 'failed', error }),
    message(6, 'A summary', { role: 'assistant', summary: true }),
  ];
  const { device, digest, asked, files } = chatWith(messages, () => `- The key is sk-${'a1B2'.repeat(10)}`);
  device.write('team/AGENTS.md', 'Be brief.');
  device.write(`${MEMORY}/facts/bags.md`, fact('bags'));
  device.write(`${MEMORY}/rejected/port.md`);
  expect(await digest(at(2))).toEqual({
    written: true,
    chats: 1,
    requests: 1,
    until: END,
    complete: true,
    failure: null,
  });
  expect(asked).toEqual([
    `## Project rules\nBe brief.\n\n## Current fact index\n- [project] bags: About bags\n\n## Rejected facts\n- port\n\n## Chat excerpts\n### Bags\nMember: Sixty kilos\nAgent: Noted.\nThe agent's turn failed: Too long`,
  ]);
  // Fewer than four messages are newer than this, and yet the chat is digested: the minimum is
  // held against the chat's total, not against what is new.
  await digest(at(4));
  expect(files()[DIGEST_FILE]).toBe(
    '- The key is [credential redacted]\n\n\n- The key is [credential redacted]\n',
  );
});

// A request that brings nothing new still moves until to the end, so the same messages are not
// asked about again. The phrase has to be recognised under several headings and in either case.
test.each([
  ['a chat of three messages', talk(3), 0],
  ['messages older than a week', talk(5).map((old) => ({ ...old, createdAt: at(-20_000) })), 0],
  ['an answer of nothing new', talk(4), 1],
])('%s leaves no file', async (_, messages, requests) => {
  const { digest } = chatWith(messages, () => '## Possible facts\nNothing new.\n## Lessons\nnothing new');
  expect(await digest()).toMatchObject({ written: false, requests, until: END, complete: true });
});

// 250 messages of 300 characters exceed 75,000, more than six chunks of 10,000 can hold. The
// second pass starts from the first one's until, and the numbers 0 to 249 must come out in order,
// with no gap or repeat.
test('a long chat is digested over several passes, each message once', async () => {
  const { digest, asked, onProgress } = chatWith(talk(250, 'x'.repeat(300)));
  const first = await digest();
  expect(first).toMatchObject({
    requests: 6,
    complete: false,
    failure: null,
    until: onProgress.mock.lastCall?.[0],
  });
  expect(await digest(first.until)).toMatchObject({ complete: true });
  const numbers = asked.flatMap((text) =>
    [...text.matchAll(/^Member: (\d+)/gm)].map(([, number]) => Number(number)),
  );
  expect(numbers).toEqual([...Array(250).keys()]);
});

// The chunks shrink from about 10,000 characters to 5,000 and 2500, which rounds to 4, 2 and 1. No
// excerpt was accepted, so until stays where the digest began.
test('an answer that is too long halves the excerpts twice, then fails the digest where it began', async () => {
  const { digest, asked } = chatWith(talk(100, 'x'.repeat(200)), () => {
    throw new MemoryModelTextError('output_limit');
  });
  expect(await digest(at(0))).toMatchObject({
    until: at(0),
    complete: false,
    failure: { reason: 'output_limit' },
  });
  expect(asked.map((text) => Math.round(text.length / 2500))).toEqual([4, 2, 1]);
});
