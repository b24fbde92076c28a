/*
 * Checks a stored tool manifest of unknown shape and turns it into typed tools. The manifest as a
 * whole is checked first, then each entry, and finally whether its id and name are unique.
 */
import { ToolIconNameSchema } from '../../contracts/chat/tool-display.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../../contracts/values/records.ts';
import { OpenCodeIdentifierSchema } from '../records/fields.ts';
import { MAX_MCP_TOOLS } from '../records/servers.ts';
import { fail } from './errors.ts';
import type { ManifestTool, ToolManifest } from './types.ts';

/**
 * Two vocabularies map onto one scale, so medium and write both give write. An unknown word finds
 * nothing, and the tool then has no risk field.
 */
const RISKS: ReadonlyMap<unknown, NonNullable<ManifestTool['risk']>> = new Map([
  ['read', 'read'],
  ['low', 'read'],
  ['write', 'write'],
  ['medium', 'write'],
  ['destructive', 'destructive'],
  ['high', 'destructive'],
]);

/** With `onRejected` a malformed or ambiguous entry is skipped; without, it fails the whole manifest. */
export function parseToolManifest(manifest: unknown, onRejected?: (index: number) => void): ToolManifest {
  // Anything but a plain record is read as an empty one and fails the next check for want of a
  // tools array.
  const { tools: entries, exposure }: PlainRecord = isPlainRecord(manifest) ? manifest : {};
  if (!Array.isArray(entries) || entries.length > MAX_MCP_TOOLS) fail('catalog_resource_invalid');
  // The only exposure that may be stated is all, and only beside an empty tool list.
  if (exposure !== undefined && (exposure !== 'all' || entries.length > 0)) fail('catalog_resource_invalid');

  // Uniqueness is counted over the raw records. Two entries named search are both refused, not
  // just the second, and a malformed entry can make a valid one ambiguous.
  const records = entries.filter(isPlainRecord);
  const ids = Map.groupBy(records, (entry) => entry['id']);
  const names = Map.groupBy(records, (entry) => entry['name']);
  const tools = entries.flatMap((entry: unknown, index) => {
    const tool = isPlainRecord(entry) ? manifestTool(entry, onRejected !== undefined) : null;
    if (tool && ids.get(tool.id)?.length === 1 && names.get(tool.name)?.length === 1) return [tool];
    if (!onRejected) fail('catalog_resource_invalid');
    onRejected(index);
    return [];
  });
  return { exposure: exposure === 'all' ? 'all' : 'listed', tools };
}

function manifestTool(entry: PlainRecord, versioned: boolean): ManifestTool | null {
  const { id, description, inputSchema, contractVersion: version } = entry;
  const name = OpenCodeIdentifierSchema.safeParse(entry['name']).data;
  if (!isUuid(id) || name === undefined) return null;
  const icon = ToolIconNameSchema.safeParse(entry['icon']).data;
  const risk = RISKS.get(entry['risk']);
  // A version that is present but out of range, such as -2, becomes 0; an absent one is left out.
  // Either way it is reported only when the caller gave onRejected.
  const contractVersion = isWholeNumberWithin(version, 1, Number.MAX_SAFE_INTEGER) ? version : 0;
  return {
    ...(versioned && version !== undefined && { contractVersion }),
    ...(icon && { icon }),
    ...(isPlainRecord(inputSchema) && inputSchema['type'] === 'object' && { inputSchema }),
    id,
    name,
    ...(risk && { risk }),
    description: typeof description === 'string' ? description.slice(0, 4096) : '',
  };
}
