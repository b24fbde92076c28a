/*
 * Checks how a chat's messages become the turns on screen, without rendering anything. The
 * messages built at the top are shared by the cases, so those that need another state or error
 * spread one into a new object. Most cases run toTurns first and hand its turns to
 * withoutVainSummary, partsOf or currentAnswer; the cases on files and stopped steps start from
 * bare parts or messages.
 */
import { expect, test } from 'vitest';
import { questionAnswersText } from '../../../../main/contracts/chat/question-answers.ts';
import type { HarnessMessage, HarnessMessagePart } from '../../../../main/contracts/harness/messages.ts';
import { message, textPart } from '../testing/runtime.ts';
import { currentAnswer, filesOf, partsOf, toTurns, withoutVainSummary } from './turns.ts';

const asked = message('asked', { role: 'user', parts: [textPart('p', 'Compare')] });
const step = message('step', { finishReason: 'tool-calls' });
const answer = message('answer', { finishReason: 'stop' });
const again = message('again', { role: 'user', parts: [textPart('q', 'Shorter')] });
/**
 * A lone compaction part is no content of its own, so a user message with these parts makes no
 * prompt. Whether it makes a summary turn hangs on modelId alone: 'm' is skipped, null is shown.
 */
const parts = [{ kind: 'compaction', id: 'c', automatic: true }];
const compaction = message('compaction', { role: 'user', modelId: 'm', parts });
const planCompaction = message('compacted', { role: 'user', modelId: null, parts });
const summary = message('summary', { summary: true });
const failedSummary = message('failed', { summary: true, state: 'failed' });

// The last two rows differ in how the answer stood before the failure. After 'tool-calls' the
// failed summary joins the open answer; after 'stop' it becomes a turn of its own.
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

test.each([
  ['ContextOverflowError', 'prompt answer'],
  ['model_timeout', 'prompt summary answer'],
])('a summary of the first message before a %s leaves %s', (code, expected) => {
  const error = { code, message: 'No.', correlationId: null, retryable: false };
  // withoutVainSummary reads the error from the last message of the third turn, so it has to sit
  // on the answer and not on the summary.
  const failed = { ...answer, error } as HarnessMessage;
  const turns = withoutVainSummary(toTurns([asked, compaction, summary, failed], null));
  expect(turns.map(({ kind }) => kind).join(' ')).toBe(expected);
});

test('answers that were sent after a restart stand where the agent asked', () => {
  // The blank line, the quotes and the line break must survive being written to prompt text and
  // read back.
  const answered = [
    { question: 'Which\n\nport?', answers: ['Hamburg', 'the "old"\none'] },
    { question: 'When?', answers: ['May'] },
  ];
  const question = { kind: 'tool', id: 'q', nativeTool: 'question', state: 'failed' } as HarnessMessagePart;
  const reply = message('reply', { role: 'user', parts: [textPart('r', questionAnswersText(answered))] });
  const asking = { ...message('asking', { state: 'interrupted' }), parts: [question] };
  // The first reply fills the cut-off question and leaves the answer open, so the next message
  // joins it. The second finds no such question any more and becomes a prompt.
  const [, turn, ...others] = toTurns([asked, asking, reply, answer, reply], null);
  expect(others).toMatchObject([{ kind: 'prompt' }]);
  const shown = turn?.kind === 'answer' ? partsOf(turn.messages) : [];
  expect(
    shown
      .flatMap((part) => (part.kind === 'question' ? part.questions : []))
      .map((one) => ({
        question: one.question,
        answers: one.answers.map(({ value }) => value),
      })),
  ).toEqual(answered);
});

test('a file that was written twice counts once, as it was left', () => {
  const step = (attachmentHandleId: string, byteSize: number, direction = 'output') =>
    ({
      kind: 'tool',
      state: 'completed',
      attachments: [{ attachmentHandleId, byteSize, direction }],
    }) as unknown as HarnessMessagePart;
  // The input is dropped. The second 'plan' replaces the value but keeps the first one's place,
  // hence 20 before 'list'.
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
  // Only the last message's steps turn to cancelled, and a shell step with an exit outcome stays
  // failed.
  const shown = partsOf([stopped({}), stopped({}, { shellExitOutcome: 'failed' })]);
  expect(shown.map((part) => 'state' in part && part.state)).toEqual(['failed', 'cancelled', 'failed']);
});

test.each([
  ['an answer', [asked, { ...answer, state: 'streaming' }], 1],
  ['an answer that a message was sent into', [asked, { ...answer, state: 'streaming' }, again], 1],
  ['the answer to the latest message', [asked, answer, again], 2],
] as const)('the agent works on %s', (_case, messages, place) => {
  // The place is an index into the turns, where the first prompt is 0.
  expect(currentAnswer(toTurns(messages as readonly HarnessMessage[], null))).toBe(place);
});
