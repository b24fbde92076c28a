/*
 * Reads and changes an organization's connector accounts through a CloudTransport passed to each
 * function, so the module holds no state of its own. Reads combine a table of deployed connections
 * with a table of drafts, and a third table tells which revision of a draft was deployed last. A
 * draft whose revision differs from that one still waits for deployment and can take the place of
 * the deployed row in an answer. Changes go through remote procedures and carry an idempotency
 * key.
 */
import { z } from 'zod';
import type { CloudTransport, SelectRequest } from '../../cloud/transport.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { mapIntegrationConnection, type IntegrationConnection } from '../mappers/catalogue.ts';
import { CONNECTION_COLUMNS } from '../shared/columns.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { equals, selectByIds } from '../shared/reads.ts';
import { asRow, checkedReply } from '../shared/replies.ts';
import { asJsonObject, asOptionalHash } from '../shared/row-values.ts';

const DRAFTS = 'integration_connection_drafts';
const DEPLOYED = 'integration_connections';

/** A draft waits for the organization's next deployment. */
export type DeployableConnection = IntegrationConnection & {
  readonly deploymentStatus: 'draft' | 'deployed';
};

/** Which revision of each draft was deployed last. */
async function deployedRevisions(
  transport: CloudTransport,
  organizationId: string,
  draftIds: readonly unknown[],
  signal?: AbortSignal,
): Promise<ReadonlyMap<unknown, unknown>> {
  const source = {
    table: 'integration_connection_draft_bases',
    columns: ['id', 'deployed_revision'],
    filters: [equals('organization_id', organizationId)],
    signal,
  };
  const bases = await selectByIds(transport, source, 'id', draftIds.map(String));
  // A draft without a base row gets no entry, so get() gives undefined for it, and has() tells
  // that case apart from a revision that merely differs.
  return new Map(bases.map((row) => [row['id'], row['deployed_revision']]));
}

/** The account that the organization itself has for a connector; members' own accounts never count. */
export async function getAdminConnection(
  transport: CloudTransport,
  organizationId: string,
  serverId: string,
  signal?: AbortSignal,
): Promise<DeployableConnection | null> {
  // The owner filter keeps members' own accounts out; organization_id alone says only which
  // organization a row falls under.
  const owned = [
    equals('organization_id', organizationId),
    equals('mcp_server_id', serverId),
    equals('owner_organization_id', organizationId),
  ];
  // Asks for a single row, so the order passed in decides which one wins. An empty reply leaves
  // the row undefined, which both uses below test for.
  const newest = async (request: Pick<SelectRequest, 'table' | 'filters' | 'order'>) => {
    const [row] = await transport.select({ ...request, columns: CONNECTION_COLUMNS, limit: 1, signal });
    return row;
  };
  // The id breaks ties between rows created at the same instant, so repeated reads pick the same
  // one.
  const byCreation = [
    { column: 'created_at', ascending: false },
    { column: 'id', ascending: false },
  ];
  // "revoked" is the last status, so a fresh setup comes before a removal that waits for deployment.
  const draftOrder = [{ column: 'status', ascending: true }, ...byCreation];
  const draft = await newest({ table: DRAFTS, filters: owned, order: draftOrder });
  if (draft) {
    const deployed = await deployedRevisions(transport, organizationId, [draft['id']], signal);
    // A draft that was never deployed compares its revision with undefined and is returned as
    // waiting. With a deployed revision of 3, a draft at revision 4 is returned too, while one at
    // revision 3 has nothing left to deploy and the search goes on below.
    if (deployed.get(draft['id']) !== draft['revision']) return mapDraft(draft);
  }
  // Reached when there is no draft or the chosen one is already deployed. A row in another status
  // than these three is passed over, and without a match the answer is null.
  const connection = await newest({
    table: DEPLOYED,
    filters: [
      ...owned,
      { column: 'owner_user_id', operator: 'is', value: null },
      { column: 'status', operator: 'in', value: ['ready', 'disconnected', 'error'] },
    ],
    order: byCreation,
  });
  return connection ? { ...mapIntegrationConnection(connection), deploymentStatus: 'deployed' } : null;
}

/**
 * Drafts are read with the same columns as deployed connections, so one mapper serves both tables.
 */
function mapDraft(row: PlainRecord): DeployableConnection {
  return { ...mapIntegrationConnection(row), deploymentStatus: 'draft' };
}

/** The removals that wait for deployment; until then the connections themselves stay in use. */
export async function getPendingDisconnects(
  transport: CloudTransport,
  organizationId: string,
  connectionIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly DeployableConnection[]> {
  const source = {
    table: DRAFTS,
    columns: CONNECTION_COLUMNS,
    filters: [equals('organization_id', organizationId), equals('status', 'revoked')],
    signal,
  };
  // A draft shares its id with the connection it became, which is why connection ids can be looked
  // up among the drafts.
  const drafts = await selectByIds(transport, source, 'id', connectionIds);
  const ids = drafts.map((row) => row['id']);
  const deployed = await deployedRevisions(transport, organizationId, ids, signal);
  // A revoked draft without a base row is left out, because no deployed connection is waiting to
  // end. With a deployed revision of 2, a revoked draft at revision 3 is kept; at revision 2 the
  // removal itself has been deployed, so it is dropped.
  return drafts
    .filter((row) => deployed.has(row['id']) && deployed.get(row['id']) !== row['revision'])
    .map(mapDraft);
}

export async function listConnections(
  transport: CloudTransport,
  organizationId: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<IntegrationConnection | DeployableConnection>> {
  const { items, nextCursor } = await readPage(
    transport,
    {
      table: DEPLOYED,
      columns: CONNECTION_COLUMNS,
      filters: [equals('organization_id', organizationId)],
      orderColumn: 'updated_at',
      map: mapIntegrationConnection,
    },
    page,
    signal,
  );
  // Removals are looked up for the ids of this page alone. Paging is finished by then, so the
  // order, the page size and the cursor come from the deployed rows.
  const ids = items.map(({ id }) => id);
  const pending = await getPendingDisconnects(transport, organizationId, ids, signal);
  const removals = new Map(pending.map((draft) => [draft.id, draft]));
  return { items: items.map((connection) => removals.get(connection.id) ?? connection), nextCursor };
}

export interface NewConnection {
  readonly organizationId: string;
  readonly serverId: string;
  readonly authenticationStrategy: string;
  readonly externalAccountLabel?: string | null;
  /**
   * The union ties the user id to the mode: a user connection must name its user, and a shared one
   * has no place for it.
   */
  readonly owner:
    | { readonly mode: 'shared_connection' }
    | { readonly mode: 'user_connection'; readonly userId: string };
  readonly scopes: readonly string[];
  readonly idempotencyKey: string;
}

export async function createConnection(
  transport: CloudTransport,
  { owner, ...input }: NewConnection,
  signal?: AbortSignal,
): Promise<IntegrationConnection> {
  // A missing label and the user id of a shared connection go out as null rather than undefined,
  // which JSON would leave out.
  const connection = {
    command_idempotency_key: input.idempotencyKey,
    target_authentication_strategy: input.authenticationStrategy,
    target_external_account_label: input.externalAccountLabel ?? null,
    target_organization_id: input.organizationId,
    target_owner_mode: owner.mode,
    target_owner_user_id: owner.mode === 'user_connection' ? owner.userId : null,
    target_scopes: input.scopes,
    target_server_id: input.serverId,
  };
  const reply = await transport.rpc('create_integration_connection', connection, signal);
  return mapIntegrationConnection(asRow(reply));
}

/**
 * Builds the two commands that end a connection, which differ in their procedure alone. The caller
 * passes the revision it last saw, so that the procedure can compare it with the stored one.
 */
function endingBy(procedure: string) {
  return async (
    transport: CloudTransport,
    connectionId: string,
    expectedRevision: number,
    idempotencyKey: string,
    signal?: AbortSignal,
  ): Promise<IntegrationConnection> => {
    const command = {
      command_idempotency_key: idempotencyKey,
      expected_revision: expectedRevision,
      target_connection_id: connectionId,
    };
    return mapIntegrationConnection(asRow(await transport.rpc(procedure, command, signal)));
  };
}

export const disconnect = endingBy('disconnect_integration_connection');
export const revoke = endingBy('revoke_integration_connection');

/**
 * A discardable setup must come with its hash, because discardSetup has to send one. A reply with
 * discardable true and a null hash is refused; with discardable false the null passes.
 */
const DiscardStateSchema = z
  .object({ discardable: z.boolean(), setupHash: z.string().nullable() })
  .refine(({ discardable, setupHash }) => !discardable || setupHash !== null);

export interface SetupDiscardState {
  readonly discardable: boolean;
  readonly setupHash: string | null;
}

/**
 * The reply must first be a JSON object and then fit the schema, which checks the hash just for
 * being text or null; asOptionalHash takes it from there.
 */
export function mapConnectorSetupDiscardState(reply: unknown): SetupDiscardState {
  const label = 'Connector setup discard state';
  const state = checkedReply(DiscardStateSchema, asJsonObject(reply, label), `${label} is malformed.`);
  return { discardable: state.discardable, setupHash: asOptionalHash(state.setupHash) };
}

export async function getSetupDiscardState(
  transport: CloudTransport,
  organizationId: string,
  serverId: string,
  signal?: AbortSignal,
): Promise<SetupDiscardState> {
  const input = { target_organization_id: organizationId, target_server_id: serverId };
  return mapConnectorSetupDiscardState(
    await transport.rpc('get_connector_setup_discard_state', input, signal),
  );
}

export interface SetupDiscard {
  readonly organizationId: string;
  readonly serverId: string;
  /**
   * The setupHash that getSetupDiscardState returned, sent back to say which state of the setup
   * the caller means to discard.
   */
  readonly expectedSetupHash: string;
  readonly idempotencyKey: string;
}

/** Removes a setup that was never deployed. */
export async function discardSetup(
  transport: CloudTransport,
  input: SetupDiscard,
  signal?: AbortSignal,
): Promise<void> {
  const command = {
    command_idempotency_key: input.idempotencyKey,
    expected_setup_hash: input.expectedSetupHash,
    target_organization_id: input.organizationId,
    target_server_id: input.serverId,
  };
  // The reply is not looked at: a call that does not throw counts as done.
  await transport.rpc('discard_connector_setup', command, signal);
}
