import { z } from 'zod';
import { ToolIconNameSchema } from '../../contracts/chat/tool-display.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { parseLoopbackUrl } from '../../contracts/values/loopback-url.ts';
import {
  byId,
  onOrAbsent,
  OpenCodeIdentifierSchema,
  OwnerOrganizationSchema,
  PathSchema,
  text,
  uniqueArrayBy,
} from './fields.ts';

export const MAX_MCP_TOOLS = 2000;

const GatewayRouteIdSchema = z.string().regex(/^[A-Za-z\d][\w.:-]{0,159}$/);
const RequestTimeoutSchema = z.int().min(1000).max(400_000);

const AppLoopbackMcpUrlSchema = z
  .string()
  .max(2048, { abort: true })
  .refine(
    (url) => Boolean(parseLoopbackUrl(url)?.port),
    'An app-owned MCP URL must be an exact numeric loopback HTTP URL.',
  );

export const GovernedMcpToolSchema = z.strictObject({
  id: UuidSchema,
  name: OpenCodeIdentifierSchema,
  description: z.string().max(4096).exactOptional(),
  inputSchema: z.record(z.string(), z.unknown()).exactOptional(),
  icon: ToolIconNameSchema.exactOptional(),
  risk: z.enum(['read', 'write', 'destructive']).exactOptional(),
});
export type GovernedMcpTool = z.infer<typeof GovernedMcpToolSchema>;

export const ToolActionSchema = z.enum(['allow', 'ask', 'deny']);
export type ToolAction = z.infer<typeof ToolActionSchema>;

/** The member's own choice for each tool of a connector. */
const GovernedToolPermissionsSchema = z
  .array(z.strictObject({ name: OpenCodeIdentifierSchema, action: ToolActionSchema }))
  .max(MAX_MCP_TOOLS);

const server = {
  organizationId: OwnerOrganizationSchema,
  /** Begins the engine's names of its tools. */
  runtimeName: z
    .string()
    .max(80, { abort: true })
    .regex(/^[a-z\d]+(?:-[a-z\d]+)*(?:--[\da-f]{6,32})?$/)
    .exactOptional(),
  id: UuidSchema,
  name: OpenCodeIdentifierSchema,
  enabled: z.boolean(),
  tools: uniqueArrayBy(GovernedMcpToolSchema, byId).max(MAX_MCP_TOOLS),
  requestTimeoutMs: RequestTimeoutSchema,
};

const connector = {
  ...server,
  toolPermissions: GovernedToolPermissionsSchema.exactOptional(),
  /** Made in the connector builder: whatever does not only read asks every time. */
  writesNeedApproval: onOrAbsent,
};

/** A connector that is reached through the gateway. */
const GovernedRemoteMcpSchema = z.strictObject({
  type: z.literal('remote'),
  ...connector,
  /** The reviewed manifest is the tool list; the server's own listing is not consulted. */
  manifestOnly: z.boolean().exactOptional(),
  gatewayRouteId: GatewayRouteIdSchema,
  toolExposure: z.enum(['listed', 'all']).exactOptional(),
  /** Hosted by the product: local files that a call names are uploaded first. */
  hostedAdapter: onOrAbsent,
});
export type GovernedRemoteMcp = z.infer<typeof GovernedRemoteMcpSchema>;

/** A server of the application itself. */
const GovernedLocalMcpSchema = z
  .strictObject({
    type: z.literal('local'),
    ...server,
    command: z.array(text(4096)).min(1).max(64).exactOptional(),
    cwd: PathSchema.exactOptional(),
    environment: z.record(text(256), z.string().max(16_384)).exactOptional(),
    url: AppLoopbackMcpUrlSchema.exactOptional(),
    bearerToken: z
      .string()
      .regex(/^[\w-]{32,256}$/)
      .exactOptional(),
  })
  .refine(
    ({ command, cwd, environment, url, bearerToken }) =>
      command ? !url && !bearerToken : Boolean(url && bearerToken) && !cwd && !environment,
    'A local MCP is either a command or an authenticated loopback URL.',
  );
export type GovernedLocalMcp = z.infer<typeof GovernedLocalMcpSchema>;

/** A connector that the desktop runs, and the plugin calls through the capability bridge. */
const GovernedDesktopMcpSchema = z
  .strictObject({ type: z.literal('desktop'), ...connector })
  .refine(
    ({ tools }) => tools.every((tool) => tool.inputSchema !== undefined),
    'Desktop connector tools need an input schema.',
  );
export type GovernedDesktopMcp = z.infer<typeof GovernedDesktopMcpSchema>;

export const GovernedMcpSchema = z.discriminatedUnion('type', [
  GovernedRemoteMcpSchema,
  GovernedLocalMcpSchema,
  GovernedDesktopMcpSchema,
]);
export type GovernedMcp = z.infer<typeof GovernedMcpSchema>;
