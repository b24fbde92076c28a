/*
 * Turns requests into numbered events, keeps the newest in memory and hands them to a sink and to
 * listeners. On its way to the sink an event may be folded into a summary or held back as a
 * repeat; memory and listeners still get it at once. Both helpers write through the same guarded
 * method as the recorder, so late events count sink failures too. Time is noticed only when
 * something is recorded, so flushCoalesced has to run at shutdown or held events never reach the
 * sink.
 */
import { randomUUID } from 'node:crypto';
import { sanitizeAttributes } from '../../contracts/diagnostics/attributes.ts';
import type {
  DiagnosticAttributes,
  DiagnosticEvent,
  DiagnosticRequest,
} from '../../contracts/diagnostics/events.ts';
import { failureSignature } from '../../contracts/diagnostics/failure-signature.ts';
import { normalizeCode } from '../../contracts/diagnostics/identifiers.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import { systemClock, timestamp, type Clock } from '../../support/clock.ts';
import { RepeatedFailures } from './repeated-failures.ts';
import { EventSummaries } from './summaries.ts';

const FAILURE_CAPACITY = 100;
const NAVIGATION_CAPACITY = 12;
const NAVIGATION_CONTEXT = 8;

/**
 * The latest event with its signature, together with how often and since when it has been seen.
 */
interface FailureRecord extends DiagnosticEvent {
  readonly occurrences: number;
  readonly firstSeenAt: string;
}

export interface SupportHistory {
  readonly runId: string;
  readonly startedAt: string;
  /**
   * Counts all events of the run, so it can exceed what is still kept in memory.
   */
  readonly totalEvents: number;
  readonly recentEventCapacity: number;
  readonly failureCapacity: number;
  readonly sinkFailures: number;
  readonly failures: readonly FailureRecord[];
  readonly navigation: readonly DiagnosticEvent[];
}

interface DiagnosticRecorderOptions {
  readonly capacity: number;
  readonly now?: Clock;
  readonly sink?: (event: DiagnosticEvent) => void;
}

/** Numbers, cleans, keeps and passes on what the subsystems report. It has no timers and every table is bounded. */
export class DiagnosticRecorder {
  readonly runId: string = randomUUID();
  readonly startedAt: string;
  readonly #capacity: number;
  readonly #now: Clock;
  readonly #sink: (event: DiagnosticEvent) => void;
  readonly #listeners = new ListenerSet<DiagnosticEvent>();
  readonly #failures = new RecentMap<FailureRecord>(FAILURE_CAPACITY);
  readonly #repeats: RepeatedFailures;
  readonly #summaries: EventSummaries;
  #recent: DiagnosticEvent[] = [];
  #navigation: DiagnosticEvent[] = [];
  #sequence = 0;
  #sinkFailures = 0;

  constructor(options: DiagnosticRecorderOptions) {
    // This also refuses NaN, Infinity and fractions, which would upset the length check and the
    // slicing.
    if (!Number.isSafeInteger(options.capacity) || options.capacity < 1) {
      throw new Error('Diagnostic capacity must be a positive safe integer');
    }
    this.#capacity = options.capacity;
    this.#now = options.now ?? systemClock;
    this.#sink = options.sink ?? (() => undefined);
    this.#repeats = new RepeatedFailures((event) => this.#write(event));
    this.#summaries = new EventSummaries((event) => this.#write(event));
    this.startedAt = timestamp(this.#now);
  }

  record(request: DiagnosticRequest): DiagnosticEvent {
    // One reading of the clock serves all steps, so the event's time and the two helpers' windows
    // agree.
    const now = this.#now();
    const quiet = request.level === 'debug' || request.level === 'info';
    let event = this.#describe(request, now);
    let write = true;
    // Summaries take precedence over coalescing, but only for debug and info. A warning that asks
    // for both is coalesced, so it is not buried in a quarter-hourly line.
    if (request.summarize && quiet) {
      this.#summaries.add(event, request.summarize, now);
      write = false;
    } else if (request.coalesce) {
      // The event is replaced by the one that carries the count, so memory, the failure table and
      // the listeners see it as well.
      ({ event, write } = this.#repeats.add(event, now));
    }
    if (event.component === 'navigation') {
      this.#navigation = [...this.#navigation, event].slice(-NAVIGATION_CAPACITY);
    }
    // Raised after the event has taken its number: the first event is 0, and the value then equals
    // the number of events recorded.
    this.#sequence += 1;
    this.#recent.push(event);
    if (this.#recent.length > this.#capacity) this.#recent.shift();
    if (!quiet) this.#countFailure(event);
    // Stands in for a timer: any event, of whatever kind, closes the summaries that are due. They
    // reach the sink before the current event.
    this.#summaries.close(now);
    if (write) this.#write(event);
    this.#listeners.notify(event);
    return event;
  }

  /** For an orderly shutdown: what was held back reaches the sink. */
  flushCoalesced(): void {
    this.#repeats.flush();
    this.#summaries.flush();
  }

  /** The newest events, oldest first. */
  snapshot(limit: number = this.#capacity): readonly DiagnosticEvent[] {
    if (!Number.isSafeInteger(limit) || limit < 0) {
      throw new Error('Diagnostic snapshot limit must be a non-negative safe integer');
    }
    // Zero needs its own case, because slice(-0) would return the whole list.
    return limit === 0 ? [] : this.#recent.slice(-limit);
  }

  supportHistory(): SupportHistory {
    return {
      runId: this.runId,
      startedAt: this.startedAt,
      totalEvents: this.#sequence,
      recentEventCapacity: this.#capacity,
      failureCapacity: FAILURE_CAPACITY,
      sinkFailures: this.#sinkFailures,
      failures: this.#failures.values(),
      navigation: [...this.#navigation],
    };
  }

  subscribe(listener: (event: DiagnosticEvent) => void): () => void {
    return this.#listeners.add(listener);
  }

  #describe(request: DiagnosticRequest, now: number): DiagnosticEvent {
    const context = this.#navigationContext(request);
    // The request's own attributes come last and win over a navigation step of the same name. With
    // neither, the event has no attributes at all.
    const attributes = request.attributes || context ? { ...context, ...request.attributes } : undefined;
    return {
      runId: this.runId,
      sequence: this.#sequence,
      recordedAt: new Date(now).toISOString(),
      level: request.level,
      component: normalizeCode(request.component, 'desktop'),
      code: normalizeCode(request.code, 'unknown'),
      ...(attributes && { attributes: sanitizeAttributes(attributes) }),
    };
  }

  /** A failing window is hard to understand without the way that led there. */
  #navigationContext({ component, level }: DiagnosticRequest): DiagnosticAttributes | undefined {
    if (level !== 'error' && level !== 'warning') return undefined;
    if (component !== 'renderer' && component !== 'product-window') return undefined;
    if (this.#navigation.length === 0) return undefined;
    // Up to 8 of the 12 kept steps are used, and navigation0 is the oldest of them.
    const steps = this.#navigation.slice(-NAVIGATION_CONTEXT);
    return Object.fromEntries(
      steps.map(({ recordedAt, sequence, code, attributes }, index) => [
        `navigation${index}`,
        [recordedAt, sequence, code, attributes?.['view'] ?? 'unknown'].join(' '),
      ]),
    );
  }

  #countFailure(event: DiagnosticEvent): void {
    const signature = failureSignature(event);
    const known = this.#failures.get(signature);
    // The newest event replaces the stored one while the first time is carried over. A signature
    // that has dropped out of the table starts again at 1.
    this.#failures.touch(signature, {
      ...event,
      occurrences: (known?.occurrences ?? 0) + 1,
      firstSeenAt: known?.firstSeenAt ?? event.recordedAt,
    });
  }

  #write(event: DiagnosticEvent): void {
    try {
      this.#sink(event);
    } catch {
      // A failing sink must not break the code that reports, so the error is only counted;
      // recording it would lead back to the same sink.
      this.#sinkFailures += 1;
    }
  }
}
