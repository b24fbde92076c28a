/*
 * Asks a started engine once over HTTP whether it is healthy and hands back the version it
 * reports. An answer that falls short in status, size, JSON or shape ends in a
 * SidecarStartupError, while a failed or aborted fetch rejects with its own error. Comparing the
 * version is left to the caller.
 */
import { parseJson } from '../../contracts/values/json.ts';
import { hasExactKeys, isPlainRecord } from '../../contracts/values/records.ts';
import { basicAuthorization } from '../../support/bearer.ts';
import { discardBody, readBodyWithin } from '../../support/response-body.ts';
import type { SidecarCredentials } from './environment.ts';
import { SidecarStartupError } from './errors.ts';

const MAX_HEALTH_BYTES = 16_384;

/** Returns the version that the engine reports. */
export async function probeSidecarHealth(
  endpoint: string,
  { username, password }: SidecarCredentials,
  signal: AbortSignal,
): Promise<string> {
  // A redirect fails the request, so the credentials go to no other address.
  const response = await fetch(new URL('/global/health', endpoint), {
    headers: { accept: 'application/json', authorization: basicAuthorization(username, password) },
    redirect: 'error',
    signal,
  });
  if (!response.ok) {
    discardBody(response);
    throw new SidecarStartupError('OpenCode sidecar health check failed');
  }
  const body = response.body ? await readBodyWithin(response, MAX_HEALTH_BYTES) : new Uint8Array();
  if (body === null) throw new SidecarStartupError('OpenCode sidecar health response exceeded its limit');
  const health = parseJson(new TextDecoder().decode(body));
  if (health === undefined) throw new SidecarStartupError('OpenCode sidecar returned invalid health JSON');
  // An extra key is refused too: { healthy: true, version, more: 1 } does not pass.
  if (isPlainRecord(health) && hasExactKeys(health, ['healthy', 'version'])) {
    const { healthy, version } = health;
    if (healthy === true && typeof version === 'string') return version;
  }
  throw new SidecarStartupError('OpenCode sidecar returned an invalid health response');
}
