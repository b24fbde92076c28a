/*
 * Stands between long-lived listeners and a preview controller that lasts only as long as its
 * window. Attaching creates a controller and relays its snapshots to the service's own listeners;
 * detaching disposes of it and keeps its last snapshot readable. Requests go to the current
 * controller and reject when there is none.
 */
import type { AppWindow } from '../../../platform/ports.ts';
import type { HtmlPreviewController } from '../../browser/previews.ts';
import type { PreviewSnapshot } from '../../contracts/ipc/preview-snapshot.ts';
import {
  PreviewUnavailableError,
  type HtmlPreviewView,
  type PreviewBounds,
} from '../../contracts/ipc/previews.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';

type CreatePreviewController = (window: AppWindow) => HtmlPreviewController;

/** The previews of whatever window there is: windows come and go, those who listen here stay. */
export class HtmlPreviewService {
  readonly #createController: CreatePreviewController;
  readonly #listeners = new ListenerSet<PreviewSnapshot>();
  #controller: HtmlPreviewController | null = null;
  #unsubscribe: () => void = () => undefined;
  #snapshot: PreviewSnapshot = Object.freeze({ schemaVersion: 1, phase: 'idle', sequence: 0 });

  constructor(createController: CreatePreviewController) {
    this.#createController = createController;
  }

  get snapshot(): PreviewSnapshot {
    return this.#snapshot;
  }

  subscribe(listener: (snapshot: PreviewSnapshot) => void): () => void {
    return this.#listeners.add(listener);
  }

  async attach(window: AppWindow): Promise<void> {
    // The old controller is disposed of before the new one exists, so their snapshots do not mix.
    // If that disposal fails, attach rejects and creates nothing.
    await this.detach();
    const controller = this.#createController(window);
    this.#controller = controller;
    // Taken over without notifying: listeners hear of the new controller only when it first
    // publishes, but the getter is up to date at once.
    this.#snapshot = controller.snapshot;
    this.#unsubscribe = controller.subscribe((snapshot) => {
      this.#snapshot = snapshot;
      this.#listeners.notify(snapshot);
    });
  }

  async detach(): Promise<void> {
    const controller = this.#controller;
    if (!controller) return;
    // Held locally because the field may belong to another controller by the time the disposal has
    // been awaited.
    const unsubscribe = this.#unsubscribe;
    // From here on nothing new opens; what closing publishes is still passed on.
    this.#controller = null;
    try {
      await controller.dispose();
      // Covers a controller that changes its snapshot without publishing it.
      this.#snapshot = controller.snapshot;
    } finally {
      // Runs after disposal, so closing snapshots still get through, and also when disposal
      // throws, so no subscription stays behind.
      unsubscribe();
    }
  }

  async run(previewId: string, bounds: PreviewBounds, previewSessionId?: string) {
    // Being async turns the throw for a missing window into a rejected promise.
    return this.#current().run(previewId, bounds, previewSessionId);
  }

  async setBounds(previewSessionId: string, bounds: PreviewBounds): Promise<void> {
    await this.#current().setBounds(previewSessionId, bounds);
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
    // With no window nothing is open, so this does nothing where the other calls would reject.
    await this.#controller?.close('scope-changed');
  }

  #current(): HtmlPreviewController {
    if (!this.#controller) throw new PreviewUnavailableError();
    return this.#controller;
  }
}
