/*
 * Runs one document in a page view, from loading to closing. The constructor builds the session
 * and its view, load fills the view while it is hidden, and setView then decides on visibility,
 * focus, zoom and panning. For HTML, a loop in the background waits for new metrics and shrinks a
 * page that overflows. That loop and setView share one queue, so their zoom steps take turns. What
 * carryState takes from one host, load can restore in the next.
 */
import type { AppWindow, PageView } from '../../../platform/ports.ts';
import type { PreviewCapture } from '../../contracts/ipc/preview-snapshot.ts';
import {
  DEFAULT_HTML_PREVIEW_VIEW,
  type HtmlPreviewView,
  type PreviewBounds,
} from '../../contracts/ipc/previews.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { raceSignal, sleep } from '../../support/wait.ts';
import type { PreviewDocument } from '../snapshots/document.ts';
import { HtmlPage, type PageState } from './page.ts';
import { loadPdf } from './pdf-viewer.ts';
import { PreviewSessionRuntime, type SessionOptions } from './session-runtime.ts';

const CAPTURE = {
  format: 'jpeg',
  quality: 65,
  region: { width: 2048, height: 2048 },
  maxWidth: 1024,
} as const;
const MAX_CAPTURE_BYTES = 512 * 1024;
const CAPTURE_TIMEOUT_MS = 2000;
/** An animated page changes with every frame. */
const MEASURE_PAUSE_MS = 100;

/** What a refresh carries over to the new page. */
interface CarriedState {
  readonly view: HtmlPreviewView;
  readonly page: PageState;
}

interface HostOptions extends SessionOptions {
  readonly owner: AppWindow;
  readonly onEvent: (event: 'zoomed' | 'escape' | 'unresponsive' | 'responsive' | 'gone') => void;
}

/** One document in a view of its own over the window. With no rule but Escape, it opens, follows and saves nothing. */
export class PreviewHost {
  readonly document: PreviewDocument;
  readonly #options: HostOptions;
  readonly #runtime: PreviewSessionRuntime;
  readonly #surface: PageView;
  /** Null for a PDF, whose viewer zooms by itself. */
  readonly #page: HtmlPage | null;
  readonly #updates = new SerialQueue();
  #view = DEFAULT_HTML_PREVIEW_VIEW;
  #isShown = false;
  #owesRefit = false;

  constructor(options: HostOptions) {
    const { document, lifetime, onEvent } = options;
    this.document = document;
    this.#options = options;
    this.#runtime = new PreviewSessionRuntime(options);
    this.#surface = this.#runtime.partition.createView({
      escape() {
        onEvent('escape');
        return true;
      },
    });
    this.#surface.on('unresponsive', () => onEvent('unresponsive'));
    this.#surface.on('responsive', () => onEvent('responsive'));
    this.#surface.on('renderer-gone', () => onEvent('gone'));
    this.#surface.on('destroyed', () => onEvent('gone'));
    lifetime.addEventListener('abort', () => this.#surface.close(), { once: true });
    this.#page = document.content.kind === 'html' ? new HtmlPage(this.#surface, lifetime) : null;
  }

  get view(): HtmlPreviewView {
    return this.#view;
  }

  get zoomFactor(): number {
    return this.#surface.zoom;
  }

  /** It stays hidden until a view says otherwise. */
  async load(bounds: PreviewBounds, carried: CarriedState | null): Promise<void> {
    const { lifetime } = this.#options;
    const page = this.#page;
    await raceSignal(this.#surface.resize(bounds), lifetime);
    if (!page) return loadPdf(this.#surface, this.#runtime.entryUrl, lifetime);
    const loadWith = async (view: HtmlPreviewView) => {
      this.#view = view;
      await page.load(this.#runtime.entryUrl);
      await page.setZoom(view.zoom);
    };
    await loadWith(carried?.view ?? DEFAULT_HTML_PREVIEW_VIEW);
    // Restoring comes after the zoom is set, because scroll positions depend on the layout at that
    // zoom. If it fails, the page is loaded again with the default view, so no half-restored page
    // remains.
    if (carried) await page.restoreState(carried.page).catch(() => loadWith(DEFAULT_HTML_PREVIEW_VIEW));
    // Not awaited, since the loop runs as long as the page does. It ends by rejection when the
    // lifetime aborts, which is no error here.
    this.#watch(page).catch(() => undefined);
  }

  /** Null when the page does not hand its state over in time. */
  async carryState(): Promise<CarriedState | null> {
    const page = await this.#page?.captureState().catch(() => null);
    // Focus and scroll reset are orders for one moment and must not be repeated on the new page.
    // Sequence 0 lets setView accept a next view numbered from 1.
    return page ? { page, view: { ...this.#view, sequence: 0, focus: false, resetScroll: false } } : null;
  }

  setBounds(bounds: PreviewBounds): void {
    // Only the width matters for fitting, so a change of height alone adds no debt. The debt stays
    // until the queued step in setView pays it by measuring anew at zoom 1. The watch loop can
    // only shrink a page, so a view that grew wider needs this step to enlarge it again.
    this.#owesRefit ||= bounds.width !== this.#surface.size.width;
    if (this.#isShown) return this.#surface.show(this.#options.owner, bounds);
    this.#surface.hide();
    this.#surface.resize(bounds).catch(() => undefined);
  }

  /** Shows or hides at once, and resolves when the page has followed. */
  async setView(bounds: PreviewBounds, view: HtmlPreviewView): Promise<void> {
    if (view.sequence <= this.#view.sequence) return;
    // This must read the old view before the next line replaces it: coming from a fixed zoom,
    // "fit" has to measure again even at the same width.
    this.#owesRefit ||= this.#view.zoom !== 'fit' || view.resetScroll;
    this.#view = view;
    this.#isShown = view.visible;
    this.setBounds(bounds);
    if (view.visible && view.focus) this.#surface.focus();
    const page = this.#page;
    if (!page) return;
    await this.#updates.run(async () => {
      // A newer view may have arrived while this one waited. If views 5 and 6 are both queued, 5
      // returns here and leaves the debt for 6, because the flag is cleared only further down.
      if (view !== this.#view) return;
      const mustZoom = view.zoom !== 'fit' || this.#owesRefit;
      // Cleared before the zoom is awaited, so a width change during that wait is owed again.
      this.#owesRefit = false;
      if (mustZoom) await page.setZoom(view.zoom);
      await page.apply(view);
    });
  }

  async capture(): Promise<PreviewCapture | null> {
    const signal = deadlineSignal(CAPTURE_TIMEOUT_MS, [this.#options.lifetime]);
    const jpeg = await raceSignal(this.#surface.capture(CAPTURE), signal).catch(() => null);
    // The limit counts raw bytes. Base64 adds a third, so 524,288 bytes become 699,052 characters.
    if (!jpeg?.length || jpeg.length > MAX_CAPTURE_BYTES) return null;
    return { jpegBase64: Buffer.from(jpeg).toString('base64') };
  }

  async close(): Promise<void> {
    // The partition closes first, because it answers its requests from the document.
    await this.#runtime.partition.close();
    await this.document.close();
  }

  /** Keeps a page that grows fitted to the view. */
  async #watch(page: HtmlPage): Promise<void> {
    const { lifetime, onIssue, onEvent } = this.#options;
    for (let metrics = await page.nextMetrics(); metrics; metrics = await page.nextMetrics()) {
      if (metrics.mediaIssue) onIssue(metrics.mediaIssue);
      if (metrics.incomplete) onIssue('preview-resource-denied');
      if (this.#view.zoom === 'fit' && page.overflows(metrics)) {
        // The zoom is checked again inside the queue, since a view with a fixed zoom may have been
        // applied while this step waited.
        await this.#updates.run(async () => this.#view.zoom === 'fit' && page.shrinkToFit());
        onEvent('zoomed');
      }
      await sleep(MEASURE_PAUSE_MS, lifetime);
    }
  }
}
