/*
 * Reads connectors from the mcp_servers table and changes them through remote procedures, with
 * nothing kept between calls. Commands carry an idempotency key and, except for creation, the
 * revision the caller expects; most answer with the changed connector, whose new revision belongs
 * in the next command. A draft goes through three steps: saving it, checking it, and activating it
 * with the result of that check. Replies are validated before they are returned, so malformed data
 * surfaces as an error here.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { mapMcpServer, type McpServer } from '../mappers/catalogue.ts';
import { MCP_COLUMNS } from '../shared/columns.ts';
import {
  assertPageLimit,
  cursorFrom,
  decodeCursor,
  encodeCursor,
  mapPage,
  type Page,
  type PageRequest,
} from '../shared/paging.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import { asRow, checkedReply, invalidArgument } from '../shared/replies.ts';
import { positiveRevision } from '../shared/row-schemas.ts';
import { asJsonObject, asOptionalHash, invalidRow } from '../shared/row-values.ts';
import { equals, readOne } from '../shared/reads.ts';

/** An organization's accounts of this service stand among the integrations, not among its own connectors. */
const ZENDESK_SERVER_KEY_PATTERN = String.raw`zendesk\_%`;

/** "custom" are the organization's own connectors, "integrations" the catalogue. */
export interface ServerPageRequest extends PageRequest {
  /**
   * Without a scope, shared rows and the organization's own come in one list, and nextPageCount is
   * not set.
   */
  readonly scope?: 'custom' | 'integrations' | undefined;
}

export interface ServerPage extends Page<McpServer> {
  /** How many more rows a page of a scope has seen after its own. */
  readonly nextPageCount?: number;
}

export async function listMcpServers(
  transport: CloudTransport,
  organizationId: string,
  page: ServerPageRequest,
  signal?: AbortSignal,
): Promise<ServerPage> {
  const limit = assertPageLimit(page.limit);
  const after = decodeCursor(page.after);
  const { scope } = page;
  // The backslash makes the underscore literal, since a bare one matches any character in such
  // patterns: "zendesk_eu" matches, "zendeskx1" does not. The same pattern serves both scopes, so
  // a connector left out of one appears in the other.
  const zendesk = (operator: 'ilike' | 'not.ilike') =>
    ({ column: 'server_key', operator, value: ZENDESK_SERVER_KEY_PATTERN }) as const;
  // "custom" reads the organization's rows without the Zendesk accounts. "integrations" also
  // admits shared rows, then keeps those without an organization or with a Zendesk key. The order
  // is newest first with the id to break ties; the cursor must name the same columns and
  // direction, or pages would repeat or skip rows.
  const rows = await transport.select({
    table: 'mcp_servers',
    columns: MCP_COLUMNS,
    filters: [
      { column: 'source_kind', operator: 'in', value: ['api_adapter', 'api_connector', 'remote'] },
      ...(scope === 'custom' ? [zendesk('not.ilike')] : []),
    ],
    anyOf:
      scope === 'integrations'
        ? [{ column: 'organization_id', operator: 'is', value: null }, zendesk('ilike')]
        : undefined,
    organizationScope: { column: 'organization_id', organizationId, includeGlobal: scope !== 'custom' },
    order: [
      { column: 'updated_at', ascending: false },
      { column: 'id', ascending: false },
    ],
    cursor: after && { ...after, column: 'updated_at', idColumn: 'id', ascending: false },
    // Reading on tells whether a next page exists, before it is offered.
    limit: scope ? limit * 2 : limit,
    signal,
  });
  const cursorOf = cursorFrom('updated_at');
  if (!scope) return mapPage('mcp_servers', rows, limit, cursorOf, mapMcpServer);
  // With a limit of 2 and three rows read, two are shown and nextPageCount is 1. As at most twice
  // the limit is read, the count never exceeds one page.
  const own = rows.slice(0, limit);
  // The cursor is taken from the last raw row of the page, not from the mapped items, so a row
  // that cannot be mapped does not shift where the next page starts.
  const last = rows.length > limit ? own.at(-1) : undefined;
  return {
    items: readableEntries('mcp_servers', own, mapMcpServer),
    nextCursor: last ? encodeCursor(cursorOf(last)) : null,
    nextPageCount: rows.length - own.length,
  };
}

function serversOfKind(sourceKind: 'remote' | 'api_connector') {
  return (transport: CloudTransport, organizationId: string, serverId: string, signal?: AbortSignal) => {
    // The kind is part of the filter, so the id of a connector of another kind finds nothing,
    // although it stands in the same table.
    const filters = [
      equals('organization_id', organizationId),
      equals('id', serverId),
      equals('source_kind', sourceKind),
    ];
    const source = { table: 'mcp_servers', columns: MCP_COLUMNS, filters, map: mapMcpServer };
    return readOne(transport, source, signal);
  };
}

export const getCustomMcpServer = serversOfKind('remote');
export const getApiConnector = serversOfKind('api_connector');

export interface ServerCommand {
  readonly serverId: string;
  /**
   * The revision that the caller last saw, so that a change made by someone else in between can be
   * noticed.
   */
  readonly expectedRevision: number;
  /**
   * Keep the same key when retrying a command and take a new one for each new command.
   */
  readonly idempotencyKey: string;
}

const serverCommand = (input: ServerCommand) => ({
  command_idempotency_key: input.idempotencyKey,
  expected_revision: input.expectedRevision,
  target_server_id: input.serverId,
});

async function send(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<McpServer> {
  return mapMcpServer(asRow(await transport.rpc(procedure, input, signal)));
}

interface ServerSettings {
  readonly displayName: string;
  readonly authenticationStrategies: readonly string[];
  readonly riskMetadata: PlainRecord;
}

/**
 * Shared by creation and update, so that both send the settings under the same parameter names.
 */
const serverSettings = (input: ServerSettings) => ({
  target_display_name: input.displayName,
  target_risk_metadata: input.riskMetadata,
  target_supported_authentication_strategies: input.authenticationStrategies,
});

export interface NewServer extends ServerSettings {
  readonly organizationId: string;
  readonly serverKey: string;
  readonly sourceKind: string;
  readonly idempotencyKey: string;
}

export function createMcpServer(transport: CloudTransport, input: NewServer, signal?: AbortSignal) {
  // A new connector has neither id nor revision yet, so serverCommand does not fit and the key is
  // set by hand.
  const server = {
    command_idempotency_key: input.idempotencyKey,
    ...serverSettings(input),
    target_organization_id: input.organizationId,
    target_server_key: input.serverKey,
    target_source_kind: input.sourceKind,
  };
  return send(transport, 'create_mcp_server', server, signal);
}

export type ServerUpdate = ServerCommand & ServerSettings;

export function updateMcpServer(transport: CloudTransport, input: ServerUpdate, signal?: AbortSignal) {
  // All three settings go out each time. A mere rename must still pass the current strategies and
  // risk metadata.
  return send(transport, 'update_mcp_server', { ...serverCommand(input), ...serverSettings(input) }, signal);
}

export interface ConnectorDraft extends ServerCommand {
  readonly sourceDefinition: PlainRecord;
  readonly toolManifest: PlainRecord;
}

export function saveConnectorDraft(transport: CloudTransport, input: ConnectorDraft, signal?: AbortSignal) {
  // Definition and manifest are sent together as one draft; putting them into use is left to
  // activateConnectorDraft.
  const draft = {
    ...serverCommand(input),
    target_source_definition: input.sourceDefinition,
    target_tool_manifest: input.toolManifest,
  };
  return send(transport, 'save_custom_connector_draft', draft, signal);
}

/**
 * Revision and hashes may be null, so a check can report a draft that is not ready along with its
 * diagnostics. Unknown fields are dropped here, unlike in RelocationSchema, which rejects them.
 */
const DraftCheckSchema = z.object({
  serverId: z.string(),
  draftRevision: z.number().nullable(),
  checkedDraftHash: z.string().nullable(),
  checkedManifestHash: z.string().nullable(),
  valid: z.boolean(),
  diagnostics: z.array(z.unknown()),
});

/**
 * Derived from the mapper, so a field added there reaches DraftActivation without a second
 * declaration.
 */
export type ConnectorDraftCheck = ReturnType<typeof mapConnectorDraftCheck>;

export function mapConnectorDraftCheck(reply: unknown) {
  const check = checkedReply(
    DraftCheckSchema,
    asJsonObject(reply, 'Connector draft check'),
    'Connector draft check result is malformed.',
  );
  // The hashes go through asOptionalHash because activation sends them back as proof of what was
  // checked; null stays possible and is refused there.
  return {
    definitionHash: asOptionalHash(check.checkedDraftHash),
    diagnostics: check.diagnostics,
    draftRevision: check.draftRevision,
    manifestHash: asOptionalHash(check.checkedManifestHash),
    serverId: check.serverId,
    valid: check.valid,
  };
}

export async function checkConnectorDraft(
  transport: CloudTransport,
  serverId: string,
  signal?: AbortSignal,
): Promise<ConnectorDraftCheck> {
  const input = { target_server_id: serverId };
  return mapConnectorDraftCheck(await transport.rpc('check_custom_connector_draft', input, signal));
}

export interface DraftActivation extends ServerCommand {
  readonly check: ConnectorDraftCheck;
}

/** Puts into use exactly the draft that was checked. */
export async function activateConnectorDraft(
  transport: CloudTransport,
  input: DraftActivation,
  signal?: AbortSignal,
): Promise<McpServer> {
  const { valid, serverId, draftRevision, definitionHash, manifestHash } = input.check;
  // A check may be valid in form and still lack one of these, and without all three the request
  // could not say which draft is meant.
  const isComplete = draftRevision !== null && definitionHash !== null && manifestHash !== null;
  // Refused before anything is sent. Comparing the ids keeps the check of one connector from
  // activating another.
  if (!valid || serverId !== input.serverId || !isComplete) {
    throw invalidArgument('A valid, matching connector draft check is required for activation.');
  }
  // Two revisions travel here: that of the checked draft and, from serverCommand, that of the
  // connector. With the hashes they tie the request to the content that was checked and not to a
  // draft saved afterwards.
  const activation = {
    checked_draft_hash: definitionHash,
    checked_draft_revision: draftRevision,
    checked_manifest_hash: manifestHash,
    ...serverCommand(input),
  };
  return send(transport, 'activate_custom_connector_draft', activation, signal);
}

export async function deleteCustomConnector(
  transport: CloudTransport,
  input: ServerCommand,
  signal?: AbortSignal,
): Promise<void> {
  // The reply is dropped, as no connector is left to return; a failure shows only as a rejected
  // promise.
  await transport.rpc('delete_custom_connector', serverCommand(input), signal);
}

export interface ServerArchiving extends ServerCommand {
  readonly archived: boolean;
}

export function setConnectorArchived(
  transport: CloudTransport,
  input: ServerArchiving,
  signal?: AbortSignal,
) {
  // Both procedures take the same command, so the flag decides nothing but the name.
  const procedure = input.archived ? 'archive_custom_connector' : 'restore_custom_connector';
  return send(transport, procedure, serverCommand(input), signal);
}

export interface ServerRelocation extends ServerCommand {
  readonly location: string;
}

/**
 * Strict, so an unexpected field makes the whole reply invalid. replayed has to be there although
 * callers do not get it.
 */
const RelocationSchema = z.strictObject({
  id: z.string(),
  executionLocation: z.string(),
  revision: positiveRevision,
  replayed: z.boolean(),
});

/** Moves a connector between the cloud and the members' computers. Its cloud logins do not survive the move. */
export async function setMcpServerExecutionLocation(
  transport: CloudTransport,
  input: ServerRelocation,
  signal?: AbortSignal,
): Promise<{ readonly executionLocation: string; readonly revision: number }> {
  const relocation = { ...serverCommand(input), target_location: input.location };
  const reply = await transport.rpc('set_mcp_server_execution_location', relocation, signal);
  const malformed = 'Execution location change returned invalid data.';
  const { id, executionLocation, revision } = checkedReply(RelocationSchema, reply, malformed);
  // A well-formed reply is not enough: it must name this connector and the place asked for. When
  // "local" was requested, an answer of "gateway" throws, so the caller never records a move that
  // did not happen.
  if (id !== input.serverId || executionLocation !== input.location) invalidRow(malformed);
  return { executionLocation, revision };
}
