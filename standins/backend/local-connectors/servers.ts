/*
 * Holds the life of a connector from draft to active and decides which active ones a member may
 * use. A draft is saved beside the active version, which stays in use until activateDraft checks
 * the draft, extends the organization's policy and moves the draft columns over. permittedServers
 * then reads both the row and the policy, so a connector has to be active and granted to reach a
 * member.
 */
import { z } from 'zod';
import { parseApiConnectorDefinition } from '../../../main/contracts/connectors/definition.ts';
import type { PlainRecord } from '../../../main/contracts/values/records.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { refuse } from '../http/errors.ts';
import { effectiveConfiguration, policyRecord, publishPolicy } from '../policy/grants.ts';
import type { RowOf } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';

export type Server = RowOf<'mcp_servers'>;

/**
 * Names just the fields used here, and at least one tool is required. The other fields of a tool
 * stay in the stored manifest, because the parsed copy is not what gets saved.
 */
const ManifestSchema = z.object({ tools: z.array(z.object({ id: z.uuid(), name: z.string() })).min(1) });

/** The active connectors that run on members' computers, as far as the policy lets this member use them. */
export function permittedServers(store: RowStore, organizationId: string, userId: string): Server[] {
  const record = policyRecord(store, organizationId, userId);
  const isMember = store.find('organization_members', `${organizationId}:${userId}`)?.status === 'active';
  // Without a policy record or an active membership the list is empty, so no connector passes the
  // filter below.
  const permitted = record && isMember ? effectiveConfiguration(record).permissions.mcpServerIds : [];
  return store
    .list('mcp_servers', { organization_id: organizationId, execution_location: 'local', status: 'active' })
    .filter(({ id }) => permitted.includes(id));
}

export function saveDraft(
  store: RowStore,
  server: Server,
  definition: PlainRecord,
  manifest: PlainRecord,
): Server {
  // Counts on from the draft, or else from the active revision. With revision 2 active, the first
  // draft is 3 and saving again makes 4; a connector that never had either starts at 1.
  return store.save('mcp_servers', {
    id: server.id,
    draft_revision: (server.draft_revision ?? server.active_revision ?? 0) + 1,
    draft_source_definition: definition,
    draft_tool_manifest: manifest,
    draft_definition_hash: sha256(JSON.stringify(definition)),
    draft_manifest_hash: sha256(JSON.stringify(manifest)),
  });
}

export function draftProblems(server: Server): string[] {
  const manifest = ManifestSchema.safeParse(server.draft_tool_manifest).data;
  if (!manifest) return ['manifest_invalid'];
  // The definition is checked further just for API connectors; for other kinds a valid manifest is
  // enough.
  if (server.source_kind !== 'api_connector') return [];
  const { data, error } = parseApiConnectorDefinition(server.draft_source_definition);
  if (!data) return error.issues.map(({ message }) => message);
  const isDefined = ({ name }: { name: string }) => data.tools.some((tool) => tool.name === name);
  // Each manifest tool must have a definition of the same name. Tools that are defined but not in
  // the manifest are allowed.
  return manifest.tools.every(isDefined) ? [] : ['manifest_tool_unknown'];
}

/** There are no screens for the policy here, so an activated connector is granted to every member at once. */
export function activateDraft(store: RowStore, server: Server): Server {
  // Checked again here because the seed and the connectors page come without a separate check.
  if (draftProblems(server).length > 0) throw refuse.state('draft_invalid');
  const { id, organization_id: organizationId } = server;
  const [record] = store.list('managed_configurations', { organization_id: organizationId });
  if (record) {
    const { mcpServerIds, mcpToolIds } = effectiveConfiguration(record).permissions;
    const toolIds = ManifestSchema.parse(server.draft_tool_manifest).tools.map((tool) => tool.id);
    // The ids granted so far are sent along with the new ones, and the sets keep an id from
    // appearing twice when a connector is activated again.
    publishPolicy(store, organizationId, {
      mcpServerIds: [...new Set([...mcpServerIds, id])],
      mcpToolIds: [...new Set([...mcpToolIds, ...toolIds])],
    });
  }
  // Clearing the draft marks the connector as having nothing to activate. The next saveDraft then
  // counts on from active_revision.
  return store.save('mcp_servers', {
    id,
    status: 'active',
    active_revision: server.draft_revision,
    active_source_definition: server.draft_source_definition,
    active_tool_manifest: server.draft_tool_manifest,
    active_definition_hash: server.draft_definition_hash,
    active_manifest_hash: server.draft_manifest_hash,
    draft_revision: null,
    draft_source_definition: null,
    draft_tool_manifest: null,
    draft_definition_hash: null,
    draft_manifest_hash: null,
  });
}
