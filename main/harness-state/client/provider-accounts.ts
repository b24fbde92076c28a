/*
 * Lists, connects and disconnects accounts with model providers through the auth client of the
 * running engine. Each call opens its own session, which ties the auth client to the connection
 * that stood at its start. Every awaited step then checks that this connection is still in force,
 * so an answer from a replaced engine is not returned.
 */
import type { HarnessProviderAccount, ProviderId } from '../../contracts/ipc/model-providers.ts';
import type { OpenCodeProviderAuthClient } from '../../harness/transport.ts';
import type { HarnessBootstrap } from './bootstrap.ts';
import type { MainHarnessClient } from './client.ts';

class ProviderAuthorizationHandoffError extends Error {
  override readonly name = 'ProviderAuthorizationHandoffError';

  constructor() {
    super('The provider authorization handoff failed.');
  }
}

type Provider = HarnessBootstrap['oauthProviders'][number];

interface ProviderAccountsOptions {
  readonly client: MainHarnessClient;
  readonly createAuthClient: (bootstrap: HarnessBootstrap) => OpenCodeProviderAuthClient;
  readonly openAuthorizationUrl: (providerId: ProviderId, address: string) => Promise<void>;
}

/** The member's own accounts with model providers, as the running engine holds them. */
export class ProviderAccounts {
  readonly #options: ProviderAccountsOptions;

  constructor(options: ProviderAccountsOptions) {
    this.#options = options;
  }

  list(): Promise<readonly HarnessProviderAccount[]> {
    const { providers, account } = this.#session();
    // The accounts are read in parallel, in the order of the providers, and one failed read
    // rejects the whole list.
    return Promise.all(providers.map(account));
  }

  async connect(id: ProviderId): Promise<HarnessProviderAccount> {
    const { providers, auth, after, account } = this.#session();
    const provider = permitted(providers, id);
    const { url } = await after(auth.authorize(id, provider.methodIndex));
    await after(this.#options.openAuthorizationUrl(id, url));
    // The callback belongs to the sign-in that `authorize` began, so it uses the same provider and
    // method index and comes after the address was opened.
    await after(auth.callback(id, provider.methodIndex));
    // A callback that resolves is not enough: the account is read again and has to say that it is
    // connected.
    return expected(await account(provider), true);
  }

  async disconnect(id: ProviderId): Promise<HarnessProviderAccount> {
    const { providers, auth, after, account } = this.#session();
    const provider = permitted(providers, id);
    await after(auth.remove(id));
    return expected(await account(provider), false);
  }

  #session() {
    const { client, createAuthClient } = this.#options;
    const connection = client.connect();
    const auth = createAuthClient(connection.bootstrap);
    // `finally` checks after a failed step too. If the engine was replaced meanwhile, the
    // stale-connection error takes the place of the step's own.
    const after = <Value>(step: Promise<Value>) => step.finally(() => client.assertCurrent(connection));
    const account = async ({ providerId, methodIndex }: Provider): Promise<HarnessProviderAccount> => {
      const { connected, label } = await after(auth.account(providerId, methodIndex));
      return { connected, label, providerId };
    };
    return { providers: connection.bootstrap.oauthProviders, auth, after, account };
  }
}

function permitted(providers: readonly Provider[], id: ProviderId): Provider {
  const provider = providers.find(({ providerId }) => providerId === id);
  // Thrown before the first auth request, so a provider that the bootstrap does not list causes no
  // traffic.
  if (!provider) throw new ProviderAuthorizationHandoffError();
  return provider;
}

function expected(account: HarnessProviderAccount, connected: boolean): HarnessProviderAccount {
  if (account.connected !== connected) throw new ProviderAuthorizationHandoffError();
  return account;
}
