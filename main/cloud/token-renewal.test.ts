/*
 * Puts `renewingFetch` beneath a real `FetchCloudTransport` and checks what a 401 leads to while
 * the session still takes its token for valid. The transport and the renewal share one session
 * controller, and the backend is a mock that looks only at the bearer token, so each test steers
 * the outcome by the tokens it accepts. Clock and authentication service come from the fixture,
 * which lets a test play an outage or hold back an answer without a network.
 */
import { expect, test, vi } from 'vitest';
import { CloudSupabaseError } from './errors.ts';
import { ACME, BOLT, sessionFixture } from './testing/session-fixture.ts';
import { renewingFetch } from './token-renewal.ts';
import { FetchCloudTransport } from './transport.ts';

/** A backend that accepts the given tokens only, and a signed-in member whose own has an hour left. */
async function signedIn(accepts: (token: string) => boolean) {
  const session = sessionFixture({ minutesLeft: 60 });
  const { controller } = session;
  await controller.restore();
  const backend = vi.fn(async (_url: string, init: RequestInit) => {
    const token = new Headers(init.headers).get('authorization')?.slice('Bearer '.length) ?? '';
    return accepts(token)
      ? Response.json(init.body)
      : Response.json({ code: 'PGRST303', message: 'JWT expired' }, { status: 401 });
  });
  const transport = new FetchCloudTransport({
    supabaseUrl: 'https://cloud.example',
    publishableKey: 'publishable-key',
    getAccessToken: (signal) => controller.waitForAccessToken(signal),
    fetch: renewingFetch(backend, () => controller),
  });
  return { ...session, backend, transport };
}

test('calls whose token is refused before its date share one renewal and are sent again', async () => {
  const { auth, controller, transport } = await signedIn((token) => token === 'access-token-1');
  const calls = ['one', 'two', 'three'].map((name) => transport.rpc('save', { name }));
  // The mock wraps the body, which is already JSON text, in JSON once more. A reply therefore
  // parses to the string `{"name":"one"}` and not to an object.
  expect(await Promise.all(calls)).toEqual(['one', 'two', 'three'].map((name) => JSON.stringify({ name })));
  expect(auth.refreshSession).toHaveBeenCalledTimes(1);
  expect(controller.snapshot).toMatchObject({ phase: 'authenticated', selectedOrganizationId: ACME });
});

test('a refusal that outlives the renewal reaches the caller', async () => {
  const { backend, transport } = await signedIn(() => false);
  await expect(transport.rpc('save', {})).rejects.toMatchObject({ code: 'unauthenticated' });
  // One sending with the first token and one with the renewed token; the second 401 starts no
  // further renewal.
  expect(backend).toHaveBeenCalledTimes(2);
});

test('an outage during the renewal is told as an outage, not as an ended sign-in', async () => {
  const { auth, controller, recovery, time, transport } = await signedIn(() => false);
  auth.refreshSession.mockRejectedValue(
    new CloudSupabaseError('unavailable', 'down', { requestNotSent: true }),
  );
  const call = recovery
    .withInteractiveAuthRecovery(() => transport.rpc('save', {}))
    .catch((error: unknown) => error);
  // The 30 seconds must pass during the renewal, so the clock waits until the refresh has been
  // asked for.
  await expect.poll(() => auth.refreshSession).toHaveBeenCalled();
  await time.advance(30_000);
  expect(await call).toMatchObject({ code: 'unavailable', retryable: true });
  expect(controller.snapshot.phase).toBe('authenticated');
});

test('a command is never sent again for another organization than it was meant for', async () => {
  const { backend, controller, transport } = await signedIn((token) => token === 'access-token-1');
  // Holding the first answer back lets the organization change between the sending and the
  // refusal.
  const refused = Promise.withResolvers<Response>();
  backend.mockReturnValueOnce(refused.promise);
  const call = transport.rpc('save', {});
  await expect.poll(() => backend).toHaveBeenCalled();
  await controller.selectOrganization(BOLT);
  refused.resolve(Response.json({}, { status: 401 }));
  await expect(call).rejects.toMatchObject({ code: 'unauthenticated' });
  expect(backend).toHaveBeenCalledTimes(1);
});
