/*
 * Saves, removes and releases an organization's shared login for a connector through two edge
 * functions. Every request passes through #call, which obtains a token and sends the body, and the
 * reply must fit a strict schema before anything is returned. Saves and removals share #change and
 * answer with metadata, while release is the path on which the secret itself comes back. Replies
 * are also compared with the ids asked for, so an answer about another connector is refused.
 */
import { z } from 'zod';
import { callEdgeFunction, normalizeBaseUrl } from '../../cloud/edge.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import type { HttpFetch } from '../../support/response-body.ts';
import { checkedReply, invalidArgument } from '../shared/replies.ts';
import { positiveRevision } from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';

const MAX_REPLY_BYTES = 64_000;

/**
 * Ties each login type to the kind of secret it needs, for logins being saved and logins being
 * released. A static_api_key login with a bearer secret, for example, fails in both directions.
 */
const EXPECTED_KIND = {
  basic: 'basic',
  static_api_key: 'api_key',
  static_bearer: 'bearer',
  windows: 'windows',
} as const;
type Strategy = keyof typeof EXPECTED_KIND;

const strategy = z.enum(Object.keys(EXPECTED_KIND) as Strategy[]);
/**
 * The pattern needs at least one character, so empty text is refused along with text that holds a
 * line break.
 */
const secretText = z
  .string()
  .max(16_384)
  .regex(/^[^\r\n]+$/);

/**
 * Strict objects refuse unknown keys, so a bearer secret that also has a username fails instead of
 * losing the extra field.
 */
const SecretSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.enum(['basic', 'windows']), username: secretText, password: secretText }),
  z.strictObject({ kind: z.literal('bearer'), token: secretText }),
  z.strictObject({ kind: z.literal('api_key'), value: secretText }),
]);
export type SharedLoginSecret = z.infer<typeof SecretSchema>;

/** Everything about a stored login but the login. */
export const localConnectorSharedLoginMetadataSchema = z.strictObject({
  authenticationStrategy: strategy,
  version: UuidSchema,
  setBy: UuidSchema,
  setAt: OffsetDateTimeSchema,
});

const changeSchema = z.strictObject({
  serverId: UuidSchema,
  organizationId: UuidSchema,
  revision: positiveRevision,
  sharedLogin: localConnectorSharedLoginMetadataSchema.nullable(),
  replayed: z.boolean(),
});
type SharedLoginChange = Omit<z.infer<typeof changeSchema>, 'replayed'>;

const releaseSchema = z
  .strictObject({
    serverId: UuidSchema,
    version: UuidSchema,
    authenticationStrategy: strategy,
    secret: SecretSchema,
  })
  .refine((release) => release.secret.kind === EXPECTED_KIND[release.authenticationStrategy]);
export type SharedLoginRelease = z.infer<typeof releaseSchema>;

interface SharedLoginTarget {
  readonly organizationId: string;
  readonly serverId: string;
}

interface SharedLoginCommand extends SharedLoginTarget {
  readonly expectedRevision: number;
  readonly idempotencyKey: string;
}

export interface SharedLoginSave extends SharedLoginCommand {
  readonly authenticationStrategy: Strategy;
  readonly secret: SharedLoginSecret;
}

interface SharedLoginOptions {
  readonly supabaseUrl: string;
  readonly accessToken: () => Promise<string>;
  readonly fetcher?: HttpFetch | undefined;
}

/** Keeps one login for all members of an organization and hands it to their computers, which never store it. */
export class LocalConnectorSharedLoginClient {
  readonly #options: SharedLoginOptions;
  readonly #origin: string;

  constructor(options: SharedLoginOptions) {
    this.#options = options;
    this.#origin = normalizeBaseUrl(options.supabaseUrl);
  }

  async save(input: SharedLoginSave, signal?: AbortSignal): Promise<SharedLoginChange> {
    // The types allow a windows strategy with a basic secret, so the pair is compared before
    // anything is sent. As the method is async, the caller gets a rejected promise, not a
    // synchronous throw.
    if (input.secret.kind !== EXPECTED_KIND[input.authenticationStrategy]) {
      throw invalidArgument('The login does not match its login type.');
    }
    return this.#change('putLocalConnectorSharedLogin', input, signal);
  }

  remove(input: SharedLoginCommand, signal?: AbortSignal): Promise<SharedLoginChange> {
    return this.#change('deleteLocalConnectorSharedLogin', input, signal);
  }

  async release(
    { organizationId, serverId }: SharedLoginTarget,
    signal?: AbortSignal,
  ): Promise<SharedLoginRelease> {
    const reply = await this.#call('local-connector-login', { organizationId, serverId }, signal);
    const release = checkedReply(releaseSchema, reply, INVALID_RESPONSE);
    // The release schema has no organization id, so the connector is the one id that can be
    // compared.
    return release.serverId === serverId ? release : invalidRow(INVALID_RESPONSE);
  }

  async #change(
    operation: string,
    input: SharedLoginTarget,
    signal?: AbortSignal,
  ): Promise<SharedLoginChange> {
    // The whole input goes into the body. The revision, the idempotency key and, on a save, the
    // secret travel along, although the parameter type names just the two ids.
    const reply = await this.#call('resource-control', { operation, ...input }, signal);
    // The reply must say whether it was replayed, but callers do not get to see that.
    const { replayed: _, ...change } = checkedReply(changeSchema, reply, INVALID_RESPONSE);
    const isAsked = change.serverId === input.serverId && change.organizationId === input.organizationId;
    return isAsked ? change : invalidRow(INVALID_RESPONSE);
  }

  async #call(name: string, body: PlainRecord, signal?: AbortSignal): Promise<unknown> {
    const { accessToken, fetcher } = this.#options;
    return callEdgeFunction({
      url: `${this.#origin}/functions/v1/${name}`,
      accessToken: await accessToken(),
      body,
      maxReplyBytes: MAX_REPLY_BYTES,
      fetcher,
      signal,
      unreachable: 'Ostrel could not reach the shared login service.',
      refusal: () => ({ message: 'The shared login request failed.' }),
    });
  }
}

/**
 * The methods above read this when they run, after the module has loaded, so it may stand below
 * the class.
 */
const INVALID_RESPONSE = 'The shared login response is invalid.';
