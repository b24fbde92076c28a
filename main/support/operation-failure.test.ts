/*
 * Checks how thrown values are classified, when they count as a cancellation, and what transport
 * details they yield. The inputs are built by hand: wrapped errors, plain objects, strings, a
 * circular chain and a getter that throws.
 */
import { expect, test } from 'vitest';
import { isCancellation, operationFailure, transportFailureDetails } from './operation-failure.ts';

const failure = (message: string, fields: object = {}, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), fields);

/**
 * Puts the status below the given number of wrappers. Four objects are read, so `deep(3)` still
 * shows its 503 and `deep(4)` does not.
 */
function deep(levels: number): Error {
  return levels === 0 ? failure('x', { status: 503 }) : new Error('x', { cause: deep(levels - 1) });
}

/** As the HTTP client says it, which calls it an abort. */
const refusedByProxy = failure('Proxy response (407) !== 200 when HTTP Tunneling', {
  name: 'AbortError',
  code: 'UND_ERR_ABORTED',
});
const circle = failure('x');
circle.cause = circle;

// Several rows pin an order of precedence: a 401 beats "timed out", unsupported media wording
// beats a 500, a 500 beats ENOTSUP, and an inner 404 beats the outer 502. The row with a line
// break shows that the words must share one line.
test.each([
  [failure('Not found', { status: 404 }), 'http-error', 404],
  [failure('The request timed out', { status: 401 }), 'unauthenticated', 401],
  [failure('It ended with status code 503'), 'upstream-unavailable', 503],
  ['ETIMEDOUT', 'timeout', null],
  [failure('unsupported\nmedia type'), 'unclassified', null],
  [failure('unsupported kind of media and type', { status: 500 }), 'unsupported-media-type', 500],
  [failure('x', { code: 'ENOTSUP' }), 'filesystem-unsupported', null],
  [failure('x', { code: 'ENOTSUP', status: 500 }), 'upstream-unavailable', 500],
  [failure('x', { status: 502 }, failure('y', { status: 404 })), 'http-error', 404],
  [failure('x', {}, 'the socket is gone'), 'network', null],
  [new DOMException('x', 'AbortError'), 'cancelled', null],
  [failure('fetch failed', {}, refusedByProxy), 'network', null],
  [failure('The scope is now unavailable'), 'configuration-unavailable', null],
  [new SyntaxError('x'), 'invalid-data', null],
  [{ status: 302 }, 'unclassified', null],
  [null, 'unclassified', null],
  [circle, 'unclassified', null],
  [deep(3), 'upstream-unavailable', 503],
  [deep(4), 'unclassified', null],
])('%s is "%s" (%s)', (error, reason, httpStatus) => {
  expect(operationFailure(error)).toEqual({ reason, httpStatus });
});

test('a long hostile text is classified at once', () => {
  // 18 characters times 220 make 3960, just under the cut at 4000, so the whole text is searched
  // for a "type" that never comes.
  const text = 'unsupported media '.repeat(220);
  expect(
    operationFailure(failure(text, { code: text, name: text }, failure(text, { code: text }))).reason,
  ).toBe('unclassified');
});

test('an abort is a cancellation, a deadline that wraps one is none', () => {
  const abort = new DOMException('x', 'AbortError');
  expect(isCancellation(new Error('x', { cause: abort }))).toBe(true);
  expect(isCancellation({ code: 'UND_ERR_ABORTED' })).toBe(true);
  // The walk goes from the outside in and meets the timeout before the abort.
  expect(isCancellation(failure('x', { name: 'TimeoutError' }, abort))).toBe(false);
  expect(isCancellation('AbortError')).toBe(false);
  expect(isCancellation(refusedByProxy)).toBe(false);
  expect(isCancellation(circle)).toBe(false);
});

test('the attempts behind a failed request are told together', () => {
  const refused = (address: string) => failure('x', { code: 'ECONNREFUSED', address });
  // Both attempts carry the same code, which is listed once, while one IPv4 and one IPv6 address
  // make the family mixed.
  const attempts = new AggregateError([refused('127.0.0.1'), refused('::1')]);
  expect(transportFailureDetails(new TypeError('fetch failed', { cause: attempts }))).toEqual({
    transportCodes: 'ECONNREFUSED',
    transportNames: 'TypeError,AggregateError,Error',
    transportPhase: 'connect',
    addressFamily: 'mixed',
  });
  // A getter that throws must count as an absent code instead of replacing the failure being
  // described.
  const unreadable = Object.defineProperty(new Error('x'), 'code', {
    get: () => {
      throw new Error('no');
    },
  });
  expect(transportFailureDetails(unreadable)).toMatchObject({
    transportCodes: 'unknown',
    transportPhase: 'unknown',
  });
});
