/*
 * Keeps one login per connector that its permitted members share, encrypted in the database. An
 * administrator's save checks the request, seals the secret and publishes the policy so that
 * members' computers notice. Release goes the other way: it checks that the member may use the
 * connector, then unseals the secret. The metadata lies beside the sealed bytes, so the catalogue
 * can show a login's version without decrypting anything.
 */
import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { z } from 'zod';
import { timestamp } from '../clock.ts';
import { Refusal } from '../http/errors.ts';
import { leadsOrganization } from '../library/branches.ts';
import { publishPolicy } from '../policy/grants.ts';
import type { RowStore } from '../store/rows.ts';
import { Settings } from '../store/settings.ts';
import { permittedServers } from './servers.ts';

/**
 * A sealed value is nonce, ciphertext and tag in one piece, and unseal cuts it by these two
 * lengths. GCM does not pad, so a secret of 40 bytes as JSON takes 12 + 40 + 16 = 68 bytes.
 * Changing either length makes stored logins unreadable.
 */
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/**
 * The kind of secret that belongs to each strategy. Basic and Windows secrets have the same
 * fields, so the kind alone tells them apart.
 */
const SECRET_KINDS = {
  basic: 'basic',
  windows: 'windows',
  static_bearer: 'bearer',
  static_api_key: 'api_key',
};

const target = { organizationId: z.uuid(), serverId: z.uuid() };
const text = z.string().min(1).max(16_384);
/**
 * The refinement ties the two halves together: static_bearer with a secret of kind basic has a
 * valid shape but is still refused as invalid_request.
 */
const SaveSchema = z
  .strictObject({
    operation: z.literal('putLocalConnectorSharedLogin'),
    ...target,
    expectedRevision: z.int(),
    idempotencyKey: z.uuid(),
    authenticationStrategy: z.enum(['basic', 'windows', 'static_bearer', 'static_api_key']),
    secret: z.discriminatedUnion('kind', [
      z.strictObject({ kind: z.enum(['basic', 'windows']), username: text, password: text }),
      z.strictObject({ kind: z.literal('bearer'), token: text }),
      z.strictObject({ kind: z.literal('api_key'), value: text }),
    ]),
  })
  .refine(({ authenticationStrategy, secret }) => secret.kind === SECRET_KINDS[authenticationStrategy]);

interface Metadata {
  readonly authenticationStrategy: string;
  readonly version: string;
  readonly setBy: string;
  readonly setAt: string;
}

function refusal(status: number, code: string): Refusal {
  return new Refusal(status, { error: { code, message: code, requestId: null, detail: null } });
}

/**
 * Made at the first use and then kept in the settings. If the setting were lost, a new key would
 * be made and the logins sealed before could no longer be opened.
 */
function keyOf({ database }: RowStore): Buffer {
  return Buffer.from(
    new Settings(database).getOrMake('shared_login_key', () => randomBytes(32).toString('hex')),
    'hex',
  );
}

function seal(store: RowStore, secret: unknown): Buffer {
  // GCM must not use a nonce twice with the same key, so each save draws a new one and stores it
  // in front.
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv('aes-256-gcm', keyOf(store), nonce);
  return Buffer.concat([nonce, cipher.update(JSON.stringify(secret)), cipher.final(), cipher.getAuthTag()]);
}

function unseal(store: RowStore, sealed: Uint8Array): unknown {
  const cipher = createDecipheriv('aes-256-gcm', keyOf(store), sealed.subarray(0, NONCE_BYTES));
  // The tag has to be set before final, which throws if the key or any sealed byte differs from
  // what was sealed.
  cipher.setAuthTag(sealed.subarray(-TAG_BYTES));
  return JSON.parse(
    Buffer.concat([cipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES)), cipher.final()]).toString(),
  );
}

function stored({ database }: RowStore, serverId: string) {
  const row = database.get<{ metadata: string; sealed: Uint8Array }>(
    'SELECT metadata, sealed FROM shared_logins WHERE server_id = :serverId',
    { serverId },
  );
  return row && { metadata: JSON.parse(row.metadata) as Metadata, sealed: row.sealed };
}

/** Everything about a connector's shared login but the login. */
export function sharedLoginOf(store: RowStore, serverId: string): Metadata | null {
  return stored(store, serverId)?.metadata ?? null;
}

export function saveSharedLogin(store: RowStore, userId: string, body: unknown) {
  const { data } = SaveSchema.safeParse(body);
  if (!data) throw refusal(400, 'invalid_request');
  const { authenticationStrategy, organizationId, serverId } = data;
  const caller = { id: userId };
  if (!leadsOrganization({ store, caller }, organizationId)) throw refusal(403, 'permission_denied');
  const server = store.find('mcp_servers', serverId);
  // A connector that does not exist and one of another organization get the same answer.
  if (server?.organization_id !== organizationId) throw refusal(404, 'not_found');
  if (server.revision !== data.expectedRevision) throw refusal(409, 'stale_revision');
  // The strategy must be one the connector supports now, and cloud connectors take no shared
  // login.
  const fits = server.supported_authentication_strategies.includes(authenticationStrategy);
  if (!fits || server.execution_location !== 'local') throw refusal(412, 'shared_login_unsupported');

  // Each save gets a new version, even with the same secret, so that a computer can tell from the
  // catalogue that the login was replaced.
  const sharedLogin = {
    authenticationStrategy,
    version: randomUUID(),
    setBy: userId,
    setAt: timestamp(store.now),
  };
  // The login, the policy and the connector's row change together or not at all.
  return store.database.transaction(() => {
    store.database.run('INSERT OR REPLACE INTO shared_logins VALUES (:serverId, :metadata, :sealed)', {
      serverId,
      metadata: JSON.stringify(sharedLogin),
      sealed: seal(store, data.secret),
    });
    // Members' computers load their catalogue again when their configuration has a new revision.
    publishPolicy(store, organizationId, {});
    // Names no column to change; the call is there for the revision, which the reply hands to the
    // client for its next expectedRevision.
    const { revision } = store.save('mcp_servers', { id: serverId });
    return { serverId, organizationId, revision, sharedLogin, replayed: false };
  });
}

/** Only to a member who may use the connector. */
export function releaseSharedLogin(store: RowStore, userId: string, body: unknown) {
  const { data } = z.strictObject(target).safeParse(body);
  if (!data) throw refusal(400, 'invalid_request');
  const { organizationId, serverId } = data;
  // A login can be saved while the connector is still a draft, but it is not released until the
  // connector is active and granted to this member.
  if (!permittedServers(store, organizationId, userId).some(({ id }) => id === serverId)) {
    throw refusal(403, 'permission_denied');
  }
  const login = stored(store, serverId);
  if (!login) throw refusal(412, 'shared_login_not_configured');
  const { version, authenticationStrategy } = login.metadata;
  // Version and secret come from the same row, so the version always belongs to the secret it is
  // sent with.
  return { serverId, version, authenticationStrategy, secret: unseal(store, login.sealed) };
}
