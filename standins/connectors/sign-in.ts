/*
 * Connects a member to a hosted connector, either through a consent page in the browser or with a
 * submitted key. Both starts parse the body and pass the same permission check before Connections
 * is touched. The browser way spans several calls: the start opens a request and returns its URL,
 * a GET shows the question, and a POST with the answer connects or declines. The request value in
 * the URL ties these steps together. Disconnecting is a separate command, guarded by owner and
 * revision.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { utcTime } from '../backend/clock.ts';
import { formBody, type Call, type Reply } from '../backend/http/calls.ts';
import { Refusal, refuse } from '../backend/http/errors.ts';
import { command, uuid } from '../backend/procedures/procedure.ts';
import type { Account } from '../backend/sign-in/accounts.ts';
import { html, page } from '../backend/sign-in/pages/html.ts';
import { plainPage } from '../backend/sign-in/pages/layout.ts';
import type { RowStore } from '../backend/store/rows.ts';
import { oauthClientId, permissionsOf } from './catalogue.ts';
import { Connections, STRATEGIES } from './connections.ts';
import type { HostedConnector } from './connector.ts';
import { hostedConnector } from './hosted/index.ts';

export const CONSENT_PATH = '/connectors/consent';

const target = { organizationId: uuid, serverId: uuid, idempotencyKey: uuid };

/**
 * Unknown keys at the top level are dropped, while owner and reconnect refuse them. Leaving out
 * reconnect means that the caller expects no connection to exist yet.
 */
const startSchema = z.object({
  operation: z.literal('startAuthorization'),
  ...target,
  oauthClientId: uuid,
  owner: z.strictObject({ mode: z.literal('user_connection'), userId: uuid }),
  reconnect: z.strictObject({ connectionId: uuid, expectedRevision: z.int() }).optional(),
});

const secretSchema = z.object({
  operation: z.literal('createIntegrationConnectionWithSecret'),
  ...target,
  ownerMode: z.literal('user_connection'),
  ownerUserId: uuid,
  authenticationStrategy: z.literal(STRATEGIES.key),
  externalAccountLabel: z.string().nullable(),
  secret: z.strictObject({ kind: z.literal('api_key'), value: z.string().min(1) }),
});

const refusal = (status: number, code: string) =>
  new Refusal(status, { error: { code, requestId: randomUUID() } });

/** Members connect only themselves, and only to what their policy grants. */
function permitted(
  store: RowStore,
  caller: Account,
  asked: { organizationId: string; userId: string; serverId: string; signIn: HostedConnector['signIn'] },
) {
  const member = { organizationId: asked.organizationId, userId: caller.id };
  const connector = hostedConnector(asked.serverId);
  const granted: readonly string[] = permissionsOf(store, member).mcpServerIds;
  // Acting for another user and asking for a server outside the policy get the same 403, so the
  // answer does not tell which of the two it was.
  if (asked.userId !== caller.id || !granted.includes(asked.serverId)) throw refusal(403, 'forbidden');
  // An unknown server leaves the connector undefined, and its signIn then never equals the fixed
  // string that both callers pass. This one comparison therefore covers the missing connector too,
  // and narrows the type for the return.
  if (connector?.signIn !== asked.signIn) throw refusal(400, 'invalid_request');
  return { member, connector };
}

/** The function "mcp-oauth-start". The consent page is served from the address that the caller used. */
export function startAuthorization(
  store: RowStore,
  caller: Account,
  body: unknown,
  host: string | undefined,
) {
  const asked = startSchema.safeParse(body).data;
  if (!asked) throw refusal(400, 'invalid_request');
  // Spreading the owner lifts userId to the level at which the check reads it.
  const { member, connector } = permitted(store, caller, { ...asked, ...asked.owner, signIn: 'browser' });
  if (asked.oauthClientId !== oauthClientId(connector)) throw refusal(400, 'invalid_request');
  const connections = new Connections(store);
  const known = connections.find(member, connector);
  // For a first connection both sides are undefined and match. An existing connection without
  // reconnect, a reconnect to one that does not exist, or an old revision all end in 409: a stored
  // revision of 4 against an expected 3 is refused, for example.
  if (known?.id !== asked.reconnect?.connectionId || known?.revision !== asked.reconnect?.expectedRevision) {
    throw refusal(409, 'revision_conflict');
  }
  // The id and revision in the reply come from this result and not from the lookup above, which is
  // undefined on a first connection.
  const { connection, request, expiresAt } = connections.beginAuthorization(member, connector, caller.email);
  return {
    sessionId: randomUUID(),
    connectionId: connection.id,
    connectionRevision: connection.revision,
    authorizationUrl: `http://${host}${CONSENT_PATH}?request=${request}`,
    expiresAt: utcTime(expiresAt),
  };
}

/** The function "resource-control". No service stands behind the key, so it is not kept. */
export function connectWithSecret(store: RowStore, caller: Account, body: unknown) {
  const asked = secretSchema.safeParse(body).data;
  if (!asked) throw refusal(400, 'invalid_request');
  const { member, connector } = permitted(store, caller, {
    ...asked,
    userId: asked.ownerUserId,
    signIn: 'key',
  });
  // Only the label goes on from here. The secret has done its part once the schema has found it to
  // be a string that is not empty.
  const { id, revision } = new Connections(store).connect(member, connector, asked.externalAccountLabel);
  const { organizationId, serverId, ownerMode, ownerUserId, authenticationStrategy } = asked;
  return {
    id,
    organizationId,
    serverId,
    ownerMode,
    ownerUserId,
    authenticationStrategy,
    status: 'ready',
    credentialPresent: true,
    lastCheckedAt: utcTime(store.now),
    revision,
    replayed: false,
  };
}

export const CONNECTION_PROCEDURES = {
  disconnect_integration_connection: command(
    'command_idempotency_key',
    { command_idempotency_key: uuid, expected_revision: z.int(), target_connection_id: uuid },
    ({ store, caller }, input) => {
      const connection = store.find('integration_connections', input.target_connection_id);
      // A connection that does not exist and one that belongs to somebody else give the same
      // answer. This has to come before the revision check, which relies on the connection being
      // there.
      if (connection?.owner_user_id !== caller.id) throw refuse.notFound('connection_not_found');
      if (connection.revision !== input.expected_revision) throw refuse.stale();
      return new Connections(store).disconnect(connection);
    },
  ),
};

/** Stands in for the page on which a service asks its user to let Ostrel in. */
export function consentPage(store: RowStore, call: Call): Reply {
  const request = call.query.get('request') ?? '';
  const connections = new Connections(store);
  // The request is looked up again on every call, so one that has run out between showing the page
  // and answering it gets the 410 as well.
  const open = connections.authorization(request);
  const connector = open && hostedConnector(open.connection.mcp_server_id);
  if (!connector) return notice('This request has expired', 'Go back to Ostrel and connect again.', 410);
  const { connection, account } = open;
  // Any method but POST only shows the form. The form posts back to the same path with the same
  // request value, which is how the answer finds its connection.
  if (call.method !== 'POST') {
    return page(
      plainPage(
        `Connect ${connector.name} to Ostrel`,
        html`<p>Ostrel asks to use ${connector.name} as <strong>${account}</strong>.</p>
          <p>${connector.description}</p>
          <form method="post" action="${CONSENT_PATH}?request=${request}">
            <button class="main" name="answer" value="allow">Allow</button>
            <button name="answer" value="deny">Deny</button>
          </form>
          <p class="note">This is a development server. No real service is connected.</p>`,
      ),
    );
  }
  // Only the exact value "allow" connects. A missing or unknown answer counts as a denial.
  if (formBody(call).get('answer') !== 'allow') {
    connections.decline(connection);
    return notice(`${connector.name} was not connected`, 'You can close this page.');
  }
  // The member is taken from the stored connection, because the page is given no signed-in caller.
  const member = { organizationId: connection.organization_id, userId: connection.owner_user_id ?? '' };
  connections.connect(member, connector, account);
  return notice(`${connector.name} is connected`, 'You can close this page and go back to Ostrel.');
}

function notice(title: string, text: string, status = 200): Reply {
  return page(plainPage(title, html`<p>${text}</p>`), { status });
}
