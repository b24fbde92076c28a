/*
 * Builds the adapter and the provider sign-in client for one engine generation from that engine's
 * bootstrap. The state ports, the transport and the stores that outlive a generation are joined
 * here, and their failures and timings are turned into diagnostic records. Each failure observer
 * holds the generation it was made for and reads the current one only when something fails, so a
 * record shows both. State calls are tracked in the pending operations given to the constructor,
 * which lets a shutdown wait for them.
 */
import { safeErrorDetails } from '../../contracts/diagnostics/error-details.ts';
import type { DiagnosticRequest, RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { elapsedMilliseconds, recordPerformance } from '../../contracts/diagnostics/performance.ts';
import type { FailureObserver } from '../../contracts/harness/failures.ts';
import { HarnessSessionIdSchema } from '../../contracts/harness/identifiers.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { OpenCodeHarnessAdapter } from '../../harness/adapter.ts';
import type { OpenCodeTransport } from '../../harness/engine-transport.ts';
import type { HarnessStatePorts, OpenCodeHarnessAdapterOptions } from '../../harness/ports.ts';
import { createOpenCodeProviderAuthClient, createOpenCodeSdkTransport } from '../../harness/transport.ts';
import type { PendingOperations } from '../../support/pending-operations.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import type { HarnessBootstrap } from '../client/bootstrap.ts';
import type { EngineRuntime } from '../client/client.ts';
import type { DesktopPrivateHarnessApplication } from '../private/application.ts';
import { createMainHarnessApplicationInvoker } from '../private/invoker.ts';
import { createPrivateHarnessApplicationPorts } from '../private/ports.ts';
import { ProductWindowHarnessRelayError } from './failures.ts';

/** One generation's engine, as the chats that run elsewhere need it. */
export interface EngineChats {
  readonly organizationId: string;
  /**
   * All optional methods of the transport are required here, so a chat that runs elsewhere can
   * call them without checking.
   */
  readonly transport: Required<OpenCodeTransport>;
  readonly workingDirectory: (sessionId: string) => Promise<string>;
  /** True for the chat of an agent task. */
  readonly unattended: (sessionId: string) => Promise<boolean>;
}

export interface FacadeSources {
  readonly runtime: EngineRuntime;
  readonly application: DesktopPrivateHarnessApplication;
  /** What outlives a generation: grants, open questions, tool labels and token counts. */
  readonly storesOf: (
    organizationId: string,
  ) => Pick<
    OpenCodeHarnessAdapterOptions,
    'persistentApprovals' | 'pendingQuestions' | 'toolDisplayHistory' | 'accountingStore'
  >;
  /** Returns the transport that also serves the chats on the member's own plan. */
  readonly withPlanChats: (engine: EngineChats) => OpenCodeTransport;
  readonly record: RecordDiagnostic;
}

/** The engine's own word that a run failed, as opposed to a call to it. */
const TERMINAL_OPERATIONS = ['session.error', 'message.error'];

/** Builds the harness of one engine generation, bound to that generation. */
export class FacadeFactory {
  /** Each event stream listens here for the word to connect anew. */
  readonly reconnects = new ListenerSet<void>();
  readonly #sources: FacadeSources;
  readonly #work: PendingOperations;
  readonly #isClosing: () => boolean;

  constructor(sources: FacadeSources, work: PendingOperations, isClosing: () => boolean) {
    this.#sources = sources;
    this.#work = work;
    this.#isClosing = isClosing;
  }

  /**
   * Each call builds a new set of ports bound to the given generation, whether or not that is
   * still the running one.
   */
  ports(generation: number) {
    const { application, runtime } = this.#sources;
    const invoke = createMainHarnessApplicationInvoker({
      application,
      // This is a function because the runtime moves on while ownerGeneration stays fixed, so the
      // two can differ at a later call. Ports made for generation 4 still name 4 as owner when the
      // runtime is at 5.
      currentGeneration: () => runtime.generation,
      ownerGeneration: generation,
      onFailure: this.#observer(generation, 'state'),
    });
    // Tracking happens around the invoker, so every state call made through these ports counts as
    // pending work until it settles.
    return createPrivateHarnessApplicationPorts((channel, request) =>
      this.#work.track(invoke(channel, request)),
    );
  }

  facade(bootstrap: HarnessBootstrap): OpenCodeHarnessAdapter {
    const { generation, organizationId, cliVersion: cli, sdkVersion: sdk } = bootstrap;
    const ports = this.ports(generation);
    const onTransportFailure = this.#observer(generation, 'transport');
    // Until the list is there, a tool is shown under a general name.
    ports.prepare(organizationId).catch(() => undefined);
    // The adapter does not get this transport directly. It goes into withPlanChats below, and what
    // that returns is what the adapter talks through.
    const transport = createOpenCodeSdkTransport({
      ...engineConnection(bootstrap),
      // The listener set belongs to the factory, not to this facade, so one notify reaches the
      // streams of every facade that is still subscribed.
      subscribeEventReconnect: (listener) => this.reconnects.add(listener),
      onFailure: onTransportFailure,
      // The stage becomes part of the operation name: a failure at stage "x" is recorded as
      // "prompt.x".
      onPromptFailure: (stage, error) => onTransportFailure(`prompt.${stage}`, error),
      // failedStage is taken out of the timing because the rest must be numbers, apart from the
      // outcome. Without a failed stage the third argument is undefined and adds nothing to the
      // record.
      onPromptTiming: ({ failedStage: stage, ...timing }) =>
        this.#recordTiming('prompt.send', timing, stage && { stage }),
    });
    // The order of the spreads counts: where a store and a state port share a name, the store that
    // outlives the generation wins.
    return new OpenCodeHarnessAdapter({
      ...ports.state,
      ...this.#sources.storesOf(organizationId),
      organizationId,
      versions: { cli, sdk },
      transport: this.#sources.withPlanChats({ organizationId, transport, ...chatPlaces(ports.state) }),
      // The generation is passed along with the proposal, so a recovered binding is tied to the
      // engine that proposed it.
      recoverBinding: (proposal) => ports.recoverNativeBinding(proposal, generation),
      onFailure: this.#observer(generation, 'adapter'),
      onCreateSessionTiming: (timing) => this.#recordTiming('chat.create', timing),
      onApprovalDiagnostic: (event) =>
        this.#record({
          level: 'info',
          component: 'harness-permission',
          code: `approval.${event.phase}`,
          attributes: { ...event },
        }),
    });
  }

  providerAuthClient(bootstrap: HarnessBootstrap) {
    const onFailure = this.#observer(bootstrap.generation, 'provider');
    return createOpenCodeProviderAuthClient({ ...engineConnection(bootstrap), onFailure });
  }

  /** Each record says whether the engine that failed is still the one that runs. */
  #observer(connectionGeneration: number, source: string): FailureObserver {
    const { runtime } = this.#sources;
    // Read once, when the observer is made, to keep the sidecar generation the connection began
    // with. Reading it at failure time would make it equal to currentSidecarGeneration below and
    // hide a restart.
    const connectionSidecarGeneration = runtime.diagnostics.sidecarGeneration;
    return (operation, error) =>
      this.#record({
        level: 'error',
        component: `harness-${source}`,
        code: 'request.failed',
        coalesce: true,
        attributes: {
          operation,
          connectionGeneration,
          connectionSidecarGeneration,
          currentGeneration: runtime.generation,
          currentSidecarGeneration: runtime.diagnostics.sidecarGeneration,
          phase: runtime.snapshot.phase,
          closing: this.#isClosing(),
          ...(TERMINAL_OPERATIONS.includes(operation) && { terminalReason: 'native-terminal-error' }),
          ...safeErrorDetails(error),
        },
      });
  }

  /**
   * Flattens a timing into one performance record. For example { totalMs, outcome: 'ok', createMs
   * } gives the attributes durationms, createms and reason 'ok'. Every field besides totalMs and
   * outcome is taken for a duration, so a new field that is not a number must be split off by the
   * caller first.
   */
  #recordTiming(
    code: string,
    { totalMs, outcome, ...stages }: { readonly totalMs: number; readonly outcome: string },
    more?: { readonly stage: string },
  ): void {
    const durationms = elapsedMilliseconds(0, totalMs);
    const durations = Object.entries<number>(stages).map(([name, ms]) => [
      name.toLowerCase(),
      elapsedMilliseconds(0, ms),
    ]);
    const attributes = { durationms, ...Object.fromEntries(durations), reason: outcome, ...more };
    recordPerformance({ record: (event) => this.#record(event) }, code, durationms, attributes);
  }

  #record(event: DiagnosticRequest): void {
    emitOperationDiagnostic(this.#sources.record, event);
  }
}

/**
 * Answers for a chat from its stored binding, which is read anew on each call. The id is parsed
 * first, so a malformed one rejects before any lookup.
 */
function chatPlaces({ bindings, workspaceResolver }: HarnessStatePorts) {
  const bindingOf = (sessionId: string) => bindings.get(HarnessSessionIdSchema.parse(sessionId));
  return {
    // A chat without a binding counts as attended, whereas workingDirectory refuses it with
    // not-ready.
    unattended: async (sessionId: string) => Boolean((await bindingOf(sessionId))?.taskId),
    async workingDirectory(chatId: string) {
      const binding = await bindingOf(chatId);
      if (!binding) throw new ProductWindowHarnessRelayError('not-ready');
      // Only these four fields of the binding are handed to the resolver.
      const { sessionId, organizationId, taskId, workspaceHandleId } = binding;
      return (await workspaceResolver.resolve({ sessionId, organizationId, taskId, workspaceHandleId }))
        .directory;
    },
  };
}

function engineConnection({ endpoint, authorizationHeader }: HarnessBootstrap) {
  return { baseUrl: endpoint, authorizationHeader };
}
