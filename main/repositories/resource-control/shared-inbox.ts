/*
 * Sends every shared inbox action through one function and one edge operation. The `operation`
 * field picks the shape of the command, which is parsed before sending; the answer is parsed by a
 * single schema that serves all actions. Both schemas are strict, so an unexpected key at either
 * end fails the call.
 */
import { z } from 'zod';
import { EmailSchema } from '../../contracts/values/email.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { JsonValueSchema } from '../../contracts/values/json.ts';
import { absoluteUrl } from '../../contracts/values/text-forms.ts';
import { positiveRevision, uuidOrNull } from '../shared/row-schemas.ts';
import { edgeCall, type RepositoryTransport } from '../shared/transport.ts';

/** The only places where a member signs in to a mailbox. */
const SIGN_IN_HOSTS: readonly string[] = ['accounts.google.com', 'login.microsoftonline.com'];

const mode = z.enum([
  'google_oauth',
  'google_service_account',
  'microsoft_oauth',
  'microsoft_application',
  'microsoft_group_oauth',
]);
const provider = z.enum(['google', 'microsoft']);
const organization = { organizationId: UuidSchema };
/**
 * What a change to an existing server carries: the revision the caller last knew and a key that
 * identifies the request. `create` has no revision to expect yet, and `revokeAuthorization` names
 * an authorization in place of a server.
 */
const change = {
  ...organization,
  serverId: UuidSchema,
  expectedRevision: positiveRevision,
  idempotencyKey: UuidSchema,
};

const sharedInboxCommandSchema = z.discriminatedUnion('operation', [
  z.strictObject({ operation: z.literal('list'), ...organization }),
  z.strictObject({
    operation: z.literal('create'),
    ...organization,
    provider,
    kind: z.enum(['mailbox', 'group']).exactOptional(),
    name: z.string().trim().min(1).max(160),
    address: EmailSchema.max(254),
    idempotencyKey: UuidSchema,
  }),
  z.strictObject({ operation: z.literal('connect'), ...change, mode, secret: JsonValueSchema }),
  z.strictObject({ operation: z.literal('reuse'), ...change, authorizationId: UuidSchema }),
  z.strictObject({ operation: z.literal('publish'), ...change }),
  z.strictObject({ operation: z.literal('disconnect'), ...change }),
  z.strictObject({
    operation: z.literal('revokeAuthorization'),
    ...organization,
    authorizationId: UuidSchema,
    expectedRevision: positiveRevision,
    idempotencyKey: UuidSchema,
  }),
]);
/**
 * The input type, as callers pass the name before it is trimmed. A name of blanks only becomes
 * empty and is refused.
 */
export type SharedInboxCommand = z.input<typeof sharedInboxCommandSchema>;

/**
 * Unreadable text gives null and so false. `host` includes a port other than the default: `:8443`
 * is refused, while `:443` is dropped by the parser and passes. A user name or password in the
 * address is refused too.
 */
function isSignIn(text: string): boolean {
  const url = URL.parse(text);
  return (
    url?.protocol === 'https:' &&
    url.username === '' &&
    url.password === '' &&
    SIGN_IN_HOSTS.includes(url.host)
  );
}

/**
 * Nothing ties a field to the operation that was sent, so callers have to check that the one they
 * need is there.
 */
const sharedInboxResultSchema = z.strictObject({
  callbackUrl: absoluteUrl(2048).exactOptional(),
  serverId: UuidSchema.exactOptional(),
  revision: positiveRevision.exactOptional(),
  authorizationUrl: z.string().refine(isSignIn).exactOptional(),
  inboxes: z
    .array(
      z.strictObject({
        serverId: UuidSchema,
        name: z.string(),
        provider,
        kind: z.literal('group').exactOptional(),
        address: EmailSchema,
        revision: positiveRevision,
        publishedRevision: positiveRevision.nullable(),
        draftAuthorizationId: uuidOrNull,
        authorizationId: uuidOrNull,
        archived: z.boolean(),
        ready: z.boolean().nullable(),
      }),
    )
    .exactOptional(),
  authorizations: z
    .array(
      z.strictObject({
        id: UuidSchema,
        mode,
        label: z.string(),
        revision: positiveRevision,
        status: z.enum(['ready', 'revoked']),
      }),
    )
    .exactOptional(),
});
export type SharedInboxResult = z.infer<typeof sharedInboxResultSchema>;

export async function sharedInbox(
  transport: RepositoryTransport,
  input: SharedInboxCommand,
  signal?: AbortSignal,
): Promise<SharedInboxResult> {
  // Parsing fails with Zod's own error here, not with the `invalid_argument` error of
  // `edgeOperation` calls.
  const command = sharedInboxCommandSchema.parse(input);
  const send = edgeCall(transport, 'resourceControl');
  return sharedInboxResultSchema.parse(await send({ operation: 'sharedInbox', command }, signal));
}
