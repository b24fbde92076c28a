/*
 * Reads the transport's event stream in one loop and sorts events into a lane for each chat, where
 * they are normalized and pushed to the publisher. A connection event instead flushes pending
 * output and starts history recovery, which queues its work in the same lanes. start and stop
 * control the loop through an abort controller, which stays set until the stopped run has fully
 * closed.
 */
import { OpenCodeHarnessError } from '../../../contracts/harness/failures.ts';
import type { TransportEvent } from '../../engine-transport.ts';
import type { AdapterContext } from '../context.ts';
import { QueuedTokenRun, SessionEventQueue } from './lanes.ts';
import { eventSessionId, normalizeEvent } from './normalize.ts';
import { recoverHistory } from './recovery.ts';

/** Reads the engine's event stream while anyone listens. A stream that ends or fails is given up for good. */
export class EventPump {
  readonly #context: AdapterContext;
  #running: AbortController | undefined;
  #failed = false;

  constructor(context: AdapterContext) {
    this.#context = context;
  }

  start(): void {
    if (this.#running || this.#failed) return;
    this.#running = new AbortController();
    void this.#run(this.#running.signal);
  }

  stop(): void {
    this.#running?.abort();
    this.#context.events.dropPending();
  }

  /**
   * The check holds while the run current at this call goes on. If none was running, it holds
   * until one starts.
   */
  lifetime(): () => boolean {
    const running = this.#running;
    return () => this.#running === running && !running?.signal.aborted;
  }

  async #run(signal: AbortSignal): Promise<void> {
    const { events, report } = this.#context;
    try {
      await this.#read(signal);
      // A stream that simply ends counts as a failure. After stop, this lands in the catch too,
      // but the aborted signal keeps #failed false.
      throw new OpenCodeHarnessError('harness_unavailable');
    } catch (error) {
      this.#failed = !signal.aborted;
      if (this.#failed) {
        report('pumpEvents', error);
        events.flush();
      }
    }
    // Must be cleared before start, which returns at once while a run is set.
    this.#running = undefined;
    // Somebody subscribed after the last listener had left and before the stream closed.
    if (events.listeners.size > 0) this.start();
  }

  async #read(signal: AbortSignal): Promise<void> {
    const context = this.#context;
    const lanes = new SessionEventQueue(signal, (sessionId) => context.events.invalidate(sessionId));
    const handle = async (event: TransportEvent) => {
      try {
        const events = await normalizeEvent(context, event);
        if (!signal.aborted) context.events.push(events);
      } catch (error) {
        if (!signal.aborted) context.report('normalizeEvent', error);
        // Thrown again so that the lane notices the loss and reports a gap.
        throw error;
      }
    };
    for await (const event of context.transport.events(signal)) {
      if (signal.aborted) return;
      if (event.type === 'stream.connected') {
        context.accounting.reconnect();
        context.events.flush();
        // Not awaited, since the loop must keep reading while recovery runs.
        recoverHistory(context, lanes, signal).catch(() => undefined);
      } else {
        const work =
          event.type === 'message.delta' ? new QueuedTokenRun(event, handle) : { run: () => handle(event) };
        lanes.enqueue(eventSessionId(event), work);
      }
    }
  }
}
