/*
 * Checks how failures are translated before a chat sees them. The first test sends thrown errors
 * through `toOpenCodeHarnessError`. The two tables send the status and headers of a failed model
 * call through `modelHttpFailure`, and a retry header through `modelGatewayFailureDetails`. The
 * rows share no changing state, so one can be added or moved alone.
 */
import { inspect } from 'node:util';
import { expect, test } from 'vitest';
import { z } from 'zod';
import {
  OpenCodeHarnessError,
  OpenCodeInterruptCleanupError,
  OpenCodeTransportError,
  toOpenCodeHarnessError,
} from './failures.ts';
import {
  modelGatewayFailureDetails,
  modelHttpFailure,
  type ResponseHeaders,
} from './model-failure-classification.ts';

test('a transport failure keeps its correlation id, and any other cause stays behind', () => {
  const refused = new OpenCodeTransportError('unauthorized', 'id-1');
  // The cleanup error copies code and id from the refusal and extends its class, so one branch of
  // the conversion serves both.
  for (const failure of [refused, new OpenCodeInterruptCleanupError(refused)]) {
    expect(toOpenCodeHarnessError(failure)).toMatchObject({
      code: 'permission_denied',
      correlationId: 'id-1',
    });
  }
  expect(toOpenCodeHarnessError(z.string().safeParse(1).error).code).toBe('invalid_boundary_data');
  // This text must show up nowhere: the message comes from a fixed table and the stack is
  // overwritten. `inspect` puts a stack without frames in brackets, and private fields add nothing
  // to it.
  const failure = toOpenCodeHarnessError(new Error('password=1234'));
  expect(toOpenCodeHarnessError(failure)).toBe(failure);
  expect(failure).toBeInstanceOf(OpenCodeHarnessError);
  expect(failure.stack).toBe('OpenCodeHarnessError: The local AI harness is unavailable.');
  expect(inspect(failure)).toBe(`[${failure.stack}]`);
});

const gatewayRequestId = '10000000-0000-4000-8000-000000000000';
/**
 * Both reason headers carry the same text, so a row need not say which one counts for its code.
 */
const from = (origin: string, code: string, reason = '') => ({
  'X-Ostrel-Gateway-Request-Id': gatewayRequestId,
  'x-ostrel-failure-origin': origin,
  'x-ostrel-gateway-error-code': code,
  'x-ostrel-admission-reason': reason,
  'x-ostrel-authority-reason': reason,
});

test.each<[number | undefined, ResponseHeaders | undefined, string | undefined, boolean?]>([
  [403, from('desktop', 'runtime_authority_changed', 'revoked'), 'runtime_authority_changed', false],
  [403, from('desktop', 'runtime_authority_changed', 'because'), undefined],
  [503, from('desktop', 'gateway_connection_failed'), 'gateway_connection_failed', true],
  [403, from('gateway', 'quota_exceeded'), 'quota_exceeded', false],
  [403, from('provider', 'quota_exceeded'), 'provider_authorization_rejected', false],
  [402, undefined, 'provider_account_unavailable', false],
  [429, from('gateway', 'admission_denied', 'telemetry_backlog'), 'gateway_busy', true],
  [429, from('gateway', 'admission_denied', 'user_rate_limit'), 'gateway_rate_limited', true],
  [
    429,
    { ...from('gateway', 'admission_denied'), 'X-Ostrel-Gateway-Request-Id': 'none' },
    'model_rate_limited',
    true,
  ],
  [524, undefined, 'model_timeout', true],
  [500, undefined, 'model_unavailable', true],
  [404, from('provider', ''), 'provider_request_failed', true],
  [422, from('provider', ''), undefined],
  [404, undefined, undefined],
  [undefined, undefined, undefined],
])('a model call that ended with %s and %j', (status, headers, code, retryable) => {
  const failure = modelHttpFailure(status, headers);
  // Both sides become undefined when there is no failure and no code, so those rows expect no
  // classification and leave out `retryable`.
  expect(failure && [failure.code, failure.retryable]).toEqual(code && [code, retryable]);
});

test.each([
  ['120', true],
  ['1234567890', false],
  ['1.5', false],
  ['Sun, 01 Mar 2026 10:00:00 GMT', true],
  ['Sun, 01 Xyz 2026 10:00:00 GMT', false],
  ['2026-03-01', false],
])('to be tried again after %j: %s', (value, expected) => {
  expect(modelGatewayFailureDetails({ 'Retry-After': value })).toEqual(expected ? { retryAfter: value } : {});
  // The retry header comes 65th here, after 64 others, and then even "120" yields nothing.
  const crowded = Object.fromEntries(Array.from({ length: 64 }, (_, index) => [`x-${index}`, '']));
  expect(modelGatewayFailureDetails({ ...crowded, 'retry-after': value })).toEqual({});
});
