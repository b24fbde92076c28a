/*
 * Describes the operations that connect model providers and store, validate or delete their
 * credentials, and reads the stored credential metadata back. Writes go out as strict commands
 * with a secret, or with an API key and custom headers, and their replies hold metadata only. An
 * answers predicate then compares the reply's ids with those of the command. Reads take another
 * path: they query the credential drafts table through the transport and map each row to the same
 * fields that the replies use.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { utf8Size } from '../../contracts/values/text.ts';
import { MODEL_CREDENTIAL_COLUMNS } from '../shared/columns.ts';
import { boundedSecret, edgeOperation, timestamp } from '../shared/edge-operations.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { rowMapper } from '../shared/row-mapper.ts';
import { positiveRevision, uuidOrNull, wholeCount } from '../shared/row-schemas.ts';
import {
  asNumberOrNull,
  asOptionalTimestamp,
  asRevision,
  asText,
  asTextOrNull,
} from '../shared/row-values.ts';
import { equals, readOne } from '../shared/reads.ts';
import {
  authenticationMode,
  GATEWAY_SOURCE,
  promptValues,
  runtimeMethodId,
  upstreamModelId,
} from './model-catalogues.ts';

/**
 * Limits a single secret and also the combined size of all custom headers in one command.
 */
const MAX_SECRET_BYTES = 65_536;

const secret = boundedSecret(MAX_SECRET_BYTES);

/**
 * Names use the characters HTTP allows in a header name. Values may be empty but hold no control
 * characters, so a line break cannot start a second header. The value limit counts UTF-8 bytes,
 * not characters. isOwnHeader can be named before its declaration because functions are hoisted,
 * and the set it reads is filled before the first parse.
 */
const customHeaderSchema = z.strictObject({
  name: z
    .string()
    .max(128)
    .regex(/^[!#$%&'*+.^_`|~0-9A-Za-z-]+$/)
    .refine(isOwnHeader),
  value: z
    .string()
    .regex(/^[^\u0000-\u001f\u007f]*$/)
    .refine((value) => utf8Size(value) <= 8192),
});

/**
 * Entries must be lower case, because the name is lowered before it is looked up.
 */
const BLOCKED_CUSTOM_HEADER_NAMES: ReadonlySet<string> = new Set([
  'accept',
  'accept-encoding',
  'connection',
  'content-length',
  'content-type',
  'host',
  'proxy-authenticate',
  'proxy-authorization',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
  'via',
]);

/** The connection's own headers stay with whoever makes the connection. */
function isOwnHeader(name: string): boolean {
  // Lowering first makes both tests ignore case: "X-Forwarded-For" becomes "x-forwarded-for" and
  // is refused by its prefix. The prefixes include the hyphen, so "cf-ray" is refused while "cfg"
  // is not.
  const lower = name.toLowerCase();
  return !BLOCKED_CUSTOM_HEADER_NAMES.has(lower) && !/^(?:cf|x-forwarded|x-ostrel)-/.test(lower);
}

const customHeaders = z
  .array(customHeaderSchema)
  .max(32)
  .refine((headers) => {
    // Header names ignore case, so "X-Key" and "x-key" collapse to one entry, and a set of 1
    // against a list of 2 fails.
    const names = new Set(headers.map(({ name }) => name.toLowerCase()));
    // The single limits alone would let 32 values of 8192 bytes reach 262,144 bytes, so names and
    // values are also summed against the 65,536 limit. An empty list sums to 0 and passes.
    const size = headers.reduce((sum, { name, value }) => sum + utf8Size(name) + utf8Size(value), 0);
    return names.size === headers.length && size <= MAX_SECRET_BYTES;
  });

/**
 * A plain shape rather than a schema, so that it can be spread into the two strict objects below.
 */
const credentialMetadata = {
  id: UuidSchema,
  organizationId: UuidSchema,
  providerId: UuidSchema,
  status: z.enum(['missing', 'ready', 'invalid']),
  secretSchemaVersion: z.int().positive().nullable(),
  expiresAt: timestamp.nullable(),
  rotatedAt: timestamp.nullable(),
  lastValidatedAt: timestamp.nullable(),
  lastValidationModelId: uuidOrNull,
  revision: positiveRevision,
};
const modelMetadataSchema = z.strictObject(credentialMetadata);
/**
 * Demands proof of a validation run. As both schemas are strict, a reply with a validation block
 * fails the plain one, and a reply without it fails this one.
 */
const validatedModelMetadataSchema = z.strictObject({
  ...credentialMetadata,
  validation: z.strictObject({
    modelId: UuidSchema,
    upstreamModelId,
    responsePreview: z.literal('Hello World'),
    validatedAt: timestamp,
  }),
});

const identified = { organizationId: UuidSchema, idempotencyKey: UuidSchema };
const validated = { ...identified, providerId: UuidSchema, validationModelId: UuidSchema };
/**
 * The key may be absent, null or a timestamp. An explicit undefined is refused, so callers must
 * omit the key instead.
 */
const expiry = { expiresAt: timestamp.nullable().exactOptional() };

interface ProviderIdentity {
  readonly organizationId: string;
  readonly providerId: string;
}

function isSameProvider(reply: ProviderIdentity, command: ProviderIdentity): boolean {
  return reply.organizationId === command.organizationId && reply.providerId === command.providerId;
}

/**
 * Adds the model to the provider check, so a validation of another model under the same provider
 * is not accepted as the answer.
 */
function isSameValidation(
  reply: ProviderIdentity & { readonly validation: { readonly modelId: string } },
  command: ProviderIdentity & { readonly validationModelId: string },
): boolean {
  return isSameProvider(reply, command) && reply.validation.modelId === command.validationModelId;
}

export const connectOstrelProvider = edgeOperation({
  name: 'connectOstrelProvider',
  command: z.strictObject({
    ...identified,
    connectionId: z.enum(['ostrel-openrouter', `ostrel-${GATEWAY_SOURCE}`]),
    apiKey: secret,
    expectedProviderRevision: wholeCount,
    expectedCredentialRevision: wholeCount,
  }),
  reply: modelMetadataSchema,
  // The command names a connection rather than a provider id, so the reply's providerId has
  // nothing to be compared with.
  answers: (reply, command) => reply.organizationId === command.organizationId,
});

/**
 * For methods that run without a managed API key: the command has no secret field, and the reply
 * may not claim the api_key mode.
 */
export const completeRuntimeModelProviderSetup = edgeOperation({
  name: 'completeRuntimeModelProviderSetup',
  command: z.strictObject({
    ...validated,
    expectedProviderRevision: positiveRevision,
    expectedModelRevision: positiveRevision,
    methodId: runtimeMethodId,
    promptValues,
  }),
  reply: z.strictObject({
    authenticationMode: authenticationMode.exclude(['api_key']),
    modelId: UuidSchema,
    modelRevision: positiveRevision,
    providerId: UuidSchema,
    providerRevision: positiveRevision,
    replayed: z.boolean(),
    upstreamModelId,
    validatedAt: timestamp,
  }),
  // This reply has no organization id, so the provider and model ids identify it.
  answers: (reply, command) =>
    reply.providerId === command.providerId && reply.modelId === command.validationModelId,
});

export const putModelProviderCredential = edgeOperation({
  name: 'putModelProviderCredential',
  command: z.strictObject({ ...validated, ...expiry, expectedRevision: wholeCount, secret }),
  reply: validatedModelMetadataSchema,
  answers: isSameProvider,
});

/**
 * apiKey may be null, but the key must be present, and so must customHeaders, even as an empty
 * list.
 */
export const putCustomModelProviderCredential = edgeOperation({
  name: 'putCustomModelProviderCredential',
  command: z.strictObject({
    ...validated,
    ...expiry,
    expectedRevision: wholeCount,
    apiKey: secret.nullable(),
    customHeaders,
  }),
  reply: validatedModelMetadataSchema,
  answers: isSameValidation,
});

/**
 * Names the expected revisions of the provider, the model and the credential separately, since a
 * single setup concerns all three.
 */
export const completeModelProviderSetup = edgeOperation({
  name: 'completeModelProviderSetup',
  command: z.strictObject({
    ...validated,
    ...expiry,
    expectedProviderRevision: positiveRevision,
    expectedModelRevision: positiveRevision,
    expectedCredentialRevision: wholeCount,
    secret,
  }),
  reply: validatedModelMetadataSchema,
  answers: isSameValidation,
});

export const completeCustomModelProviderSetup = edgeOperation({
  name: 'completeCustomModelProviderSetup',
  command: z
    .strictObject({
      ...validated,
      ...expiry,
      models: z
        .array(z.strictObject({ modelId: UuidSchema, expectedRevision: positiveRevision }))
        .min(1)
        .max(20),
      expectedProviderRevision: positiveRevision,
      expectedCredentialRevision: wholeCount,
      apiKey: secret.nullable(),
      customHeaders,
    })
    .refine(({ models, validationModelId }) => {
      // Model ids must be distinct, and the model used for validation must be among them. Models
      // [a, b] with validation model b pass; [a, a], or [a, b] with c, fail.
      const ids = new Set(models.map(({ modelId }) => modelId));
      return ids.size === models.length && ids.has(validationModelId);
    }),
  reply: validatedModelMetadataSchema,
  answers: isSameValidation,
});

/**
 * Replies with plain metadata, as no validation run goes with a deletion.
 */
export const deleteModelProviderCredential = edgeOperation({
  name: 'deleteModelProviderCredential',
  command: z.strictObject({ ...identified, expectedRevision: positiveRevision, providerId: UuidSchema }),
  reply: modelMetadataSchema,
  answers: isSameProvider,
});

/** Everything about a stored credential but the credential. */
export type ModelProviderCredential = ReturnType<typeof mapCredential>;
/**
 * The exported type is derived from this mapper, so a field added or removed here changes what
 * callers see. The fields match credentialMetadata, but status is read as plain text and is not
 * narrowed to the three values listed there.
 */
const mapCredential = rowMapper({
  expiresAt: asOptionalTimestamp,
  id: asText,
  lastValidatedAt: asOptionalTimestamp,
  lastValidationModelId: asTextOrNull,
  organizationId: asText,
  providerId: asText,
  revision: asRevision,
  rotatedAt: asOptionalTimestamp,
  secretSchemaVersion: asNumberOrNull,
  status: asText,
});

export async function loadModelProviderCredential(
  transport: CloudTransport,
  organizationId: string,
  providerId: string,
  signal?: AbortSignal,
): Promise<ModelProviderCredential | null> {
  // Filters on the organization as well as the provider, so a provider id paired with another
  // organization does not match a row. Callers must handle null.
  return readOne(
    transport,
    {
      table: 'model_provider_credential_drafts',
      columns: MODEL_CREDENTIAL_COLUMNS,
      filters: [equals('organization_id', organizationId), equals('provider_id', providerId)],
      map: mapCredential,
    },
    signal,
  );
}

export function listModelProviderCredentials(
  transport: CloudTransport,
  organizationId: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<ModelProviderCredential>> {
  // Uses the same table, columns and mapper as the single read, so both give rows of the same
  // shape. Pages are ordered by updated_at, which is not among the mapped fields.
  return readPage(
    transport,
    {
      table: 'model_provider_credential_drafts',
      columns: MODEL_CREDENTIAL_COLUMNS,
      filters: [equals('organization_id', organizationId)],
      orderColumn: 'updated_at',
      map: mapCredential,
    },
    page,
    signal,
  );
}
