/*
 * Stores, for each connector, what the member chose for its tools, and translates a choice into
 * the action that governance understands. Records are kept per organization on the device and
 * checked against the schema. Reading falls back to an empty set, so callers need not treat a new
 * connector differently.
 */
import { z } from 'zod';
import { parseConnectorPreferences } from '../contracts/product-api/integrations/connector-tools.ts';
import type { ToolAction } from '../governance/records.ts';
import { firstVersionCodec, OrganizationRecords, type DeviceAccess } from '../local-data/device-records.ts';

const ConnectorPreferencesSchema = z.strictObject({
  revision: z.int().min(0),
  tools: z.unknown().transform((tools) => parseConnectorPreferences(tools)),
});

/** What the member lets agents do with each tool of one connector, kept on this device. */
export type ConnectorPreferences = z.infer<typeof ConnectorPreferencesSchema>;

const records = new OrganizationRecords(
  'connector-defaults',
  firstVersionCodec(ConnectorPreferencesSchema, 'Invalid connector preferences'),
);

/**
 * Revision 0 with no tools stands for a connector that has nothing stored.
 */
export function readConnectorPreferences(access: DeviceAccess, connectorId: string): ConnectorPreferences {
  return records.get(access, connectorId) ?? { revision: 0, tools: [] };
}

export function writeConnectorPreferences(
  access: DeviceAccess,
  connectorId: string,
  preferences: ConnectorPreferences,
  updatedAt: string,
): void {
  // Replaces the whole record, so the caller passes the full tool list and the new revision.
  records.set(access, connectorId, preferences, updatedAt);
}

/**
 * A saved block becomes deny and ask stays ask; any other value, or no entry for the tool, means
 * allow.
 */
export function connectorPreferenceAction({ tools }: ConnectorPreferences, toolName: string): ToolAction {
  const saved = tools.find(({ name }) => name === toolName)?.action;
  return saved === 'block' ? 'deny' : saved === 'ask' ? 'ask' : 'allow';
}

/** Each connector that has stored preferences, with their revision. */
export function connectorPreferenceRevisions(access: DeviceAccess): (readonly [string, number])[] {
  return [...records.keys(access)].map((id) => [id, readConnectorPreferences(access, id).revision]);
}
