import { expect, test } from 'vitest';
import { message, textPart } from '../testing/runtime.ts';
import { toTurns } from './turns.ts';

const asked = message('asked', { role: 'user', parts: [textPart('p', 'Compare')] });
const step = message('step', { finishReason: 'tool-calls' });
const answer = message('answer', { finishReason: 'stop' });
const parts = [{ kind: 'compaction', id: 'c', automatic: true }];
const compaction = message('compaction', { role: 'user', modelId: 'm', parts });
const planCompaction = message('compacted', { role: 'user', modelId: null, parts });
const summary = message('summary', { summary: true });
const failedSummary = message('failed', { summary: true, state: 'failed' });

test.each([
  ['the steps of an answer are one turn', [asked, step, answer], 'asked | step answer'],
  ['a summary divides them', [asked, step, compaction, summary, answer], 'asked | step | summary | answer'],
  ['and so does one that a plan keeps', [asked, answer, planCompaction], 'asked | answer | compacted'],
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
