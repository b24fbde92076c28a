/*
 * Carries the page's harness operations over one relay channel and hands the engine's events to
 * listeners. A call passes through the request parser of its row in the relay table, goes out in
 * an envelope with an id of its own, and comes back through the response schema and the answer
 * parser of the same row. What fails on the way becomes a failure result, which #fail reports to
 * diagnostics and puts into fixed words. Events take another path: the listeners share one hearing
 * of the event channel, which lasts only while someone listens.
 */
import { safeErrorDetails } from '../main/contracts/diagnostics/error-details.ts';
import { ListenerSet } from '../main/contracts/values/listeners.ts';
import type { HarnessEvent } from '../main/contracts/harness/events.ts';
import { DESKTOP_IPC_CHANNELS, HARNESS_FAILURE_DIAGNOSTIC_CHANNEL } from '../main/contracts/ipc/channels.ts';
import {
  DESKTOP_IPC_SCHEMA_VERSION,
  ipcFailure,
  ipcSuccess,
  type IpcFailure,
  type IpcResult,
} from '../main/contracts/ipc/envelope.ts';
import {
  harnessFailure,
  mapDesktopErrorCode,
  type RelayedHarnessCode,
} from '../main/contracts/ipc/harness-failures.ts';
import {
  HARNESS_RELAY_OPERATIONS,
  type HarnessRelayOperation,
  type HarnessRelayOperations,
  type ProductHarnessRelayOperation,
} from '../main/contracts/ipc/harness-relay-operations.ts';
import {
  ProductHarnessRelayRequestSchema,
  ProductHarnessRelayResponseSchema,
  type ProductHarnessRelayResponse,
} from '../main/contracts/ipc/harness-relay.ts';
import { parseHarnessEvent } from '../main/contracts/ipc/harness-requests.ts';
import { HarnessFailureDiagnosticSchema } from '../main/contracts/ipc/window-reports.ts';
import { obstacleIn } from '../main/contracts/product/local-obstacles.ts';
import type { Messaging } from './ipc.ts';

export type HarnessRequest<Name extends ProductHarnessRelayOperation> = ReturnType<
  HarnessRelayOperations[Name]['request']
>;
export type HarnessAnswer<Name extends ProductHarnessRelayOperation> = ReturnType<
  HarnessRelayOperations[Name]['answer']
>;

/** A failure that came through the relay. Whoever inspects it finds what the engine itself would have thrown. */
class RelayedOpenCodeHarnessError extends Error {
  override readonly name = 'OpenCodeHarnessError';
  readonly code: RelayedHarnessCode;

  constructor({ code, message }: IpcFailure['error']) {
    super(message);
    // #fail picks the fixed sentence by this mapped code, not by the message.
    this.code = mapDesktopErrorCode(code);
  }
}

/** The page's way to the agent engine: one call of the relay for each operation, and the engine's events. */
export class ProductWindowHarnessClient {
  readonly #messaging: Messaging;
  readonly #listeners = new ListenerSet<HarnessEvent>();
  /**
   * Null while nobody listens; otherwise the function that ends the shared hearing.
   */
  #endHearing: (() => void) | null = null;

  constructor(messaging: Messaging) {
    this.#messaging = messaging;
  }

  async invoke<Name extends ProductHarnessRelayOperation>(
    operation: Name,
    request: HarnessRequest<Name>,
  ): Promise<IpcResult<HarnessAnswer<Name>>> {
    // The cast rests on #relay, which has put a successful value through the answer parser of this
    // same operation.
    return (await this.#invoke(operation, request)) as IpcResult<HarnessAnswer<Name>>;
  }

  /** Every event is checked once, however many listen. */
  subscribe(listener: (event: HarnessEvent) => void): () => void {
    const remove = this.#listeners.add(listener);
    // Only the first listener opens the channel. For a second one the field is already set, so the
    // right side is not evaluated and no event is handed out twice.
    this.#endHearing ??= this.#messaging.hear(DESKTOP_IPC_CHANNELS.harnessEvent, (value) => {
      let event: HarnessEvent;
      try {
        event = parseHarnessEvent(value);
      } catch {
        // A malformed event is dropped and the hearing goes on.
        return;
      }
      this.#listeners.notify(event);
    });
    return () => {
      remove();
      // Of two listeners, the first to leave brings the size to 1 and the channel stays open; the
      // second brings it to 0 and closes it. The null lets a later subscribe open it again.
      if (this.#listeners.size > 0) return;
      this.#endHearing?.();
      this.#endHearing = null;
    };
  }

  async #invoke(operation: ProductHarnessRelayOperation, request: unknown): Promise<IpcResult<unknown>> {
    const row: HarnessRelayOperation = HARNESS_RELAY_OPERATIONS[operation];
    let payload: unknown;
    try {
      payload = row.request(request);
    } catch {
      const what = operation.startsWith('providers.') ? 'provider account' : 'harness';
      return ipcFailure('invalid-request', `The ${what} request was invalid.`);
    }
    const answer = await this.#relay(operation, payload);
    // Approvals are a product's matter: their failures have their own words.
    if (answer.ok || operation === 'approvals.list') return answer;
    // Only a repeatable row is sent again, only after a rotated runtime, and only once. The second
    // attempt reuses the payload parsed above.
    if (!row.repeatable || answer.error.code !== 'runtime-rotated') return this.#fail(answer);
    const second = await this.#relay(operation, payload);
    if (second.ok) return second;
    // Two rotations in a row end as prompt_not_admitted, without passing through #fail and its
    // report.
    return second.error.code === 'runtime-rotated'
      ? harnessFailure('prompt_not_admitted')
      : this.#fail(second);
  }

  async #relay(operation: ProductHarnessRelayOperation, payload: unknown): Promise<IpcResult<unknown>> {
    // Each attempt has its own id, so an answer to the first cannot pass for one to the second.
    const requestId = crypto.randomUUID();
    let response: ProductHarnessRelayResponse;
    try {
      // A request that the schema refuses, a rejected ask and a malformed response all end in the
      // same catch.
      const request = ProductHarnessRelayRequestSchema.parse({
        schemaVersion: DESKTOP_IPC_SCHEMA_VERSION,
        requestId,
        operation,
        payload,
      });
      response = ProductHarnessRelayResponseSchema.parse(
        await this.#messaging.ask(DESKTOP_IPC_CHANNELS.harnessRelayInvoke, request),
      );
    } catch {
      return ipcFailure('invalid-response', 'The private harness host returned an invalid response.');
    }
    if (response.requestId !== requestId) {
      return ipcFailure('invalid-response', 'The private harness response did not match its request.');
    }
    if (!response.ok) return ipcFailure(response.error.code, response.error.message);
    try {
      // The response schema has checked the envelope; this row's parser checks the value inside
      // it.
      return ipcSuccess(HARNESS_RELAY_OPERATIONS[operation].answer(response.value));
    } catch {
      return ipcFailure('invalid-response', 'The private harness returned invalid data.');
    }
  }

  /** The page reads a fixed sentence; what else the relay said goes to the diagnostics. */
  #fail({ error }: IpcFailure): IpcFailure {
    // Built for its mapped code and for the report, never thrown.
    const failure = new RelayedOpenCodeHarnessError(error);
    this.#report(failure);
    const known = harnessFailure(failure.code);
    // A full disk, say, is named, since only the member can do something about it.
    return obstacleIn(error.message) ? ipcFailure(known.error.code, error.message) : known;
  }

  #report(failure: Error): void {
    try {
      const report = HarnessFailureDiagnosticSchema.parse({
        source: 'bridge',
        operation: 'mapHarnessFailure',
        details: safeErrorDetails(failure),
      });
      // Not awaited, so the page's answer does not wait for diagnostics. The try covers what
      // throws at once, this catch a promise that rejects later.
      this.#messaging.ask(HARNESS_FAILURE_DIAGNOSTIC_CHANNEL, report).catch(() => undefined);
    } catch {
      // A failure that cannot be told is not worth another one.
    }
  }
}
