import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { HtmlPreviewView, PreviewBounds } from '../../contracts/ipc/previews.ts';
import type { AppWindow } from '../../../platform/ports.ts';

/** What the window is told of the open preview; the preview itself adds more fields. */
export interface HtmlPreviewSnapshot {
  readonly schemaVersion: 1;
  readonly phase: string;
  readonly sequence: number;
  readonly previewSessionId?: string;
  readonly reasonCode?: string;
  readonly resourceIssue?: string;
  readonly zoomFactor?: number;
  readonly view?: HtmlPreviewView;
}

/** Draws previews over one window. */
export interface HtmlPreviewController {
  readonly snapshot: HtmlPreviewSnapshot;
  subscribe(listener: (snapshot: HtmlPreviewSnapshot) => void): () => void;
  run(
    previewId: string,
    bounds: PreviewBounds,
    previewSessionId?: string,
  ): Promise<{ readonly previewSessionId: string }>;
  setBounds(previewSessionId: string, bounds: PreviewBounds): void;
  setView(previewSessionId: string, bounds: PreviewBounds, view: HtmlPreviewView): Promise<void>;
  capture(previewSessionId: string): Promise<{ readonly jpegBase64: string } | null>;
  cancel(previewSessionId: string): Promise<void>;
  close(reason?: string): Promise<void>;
  dispose(): Promise<void>;
}

type CreatePreviewController = (window: AppWindow) => HtmlPreviewController;

export class PreviewUnavailableError extends Error {
  override readonly name = 'PreviewUnavailableError';
  readonly code = 'preview-unavailable';

  constructor() {
    super('Interactive preview content is not available');
  }
}

/** The previews of whatever window there is: windows come and go, those who listen here stay. */
export class HtmlPreviewService {
  readonly #createController: CreatePreviewController | null;
  readonly #listeners = new ListenerSet<HtmlPreviewSnapshot>();
  #controller: HtmlPreviewController | null = null;
  #unsubscribe: () => void = () => undefined;
  #snapshot: HtmlPreviewSnapshot = Object.freeze({ schemaVersion: 1, phase: 'idle', sequence: 0 });

  /** Without a way to draw previews every operation answers that they are not available. */
  constructor(createController: CreatePreviewController | null) {
    this.#createController = createController;
  }

  get snapshot(): HtmlPreviewSnapshot {
    return this.#snapshot;
  }

  subscribe(listener: (snapshot: HtmlPreviewSnapshot) => void): () => void {
    return this.#listeners.add(listener);
  }

  async attach(window: AppWindow): Promise<void> {
    await this.detach();
    if (!this.#createController) return;
    const controller = this.#createController(window);
    this.#controller = controller;
    this.#snapshot = controller.snapshot;
    this.#unsubscribe = controller.subscribe((snapshot) => {
      this.#snapshot = snapshot;
      this.#listeners.notify(snapshot);
    });
  }

  async detach(): Promise<void> {
    const controller = this.#controller;
    if (!controller) return;
    const unsubscribe = this.#unsubscribe;
    // From here on nothing new opens; what closing publishes is still passed on.
    this.#controller = null;
    try {
      await controller.dispose();
      this.#snapshot = controller.snapshot;
    } finally {
      unsubscribe();
    }
  }

  async run(previewId: string, bounds: PreviewBounds, previewSessionId?: string) {
    return this.#current().run(previewId, bounds, previewSessionId);
  }

  setBounds(previewSessionId: string, bounds: PreviewBounds): void {
    this.#current().setBounds(previewSessionId, bounds);
  }

  async setView(previewSessionId: string, bounds: PreviewBounds, view: HtmlPreviewView): Promise<void> {
    await this.#current().setView(previewSessionId, bounds, view);
  }

  async capture(previewSessionId: string) {
    return this.#current().capture(previewSessionId);
  }

  async close(previewSessionId: string): Promise<void> {
    await this.#current().cancel(previewSessionId);
  }

  /** Another member or organization must not see what was open. */
  async invalidateScope(): Promise<void> {
    await this.#controller?.close('scope-changed');
  }

  #current(): HtmlPreviewController {
    if (!this.#controller) throw new PreviewUnavailableError();
    return this.#controller;
  }
}
