/*
 * Turns an unknown value into the typed details for reaching one engine run, or throws one fixed
 * error that tells nothing of what was wrong. The strict schema refuses unknown keys, and the
 * exported type is inferred from it, so check and type change together.
 */
import type { ChatErrorName } from '../../contracts/ipc/error-names.ts';
import { z } from 'zod';
import { OPENCODE_CLI_VERSION, OPENCODE_SDK_VERSION } from '../../contracts/harness/capabilities.ts';
import { schemaVersion } from '../../contracts/harness/identifiers.ts';
import { OrganizationIdSchema } from '../../contracts/values/identifiers.ts';
import { parseLoopbackUrl } from '../../contracts/values/loopback-url.ts';

/** Has no cause: what was refused holds the engine's password. */
export class PrivateBootstrapContractError extends Error {
  override readonly name = 'PrivateBootstrapContractError' satisfies ChatErrorName;

  constructor() {
    super('The private harness bootstrap was invalid.');
  }
}

const BootstrapSchema = z.strictObject({
  schemaVersion,
  generation: z.int().min(1),
  organizationId: OrganizationIdSchema,
  endpoint: z
    .string()
    .max(2048)
    .overwrite((text) => {
      // Runs between the two length checks: `max` sees the text as given, `min` sees what this
      // returns, so a refused address fails there. A path other than `/` is refused, and so is a
      // missing port, which counts as 0.
      const url = parseLoopbackUrl(text);
      return url?.pathname === '/' && Number(url.port) > 0 ? url.href : '';
    })
    .min(1),
  authorizationHeader: z
    .string()
    .min(16)
    .max(4096)
    .regex(/^Basic [A-Za-z0-9+/]+=*$/),
  cliVersion: z.literal(OPENCODE_CLI_VERSION),
  sdkVersion: z.literal(OPENCODE_SDK_VERSION),
  oauthProviders: z
    .array(z.strictObject({ providerId: z.literal('openai'), methodIndex: z.literal(1) }))
    .max(1),
});

/** How to reach the engine of one generation. */
export type HarnessBootstrap = z.infer<typeof BootstrapSchema>;

export function parseHarnessBootstrap(value: unknown): HarnessBootstrap {
  const { data } = BootstrapSchema.safeParse(value);
  if (!data) throw new PrivateBootstrapContractError();
  return data;
}
