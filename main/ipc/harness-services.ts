import type { HarnessEvent } from '../contracts/harness/events.ts';
import type { Source } from '../contracts/values/listeners.ts';
import type { QueuePauseChange } from './intake/queue-pauses.ts';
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

/** What this computer keeps of the member's chats. */
export interface LocalChats {
  listWorkspaces(request: ReturnType<typeof parseListHarnessWorkspacesRequest>): Promise<unknown>;
  listSessions(request: ReturnType<typeof parseListHarnessSessionsRequest>): Promise<unknown>;
  loadSessionUiState(request: ReturnType<typeof parseLoadHarnessSessionUiStateRequest>): Promise<unknown>;
  saveSessionUiState(request: ReturnType<typeof parseSaveHarnessSessionUiStateRequest>): Promise<unknown>;
  observeTaskHarnessEvent?(event: HarnessEvent): Promise<void>;
  readonly observeQueuePause?: Source<QueuePauseChange>;
}

export interface HarnessServices {
  readonly runtime: HarnessRuntime;
  readonly relay?: HarnessRelay;
  readonly chats?: LocalChats;
  readonly isScopeReady?: () => boolean;
  readonly recover?: () => Promise<unknown>;
  readonly restartEngine?: () => Promise<unknown>;
  readonly recovery?: { reportConnectionFailure(): void; readonly subscribeRecovered: Source<void> };
}

/** Stands for the engine while the runtime has none. */
export const ABSENT_HARNESS: HarnessServices = {
  runtime: {
    snapshot: Object.freeze({
      schemaVersion: 1,
      phase: 'unconfigured',
      sequence: 0,
      enteredAt: new Date().toISOString(),
    }),
    subscribeStatus: () => () => undefined,
  },
};
