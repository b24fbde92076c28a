/*
 * Seeds one local connector by the same route as a custom one: it saves the row, stores a draft
 * with the service's address and tools, and activates it.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { SERVICE_ADDRESSES } from '../../services/addresses.ts';
import { WAREHOUSE_TOOLS } from '../../services/warehouse-tools.ts';
import type { RowStore } from '../store/rows.ts';
import { activateDraft, saveDraft } from './servers.ts';

/** The window sets up OData services only; a local MCP server is entered in the web application. */
export function addWarehouseConnector(store: RowStore, organizationId: string): void {
  const server = store.save('mcp_servers', {
    id: randomUUID(),
    organization_id: organizationId,
    server_key: 'warehouse',
    display_name: 'Warehouse',
    source_kind: 'remote',
    execution_location: 'local',
    supported_authentication_strategies: ['static_bearer'],
    risk_metadata: { description: 'Stock levels and reservations, from a server on the office network.' },
  });
  // Fresh UUIDs satisfy the id check of the manifest and become the tool ids that the activation
  // grants.
  const tools = Object.entries(WAREHOUSE_TOOLS).map(([name, { description, input, risk }]) => ({
    id: randomUUID(),
    name,
    description,
    risk,
    inputSchema: z.toJSONSchema(z.object(input), { target: 'draft-7' }),
  }));
  // Activation reads the draft columns, so it needs the row that saveDraft returns; the earlier
  // one has no draft yet.
  activateDraft(store, saveDraft(store, server, { url: SERVICE_ADDRESSES.mcp }, { tools }));
}
