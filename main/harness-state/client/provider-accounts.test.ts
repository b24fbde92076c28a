/*
 * Tests signing in to a provider account with a fake engine client and a fake auth client. The
 * opened address and the callback go into one shared list, so a case can check both how the
 * attempt ended and how far it got.
 */
import { expect, test } from 'vitest';
import { ProviderAccounts } from './provider-accounts.ts';

function accountsOn({ isPermitted = true, signsIn = true, isReplaced = false }) {
  const steps: string[] = [];
  const oauthProviders = isPermitted ? [{ providerId: 'openai', methodIndex: 1 }] : [];
  const client = {
    connect: () => ({ bootstrap: { oauthProviders } }),
    // With `isReplaced` the check right after `authorize` throws, so no address is opened and the
    // step count is 0.
    assertCurrent: () => {
      if (isReplaced) throw new Error('Replaced');
    },
  };
  const auth = {
    account: async () => ({ connected: signsIn && steps.includes('callback'), label: 'Plan' }),
    authorize: async () => ({ url: 'https://provider.example/' }),
    callback: async () => void steps.push('callback'),
  };
  const accounts = new ProviderAccounts({
    client: client as never,
    createAuthClient: () => auth as never,
    openAuthorizationUrl: async (_, address) => void steps.push(address),
  });
  return { accounts, steps };
}

test.each([
  [{}, { connected: true, providerId: 'openai' }, 2],
  [{ isPermitted: false }, { name: 'ProviderAuthorizationHandoffError' }, 0],
  [{ isReplaced: true }, { message: 'Replaced' }, 0],
  [{ signsIn: false }, { name: 'ProviderAuthorizationHandoffError' }, 2],
])('a sign-in with %j ends as %j', async (engine, outcome, stepCount) => {
  const { accounts, steps } = accountsOn(engine);
  // A rejection becomes a plain value here, so one matcher covers accounts and errors alike.
  expect(await accounts.connect('openai').catch((error: unknown) => error)).toMatchObject(outcome);
  expect(steps).toEqual(['https://provider.example/', 'callback'].slice(0, stepCount));
});
