/*
 * Reads a strict tool record: an unknown key fails the parse, and both MCP ids must be present, as
 * null where there is none, while icon and branding may be left out.
 */
import { z } from 'zod';
import { ToolConnectorBrandingSchema, ToolIconNameSchema } from '../chat/tool-display.ts';
import { McpServerIdSchema, McpToolIdSchema } from '../values/identifiers.ts';

/** How a chat shows a tool. */
export const ToolDescriptorSchema = z.strictObject({
  icon: ToolIconNameSchema.exactOptional(),
  connectorBranding: ToolConnectorBrandingSchema.exactOptional(),
  source: z.enum(['external_mcp', 'local', 'ostrel_product']),
  mcpServerId: McpServerIdSchema.nullable(),
  mcpToolId: McpToolIdSchema.nullable(),
  displayName: z.string().min(1).max(160),
});
export type ToolDescriptor = Readonly<z.infer<typeof ToolDescriptorSchema>>;
