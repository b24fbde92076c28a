/*
 * Checks the relay's envelope together with the operation table: which requests and responses are
 * accepted, that a response carries the id of its request, and how a few operations read sample
 * data. The envelope cases start from one valid request or answer head and vary it, so a failure
 * points at the varied part. The last test ties the repeatable flag to the operation names.
 */
import { expect, test } from 'vitest';
import { ipcFailure, ipcSuccess, type IpcErrorCode } from './envelope.ts';
import { HARNESS_RELAY_OPERATIONS, PRODUCT_HARNESS_RELAY_OPERATIONS } from './harness-relay-operations.ts';
import {
  ProductHarnessRelayRequestSchema,
  ProductHarnessRelayResponseSchema,
  productHarnessRelayResponse,
} from './harness-relay.ts';

const requestId = 'AAAAAAAA-1111-4111-8111-AAAAAAAAAAAA';
const request = { schemaVersion: 1, requestId, operation: 'todos.get', payload: null };
const answer = { schemaVersion: 1, requestId };

test('every operation can be asked for, under an id that keeps its letter case', () => {
  // A fixed count, so adding or removing an operation has to be confirmed here.
  expect(PRODUCT_HARNESS_RELAY_OPERATIONS).toHaveLength(31);
  for (const operation of PRODUCT_HARNESS_RELAY_OPERATIONS) {
    expect(ProductHarnessRelayRequestSchema.parse({ ...request, operation })).toEqual({
      ...request,
      operation,
    });
  }
});

test.each<[Record<string, unknown>, string]>([
  [{ schemaVersion: 2 }, 'Invalid schema'],
  [{ requestId: '00000000-0000-0000-0000-000000000000' }, 'Invalid request ID'],
  [{ operation: 'Todos.get' }, 'Invalid operation'],
  [{ payload: undefined }, 'Invalid relay request'],
  [{ extra: 1 }, 'Invalid relay request'],
])('a request with %o is refused', (change, message) => {
  // The change is spread last and overrides the valid field. A bad value is reported under its own
  // field, while a missing value or an extra key is reported for the whole record.
  expect(() => ProductHarnessRelayRequestSchema.parse({ ...request, ...change })).toThrow(
    new TypeError(message),
  );
});

test('an answer is a value or a known failure, with the id of its request', () => {
  const parsed = ProductHarnessRelayRequestSchema.parse(request);
  expect(productHarnessRelayResponse(parsed, ipcSuccess(null))).toEqual({ ...answer, ok: true, value: null });
  // A message of 512 characters is the longest allowed; the refused cases below include 513 and an
  // empty one.
  const failure = ipcFailure('not-ready', 'x'.repeat(512));
  expect(productHarnessRelayResponse(parsed, failure)).toEqual({ ...failure, requestId });
  for (const result of [
    ipcFailure('timeout' as IpcErrorCode, 'Too late.'),
    ipcFailure('not-ready', ''),
    ipcFailure('not-ready', 'x'.repeat(513)),
  ]) {
    expect(() => productHarnessRelayResponse(parsed, result)).toThrow('Invalid relay error');
  }
});

// The first row goes to the failure reader, because the string 'true' is not the boolean; the
// other two go to the success reader, which finds no value in one and an extra key in the other.
test.each([
  { ...answer, ok: 'true', value: 1 },
  { ...answer, ok: true },
  { ...answer, ok: true, value: 1, error: { code: 'not-ready', message: 'x' } },
])('%o is no answer', (value) => {
  expect(() => ProductHarnessRelayResponseSchema.parse(value)).toThrow('Invalid relay result');
});

test('an operation reads its own request and answer', () => {
  const { request: capabilities } = HARNESS_RELAY_OPERATIONS['capabilities.get'];
  for (const options of [null, {}, { includeModelOptions: true }]) {
    expect(capabilities(options)).toEqual(options);
  }
  expect(() => capabilities({ all: true })).toThrow('Harness boundary data is invalid');
  const { answer: approvals } = HARNESS_RELAY_OPERATIONS['approvals.list'];
  expect(approvals({ ok: true, value: [] })).toEqual({ ok: true, value: [] });
  const { answer: sessions } = HARNESS_RELAY_OPERATIONS['sessions.list'];
  // With brackets and quotation marks the text has 524,292 characters. The item is no session
  // either, so the size message shows that measuring comes first.
  expect(() => sessions(['x'.repeat(524_288)])).toThrow('Harness sessions response exceeds');
});

test('a chat may have as many questions waiting as its events can tell of', () => {
  const question = {
    schemaVersion: 1,
    questionId: 'que_1',
    sessionId: 'ses_1',
    messageId: null,
    toolCallId: null,
    questions: [
      {
        header: 'Colour',
        question: 'Which colour?',
        options: [{ label: 'Red', description: '' }],
        multiple: false,
        allowCustomAnswer: true,
      },
    ],
    createdAt: '2026-03-01T10:00:00.000Z',
  };
  const { answer } = HARNESS_RELAY_OPERATIONS['questions.list'];
  expect(answer(Array<unknown>(100).fill(question))).toHaveLength(100);
  expect(() => answer(Array<unknown>(101).fill(question))).toThrow();
});

test('only what changes nothing may be sent again', () => {
  const repeated = PRODUCT_HARNESS_RELAY_OPERATIONS.filter(
    (operation) => HARNESS_RELAY_OPERATIONS[operation].repeatable,
  );
  // Works in one direction: a repeatable operation must end in one of these words, but a name with
  // such an ending need not be repeatable.
  expect(repeated.filter((operation) => !/\.(?:list|get|search|export|restore)$/.test(operation))).toEqual(
    [],
  );
});
