/*
 * Gathers the engine's state, the relay to it and the locally kept chats into one bundle of
 * interfaces, and builds the requests that the relay takes. The relay works both ways: a request
 * goes in with an optional abort signal and is answered by a promise, while the engine's events
 * come back through a subscription.
 */
import { randomUUID } from 'node:crypto';
import { DESKTOP_IPC_SCHEMA_VERSION } from '../contracts/ipc/envelope.ts';
import type { HarnessEvent } from '../contracts/harness/events.ts';
import type { Source } from '../contracts/values/listeners.ts';
import type { QueuePauseChange } from '../harness-state/application.ts';
import type { HarnessRuntimeSnapshot } from '../contracts/ipc/harness-runtime.ts';
import type {
  ProductHarnessRelayRequest,
  ProductHarnessRelayResponse,
} from '../contracts/ipc/harness-relay.ts';
import type {
  parseListHarnessSessionsRequest,
  parseListHarnessWorkspacesRequest,
  parseLoadHarnessSessionUiStateRequest,
  parseSaveHarnessSessionUiStateRequest,
} from '../contracts/ipc/harness-requests.ts';

/** The agent engine's life. */
interface HarnessRuntime {
  readonly snapshot: HarnessRuntimeSnapshot;
  /** Tells the current snapshot at once, then every new one. */
  readonly subscribeStatus: Source<HarnessRuntimeSnapshot>;
}

/** The road to the engine of the selected account. */
export interface HarnessRelay {
  invoke(request: ProductHarnessRelayRequest, signal?: AbortSignal): Promise<ProductHarnessRelayResponse>;
  readonly subscribe: Source<HarnessEvent>;
}

/**
 * Each call draws a new random id, so two requests with the same operation and payload stay
 * distinct. The payload is not checked here; the caller must pass one that fits the operation.
 */
export function relayRequest(
  operation: ProductHarnessRelayRequest['operation'],
  payload: unknown,
): ProductHarnessRelayRequest {
  return { schemaVersion: DESKTOP_IPC_SCHEMA_VERSION, requestId: randomUUID(), operation, payload };
}

/** What this computer keeps of the member's chats. */
export interface LocalChats {
  /**
   * The request types of these methods come from the parsers' results, so a change in a parser
   * shows up here at compile time.
   */
  listWorkspaces(request: ReturnType<typeof parseListHarnessWorkspacesRequest>): Promise<unknown>;
  listSessions(request: ReturnType<typeof parseListHarnessSessionsRequest>): Promise<unknown>;
  loadSessionUiState(request: ReturnType<typeof parseLoadHarnessSessionUiStateRequest>): Promise<unknown>;
  saveSessionUiState(request: ReturnType<typeof parseSaveHarnessSessionUiStateRequest>): Promise<unknown>;
  readonly observeQueuePause: Source<QueuePauseChange>;
}

export interface HarnessServices {
  readonly runtime: HarnessRuntime;
  readonly relay: HarnessRelay;
  readonly chats: LocalChats;
  /**
   * A function rather than a value, so readiness is asked at the moment of use and not fixed when
   * the bundle is built.
   */
  readonly isScopeReady: () => boolean;
  readonly recover: () => Promise<unknown>;
  readonly restartEngine: () => Promise<unknown>;
  readonly recovery: { reportConnectionFailure(): void; readonly subscribeRecovered: Source<void> };
}
