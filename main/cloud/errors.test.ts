import { expect, test } from 'vitest';
import { CloudSupabaseError, isCloudTransportUnavailable, mapCloudError, parseRetryAfter } from './errors.ts';

test.each([
  [400, { code: '23505', message: 'duplicate key' }, 'conflict', 'duplicate key', '23505'],
  [404, { code: 'PGRST202', message: 'No such function' }, 'not_found', 'No such function', 'PGRST202'],
  [
    400,
    { code: 400, error_code: 'email_not_confirmed', msg: 'x' },
    'failed_precondition',
    'Failed.',
    'email_not_confirmed',
  ],
  [500, { code: '40001', message: ' task_\r\n\tsuperseded ' }, 'stale_revision', 'task_ superseded', '40001'],
  [503, {}, 'unavailable', 'Failed.', null],
  [418, { message: ' \n ' }, 'failed_precondition', 'Failed.', null],
] as const)('status %d with %j is "%s"', (status, payload, code, message, providerCode) => {
  const error = mapCloudError(status, payload, 'Failed.');
  expect(error).toMatchObject({ code, message, status, providerCode, retryable: code === 'unavailable' });
});

test('hosted storage names its real status in the body', () => {
  expect(mapCloudError(400, { statusCode: '404' }, 'Failed.')).toMatchObject({
    code: 'not_found',
    status: 404,
  });
});

test.each([
  ['120', 120_000],
  [' 5 ', 5000],
  ['1.5', null],
  ['-1', null],
  ['soon', null],
  ['', null],
  ['Thu, 01 Jan 1970 00:01:30 GMT', 30_000],
  ['Thu, 01 Jan 1970 00:00:30 GMT', 0],
  ['Thu, 1', null],
  ['9007199254741', null],
])('retry-after "%s" gives %s', (header, expected) => {
  expect(parseRetryAfter(header, () => 60_000)).toBe(expected);
});

test('a correlation id is kept only when it can hold no secret', () => {
  const token = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0NSJ9.c2lnbmF0dXJlLXNpZ25hdHVyZQ';
  const kept = ['req_1:a.b-c', 'a'.repeat(97), 'with space', token, 7].map(
    (correlationId) => new CloudSupabaseError('unavailable', 'x', { correlationId }).correlationId,
  );
  expect(kept).toEqual(['req_1:a.b-c', null, null, null, null]);
});

test('only a backend out of reach counts as one', () => {
  const unavailable = (options: object) => new CloudSupabaseError('unavailable', 'x', options);
  expect(isCloudTransportUnavailable(unavailable({ status: 503 }))).toBe(true);
  expect(isCloudTransportUnavailable(unavailable({ cause: new TypeError('fetch failed') }))).toBe(true);
  expect(isCloudTransportUnavailable(unavailable({ status: 200 }))).toBe(false);
  expect(isCloudTransportUnavailable(unavailable({ cause: new DOMException('late', 'TimeoutError') }))).toBe(
    false,
  );
  expect(isCloudTransportUnavailable(new CloudSupabaseError('rate_limited', 'x', { status: 429 }))).toBe(
    false,
  );
});
