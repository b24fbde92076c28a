/*
 * Tries four tokens of one signed-in member on the same search in session 'a', so that a
 * difference in status can come only from the token.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startBackend } from '../backend/main.ts';
import { Desktop } from '../backend/testing/desktop.ts';

test('only the right to search in this very chat opens the search gateway', async () => {
  const backend = await startBackend();
  onTestFinished(() => backend.close());
  const member = await Desktop.signedIn(backend, 'mara');
  const organizationId = await member.organizationId();
  const issue = async (request: object) =>
    (await member.call('POST', '/functions/v1/gateway-capability', { organizationId, ...request })).body
      .token;
  const search = async (token: string | undefined) =>
    (
      await new Desktop(backend, token).call('POST', '/functions/v1/search-gateway/search', {
        query: 'coffee',
        sessionId: 'a',
      })
    ).status;
  // In the order of the statuses below: a search right for this session, one for another session,
  // a right of another kind, and the member's own sign-in token.
  const tokens = [
    await issue({ deviceId: 'd', sessionId: 'a' }),
    await issue({ deviceId: 'd', sessionId: 'b' }),
    await issue({ kind: 'llm' }),
    member.token,
  ];
  expect(await Promise.all(tokens.map(search))).toEqual([200, 403, 401, 401]);
});
