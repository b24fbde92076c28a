/*
 * Decides how a connector is signed in to, builds the matching command, and runs connecting and
 * disconnecting for the views. `wayToConnect` tells the view whether to ask for a login first;
 * `connectCommand` then goes by whether one was passed. After either command the list of
 * connectors is read again, and the outcome becomes a translated sentence or null.
 */
import type {
  IntegrationConnectCommand,
  IntegrationView,
} from '../../../../main/contracts/product-api/integrations/integrations.ts';
import { useRuntime } from '../../../data/context.tsx';
import { settle, type Outcome } from '../../../data/outcome.ts';
import { useTexts } from '../../../i18n/context.tsx';
import type { PlainTextKey } from '../../../i18n/texts.ts';
import type { Login } from './login-dialog.tsx';

/**
 * Shared by the gallery's reading and the reload below, so that both ask for the list with the
 * same parameters.
 */
export const LIST = { refresh: false } as const;

/** "device": the runtime asks for the login itself, and keeps it on this computer. */
export function wayToConnect({ source, authenticationStrategies: offered, oauthClients }: IntegrationView) {
  // The source outranks the offered strategies. The browser needs a client as well as the
  // strategy: with PKCE offered but no client, the result is "basic" if that is offered, otherwise
  // "token".
  if (source === 'api_connector') return 'device';
  if (offered.includes('oauth_authorization_code_pkce') && oauthClients.length > 0) return 'browser';
  return offered.includes('basic') ? 'basic' : 'token';
}

function connectCommand(connector: IntegrationView, login: Login | undefined): IntegrationConnectCommand {
  const common = { integrationId: connector.id, externalAccountLabel: null, scopes: [] };
  // The shape of the login tells its kind: only the basic one has a username.
  if (login && 'username' in login) return { ...common, kind: 'basic', ...login };
  if (login) {
    return connector.authenticationStrategies.includes('static_api_key')
      ? { ...common, kind: 'static_api_key', apiKey: login.token }
      : { ...common, kind: 'static_bearer', bearerToken: login.token };
  }
  // Without a login the first client is used; the order of `oauthClients` therefore matters.
  const [client] = connector.oauthClients;
  return client
    ? { ...common, kind: 'oauth_authorization_code_pkce', oauthClientId: client.id }
    : { ...common, kind: 'local_credentials' };
}

export function faultText({ fault }: Extract<Outcome<unknown>, { readonly ok: false }>): PlainTextKey {
  if (fault === 'offline') return 'connectors.offline';
  if (fault === 'forbidden') return 'connectors.faults.forbidden';
  return fault === 'conflict' ? 'connectors.faults.conflict' : 'connectors.faults.unknown';
}

/** Each returns the sentence of its failure, or null. */
export function useConnection(connector: IntegrationView) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const finish = async (outcome: Outcome<IntegrationView>) => {
    // Also after a failure: the change may have been made and only its reply lost.
    await readings.reload('integrations.list', LIST);
    return outcome.ok ? null : t(faultText(outcome));
  };
  return {
    connect: (login?: Login) =>
      settle(desktop.product['integrations.connect']({ command: connectCommand(connector, login) })).then(
        finish,
      ),
    disconnect: () =>
      settle(desktop.product['integrations.disconnect']({ integrationId: connector.id })).then(finish),
  };
}
