/*
 * Drives the wrapped fetch with a fake clock and a canned answer, then checks the events that come
 * out. One helper runs each request inside a background operation, checks the start event and
 * hands back the closing one. The tests then compare its labels, level and grouping, and the last
 * one covers failures of product requests and of the recorder itself.
 */
import { expect, test } from 'vitest';
import type { DiagnosticRequest } from '../contracts/diagnostics/events.ts';
import {
  diagnoseBackgroundOperation,
  diagnoseProductRequest,
  diagnosticFetch,
  emitOperationDiagnostic,
} from './request-diagnostics.ts';

const ADDRESS = 'https://backend.example';

/** Runs one request that takes `duration` and answers the event written after it. */
async function observe(path: string, duration: number, answer: () => Promise<Response>) {
  const events: DiagnosticRequest[] = [];
  // The clock is read once before the request and once after it, so the difference is exactly
  // `duration`.
  const times = [0, duration];
  const fetcher = diagnosticFetch(
    answer,
    (event) => void events.push(event),
    () => times.shift() ?? 0,
  );
  // The fetcher raises failures again, so they are swallowed here to let the events be examined.
  await diagnoseBackgroundOperation('pass', () => fetcher(`${ADDRESS}${path}`, {})).catch(() => undefined);
  expect(events[0]).toMatchObject({ code: 'request.started', attributes: { operation: 'pass' } });
  expect(events[1]?.attributes?.['requestId']).toBe(events[0]?.attributes?.['requestId']);
  return events[1];
}

/**
 * Only lowercase hex passes as a loggable id, so the first header is dropped to null and the
 * second is kept.
 */
const ok = async () =>
  new Response('{}', { headers: { 'x-request-id': 'A'.repeat(32), 'sb-request-id': 'a'.repeat(32) } });

// A stage matches by pattern and an endpoint by the exact path: `/find` keeps its stage but
// becomes `other`, while a query string is ignored.
test.each([
  ['/rest/v1/rpc/claim_task_agent', 'cloud-data', 'claim-task-agent'],
  ['/functions/v1/search-gateway/find', 'search-gateway', 'other'],
  ['/functions/v1/gateway-capability', 'authority-issuance', 'gateway-capability'],
  ['/auth/v1/token?grant_type=password', 'cloud-auth', 'auth-token'],
  ['/storage/v1/object/secret-name', 'cloud-other', 'other'],
])('%s is %s, %s', async (path, stage, endpoint) => {
  expect(await observe(path, 5, ok)).toMatchObject({ attributes: { stage, endpoint } });
});

test('only slow successes and failures are written one by one', async () => {
  // 999.4 rounds to 999, just under the limit of 1000, so this success is still summarized.
  const quick = await observe('/x', 999.4, ok);
  expect(quick).toMatchObject({ level: 'info', summarize: ['stage', 'endpoint', 'httpStatus'] });
  expect(quick?.attributes).toMatchObject({
    serverRequestId: null,
    edgeRequestId: 'a'.repeat(32),
    durationMs: 999,
  });
  expect(await observe('/x', 1000, ok)).not.toHaveProperty('summarize');
  expect(await observe('/x', 5, async () => new Response(null, { status: 429 }))).toMatchObject({
    level: 'error',
    coalesce: true,
    attributes: { reason: 'rate-limited', httpStatus: 429 },
  });
  const cancel = async () => Promise.reject(new DOMException('x', 'AbortError'));
  expect(await observe('/x', 5, cancel)).toMatchObject({ code: 'request.cancelled', level: 'info' });
});

test('a failed product request is recorded once and raised unchanged, and a failing recorder changes nothing', async () => {
  const events: DiagnosticRequest[] = [];
  const error = new Error('secret: hunter2');
  const failing = async () => Promise.reject(error);
  await expect(
    diagnoseProductRequest('tasks.list', (event) => void events.push(event), failing),
  ).rejects.toBe(error);
  expect(events).toMatchObject([
    { code: 'request.failed', attributes: { operation: 'tasks.list', callId: null } },
  ]);
  // The error's message must not reach the log, though the caller gets the same error object.
  expect(JSON.stringify(events)).not.toContain('hunter2');
  const broken = () => {
    throw new Error('recorder');
  };
  expect(() => emitOperationDiagnostic(broken, { component: 'x', code: 'x', level: 'info' })).not.toThrow();
});
