/*
 * Lets an administrator store one login that all members of an organization share, after proving
 * that it works. shareableConnector loads the active definition and lists the reads that can serve
 * as a test; the caller picks one and passes it back with the typed login. testAndSaveSharedLogin
 * then notes the current revision, loads the definition afresh, runs the chosen read and saves
 * against that revision. The order matters, because a change made in between has to surface as a
 * conflict.
 */
import { randomUUID } from 'node:crypto';
import type { ApiConnectorDefinition } from '../../../contracts/connectors/definition-shape.ts';
import { parseApiConnectorDefinition } from '../../../contracts/connectors/definition.ts';
import { MAXIMUM_SHARED_LOGIN_READS } from '../../../contracts/ipc/connector-setup.ts';
import type {
  LocalConnectorSharedLoginClient,
  LocalConnectorsRepository,
} from '../../../repositories/local-connectors.ts';
import type { ManagedPolicyRepository } from '../../../repositories/managed-policy.ts';
import { API_CONNECTOR_STRATEGIES, compileApiTool } from '../../api/compile.ts';
import { odataQuerySource, QUERY_TOOL } from '../../api/odata/query-tools.ts';
import type { LocalConnectorSession } from '../network/sessions.ts';
import { cloudFailure, fail } from './failures.ts';
import { TEST_ROWS, testRead, typedLogin, type SharedLoginInput } from './service.ts';

export interface SharedLoginCloud {
  readonly policy: Pick<ManagedPolicyRepository, 'loadRuntimeCatalog'>;
  readonly connectors: Pick<LocalConnectorsRepository, 'getSharedLogin'>;
  readonly logins: Pick<LocalConnectorSharedLoginClient, 'save'>;
}

interface Target {
  readonly organizationId: string;
  readonly serverId: string;
}

/** A way to test a login. */
interface Read {
  readonly tool: string;
  /**
   * The data set to name in a call of the query tool, or null for a list tool, which takes no such
   * argument.
   */
  readonly dataSet: string | null;
}

/**
 * These three cloud codes mean that the stored state has moved on, so they share one failure that
 * differs from a plain failed save.
 */
const saveFailure = cloudFailure('shared_login_save_failed', {
  stale_revision: 'shared_login_conflict',
  conflict: 'shared_login_conflict',
  failed_precondition: 'shared_login_conflict',
});

/**
 * Query reads come first, so when the list exceeds the maximum it is the list tools at the end
 * that are cut.
 */
function sharedLoginReads(definition: ApiConnectorDefinition): Read[] {
  const queries = (odataQuerySource(definition)?.dataSets ?? []).map((dataSet) => ({
    tool: QUERY_TOOL,
    dataSet,
  }));
  // Keeps tools that read, return no file and accept a call with nothing but a row limit; one with
  // another required argument could not be tested automatically. The query tool is left out
  // because it is already listed once per data set.
  const lists = definition.tools
    .filter(({ name, output, readOnly }) => readOnly && !output && name !== QUERY_TOOL)
    .filter((tool) => compileApiTool(tool).input.safeParse({ top: TEST_ROWS }).success)
    .map(({ name }) => ({ tool: name, dataSet: null }));
  return [...queries, ...lists].slice(0, MAXIMUM_SHARED_LOGIN_READS);
}

export async function shareableConnector({ policy }: SharedLoginCloud, target: Target, signal: AbortSignal) {
  const catalog = await policy
    .loadRuntimeCatalog(target.organizationId, signal)
    .catch(cloudFailure('shared_login_load_failed'));
  // A missing catalogue and an unknown id both give undefined here, and the next line refuses them
  // like a connector of another kind.
  const server = catalog?.localMcpServers.find(({ id }) => id === target.serverId);
  if (server?.sourceKind !== 'api_connector') fail('shared_login_unsupported');
  const definition =
    parseApiConnectorDefinition(server.activeSourceDefinition).data ?? fail('shared_login_unsupported');
  const login = definition.authentication.kind;
  const reads = sharedLoginReads(definition);
  // Without a read there would be no way to prove the login before saving it.
  if (login === 'none' || login === 'oauth' || reads.length === 0) fail('shared_login_unsupported');
  return { name: server.displayName, login, reads, definition };
}

/** Stores a login for all members, once a read with it has worked. Nothing of it stays on this computer. */
export async function testAndSaveSharedLogin(
  cloud: SharedLoginCloud,
  session: LocalConnectorSession,
  { login, read, ...target }: Target & { readonly login: SharedLoginInput; readonly read: Read },
  signal: AbortSignal,
): Promise<number> {
  // Before the definition: if somebody changes the address meanwhile, the save is refused as stale.
  const { revision } = await cloud.connectors
    .getSharedLogin(target.serverId, signal)
    .catch(cloudFailure('shared_login_load_failed', { not_found: 'shared_login_unsupported' }));
  const { definition, reads, ...connector } = await shareableConnector(cloud, target, signal);
  // The choice was made from an earlier list, so tool and data set must both still match. For a
  // list tool this compares null with null.
  const isOffered = reads.some(({ tool, dataSet }) => tool === read.tool && dataSet === read.dataSet);
  if (login.kind !== connector.login || !isOffered) fail('shared_login_conflict');

  // A failed read throws here, so the save below is not reached.
  const { rows } = await testRead({
    session,
    definition,
    toolName: read.tool,
    arguments: { top: TEST_ROWS, ...(read.dataSet !== null && { dataSet: read.dataSet }) },
    login: typedLogin(definition.authentication, login),
    signal,
  });
  // The target carries the organization and server ids. The revision is the one fetched before the
  // definition, not a newer one.
  const change = {
    ...target,
    expectedRevision: revision,
    idempotencyKey: randomUUID(),
    authenticationStrategy: API_CONNECTOR_STRATEGIES[login.kind],
    secret: login.kind === 'api_key' ? { kind: login.kind, value: login.token } : login,
  };
  await cloud.logins.save(change, signal).catch(saveFailure);
  return rows;
}
