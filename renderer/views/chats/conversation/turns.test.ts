import { expect, test } from 'vitest';
import type { HarnessMessagePart } from '../../../../main/contracts/harness/messages.ts';
import { message, textPart } from '../testing/runtime.ts';
import { filesOf, partsOf, toTurns } from './turns.ts';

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

test('a file that was written twice counts once, as it was left', () => {
  const step = (attachmentHandleId: string, byteSize: number, direction = 'output') =>
    ({
      kind: 'tool',
      state: 'completed',
      attachments: [{ attachmentHandleId, byteSize, direction }],
    }) as unknown as HarnessMessagePart;
  const steps = [step('plan', 10), step('offer', 5, 'input'), step('list', 7), step('plan', 20)];
  expect(filesOf(steps).map((file) => `${file.attachmentHandleId} ${file.byteSize}`)).toEqual([
    'plan 20',
    'list 7',
  ]);
});

test('a step that a stop cut off has not failed', () => {
  const stopped = (...steps: readonly object[]) => ({
    ...message('stopped', { state: 'cancelled' }),
    parts: steps.map((step) => ({ kind: 'tool', state: 'failed', ...step }) as HarnessMessagePart),
  });
  const shown = partsOf([stopped({}), stopped({}, { shellExitOutcome: 'failed' })]);
  expect(shown.map((part) => 'state' in part && part.state)).toEqual(['failed', 'cancelled', 'failed']);
});
