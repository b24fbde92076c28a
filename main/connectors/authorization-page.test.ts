/*
 * Runs `openAuthorizationUrl` over accepted and refused addresses, checking the promise and the
 * system opener together.
 */
import { expect, test, vi } from 'vitest';
import { SystemBrowserOAuthAuthorization } from './authorization-page.ts';

// A bare `#` parses to an empty hash and passes, while `#a` is refused. The padded address has
// 2049 characters, one above the limit.
test.each([
  ['https://login.example:8443/a?b=c#', 'production', true],
  ['http://[::1]:4000/a', 'development', true],
  ['http://127.0.0.1/a', 'production', false],
  ['http://login.example/a', 'development', false],
  ['https://user@login.example/', 'production', false],
  ['https://login.example/#a', 'production', false],
  ['file:///etc/passwd', 'development', false],
  ['https://login.example/'.padEnd(2049, 'a'), 'production', false],
] as const)('%s in %s opens: %s', async (address, mode, opens) => {
  const openExternal = vi.fn(async () => undefined);
  const authorization = new SystemBrowserOAuthAuthorization({ desktopTarget: 'release', mode, openExternal });
  const opened = await authorization.openAuthorizationUrl(address).then(
    () => true,
    () => false,
  );
  // A refused address must also leave the opener at zero calls.
  expect([opened, openExternal.mock.calls.length]).toEqual([opens, Number(opens)]);
});
