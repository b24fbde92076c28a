/*
 * Folds events that differ only in unnamed attributes into one summary with a count, the first and
 * last time and the longest duration. A summary leaves the table when its window is over, at a
 * flush or when it is pushed out by newer kinds, and is written each time. Nothing here runs on
 * its own: the owner has to call close regularly, as the recorder does with each event.
 */
import type { DiagnosticAttributes, DiagnosticEvent } from '../../contracts/diagnostics/events.ts';
import { normalizeCode } from '../../contracts/diagnostics/identifiers.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';

const CAPACITY = 100;
/**
 * With the four attributes that describe may add, a summary has at most 30.
 */
const MAX_NAMES = 26;
const DIAGNOSTIC_SUMMARY_WINDOW_MS = 900_000;

interface Summary {
  readonly attributes: DiagnosticAttributes;
  readonly firstSeenAt: string;
  readonly openedAt: number;
  readonly last: DiagnosticEvent;
  readonly count: number;
  readonly longestMs: number | null;
}

/** Everyday events, told as one line for each kind and quarter of an hour. */
export class EventSummaries {
  readonly #write: (event: DiagnosticEvent) => void;
  readonly #summaries = new RecentMap<Summary>(CAPACITY);

  constructor(write: (event: DiagnosticEvent) => void) {
    this.#write = write;
  }

  add(event: DiagnosticEvent, names: readonly string[], now: number): void {
    const attributes = Object.fromEntries(
      names.slice(0, MAX_NAMES).map((name) => {
        const normalized = normalizeCode(name, 'attribute');
        // A missing attribute becomes null, so events without it form a group of their own.
        return [normalized, event.attributes?.[normalized] ?? null];
      }),
    );
    // Level and attribute values are part of the key, so a debug and an info event with the same
    // code are counted apart.
    const signature = JSON.stringify([event.component, event.code, event.level, attributes]);
    const known = this.#summaries.get(signature);
    // The opening time stays that of the first event, so later ones do not extend the window.
    const dropped = this.#summaries.touch(signature, {
      attributes,
      firstSeenAt: known?.firstSeenAt ?? event.recordedAt,
      openedAt: known?.openedAt ?? now,
      last: event,
      count: Math.min((known?.count ?? 0) + 1, Number.MAX_SAFE_INTEGER),
      longestMs: longer(known?.longestMs ?? null, event.attributes?.['durationms']),
    });
    if (dropped) this.#write(describe(dropped));
  }

  /** Writes what was opened a full window ago, or after `now` when the clock was set back. */
  close(now: number): void {
    for (const [signature, summary] of this.#summaries.entries()) {
      // An event exactly 900,000 ms after the first is added before the recorder calls close, so
      // it still counts in the old summary.
      if (now - summary.openedAt >= DIAGNOSTIC_SUMMARY_WINDOW_MS || summary.openedAt > now) {
        this.#finish(signature, summary);
      }
    }
  }

  flush(): void {
    for (const [signature, summary] of this.#summaries.entries()) this.#finish(signature, summary);
  }

  #finish(signature: string, summary: Summary): void {
    // Once removed, the next event of this kind opens a new summary with count 1.
    this.#summaries.delete(signature);
    this.#write(describe(summary));
  }
}

function longer(known: number | null, duration: unknown): number | null {
  // Missing, non-numeric and infinite durations leave the known value: null and 5 give 5, then 3
  // still gives 5.
  if (typeof duration !== 'number' || !Number.isFinite(duration)) return known;
  return Math.max(known ?? duration, duration);
}

function describe({ attributes, count, firstSeenAt, last, longestMs }: Summary): DiagnosticEvent {
  // The summary borrows the number and time of its last event and takes no new sequence number.
  return {
    runId: last.runId,
    sequence: last.sequence,
    recordedAt: last.recordedAt,
    level: last.level,
    component: last.component,
    code: normalizeCode(`${last.code}.summary`, 'summary'),
    attributes: {
      ...attributes,
      count,
      ...(longestMs !== null && { maxdurationms: longestMs }),
      firstseenat: firstSeenAt,
      lastseenat: last.recordedAt,
    },
  };
}
