/*
 * Runs one backend without seed data and asks it for a stylesheet while one fault at a time is in
 * the way. Each table row clears the rules and seen calls that the rows share, sets its fault,
 * then makes three calls, of which only the middle one may differ. The last test checks that the
 * listener and the backend keep their callers apart.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Backend, startBackend } from '../main.ts';
import type { FaultAction } from './faults.ts';
import { BackendControl } from './listener.ts';

let backend: Backend;
let control: BackendControl;
beforeAll(async () => {
  backend = await startBackend({ control: true, seed: false });
  if (backend.control) control = new BackendControl(backend.control);
});
afterAll(() => backend.close());

/**
 * Sums a reply up as status, waiting time and text. Without a retry-after header the middle part
 * is empty, hence the two spaces in "200  whole". The fatal decoder throws on a byte such as 0xff
 * instead of replacing it.
 */
const outcome = async (patienceMs = 20_000) => {
  const response = await fetch(`${backend.origin}/auth/style.css`, {
    redirect: 'manual',
    signal: AbortSignal.timeout(patienceMs),
  });
  const bytes = new Uint8Array(await response.arrayBuffer());
  const retry = response.headers.get('retry-after');
  const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  return `${response.status} ${retry ?? ''} ${text.length > 2_000 ? 'whole' : text.length > 100 ? 'cut' : text}`.trim();
};

const FAILED = 'failed';

test.each<[string, FaultAction, string]>([
  [
    'a refusal with a waiting time',
    { kind: 'answer', status: 429, headers: { 'retry-after': '3' } },
    '429 3',
  ],
  ['a false length', { kind: 'answer', status: 200, headers: { 'content-length': '99' }, body: 'x' }, FAILED],
  ['a closed connection', { kind: 'close', when: 'before' }, FAILED],
  ['a reply that ends halfway', { kind: 'close', when: 'halfway' }, FAILED],
  ['silence', { kind: 'silence' }, FAILED],
  ['bytes that are no text', { kind: 'damage', how: 'encoding' }, FAILED],
  ['a late answer', { kind: 'delay', milliseconds: 20 }, '200  whole'],
])('%s reaches the second call only', async (_name, action, expected) => {
  await control.reset();
  await control.fail({ path: '/auth/*', after: 1, action });
  expect(await outcome()).toBe('200  whole');
  // A silent call ends only by its timeout, so it gets 300 ms instead of 20 seconds. The catch
  // turns network, timeout and decoding errors alike into one word.
  expect(await outcome(action.kind === 'silence' ? 300 : undefined).catch(() => FAILED)).toBe(expected);
  expect(await outcome()).toBe('200  whole');
  expect(await control.calls()).toHaveLength(3);
});

test('the control listener answers its own token alone, and the backend knows nothing of it', async () => {
  const stranger = new BackendControl({ origin: backend.control?.origin ?? '', token: 'guess' });
  await expect(stranger.reset()).rejects.toThrow('unknown token');
  expect((await fetch(`${backend.origin}/faults`, { method: 'DELETE' })).status).toBe(401);
});
