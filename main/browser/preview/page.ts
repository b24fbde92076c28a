import type { PageView } from '../../../platform/ports.ts';
import {
  parseHtmlPreviewMetrics,
  type HtmlPreviewMetrics,
  type HtmlPreviewView,
} from '../../contracts/ipc/previews.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import { fittingZoom } from './geometry.ts';
import {
  boundedPreviewState,
  CAPTURE_PREVIEW_APP_STATE,
  CAPTURE_PREVIEW_STATE,
  INSTALL_PREVIEW_PAGE_CONTROLS,
  restorePreviewAppState,
  restorePreviewState,
} from './page-scripts.ts';

const STATE_TIMEOUT_MS = 1000;
/** Each wider viewport may bring a wider layout. */
const MAX_FIT_STEPS = 3;

export interface PageState {
  readonly dom: string | null;
  readonly application: string | null;
}

/** An HTML page in its view. No wait here outlasts the preview, whatever the page does. */
export class HtmlPage {
  readonly #view: PageView;
  readonly #lifetime: AbortSignal;
  /** The page overflows at every zoom, as "width: 100%" with padding does. */
  #isUnfittable = false;

  constructor(view: PageView, lifetime: AbortSignal) {
    this.#view = view;
    this.#lifetime = lifetime;
  }

  async load(address: string): Promise<void> {
    await raceSignal(this.#view.load(address), this.#lifetime);
    await this.#run(INSTALL_PREVIEW_PAGE_CONTROLS);
  }

  /** Resolves when the page has changed since the last call. */
  async nextMetrics(): Promise<HtmlPreviewMetrics | null> {
    return parseHtmlPreviewMetrics(await this.#run('__ostrelPreview.next()'));
  }

  async apply({ pan, visible, resetScroll }: HtmlPreviewView): Promise<void> {
    await this.#run(`__ostrelPreview.apply(${JSON.stringify({ pan, visible, resetScroll })})`);
  }

  /** "fit" measures the page anew, at its natural size. */
  async setZoom(zoom: HtmlPreviewView['zoom']): Promise<void> {
    await this.#zoomTo(zoom === 'fit' ? 1 : zoom);
    this.#isUnfittable = false;
    if (zoom === 'fit') await this.shrinkToFit();
  }

  async shrinkToFit(): Promise<void> {
    if (this.#isUnfittable) return;
    const before = this.#view.zoom;
    for (let step = 0; step < MAX_FIT_STEPS; step += 1) {
      const metrics = parseHtmlPreviewMetrics(await this.#run('__ostrelPreview.read()'));
      if (!this.overflows(metrics)) return;
      await this.#zoomTo(fittingZoom(metrics, this.#view.size.width));
    }
    this.#isUnfittable = true;
    await this.#zoomTo(before);
  }

  /** By more than the pixel that rounding takes. */
  overflows(metrics: HtmlPreviewMetrics | null): boolean {
    const { size, zoom } = this.#view;
    return !this.#isUnfittable && size.width / fittingZoom(metrics, size.width) > size.width / zoom + 1;
  }

  async captureState(): Promise<PageState> {
    const signal = deadlineSignal(STATE_TIMEOUT_MS, [this.#lifetime]);
    return {
      dom: boundedPreviewState(await this.#run(CAPTURE_PREVIEW_STATE, signal)),
      application: boundedPreviewState(
        await raceSignal(this.#view.evaluate(CAPTURE_PREVIEW_APP_STATE), signal),
      ),
    };
  }

  /** A page that keeps a state of its own also sets its own controls. */
  async restoreState({ dom, application }: PageState): Promise<void> {
    const signal = deadlineSignal(STATE_TIMEOUT_MS, [this.#lifetime]);
    if (application !== null)
      await raceSignal(this.#view.evaluate(restorePreviewAppState(application)), signal);
    if (dom !== null) await this.#run(restorePreviewState(dom, application === null), signal);
  }

  #zoomTo(zoom: number): Promise<void> {
    return raceSignal(this.#view.setZoom(zoom), this.#lifetime);
  }

  #run(script: string, signal = this.#lifetime): Promise<unknown> {
    return raceSignal(this.#view.evaluate(script, { isolated: true }), signal);
  }
}
