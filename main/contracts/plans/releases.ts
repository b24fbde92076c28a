import { z } from 'zod';
import { PLAN_CLI_IDS } from '../ipc/plan-providers.ts';

const pinnedBytes = { bytes: z.int().positive(), sha256: z.string().regex(/^[\da-f]{64}$/) };

const platformKey = z.enum(['darwin-arm64', 'win32-x64']);
export type PlanCliPlatform = z.infer<typeof platformKey>;

const artifact = z.strictObject({
  url: z.url({ protocol: /^https$/ }),
  ...pinnedBytes,
  encoding: z.enum(['identity', 'zstd']),
  binary: z.strictObject({ fileName: z.string().regex(/^\w[\w.-]*$/), ...pinnedBytes }),
});

const release = z.strictObject({
  id: z.enum(PLAN_CLI_IDS),
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
  redirectHosts: z.array(z.string()),
  /** Without a known signer the release is installed nowhere. */
  signer: z.strictObject({ appleTeamId: z.string(), windowsSubject: z.string() }).nullable(),
  platforms: z.partialRecord(platformKey, artifact),
});
export type PlanCliRelease = Readonly<z.infer<typeof release>>;
export type PlanCliSigner = NonNullable<PlanCliRelease['signer']>;

const releases = z.record(z.enum(PLAN_CLI_IDS), release);
export type PlanCliReleases = Readonly<z.infer<typeof releases>>;

/** Read by a development build only; it holds `DevelopmentPlanTools` as JSON. */
export const DEVELOPMENT_PLAN_TOOLS_VARIABLE = 'OSTREL_DEVELOPMENT_PLAN_TOOLS';

export const DevelopmentPlanToolsSchema = z.strictObject({
  releases,
  platform: platformKey,
  /** The module that takes the place of the agent library. */
  libraryPath: z.string(),
  /** Opened in place of a vendor's sign-in page. */
  signInPage: z.url(),
});
export type DevelopmentPlanTools = z.infer<typeof DevelopmentPlanToolsSchema>;

/** A script has no code signature, so a development tool names its signer in its last line. */
export function developmentSignatureLine({ appleTeamId }: PlanCliSigner): string {
  return `\n# Signed by ${appleTeamId}\n`;
}
