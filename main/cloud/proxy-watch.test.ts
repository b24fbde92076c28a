/*
 * Checks what `ProxyWatch` makes of a call's outcome: whether the proxy counts as refusing, and
 * whether the caller gets an answer or a lost connection. Fake fetches give a reply or reject, and
 * the address is always taken to be behind a proxy.
 */
import { expect, test } from 'vitest';
import { ProxyWatch } from './proxy-watch.ts';

const page = (status: number) =>
  new Response('<h1>Denied</h1>', { status, headers: { 'content-type': 'text/html' } });
const lost = (cause: Error) => Promise.reject(new TypeError('fetch failed', { cause }));
/**
 * The cause is named `AbortError` although nobody cancelled, and the call must still not pass for
 * a cancelled one.
 */
const tunnel = (status: number) => {
  const message = `Proxy response (${status}) !== 200 when HTTP Tunneling`;
  return lost(Object.assign(new Error(message), { name: 'AbortError', code: 'UND_ERR_ABORTED' }));
};

test.each<[string, () => Response | Promise<Response>, boolean, boolean]>([
  ['wants a password', () => tunnel(407), true, false],
  ['shows a page of its own', () => page(403), true, false],
  ['asks for a sign-in first', () => page(200), true, false],
  ['has no network itself', () => tunnel(503), false, false],
  ['is gone', () => lost(new Error('connect ECONNREFUSED')), false, false],
  [
    'passes on what the backend refuses',
    () => Response.json({ code: '42501' }, { status: 403 }),
    false,
    true,
  ],
  ["passes on the backend's own failure", () => page(502), false, true],
])('a proxy that %s', async (_, answer, refuses, isAnswered) => {
  const watch = new ProxyWatch(() => true);
  // The path matters: an HTML page below status 500 is taken for the proxy's own only under the
  // API paths.
  const call = watch.watched(async () => answer())('https://ostrel.example/rest/v1/tasks', {});
  expect(
    await call.then(
      () => true,
      ({ message }: Error) => message !== 'fetch failed',
    ),
  ).toBe(isAnswered);
  expect(watch.refuses).toBe(refuses);
});

test('a refusal counts until a call gets through, and a call that was cancelled says nothing', async () => {
  const answers = [
    () => tunnel(407),
    () => Promise.reject(new DOMException('', 'AbortError')),
    () => Response.json(1),
  ];
  const watch = new ProxyWatch(() => true);
  const told: boolean[] = [];
  watch.subscribe(() => told.push(watch.refuses));
  const fetch = watch.watched(async () => answers.shift()!());
  // The cancelled second call leaves the refusal standing. Listeners hear of changes only, hence
  // two notices for three calls.
  for (const expected of [true, true, false]) {
    await fetch('https://ostrel.example/auth/v1/user', {}).catch(() => undefined);
    expect(watch.refuses).toBe(expected);
  }
  expect(told).toEqual([true, false]);
});
