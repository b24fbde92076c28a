/*
 * Counts repeats of a failure by signature and spaces out their writing. The caller writes an
 * event when told that it is due; this class writes only what would otherwise be lost, which is a
 * held-back repeat that falls out of the table or is still waiting at a flush.
 */
import type { DiagnosticEvent } from '../../contracts/diagnostics/events.ts';
import { failureSignature } from '../../contracts/diagnostics/failure-signature.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';

const CAPACITY = 100;
const WRITTEN_EVERY_MS = 60_000;
/**
 * Leaves room for the three attributes added to each repeat, 32 together.
 */
const KEPT_ATTRIBUTES = 29;

interface Repeat {
  readonly event: DiagnosticEvent;
  readonly firstSeenAt: string;
  readonly occurrences: number;
  readonly writtenAt: number;
  readonly unwritten: boolean;
}

/** Failures that come again and again: each occurrence is counted, and one a minute is written. */
export class RepeatedFailures {
  readonly #write: (event: DiagnosticEvent) => void;
  readonly #repeats = new RecentMap<Repeat>(CAPACITY);

  constructor(write: (event: DiagnosticEvent) => void) {
    this.#write = write;
  }

  /** Returns the event with its count, and whether it is due to be written. */
  add(occurrence: DiagnosticEvent, now: number): { event: DiagnosticEvent; write: boolean } {
    const signature = failureSignature(occurrence);
    const known = this.#repeats.get(signature);
    // Occurrences at 0, 20 and 60 seconds are written, held back and written with a count of 3. A
    // clock set back also makes one due, or the wait could grow far beyond a minute.
    const write = !known || now < known.writtenAt || now - known.writtenAt >= WRITTEN_EVERY_MS;
    const firstSeenAt = known?.firstSeenAt ?? occurrence.recordedAt;
    const occurrences = Math.min((known?.occurrences ?? 0) + 1, Number.MAX_SAFE_INTEGER);
    const event = {
      ...occurrence,
      attributes: {
        ...Object.fromEntries(Object.entries(occurrence.attributes ?? {}).slice(0, KEPT_ATTRIBUTES)),
        occurrences,
        firstseenat: firstSeenAt,
        lastseenat: occurrence.recordedAt,
      },
    };
    // Held-back repeats keep the old time, so a steady stream cannot postpone the next write.
    const writtenAt = write ? now : (known?.writtenAt ?? now);
    const dropped = this.#repeats.touch(signature, {
      event,
      firstSeenAt,
      occurrences,
      writtenAt,
      unwritten: !write,
    });
    if (dropped?.unwritten) this.#write(dropped.event);
    return { event, write };
  }

  flush(): void {
    for (const [signature, repeat] of this.#repeats.entries()) {
      if (!repeat.unwritten) continue;
      this.#write(repeat.event);
      // Marked as written so that a second flush does not repeat it.
      this.#repeats.touch(signature, { ...repeat, unwritten: false });
    }
  }
}
