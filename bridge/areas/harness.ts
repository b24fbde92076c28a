/*
 * Builds three groups of methods for the agent engine. Operations of the engine go through the
 * client, which is also where its events are subscribed to. The engine's status, recovery and
 * restart go through `ask` and `hear` with one snapshot parser. Lists and interface state kept on
 * this computer go by channels of their own and do not use the client.
 */
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../main/contracts/ipc/channels.ts';
import type { IpcResult } from '../../main/contracts/ipc/envelope.ts';
import { harnessField, parseNull } from '../../main/contracts/ipc/fields.ts';
import {
  HARNESS_RELAY_OPERATIONS,
  PRODUCT_HARNESS_RELAY_OPERATIONS,
  type ProductHarnessRelayOperation,
} from '../../main/contracts/ipc/harness-relay-operations.ts';
import type {
  parseListHarnessSessionsRequest,
  parseListHarnessWorkspacesRequest,
  parseLoadHarnessSessionUiStateRequest,
  parseSaveHarnessSessionUiStateRequest,
} from '../../main/contracts/ipc/harness-requests.ts';
import { parseHarnessRuntimeSnapshot } from '../../main/contracts/ipc/harness-runtime.ts';
import type { parseProviderOAuthOpenAuthorizationRequest } from '../../main/contracts/ipc/model-providers.ts';
import { HarnessSessionUiStateSchema } from '../../main/contracts/harness/ui-state.ts';
import type { HarnessAnswer, HarnessRequest, ProductWindowHarnessClient } from '../harness-client.ts';
import { invokeAndValidate, type DesktopCalls, type FieldsOf, type Messaging } from '../ipc.ts';

/** One method for each operation of the agent engine, by its name. */
type HarnessMethods = {
  /**
   * Ties each name to its own request and answer, so a caller cannot send one operation's request
   * under another's name.
   */
  readonly [Name in ProductHarnessRelayOperation]: (
    request: HarnessRequest<Name>,
  ) => Promise<IpcResult<HarnessAnswer<Name>>>;
};

/**
 * Makes the methods from the list of operations, so a name added there gets its method without a
 * change here. Object.fromEntries loses the link between a name and its types; the cast restores
 * it, and `never` lets one function stand for every request type.
 */
export function harnessMethods(client: ProductWindowHarnessClient): HarnessMethods {
  return Object.fromEntries(
    PRODUCT_HARNESS_RELAY_OPERATIONS.map((name) => [name, (request: never) => client.invoke(name, request)]),
  ) as HarnessMethods;
}

/** The engine's life, and what it tells of its chats. */
export function engineMethods(client: ProductWindowHarnessClient, { ask, hear }: DesktopCalls) {
  const method = (channel: string) => () => ask(channel, parseHarnessRuntimeSnapshot);
  // `subscribe` is bound because it is handed out as a bare function and would otherwise lose its
  // `this`.
  return {
    getStatus: method(CHANNELS.harnessGetStatus),
    recover: method(CHANNELS.harnessRecover),
    restart: method(CHANNELS.harnessRestartEngine),
    onStatusChanged: hear(CHANNELS.harnessStatusChanged, parseHarnessRuntimeSnapshot),
    onEvent: client.subscribe.bind(client),
    openProviderAuthorization: (request: FieldsOf<typeof parseProviderOAuthOpenAuthorizationRequest>) =>
      ask(CHANNELS.providerOAuthOpenAuthorization, parseNull, request),
  };
}

/**
 * Parses the answers of both loading and saving, so a save must answer with a state of the same
 * shape as a load.
 */
const parseUiState = harnessField(HarnessSessionUiStateSchema);

/** What this computer keeps of the member's chats; it answers also while the engine is away. */
export function localChatMethods(messaging: Messaging) {
  // Requests of the engine's contract carry their version themselves.
  const ask = <Value>(channel: string, request: object, parse: (value: unknown) => Value) =>
    invokeAndValidate(messaging, channel, request, parse);
  return {
    // Uses the answer parser of the engine's own operation 'workspaces.list', as listSessions does
    // with 'sessions.list', so a local answer is held to the same contract as one from the engine.
    listWorkspaces: (request: ReturnType<typeof parseListHarnessWorkspacesRequest>) =>
      ask(CHANNELS.harnessLocalWorkspaces, request, HARNESS_RELAY_OPERATIONS['workspaces.list'].answer),
    listSessions: (request: ReturnType<typeof parseListHarnessSessionsRequest>) =>
      ask(CHANNELS.harnessLocalSessions, request, HARNESS_RELAY_OPERATIONS['sessions.list'].answer),
    loadUiState: (request: ReturnType<typeof parseLoadHarnessSessionUiStateRequest>) =>
      ask(CHANNELS.harnessSessionUiStateLoad, request, parseUiState),
    saveUiState: (request: ReturnType<typeof parseSaveHarnessSessionUiStateRequest>) =>
      ask(CHANNELS.harnessSessionUiStateSave, request, parseUiState),
  };
}
