import { PERFORMANCE_COMPONENT } from '../../../contracts/diagnostics/performance.ts';
import { jsonSize } from '../../../contracts/values/text.ts';
import { MAX_QUEUE_BYTES, MAX_REPORTS, type DiagnosticQueueFile, type QueuedReport } from './queue-file.ts';

const MAX_AGE_MS = 60 * 86_400_000;
const CLOCK_TOLERANCE_MS = 300_000;

const isPerformance = ({ report }: QueuedReport) => report.event.component === PERFORMANCE_COMPONENT;

/** The queue within its bounds. In memory it holds exactly what its file holds, unless the disk refuses. */
export class DiagnosticQueue {
  readonly #store: Pick<DiagnosticQueueFile, 'load' | 'save'>;
  #entries: readonly QueuedReport[];

  constructor(store: Pick<DiagnosticQueueFile, 'load' | 'save'>) {
    this.#store = store;
    this.#entries = store.load();
  }

  get size(): number {
    return this.#entries.length;
  }

  get performanceReports(): number {
    return this.#entries.filter(isPerformance).length;
  }

  matching(belongs: (entry: QueuedReport) => boolean): readonly QueuedReport[] {
    return this.#entries.filter(belongs);
  }

  /** Forgets reports that nobody needs any more, and those from a clock that ran ahead. */
  prune(now: number): void {
    const kept = this.#entries.filter(({ report }) => {
      const age = now - Date.parse(report.event.occurredAt);
      return age < MAX_AGE_MS && age >= -CLOCK_TOLERANCE_MS;
    });
    if (kept.length === this.#entries.length) return;
    this.#entries = kept;
    this.#store.save(kept);
  }

  /** Returns how many reports were dropped to make room, the new one among them if it was not worth another's place. */
  add(entry: QueuedReport): { readonly added: boolean; readonly dropped: number } {
    const entries = [...this.#entries, entry];
    let dropped = 0;
    while (entries.length > MAX_REPORTS || jsonSize(entries) > MAX_QUEUE_BYTES) {
      dropped += 1;
      const slowest = entries.findIndex((other) => other !== entry && isPerformance(other));
      if (slowest === -1 && isPerformance(entry)) return { added: false, dropped };
      entries.splice(Math.max(slowest, 0), 1);
    }
    this.#store.save(entries);
    this.#entries = entries;
    return { added: true, dropped };
  }

  remove(sent: readonly QueuedReport[]): void {
    const entries = this.#entries.filter((entry) => !sent.includes(entry));
    this.#store.save(entries);
    this.#entries = entries;
  }
}
