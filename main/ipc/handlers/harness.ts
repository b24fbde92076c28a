/*
 * Connects the window to the local engine: its status, recovery and restart, the local chats,
 * relayed operations and the event stream. A status request does not rest on the runtime's phase
 * alone but probes the engine through the same relay that carries the window's operations. Relay
 * calls are answered with an envelope even when they throw, once the request has been parsed.
 * Events pass through the recorder and the product's observer before they reach the window.
 */
import { safeErrorDetails } from '../../contracts/diagnostics/error-details.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { relayRequest, type HarnessServices, type LocalChats } from '../harness-services.ts';
import type { ScopedRecorder } from '../intake/chat-scope.ts';
import { createHarnessEventRecorder } from '../intake/harness-events.ts';
import { createQueuePauseRecorder } from '../intake/queue-pauses.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import { parseGetBootstrapRequest } from '../../contracts/ipc/desktop-requests.ts';
import { ipcFailure } from '../../contracts/ipc/envelope.ts';
import {
  productHarnessRelayResponse,
  ProductHarnessRelayRequestSchema,
  type ProductHarnessRelayRequest,
  type ProductHarnessRelayResponse,
} from '../../contracts/ipc/harness-relay.ts';
import {
  parseListHarnessSessionsRequest,
  parseListHarnessWorkspacesRequest,
  parseLoadHarnessSessionUiStateRequest,
  parseSaveHarnessSessionUiStateRequest,
} from '../../contracts/ipc/harness-requests.ts';
import { ChannelRefusal, type WindowChannels } from './channels.ts';

const PROBE_DEADLINE_MS = 3000;
const NO_CONNECTION = 'The harness connection is not ready.';

interface HarnessObservers {
  readonly recorder: ScopedRecorder;
  /** Whoever in the product follows what agents do. */
  readonly observeEvent: (event: HarnessEvent) => void;
  /** Told after answers that show that the engine holds chats. */
  readonly onChatsRead: () => void;
}

/** How the window reads, repairs and talks to the local agent engine. */
export function serveHarness(
  channels: WindowChannels,
  services: HarnessServices,
  observers: HarnessObservers,
): void {
  // `void` drops whatever the recorder returns, so no handler waits for a diagnostic to be
  // written.
  const record: RecordDiagnostic = (request) => void observers.recorder.record(request);
  serveStatus(channels, services, record);
  serveLocalChats(channels, services.chats);
  serveRelay(channels, services, observers, record);
  followEvents(channels, services, observers);
}

function serveStatus(
  channels: WindowChannels,
  { runtime, relay, isScopeReady, recover, restartEngine, recovery }: HarnessServices,
  record: RecordDiagnostic,
): void {
  /** Asks the engine itself: what the runtime believes may be out of date. */
  const answers = async () => {
    // A thrown error, such as one from the deadline, is recorded and counts as no answer. A
    // response that is not ok also gives false, but without a record.
    try {
      const request = relayRequest('capabilities.get', { includeModelOptions: false });
      return (await relay.invoke(request, deadlineSignal(PROBE_DEADLINE_MS))).ok;
    } catch (error) {
      record({
        level: 'error',
        component: 'harness-relay',
        code: 'readiness.failed',
        attributes: safeErrorDetails(error),
      });
      return false;
    }
  };
  channels.serve(CHANNELS.harnessGetStatus, parseGetBootstrapRequest, async () => {
    // Holds on to the snapshot from before the probe, because its sequence is compared afterwards.
    // In a phase other than 'ready' the snapshot is the answer and the engine is not asked.
    const { snapshot } = runtime;
    if (snapshot.phase !== 'ready') return snapshot;
    if (!isScopeReady()) {
      throw new ChannelRefusal('not-ready', "The selected account's harness is not ready.");
    }
    const reachable = await answers();
    // The runtime or the account may have changed during the wait. With sequence 1 before the
    // probe and 2 after it, the result concerns an earlier state and is discarded, good or bad.
    // This must come before the test of `reachable`, or a failure of the earlier state would be
    // reported against the present one.
    if (runtime.snapshot.sequence !== snapshot.sequence || !isScopeReady()) {
      throw new ChannelRefusal('not-ready', NO_CONNECTION);
    }
    if (!reachable) {
      recovery.reportConnectionFailure();
      throw new ChannelRefusal('not-ready', NO_CONNECTION);
    }
    return runtime.snapshot;
  });

  channels.serve(CHANNELS.harnessRecover, parseGetBootstrapRequest, async () => {
    const component = 'harness-recovery';
    try {
      await recover();
    } catch (error) {
      record({ level: 'error', component, code: 'reconnect.failed', attributes: safeErrorDetails(error) });
      throw new ChannelRefusal('harness-unavailable', 'The local AI harness could not reconnect.');
    }
    // Read again after the wait, so the window gets the state that recovery led to.
    return runtime.snapshot;
  });
  channels.serve(CHANNELS.harnessRestartEngine, parseGetBootstrapRequest, async () => {
    // The cause is replaced by a refusal with a fixed message.
    await restartEngine().catch(() => {
      throw new ChannelRefusal('harness-unavailable', 'The local AI harness could not restart.');
    });
    return runtime.snapshot;
  });

  channels.follow(CHANNELS.harnessStatusChanged, (listener) => runtime.subscribeStatus(listener));
  // A second source for the same channel. The recovery signal is turned into the snapshot of that
  // moment, so the window receives the same kind of value from both.
  channels.follow(CHANNELS.harnessStatusChanged, (listener) =>
    recovery.subscribeRecovered(() => listener(runtime.snapshot)),
  );
}

function serveLocalChats(channels: WindowChannels, chats: LocalChats): void {
  channels.serve(CHANNELS.harnessLocalWorkspaces, parseListHarnessWorkspacesRequest, (request) =>
    chats.listWorkspaces(request),
  );
  channels.serve(CHANNELS.harnessLocalSessions, parseListHarnessSessionsRequest, (request) =>
    chats.listSessions(request),
  );
  channels.serve(CHANNELS.harnessSessionUiStateLoad, parseLoadHarnessSessionUiStateRequest, (request) =>
    chats.loadSessionUiState(request),
  );
  channels.serve(CHANNELS.harnessSessionUiStateSave, parseSaveHarnessSessionUiStateRequest, (request) =>
    chats.saveSessionUiState(request),
  );
}

function serveRelay(
  channels: WindowChannels,
  { relay }: HarnessServices,
  { onChatsRead }: HarnessObservers,
  record: RecordDiagnostic,
): void {
  const relayed = async (request: ProductHarnessRelayRequest): Promise<ProductHarnessRelayResponse> => {
    const { operation, requestId: correlationId } = request;
    const response = await relay.invoke(request);
    // A response that is not ok is recorded and still returned, since the engine did answer. The
    // code 'operation.failed' keeps it apart from 'invoke.failed', which marks a call that threw.
    if (!response.ok) {
      record({
        level: 'error',
        component: 'harness-relay',
        code: 'operation.failed',
        attributes: { operation, correlationId, errorCode: response.error.code },
      });
    } else if (operation === 'sessions.list' || operation === 'capabilities.get') onChatsRead();
    return response;
  };
  channels.handleFreely(CHANNELS.harnessRelayInvoke, async (value, sender) => {
    // Read before the sender is known: every answer carries the id of its request.
    const request = ProductHarnessRelayRequestSchema.parse(value);
    try {
      // Checked inside the try block, so that a refused page also gets a failure with its own
      // request id.
      channels.assertSender(sender);
      // The `await` is needed: without it a rejected call would leave the handler past the catch
      // below.
      return await relayed(request);
    } catch (error) {
      const { operation, requestId: correlationId } = request;
      record({
        level: 'error',
        component: 'harness-relay',
        code: 'invoke.failed',
        attributes: { operation, correlationId, ...safeErrorDetails(error) },
      });
      // The details of the error go to the record only; the window gets this fixed text.
      const failure = ipcFailure('harness-unavailable', 'The private harness host is unavailable.');
      return productHarnessRelayResponse(request, failure);
    }
  });
}

function followEvents(
  channels: WindowChannels,
  { relay, chats }: HarnessServices,
  { recorder, observeEvent }: HarnessObservers,
): void {
  const recordEvent = createHarnessEventRecorder(recorder);
  // Hands the result of `observeQueuePause` to `onClose`, which ties that observation to the life
  // of the channels.
  channels.onClose(chats.observeQueuePause(createQueuePauseRecorder(recorder)));
  channels.follow<HarnessEvent>(CHANNELS.harnessEvent, (listener) =>
    relay.subscribe((event) => {
      // Recording comes before the observer, so an event is on record even if the observer throws.
      recordEvent(event);
      try {
        observeEvent(event);
      } catch {
        // A failing observer must not keep the event from the window.
      }
      listener(event);
    }),
  );
}
