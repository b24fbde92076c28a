/*
 * Keeps at most one preview on show over a window and publishes each change as a numbered
 * snapshot. A run is `#pending` from the call until `#start` ends, and `#active` once its host has
 * loaded. `run`, `cancel` and `close` abort lifetimes at once, then queue the slower work, so that
 * starting and closing never overlap. Events from the host come back through the callbacks in
 * `#createHost`, which ignore a run that has been aborted.
 */
import { randomUUID } from 'node:crypto';
import type { AppWindow, PartitionsPort, Remove, Size } from '../../../platform/ports.ts';
import type { PreviewCapture, PreviewSnapshot } from '../../contracts/ipc/preview-snapshot.ts';
import {
  PreviewUnavailableError,
  type HtmlPreviewView,
  type PreviewBounds,
} from '../../contracts/ipc/previews.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { raceSignal } from '../../support/wait.ts';
import type { PreviewNetwork } from '../policy/remote-transport.ts';
import type { PreviewDocument } from '../snapshots/document.ts';
import { clampPreviewBounds } from './geometry.ts';
import { PreviewHost } from './host.ts';

/**
 * Counts from the run's turn in the queue, and covers making the snapshot as well as loading the
 * page.
 */
const LOAD_TIMEOUT_MS = 30_000;

interface ControllerOptions {
  readonly owner: AppWindow;
  readonly partitions: PartitionsPort;
  readonly network: PreviewNetwork;
  readonly resourceProvider: { open(previewId: string, signal: AbortSignal): Promise<PreviewDocument> };
  readonly onDiagnostic: (code: string) => void;
  /** The window's page was left or has crashed. */
  readonly onOwnerLeft: () => void;
  readonly scheduler?: Scheduler;
}

interface Run {
  /**
   * Names the session and stays the same across refreshes, whereas `previewId` names what is
   * shown. Runs are therefore compared as objects where one refresh must be told from another.
   */
  readonly id: string;
  readonly previewId: string;
  readonly lifetime: AbortController;
}

/** Every layer that walks a failure's causes takes this for a cancellation. */
const ownerCancellation = (reason: string) => new DOMException(reason, 'AbortError');

/** Shows one untrusted page or PDF at a time over a window. Aborts take effect at once; all else waits its turn. */
export class HtmlPreviewController {
  readonly #options: ControllerOptions;
  readonly #listeners = new ListenerSet<PreviewSnapshot>();
  readonly #queue = new SerialQueue();
  readonly #subscriptions: readonly Remove[];
  #snapshot: PreviewSnapshot = { schemaVersion: 1, phase: 'idle', sequence: 0 };
  #active: { readonly run: Run; readonly host: PreviewHost } | null = null;
  #pending: Run | null = null;
  #resourceIssue: string | undefined;
  #disposed = false;

  constructor(options: ControllerOptions) {
    this.#options = options;
    const { page } = options.owner;
    const left = (reason: string) => {
      options.onOwnerLeft();
      void this.close(reason);
    };
    this.#subscriptions = [
      page.on('renderer-gone', () => left('owner-renderer-gone')),
      page.on('navigation-started', ({ mainFrame, sameDocument }) => {
        // A new fragment or history entry inside the app's page leaves the preview open.
        if (mainFrame && !sameDocument) left('owner-navigated');
      }),
    ];
  }

  get snapshot(): PreviewSnapshot {
    return this.#snapshot;
  }

  subscribe(listener: (snapshot: PreviewSnapshot) => void): Remove {
    return this.#listeners.add(listener);
  }

  /** With the id of the preview that is shown, it refreshes that one. */
  async run(previewId: string, bounds: PreviewBounds, id: string = randomUUID()) {
    if (this.#disposed || this.#options.owner.destroyed) throw new PreviewUnavailableError();
    // Aborts a run that is waiting or loading. The preview on show stays until `#start` has
    // something to replace it with.
    this.#pending?.lifetime.abort(ownerCancellation('preview-replaced'));
    const run = { id, previewId, lifetime: new AbortController() };
    this.#pending = run;
    await this.#queue.run(() => this.#start(run, bounds));
    return { previewSessionId: id };
  }

  async setBounds(id: string, bounds: PreviewBounds): Promise<void> {
    // Clamping waits for the window, and the preview may change meanwhile, so the host is looked
    // up afterwards.
    const clamped = await this.#clamp(bounds);
    this.#hostOf(id).setBounds(clamped);
  }

  async setView(id: string, bounds: PreviewBounds, view: HtmlPreviewView): Promise<void> {
    const clamped = await this.#clamp(bounds);
    const host = this.#hostOf(id);
    await host.setView(clamped, view);
    // A newer call may have set another view during the wait. Then that call publishes, and this
    // one stays silent.
    if (this.#active?.host === host && host.view === view) this.#publish(this.#snapshot.phase, id);
  }

  async capture(id: string): Promise<PreviewCapture | null> {
    return this.#hostOf(id).capture();
  }

  cancel(id: string): Promise<void> {
    return this.#end('preview-closed', (run) => run.id === id);
  }

  close(reason = 'preview-closed'): Promise<void> {
    return this.#end(reason, () => true);
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    for (const unsubscribe of this.#subscriptions) unsubscribe();
    this.#options.onOwnerLeft();
    // Listeners are cleared after this, so they still hear that the preview closed.
    await this.close('controller-disposed');
    this.#listeners.clear();
  }

  async #start(run: Run, bounds: PreviewBounds): Promise<void> {
    const { resourceProvider, scheduler = systemScheduler } = this.#options;
    const { signal } = run.lifetime;
    const stopTimer = scheduler.schedule(LOAD_TIMEOUT_MS, () => {
      run.lifetime.abort(new PreviewUnavailableError({ cause: 'preview-load-timeout' }));
    });
    let document: PreviewDocument | undefined;
    let host: PreviewHost | undefined;
    try {
      signal.throwIfAborted();
      const shown = this.#active;
      // The same session id with another `previewId` is no refresh: nothing is compared or carried
      // over.
      const refreshed = shown?.run.id === run.id && shown.run.previewId === run.previewId ? shown.host : null;
      // Making the snapshot of a large page takes seconds, and the member may only have come back to the window.
      if (await refreshed?.document.isCurrent()) return;
      signal.throwIfAborted();
      document = await resourceProvider.open(run.previewId, signal);
      const isUnchanged = refreshed?.document.content.revision === document.content.revision;
      // The page on show keeps its own document, so the new copy is surplus.
      if (isUnchanged) return await this.#release(document);
      // Must be read before `#closeActive` destroys the old page. Up to that call, a failure
      // leaves the old page in place.
      const carried = (await refreshed?.carryState()) ?? null;
      signal.throwIfAborted();
      await this.#closeActive('preview-replaced');
      // Cleared after the close, so the `closing` snapshot still carries the old page's issue.
      this.#resourceIssue = undefined;
      this.#publish('starting', run.id);
      // The window may be slow to answer. Racing the signal lets a timeout or a cancel end the
      // wait.
      const clamped = await raceSignal(this.#clamp(bounds), signal);
      host = this.#createHost(run, document);
      await host.load(clamped, carried);
      // An abort during loading must not let the host become active.
      signal.throwIfAborted();
      this.#active = { run, host };
      this.#resourceIssue = document.content.issues[0] ?? this.#resourceIssue;
      this.#publish('running', run.id);
    } catch (error) {
      // Read before the next line aborts the signal, or every failure would look like a
      // cancellation.
      const wasAborted = signal.aborted;
      run.lifetime.abort(error);
      // Once there is a host, closing it stands for closing the document too. If nothing was
      // opened, this does nothing.
      await this.#release(host ?? document);
      const isUnavailable = error instanceof PreviewUnavailableError;
      if (wasAborted) this.#publish('closed', run.id, 'preview-aborted');
      else this.#publish('error', run.id, isUnavailable ? 'preview-unavailable' : 'preview-start-failed');
      throw wasAborted ? new PreviewUnavailableError({ cause: signal.reason }) : error;
    } finally {
      stopTimer();
      // A newer run may have taken the place already, and must stay cancellable.
      if (this.#pending === run) this.#pending = null;
    }
  }

  #createHost(run: Run, document: PreviewDocument): PreviewHost {
    const { id, lifetime } = run;
    const isActive = () => this.#active?.run === run;
    return new PreviewHost({
      ...this.#options,
      document,
      lifetime: lifetime.signal,
      onIssue: (code) => {
        // Only a repeat of the latest code is dropped: A, A, B, A is reported as A, B, A.
        if (lifetime.signal.aborted || code === this.#resourceIssue) return;
        this.#resourceIssue = code;
        this.#options.onDiagnostic(code);
        // While the page is still loading the issue is only stored, and goes out with the
        // `running` snapshot.
        if (isActive()) this.#publish(this.#snapshot.phase, id);
      },
      onEvent: (event) => {
        if (lifetime.signal.aborted) return;
        if (event === 'gone') this.#closeAfterHostFailure(run);
        else if (event === 'unresponsive') this.#publish('unresponsive', id);
        else if (event === 'responsive') this.#publish(isActive() ? 'running' : 'starting', id);
        else if (isActive()) {
          this.#publish(this.#snapshot.phase, id, event === 'escape' ? 'preview-focus-return' : undefined);
        }
      },
    });
  }

  #closeAfterHostFailure(run: Run): void {
    const publishCrash = () => this.#publish('crashed', run.id, 'preview-renderer-gone');
    publishCrash();
    run.lifetime.abort(ownerCancellation('preview-host-failed'));
    // Closing publishes `closing`, so the crash is published again to be the last word. If the
    // page crashed while loading, it was never active, and the catch in `#start` cleans up.
    void this.#queue.run(async () => {
      if (this.#active?.run !== run) return;
      await this.#closeActive('preview-host-failed');
      publishCrash();
    });
  }

  #end(reason: string, matches: (run: Run) => boolean): Promise<void> {
    const shown = this.#active;
    for (const run of [this.#pending, shown?.run]) {
      if (run && matches(run)) run.lifetime.abort(ownerCancellation(reason));
    }
    return this.#queue.run(async () => {
      // `shown` was taken at the time of the call, so a preview that became active since then is
      // left alone. An aborted pending run publishes its own end.
      if (!shown || shown !== this.#active || !matches(shown.run)) return;
      await this.#closeActive(reason);
      this.#publish('closed', shown.run.id, reason);
    });
  }

  async #closeActive(reason: string): Promise<void> {
    if (!this.#active) return;
    const { run, host } = this.#active;
    // Cleared first, so that `#hostOf` refuses calls during the close and the `closing` snapshot
    // has no zoom or view.
    this.#active = null;
    run.lifetime.abort(ownerCancellation(reason));
    this.#publish('closing', run.id, reason);
    await this.#release(host);
  }

  /** A snapshot that cannot be deleted now goes with the process's folder. */
  async #release(held: PreviewHost | PreviewDocument | undefined): Promise<void> {
    await held?.close().catch(() => this.#options.onDiagnostic('cleanup-failed'));
  }

  #hostOf(id: string): PreviewHost {
    if (this.#disposed || this.#active?.run.id !== id) throw new PreviewUnavailableError();
    return this.#active.host;
  }

  async #clamp(bounds: PreviewBounds): Promise<PreviewBounds> {
    // Measured on each call, so a resized window counts at once.
    const content = await this.#options.owner.page.evaluate('({ width: innerWidth, height: innerHeight })');
    return clampPreviewBounds(bounds, content as Size);
  }

  #publish(phase: PreviewSnapshot['phase'], previewSessionId: string, reasonCode?: string): void {
    const host = this.#active?.host;
    // Zoom and view appear only while a host is active. Focus is published as false, so a listener
    // that sends the view back does not ask for focus again.
    this.#snapshot = {
      schemaVersion: 1,
      phase,
      sequence: this.#snapshot.sequence + 1,
      previewSessionId,
      ...(reasonCode !== undefined && { reasonCode }),
      ...(this.#resourceIssue !== undefined && { resourceIssue: this.#resourceIssue }),
      ...(host && { zoomFactor: host.zoomFactor, view: { ...host.view, focus: false } }),
    };
    this.#listeners.notify(this.#snapshot);
  }
}
