import type { DiagnosticEvent } from '../../../contracts/diagnostics/events.ts';
import { PERFORMANCE_COMPONENT } from '../../../contracts/diagnostics/performance.ts';
import {
  MAX_RECENT_EVENTS,
  type DesktopDiagnosticEvent,
} from '../../../contracts/diagnostics/upload-report.ts';

/** An event as it may leave this computer, made when it is asked for: most events are forgotten before. */
export type ProjectedEvent = () => DesktopDiagnosticEvent | undefined;

const PINNED_PERFORMANCE_CODES: ReadonlySet<string> = new Set(['profile.summary']);
const MAX_PINNED = 8;

/** The events that led to a failure, of one member and organization only. */
export class DiagnosticContext {
  #scopeKey = '';
  #events: readonly ProjectedEvent[] = [];
  /** Records of the computer's state that explain slow operations, however long ago they were taken. */
  #pinned: ReadonlyMap<string, DesktopDiagnosticEvent> = new Map();

  eventsOf(scopeKey: string): readonly DesktopDiagnosticEvent[] {
    return scopeKey === this.#scopeKey ? this.#events.flatMap((event) => event() ?? []) : [];
  }

  /** Nothing of one member may explain a failure of another. Returns whether the scope is a new one. */
  enter(scopeKey: string): boolean {
    if (scopeKey === this.#scopeKey) return false;
    this.#scopeKey = scopeKey;
    this.#events = [];
    return true;
  }

  forgetPinned(): void {
    this.#pinned = new Map();
  }

  add({ code, component }: DiagnosticEvent, projected: ProjectedEvent): void {
    this.#events = [...this.#events, projected].slice(-MAX_RECENT_EVENTS);
    if (component !== PERFORMANCE_COMPONENT || !PINNED_PERFORMANCE_CODES.has(code)) return;
    const event = projected();
    if (!event) return;
    const { attributes } = event;
    const key = `${code}:${attributes.operation ?? attributes.area ?? ''}`;
    const others = [...this.#pinned].filter(([other]) => other !== key);
    this.#pinned = new Map([...others, [key, event] as const].slice(-MAX_PINNED));
  }

  /** For a slow operation: the pinned records, then as many of the newest events as there is room for. */
  withPinned(): readonly DesktopDiagnosticEvent[] {
    const events = this.eventsOf(this.#scopeKey);
    const pinned = [...this.#pinned.values()].filter((event) => !events.includes(event));
    return [...pinned, ...events.slice(pinned.length - MAX_RECENT_EVENTS)];
  }
}
