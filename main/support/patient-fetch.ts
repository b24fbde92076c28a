import { EnvHttpProxyAgent, fetch } from 'undici';
import type { HttpFetch } from './response-body.ts';

/** For models, which may think for longer than any default timeout. The caller's signal ends the call. */
export function createPatientFetch(): HttpFetch {
  const dispatcher = new EnvHttpProxyAgent({ headersTimeout: 0, bodyTimeout: 0 });
  return (url, init) => fetch(url, { ...init, dispatcher } as never) as unknown as Promise<Response>;
}
