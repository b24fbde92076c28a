import { expect, test } from 'vitest';
import { message, textPart } from '../testing/runtime.ts';
import { toTurns } from './turns.ts';

const asked = message('asked', { role: 'user', parts: [textPart('p', 'Compare')] });
const step = message('step', { finishReason: 'tool-calls' });
const answer = message('answer', { finishReason: 'stop' });
const compaction = message('compaction', {
  role: 'user',
  parts: [{ kind: 'compaction', id: 'c', automatic: true }],
});
const summary = message('summary', { summary: true });
const failedSummary = message('failed', { summary: true, state: 'failed' });

test.each([
  ['the steps of an answer are one turn', [asked, step, answer], 'asked | step answer'],
  ['a summary divides them', [asked, step, compaction, summary, answer], 'asked | step | summary | answer'],
  [
    'a failed summary ends the answer that needed it',
    [asked, step, compaction, failedSummary],
    'asked | step failed',
  ],
  ['but not one that was finished', [asked, answer, compaction, failedSummary], 'asked | answer | failed'],
])('%s', (_case, messages, expected) => {
  const turns = toTurns(messages, null).map((turn) =>
    turn.kind === 'answer' ? turn.messages : [turn.message],
  );
  expect(turns.map((turn) => turn.map(({ id }) => id).join(' ')).join(' | ')).toBe(expected);
});
