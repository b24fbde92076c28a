/*
 * Defines the secrets a static login can carry and which kind each strategy takes. Remote MCP
 * preflight builds its strategy list and its secret check from the same table.
 */
import { z } from 'zod';
import { boundedSecret } from '../shared/edge-operations.ts';

/**
 * The limit counts UTF-8 bytes: 10,000 two-byte characters make 20,000 and fail.
 */
const secretPart = boundedSecret(16_384);

export const staticSecretSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('bearer'), token: secretPart }),
  z.strictObject({ kind: z.literal('api_key'), value: secretPart }),
  z.strictObject({ kind: z.literal('basic'), password: secretPart, username: secretPart }),
]);
export type StaticSecret = z.infer<typeof staticSecretSchema>;

/** Which kind of secret a way of logging in takes. */
export const SECRET_KINDS = { basic: 'basic', static_api_key: 'api_key', static_bearer: 'bearer' } as const;
export const connectionStrategy = z.enum(Object.keys(SECRET_KINDS) as (keyof typeof SECRET_KINDS)[]);
