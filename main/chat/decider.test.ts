/*
 * Exercises DesktopDecider against a mocked gateway, a clock set by hand and a PDF reader that
 * always rejects. Each test calls open() for fresh mocks, then asks through a helper that fills in
 * a default question. The cases follow a request through its stages: the form its material takes,
 * the checks that end it before the gateway is called, and the advice drawn from a refusal's
 * wording. Failures come back as values with ok false, so the tests compare results instead of
 * catching errors. The last test moves the clock to see how long an availability answer is kept.
 */
import { expect, test, vi } from 'vitest';
import { CloudSupabaseError } from '../cloud/errors.ts';
import type { DecisionRequest } from '../contracts/agents/decisions.ts';
import { DesktopDecider } from './models.ts';
import { scope } from './testing/device.ts';

const questions = { late: { type: 'noul', instructions: 'Is it late?' } };
const refusal = (providerCode: string, detail?: string) =>
  new CloudSupabaseError('unavailable', 'Refused.', { providerCode, details: { detail } });

function open() {
  const clock = { now: 0 };
  const gateway = {
    status: vi.fn<() => Promise<boolean>>(async () => true),
    decide: vi.fn<(request: DecisionRequest) => Promise<any>>(async () => ({
      answers: {},
      model: 'm',
      usage: { costUsd: null },
    })),
  };
  const decider = new DesktopDecider({
    gateway,
    now: () => clock.now,
    pdfText: () => Promise.reject(new Error('no text')),
  });
  // The input is spread after the default questions, so a case that brings its own questions
  // replaces them.
  const ask = (input: object = { context: 'text' }) =>
    decider.ask(scope, { questions, ...input }, new AbortController().signal);
  return { clock, gateway, decider, ask };
}

// The limit is inclusive: 12,000 characters travel as the bare string, and one more wraps the same
// text in an object. With files the state is an object too, and each file loses its kind.
test.each([
  [{ context: 'x'.repeat(12_000) }, 'x'.repeat(12_000)],
  [{ context: 'x'.repeat(12_001) }, { text: 'x'.repeat(12_001) }],
  [
    { context: [1], files: [{ kind: 'text', name: 'a', text: 'b' }] },
    { context: [1], files: [{ name: 'a', text: 'b' }] },
  ],
])('material %# travels in its form', async (input, state) => {
  const { gateway, ask } = open();
  await ask(input);
  expect(gateway.decide.mock.lastCall?.[0].state).toEqual(state);
});

// The last case shows that size is counted in UTF-8 bytes: 130,000 two-byte letters make 260,000
// bytes, which divided by 1,024 is reported as 254 KB.
test.each([
  [{}, 'no_material', 'context, files or both'],
  [
    { context: 'a', questions: { q: { type: 'choice', instructions: 'Which?' } } },
    'invalid_questions',
    'questions.q.criteria',
  ],
  [{ files: [{ kind: 'pdf', name: 'a.pdf', path: '/a.pdf' }] }, 'file_unreadable', 'a.pdf'],
  [
    { files: [{ kind: 'text', name: 'a', text: 'é'.repeat(130_000) }] },
    'too_much_text',
    'File text: a 254 KB.',
  ],
])('call %# fails before the gateway', async (input, code, text) => {
  const { gateway, ask } = open();
  expect(await ask(input)).toEqual({ ok: false, code, message: expect.stringContaining(text) });
  expect(gateway.decide).not.toHaveBeenCalled();
});

// A percentage is offered when the refusal gives both numbers in the first form. The bare ratio
// 128,000 / 150,000 is about 85%, so the advised 76% leaves a margin. The second wording gets the
// advice without a figure.
test.each([
  [
    '150,000 tokens exceed the maximum of 128,000',
    'too_much_text',
    '(about 150,000 tokens; the model takes 128,000). Split the material and send at most about 76%',
  ],
  [
    'maximum context length is 128000 tokens, you sent 150000 tokens',
    'too_much_text',
    'takes. Split the material and send less of it',
  ],
  ['Unsupported question', 'provider_rejected', 'The provider said: Unsupported question'],
])('the refusal "%s" is explained', async (detail, code, text) => {
  const { gateway, ask } = open();
  gateway.decide.mockRejectedValue(refusal('decision_api_request_rejected', detail));
  expect(await ask()).toEqual({ ok: false, code, message: expect.stringContaining(text) });
});

test('"not set up" is believed for five minutes, and a failed status read rests for one', async () => {
  const { clock, gateway, decider, ask } = open();
  gateway.decide.mockRejectedValue(refusal('decision_api_not_configured'));
  // The two asks run one after the other, so the second is answered from what the first one
  // learned.
  expect([await ask(), await ask()]).toMatchObject([{ code: 'not_set_up' }, { code: 'not_set_up' }]);
  expect(gateway.decide).toHaveBeenCalledOnce();
  gateway.status.mockRejectedValueOnce(new Error('offline'));
  const seen: boolean[] = [];
  // The loop assigns each time to the clock. At 299,999 the refusal from time 0 still holds; at
  // 300,000 the status is read and fails; at 359,999 that failure still rests; at 360,000 the
  // second read answers true.
  for (clock.now of [299_999, 300_000, 359_999, 360_000]) seen.push(await decider.available(scope));
  expect([seen, gateway.status.mock.calls.length]).toEqual([[false, false, false, true], 2]);
});
