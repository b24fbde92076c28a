/*
 * Checks which text `lastFailure` picks when the model's context overflows: one for a chat whose
 * first message already does not fit, another once something came before. The second argument
 * tells whether the messages are the whole chat.
 */
import { expect, test } from 'vitest';
import type { HarnessMessage } from '../../../../main/contracts/harness/messages.ts';
import { message, textPart } from '../testing/runtime.ts';
import { lastFailure } from './ending.tsx';

const asked = message('asked', { role: 'user', parts: [textPart('p', 'Write a letter')] });
const answer = message('answer', { finishReason: 'stop' });
const parts = [{ kind: 'compaction', id: 'c', automatic: true }];
/**
 * A compaction has the user's role too, yet must not count as an earlier message.
 */
const summary = [
  message('compaction', { role: 'user', modelId: 'm', parts }),
  message('summary', { summary: true }),
];
const error = { code: 'ContextOverflowError', message: 'No.', correlationId: null, retryable: false };
/**
 * Spreads `answer`, so state and error alone set it apart from a good one.
 */
const failed = { ...answer, state: 'failed', error } as HarnessMessage;
const again = message('again', { role: 'user', parts: [textPart('q', 'Shorter')] });

test.each([
  ['the first message', [asked, failed], true, 'chats.run.tooSmall'],
  ['the first message, summarized in vain', [asked, ...summary, failed], true, 'chats.run.tooSmall'],
  ['a later message', [asked, answer, again, failed], true, 'chats.run.overflow'],
  ['a message after others that are not read yet', [again, failed], false, 'chats.run.overflow'],
])('a task whose model has no room for %s says so', (_case, messages, isWhole, text) => {
  expect(lastFailure(messages, isWhole)).toBe(text);
});
