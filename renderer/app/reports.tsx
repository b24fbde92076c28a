/*
 * Turns navigation steps and failures into small typed reports for the desktop side. The
 * navigation path notes the view last named, and the error path reads it to say which surface
 * failed. Messages are at most sorted into a kind, and a stack is cut down to bundle positions. A
 * report that can't be delivered is dropped.
 */
import { createContext } from 'react';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import {
  navigationViews,
  parseRendererErrorReport,
  type NavigationDiagnostic,
  type RendererErrorReport,
} from '../../main/contracts/ipc/window-reports.ts';

type Reported = Pick<DesktopApi, 'reportNavigation' | 'reportRendererError'>;
type Kind = RendererErrorReport['kind'];
type Facts = Omit<Partial<RendererErrorReport>, 'kind' | 'surface' | 'errorName' | 'frames'>;

const FRAME = /-([\w-]{8})\.js:(\d+):(\d+)/g;
const MAX_FRAMES = 8;
const TARGETS: Readonly<Record<string, NonNullable<RendererErrorReport['eventTarget']>>> = {
  SCRIPT: 'script',
  LINK: 'link',
  IMG: 'img',
  AUDIO: 'audio',
  VIDEO: 'video',
  SOURCE: 'source',
};

/** What the window tells of its own state. Neither a text nor an address of the page goes out. */
export class WindowReports {
  readonly #desktop: Reported;
  #view: string | null = null;

  constructor(desktop: Reported) {
    this.#desktop = desktop;
  }

  navigation(phase: NavigationDiagnostic['phase'], view: string): void {
    // Kept even when the list doesn't know it; errors then fall back to the surface 'app'.
    this.#view = view;
    const known = navigationViews.find((name) => name === view);
    if (known) this.#desktop.reportNavigation({ phase, view: known }).catch(() => undefined);
  }

  error(kind: Kind, error: unknown, facts: Facts = {}): void {
    const name = error instanceof Error ? error.name : 'Unknown';
    const surface: RendererErrorReport['surface'] =
      navigationViews.find((known) => known === this.#view) ?? 'app';
    const report = { ...facts, kind, surface, frames: framesOf(error) };
    // A rejection left alone here would reach the listener for unhandled rejections and be
    // reported in turn.
    this.#desktop.reportRendererError(named(report, name)).catch(() => undefined);
  }

  /** Follows what no view catches. */
  listen(target: Window): void {
    target.addEventListener('unhandledrejection', ({ reason }) => {
      this.error('unhandled-rejection', reason, { eventType: 'rejection-event' });
    });
    // Elements that could not be loaded tell only themselves.
    target.addEventListener('error', (event: Event) => this.#uncaught(event), true);
  }

  #uncaught(event: Event): void {
    // A failed script or image sends a plain event that doesn't bubble, which is why listen()
    // captures.
    if (!(event instanceof ErrorEvent)) {
      const element = event.target instanceof Element ? event.target.tagName : '';
      const eventTarget = TARGETS[element] ?? 'other';
      this.error('resource-error', null, { eventType: 'event', eventTarget });
    } else if (event.error === null || event.error === undefined) {
      this.error('browser-event', null, { eventType: 'error-event', messageKind: messageKind(event) });
    } else this.error('uncaught', event.error, { eventType: 'error-event' });
  }
}

export const ReportsContext = createContext<WindowReports | null>(null);

/** Errors of unknown names are told without theirs. */
function named(report: Omit<RendererErrorReport, 'errorName'>, errorName: string): RendererErrorReport {
  try {
    return parseRendererErrorReport({ ...report, errorName });
  } catch {
    // The facts and frames survive; only the name is given up.
    return { ...report, errorName: 'Unknown' };
  }
}

function framesOf(error: unknown): RendererErrorReport['frames'] {
  const stack = error instanceof Error ? (error.stack ?? '') : '';
  return Array.from(stack.matchAll(FRAME), ([, bundle = '', line, column]) => ({
    bundle,
    line: Number(line),
    column: Number(column),
  })).slice(0, MAX_FRAMES);
}

function messageKind({ message }: ErrorEvent): NonNullable<RendererErrorReport['messageKind']> {
  // An empty text must be told apart first, or it would end as 'other'.
  if (message === '') return 'empty';
  if (message.startsWith('ResizeObserver loop')) return 'resize-observer-loop';
  return message.startsWith('Script error') ? 'script-error' : 'other';
}
