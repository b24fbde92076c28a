/*
 * Checks the publishable key, then builds one transport and hands it to the repositories for
 * sign-in and for the cache.
 */
import { AuthRepository } from './auth/auth-repository.ts';
import type { Clock } from './auth/cloud-session.ts';
import { CacheFeedV6Repository } from './cache-protocol/feed-v6.ts';
import { CacheRefreshV5Repository } from './cache-protocol/refresh-v5.ts';
import { assertUnprivilegedSupabaseCredential } from './http/credential.ts';
import { FetchCloudTransport, type FetchCloudTransportOptions } from './transport.ts';

export interface CloudSupabaseClientOptions extends FetchCloudTransportOptions {
  readonly authClock?: Clock | undefined;
}

/** The runtime's one way to the backend: each field speaks for one area of it, all over the same transport. */
export class CloudSupabaseClient {
  readonly auth: AuthRepository;
  readonly cacheRefreshV5: CacheRefreshV5Repository;
  readonly cacheFeedV6: CacheFeedV6Repository;

  constructor(options: CloudSupabaseClientOptions) {
    // Has to stay first: a key that is refused here throws out of the constructor, before a
    // transport or repository could hold it.
    assertUnprivilegedSupabaseCredential(options.publishableKey);
    const transport = new FetchCloudTransport(options);
    // The clock goes to sign-in alone. When none is given, undefined is passed on and
    // AuthRepository has to cope with it.
    this.auth = new AuthRepository(transport, options.authClock);
    this.cacheRefreshV5 = new CacheRefreshV5Repository(transport);
    this.cacheFeedV6 = new CacheFeedV6Repository(transport);
  }
}
