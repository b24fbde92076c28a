/*
 * Runs connector tool calls, sending desktop connectors to the local engine and the others to the
 * cloud gateway. `execute` finds the project to charge and then takes one of these paths; the
 * chat's own check runs inside the path, next to the work it guards. `executeCheckTool` is a
 * separate, stricter route without a chat, and `materialize` handles the files of a result
 * obtained elsewhere. The class keeps nothing but its options, so the catalogue, account and
 * preferences are read during each call.
 */
import {
  ConnectorFileFailure,
  connectorFileCallTimeoutMs,
  connectorFileFailureResult,
  connectorSaveFolder,
  sendConnectorLocalFiles,
  withTemporaryDownloadNote,
  type SupabaseConnectorOutgoingFileTransfer,
} from '../../cloud-client/transfers.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';
import type { ManagedDesktopHarnessCatalog, ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import { assertConnectorAccess, type GovernedConnector } from '../../governance/connector-access.ts';
import type { GovernedRemoteMcp } from '../../governance/records.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { materializeConnectorResult } from '../files/result.ts';
import { saveConnectorAttachment } from '../files/save.ts';
import type { ConnectorGateway } from '../gateway/client.ts';
import { connectorExecutionFailure } from '../gateway/failures.ts';
import { executeWithConnectorAuthentication } from '../gateway/operations.ts';
import type { ConnectorAuthentication } from '../gateway/sign-in/authentication.ts';
import { credentialScope, localConnectorBinding, needsChat, type LocalConnectorEngine } from '../local.ts';
import type { LocalConnectorAuthentication } from '../local/credentials/prompts.ts';
import { connectorPreferenceAction, readConnectorPreferences } from '../preferences.ts';
import { prepareAttachments, type AttachmentPorts, type ChatToolCall } from './attachments.ts';

interface ConnectorCallOptions extends AttachmentPorts {
  readonly catalog: Pick<ManagedDesktopHarnessCatalog, 'loadResolvedCatalog'>;
  readonly gateway: ConnectorGateway;
  readonly authentication: ConnectorAuthentication;
  readonly localEngine: Pick<LocalConnectorEngine, 'execute'>;
  readonly localAuthentication: LocalConnectorAuthentication;
  readonly outgoingFiles: Pick<SupabaseConnectorOutgoingFileTransfer, 'upload'>;
  readonly usageProject: (scope: LocalDataScope, sessionId: string) => Promise<string | null>;
  readonly record: RecordDiagnostic;
}

interface Execution {
  readonly scope: LocalDataScope;
  readonly request: ChatToolCall & { readonly arguments: PlainRecord };
  readonly signal: AbortSignal;
  /** The chat's own check of policy and session. */
  readonly authorize: () => Promise<void>;
}

/**
 * `projectId` is undefined both when the chat has no project and when the lookup failed.
 */
type ChargedExecution = Execution & { readonly projectId: string | undefined };

/** The calls of agents and checks, to connectors in the cloud and on this computer alike. */
export class ConnectorCalls {
  readonly #options: ConnectorCallOptions;

  constructor(options: ConnectorCallOptions) {
    this.#options = options;
  }

  /** Makes the member's connection ready. False when that took no sign-in. */
  async authenticate(scope: LocalDataScope, connectorId: string, signal: AbortSignal): Promise<boolean> {
    const { catalog, authentication, localAuthentication } = this.#options;
    // A binding exists only for a connector that runs on this computer. Without one, the gateway's
    // sign-in applies and its answer is returned.
    const local = localConnectorBinding(await catalog.loadResolvedCatalog(scope, signal), connectorId);
    if (!local) return authentication.ensure(scope, connectorId, signal);
    await localAuthentication.ensure(credentialScope(scope), local, signal, 'missing');
    return true;
  }

  async execute(connector: GovernedConnector, execution: Execution): Promise<PlainRecord> {
    const { scope, request, signal } = execution;
    // The project is looked up once, before the paths part, so a repeat after a sign-in is charged
    // to the same one.
    const call = {
      ...execution,
      projectId: (await this.#usageProject(scope, request.sessionId)) ?? undefined,
    };
    // Leaves before the `try`, so errors of local calls reach the caller without being mapped to
    // gateway failures.
    if (connector.type === 'desktop') return this.#executeLocally(call);
    try {
      return await executeWithConnectorAuthentication({
        signal,
        // Runs again from the start after a forced sign-in, so the checks, folders and uploads are
        // all repeated for the second attempt.
        execute: () => this.#executeAtGateway(connector, call),
        authenticate: () => this.#options.authentication.ensure(scope, connector.id, signal, { force: true }),
      });
    } catch (error) {
      // Lets an abort surface as itself; the mapping below would turn it into an execution
      // failure.
      signal.throwIfAborted();
      // A refused file, such as one that doesn't exist, becomes a result that the agent can read.
      // Any other error is thrown.
      if (!(error instanceof ConnectorFileFailure)) throw connectorExecutionFailure(error);
      // Records the failure code and the name of the cause, but neither message.
      emitOperationDiagnostic(this.#options.record, {
        level: 'warning',
        component: 'connector-execution',
        code: 'files.refused',
        attributes: {
          failureCode: error.code,
          cause: error.cause instanceof Error ? error.cause.name : null,
        },
      });
      return connectorFileFailureResult(error);
    }
  }

  /** For the result of a call that the engine made itself. */
  async materialize(
    scope: LocalDataScope,
    connector: GovernedConnector,
    request: ChatToolCall & { readonly result: unknown },
    signal: AbortSignal,
  ): Promise<PlainRecord> {
    // Further resources are read through a gateway route, which `routeOf` takes from a remote
    // connector.
    if (connector.type !== 'remote') throw new Error('Connector is unavailable.');
    const context = await prepareAttachments(this.#options, scope, request, signal);
    return materializeConnectorResult(fieldsOf(request.result), context, (uri) =>
      this.#options.gateway.read(scope, { ...routeOf(connector), uri, signal, authorize: context.authorize }),
    );
  }

  /** For checks and scripts, which nobody watches: no prompt, no files, and no write that needs an approval. */
  async executeCheckTool(
    scope: LocalDataScope,
    { connectorId, toolName }: Pick<ChatToolCall, 'connectorId' | 'toolName'>,
    input: PlainRecord,
    signal: AbortSignal,
  ): Promise<PlainRecord> {
    const { localData, gateway, localEngine } = this.#options;
    const catalog = await this.#options.catalog.loadResolvedCatalog(scope, signal);
    const connector = assertConnectorAccess(catalog, connectorId, toolName);
    // Read after the catalogue has loaded, since the account can change during that wait.
    const { access } = localData;
    if (!access || !scopesEqual(access.scope, scope)) throw new CapabilityFailure('session_expired');
    const blocked =
      connectorPreferenceAction(readConnectorPreferences(access, connectorId), toolName) === 'deny';
    // A tool that isn't listed, or has another risk than `read`, counts as a write and is refused
    // where writes need approval.
    const reads = connector.tools.some(({ name, risk }) => name === toolName && risk === 'read');
    if (blocked) throw new CapabilityFailure('connector_tool_disabled');
    if (connector.writesNeedApproval && !reads) throw new CapabilityFailure('connector_tool_policy_denied');
    if (connector.type === 'desktop') {
      const local = localCall(catalog, scope, connectorId, toolName);
      // There is no session here from which to build `saveFile` and `materialize`, so a tool that
      // needs them can't run.
      if (needsChat(local, toolName)) throw new CapabilityFailure('connector_tool_denied');
      return localEngine.execute({ ...local, arguments: input, signal, isUnattended: true });
    }
    try {
      // Passes no `attachments` and has no sign-in retry around it, so rejected credentials end
      // the check with a failure.
      return await gateway.call(scope, { ...routeOf(connector), toolName, arguments: input, signal });
    } catch (error) {
      signal.throwIfAborted();
      throw connectorExecutionFailure(error);
    }
  }

  async #executeAtGateway(connector: GovernedRemoteMcp, call: ChargedExecution): Promise<PlainRecord> {
    const { gateway, outgoingFiles } = this.#options;
    const { scope, request, signal, authorize, projectId } = call;
    const { toolName } = request;
    // Comes before folders are prepared or local files uploaded, so a refused call leaves neither
    // behind.
    await authorize();
    const context = await prepareAttachments(this.#options, scope, request, signal);
    // Takes the folder out of the arguments: `{ id: 'a', save_to_folder: root }` is sent as `{ id:
    // 'a' }`, and `saving.folder` keeps the path. Without a hosted adapter `saving` is false and
    // the arguments stay as they are.
    const saving = connector.hostedAdapter && (await connectorSaveFolder(toolName, request.arguments));
    const input = saving?.arguments ?? request.arguments;
    // Works on `input`, from which the save folder is already gone. The uploads must finish before
    // the gateway call, whose arguments then name each file by reference instead of by local path.
    const sent =
      connector.hostedAdapter &&
      (await sendConnectorLocalFiles({
        toolName,
        arguments: input,
        temporary: context,
        authorize: context.authorize,
        // Listens to the signal that the transfer hands in, not directly to the call's own.
        upload: (file, stopped) =>
          outgoingFiles.upload({
            organizationId: scope.organizationId,
            serverId: connector.id,
            file,
            signal: stopped,
          }),
        signal,
      }));
    // The order of the spreads matters: the timeout for a call with files has to follow `routeOf`,
    // whose `timeoutMs` it replaces.
    const result = await gateway.call(scope, {
      ...routeOf(connector),
      ...(sent && { timeoutMs: connectorFileCallTimeoutMs(connector.requestTimeoutMs, sent.totalBytes) }),
      toolName,
      arguments: sent?.arguments ?? input,
      attachments: { ...context, folder: saving?.folder },
      projectId,
      signal,
      // The chat's check runs first, then the comparison with the baseline; a rejection from
      // either one refuses.
      authorize: () => authorize().then(context.authorize),
    });
    // An undefined folder means that a saving tool ran without a named one, so the note tells the
    // agent that its files are in the chat's temporary folder. Other results pass unchanged.
    return saving && saving.folder === undefined ? withTemporaryDownloadNote(result) : result;
  }

  async #executeLocally({
    scope,
    request,
    signal,
    authorize,
    projectId,
  }: ChargedExecution): Promise<PlainRecord> {
    const { catalog, localEngine, localAuthentication } = this.#options;
    const resolved = await catalog.loadResolvedCatalog(scope, signal);
    // An unknown connector or tool fails here, before credentials are asked for.
    const local = localCall(resolved, scope, request.connectorId, request.toolName);
    return localAuthentication.executeWithLocalCredentials(local.scope, local, signal, async () => {
      // Stays inside the callback because obtaining credentials can take time; a check made before
      // that could be out of date when the tool starts.
      await authorize();
      const call = { ...local, arguments: request.arguments, projectId, signal };
      // Other tools skip `prepareAttachments`, and so need neither a bound chat nor its folders.
      if (!needsChat(local, request.toolName)) return localEngine.execute(call);
      const context = await prepareAttachments(this.#options, scope, request, signal);
      return localEngine.execute({
        ...call,
        // Both callbacks use the same `context`, so all files of the call are held to one
        // baseline.
        saveFile: (bytes, name, mimeType) => saveConnectorAttachment(context, bytes, name, mimeType),
        materialize: (result, readResource) => materializeConnectorResult(result, context, readResource),
      });
    });
  }

  /** A call goes ahead uncharged rather than not at all. */
  #usageProject(scope: LocalDataScope, sessionId: string): Promise<string | null> {
    // A rejection becomes null, the same value as a chat without a project; the diagnostic is what
    // tells the two apart.
    return this.#options.usageProject(scope, sessionId).catch((error: unknown) => {
      emitOperationDiagnostic(this.#options.record, {
        level: 'error',
        component: 'connector-execution',
        code: 'usage-attribution.unavailable',
        attributes: { attribution: 'project', ...operationFailure(error) },
      });
      return null;
    });
  }
}

/**
 * Renames the connector's fields to those that the gateway's `call` and `read` take.
 */
function routeOf({ gatewayRouteId: route, requestTimeoutMs: timeoutMs }: GovernedRemoteMcp) {
  return { route, timeoutMs };
}

function localCall(
  catalog: ResolvedHarnessCatalog,
  scope: LocalDataScope,
  connectorId: string,
  toolName: string,
) {
  const binding = localConnectorBinding(catalog, connectorId);
  // The two failures stay distinct: no binding for the connector, or a binding whose toolset lacks
  // the tool.
  if (!binding) throw new CapabilityFailure('connector_not_configured');
  const tool = binding.toolset.tools.find(({ name }) => name === toolName);
  if (!tool) throw new CapabilityFailure('resource_not_found');
  const managedConfigurationRevision = catalog.effectiveConfiguration.revision;
  // `scope` is now the credential scope, not the account scope passed in, and `#executeLocally`
  // uses it to find the credentials.
  return { ...binding, tool, scope: credentialScope(scope), managedConfigurationRevision };
}
