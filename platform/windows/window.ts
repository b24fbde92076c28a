import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import { SerialQueue } from '../../main/support/serial-queue.ts';
import { interceptFileFields } from '../chromium/file-fields.ts';
import type { PageTarget } from '../chromium/page-targets.ts';
import type { ProtocolSession } from '../chromium/protocol.ts';
import { parseColour } from '../chromium/window-colour.ts';
import type { ApplicationCommand } from '../page/messages.ts';
import type {
  AppWindow,
  Bounds,
  Cancellable,
  CaptionOverlay,
  Remove,
  WindowChange,
  WindowOptions,
} from '../ports.ts';
import type { Channels } from './channels.ts';
import type { ProbeTimes } from './hang-probe.ts';
import type { WindowNotice } from './page-owner.ts';
import { ViewPage } from './page.ts';
import type { Screens } from './screens.ts';
import type { ViewSession } from './session.ts';

export interface WindowParts {
  readonly channels: Channels;
  readonly screens: Screens;
  readonly probe: ProbeTimes;
  /** The system's file dialog; no paths when the member cancels. */
  readonly chooseFiles: (owner: AppWindow, multiple: boolean) => Promise<readonly string[]>;
  readonly report: (fault: unknown) => void;
  readonly focused: (window: AppWindow) => void;
  readonly commanded: (command: ApplicationCommand) => void;
  readonly closed: (window: AppWindow) => void;
}

type SurfaceState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** The browser learns late what became of its window. Until then it reports earlier states and may ignore a new one. */
const SETTLE_MS = 500;
/** A slow window manager may minimise a window only after it was shown again. Later than this, it was the member. */
const RETURN_MS = 10_000;

/**
 * A window of the application. The browser cannot hide one, so hidden means minimised, and `visible` is kept here. What
 * callers read at once is mirrored: the browser is asked again whenever the page notices a change and before a close.
 */
export class ViewWindow implements AppWindow {
  readonly page: ViewPage;
  readonly floating: boolean;
  readonly #options: WindowOptions;
  readonly #parts: WindowParts;
  readonly #queue = new SerialQueue();
  readonly #firstPicture = new ListenerSet<void>();
  readonly #closeRequested = new ListenerSet<Cancellable>();
  readonly #closed = new ListenerSet<void>();
  readonly #changed = new ListenerSet<WindowChange>();
  #target: PageTarget | null = null;
  #windowId: number | null = null;
  #surface: SurfaceState = 'normal';
  #settling: NodeJS.Timeout | null = null;
  #putAwayAt = -Infinity;
  #bounds: Bounds;
  #pictured = false;
  /** Hidden, and the screen shows it no more. */
  #gone = false;
  #inputEnabled = true;
  visible = false;
  minimized = false;
  maximized = false;
  destroyed = false;

  constructor(options: WindowOptions, parts: WindowParts) {
    const { x = 0, y = 0, width, height, page } = options;
    this.#options = options;
    this.#parts = parts;
    this.floating = options.floating === true;
    this.#bounds = { x, y, width, height };
    this.page = new ViewPage({
      settings: page,
      colour: options.backgroundColour,
      // Every session of this layer is one of these.
      session: page.session as ViewSession,
      channels: parts.channels,
      probe: parts.probe,
      owner: {
        opened: (target) => this.#opened(target),
        pictured: () => this.#showPicture(),
        changed: (what) => this.#noticeChange(what),
        commanded: parts.commanded,
        isPutAway: () => !this.visible && this.#pictured,
        closeAsked: () => void this.#queue.run(() => this.#askToClose()),
        gone: () => this.#finish(),
      },
    });
  }

  show(): void {
    if (this.destroyed) return;
    const hidden = !this.visible;
    this.visible = true;
    this.#gone = false;
    this.#apply();
    if (hidden) this.#changed.notify('show');
  }

  hide(): void {
    if (this.destroyed || !this.visible) return;
    this.visible = false;
    this.#apply();
    this.#changed.notify('hide');
  }

  focus(): void {
    this.#act((session) => session.send('Page.bringToFront'));
  }

  restore(): void {
    if (this.minimized) this.minimized = false;
    else this.maximized = false;
    this.#apply();
  }

  maximize(): void {
    this.maximized = true;
    this.minimized = false;
    this.#apply();
  }

  destroy(): void {
    if (this.destroyed) return;
    if (this.#target) this.#closeTarget(this.#target);
    this.page.gone();
  }

  restoredBounds(): Bounds {
    return this.#bounds;
  }

  setInputEnabled(on: boolean): void {
    this.#inputEnabled = on;
    this.#target?.session.post('Input.setIgnoreInputEvents', { ignore: !on });
  }

  // Only the other system draws its buttons over the page.
  setCaptionOverlay(_overlay: CaptionOverlay): void {}

  onFirstPicture(listener: () => void): Remove {
    return this.#firstPicture.add(listener);
  }

  onCloseRequested(listener: (request: Cancellable) => void): Remove {
    return this.#closeRequested.add(listener);
  }

  onClosed(listener: () => void): Remove {
    return this.#closed.add(listener);
  }

  onChange(kinds: readonly WindowChange[], listener: (kind: WindowChange) => void): Remove {
    return this.#changed.add((kind) => {
      if (kinds.includes(kind)) listener(kind);
    });
  }

  /** The close request that the member's click makes, for a quit. */
  requestClose(): Promise<void> {
    return this.#queue.run(() => this.#askToClose());
  }

  #opened(target: PageTarget): void {
    if (this.destroyed) {
      this.#closeTarget(target);
      return;
    }
    this.#target = target;
    const { session } = target;
    session.post('Emulation.setDefaultBackgroundColorOverride', {
      color: parseColour(this.#options.backgroundColour),
    });
    interceptFileFields(session, (multiple, choose) => {
      this.#parts.chooseFiles(this, multiple).then((files) => {
        if (files.length > 0) choose(files);
      }, this.#parts.report);
    });
    if (!this.#inputEnabled) this.setInputEnabled(false);
    this.#act(() => this.#place(session));
    this.#apply();
  }

  #closeTarget({ id }: PageTarget): void {
    (this.#options.page.session as ViewSession).browser?.protocol.post('Target.closeTarget', {
      targetId: id,
    });
  }

  #showPicture(): void {
    this.#pictured = true;
    this.#firstPicture.notify();
    this.#apply();
  }

  #finish(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.visible = false;
    this.#parts.closed(this);
    this.#closed.notify();
  }

  #noticeChange(what: WindowNotice): void {
    if (what === 'focus') this.#parts.focused(this);
    if (what === 'hidden') this.#gone = !this.visible;
    if (what === 'visible' && this.visible) this.#putAwayAt = -Infinity;
    this.#act((session) => this.#refresh(session));
  }

  async #askToClose(): Promise<void> {
    if (this.destroyed) return;
    if (this.#target) await this.#refresh(this.#target.session).catch(() => {});
    let cancelled = false;
    this.#closeRequested.notify({ cancel: () => void (cancelled = true) });
    if (!cancelled) this.destroy();
  }

  /** Runs a step with the browser after those before it. A window that goes meanwhile needs it no more. */
  #act(step: (session: ProtocolSession) => Promise<unknown>): void {
    this.#queue
      .run(async () => {
        if (this.#target && !this.destroyed) await step(this.#target.session);
      })
      .catch((error: unknown) => {
        if (!this.destroyed) this.#parts.report(error);
      });
  }

  async #place(session: ProtocolSession): Promise<void> {
    const { width, height, x, y, contentSize } = this.#options;
    const { screens } = this.#parts;
    const { windowId } = await session.send('Browser.getWindowForTarget', {});
    this.#windowId = windowId;
    await screens.refresh(session);
    const place = screens.place({ width, height }, x !== undefined && y !== undefined ? { x, y } : null);
    this.#bounds = place;
    const size = { width: place.width, height: place.height };
    await session.send('Browser.setWindowBounds', {
      windowId,
      bounds: { left: place.x, top: place.y, ...(!contentSize && size) },
    });
    if (contentSize) await session.send('Browser.setContentsSize', { windowId, ...size });
    if (!this.floating) return;
    // The frame makes it larger than its place was meant for.
    const { bounds } = await session.send('Browser.getWindowForTarget', {});
    const corner = screens.moveInside({ x: x ?? place.x, y: y ?? place.y, ...size, ...bounds });
    await session.send('Browser.setWindowBounds', { windowId, bounds: { left: corner.x, top: corner.y } });
  }

  /** Brings the browser's window to the state that this one has. */
  #apply(): void {
    this.#act((session) => this.#change(session, (later) => this.#insist(later)));
  }

  async #change(
    session: ProtocolSession,
    whenSettled: (session: ProtocolSession) => Promise<void>,
  ): Promise<void> {
    const state = this.#wishedSurface();
    if (state === this.#surface || this.#windowId === null) return;
    const windowId = this.#windowId;
    // The browser knows no way between two special states.
    if (state !== 'normal' && this.#surface !== 'normal') {
      await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    }
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: state } });
    this.#surface = state;
    if (state === 'minimized') this.#putAwayAt = performance.now();
    this.#settle(whenSettled);
  }

  #settle(whenSettled: (session: ProtocolSession) => Promise<void>): void {
    if (this.#settling) clearTimeout(this.#settling);
    this.#settling = setTimeout(() => {
      this.#settling = null;
      this.#act(whenSettled);
    }, SETTLE_MS).unref();
  }

  /** Called back, and not seen on the screen since. */
  get #isReturning(): boolean {
    return this.visible && !this.minimized && performance.now() - this.#putAwayAt < RETURN_MS;
  }

  /** Asks for the state once more where the browser did not take it. */
  async #insist(session: ProtocolSession): Promise<void> {
    const { bounds } = await session.send('Browser.getWindowForTarget', {});
    // Another change has begun meanwhile.
    if (this.#settling) return;
    this.#surface = bounds.windowState ?? 'normal';
    if (!this.#isReturning) return this.#change(session, (later) => this.#refresh(later));
    this.#settle((later) => this.#insist(later));
    await this.#change(session, (later) => this.#insist(later));
  }

  #wishedSurface(): SurfaceState {
    // A new window is on the screen already. Whoever wants it shows it with its first picture; until then it stays, since
    // going away for a moment would look worse.
    if ((!this.visible && this.#pictured) || this.minimized) return 'minimized';
    return this.maximized ? 'maximized' : 'normal';
  }

  /** Takes over what the member did to the window. */
  async #refresh(session: ProtocolSession): Promise<void> {
    if (this.#settling || this.#surface !== this.#wishedSurface()) return;
    const { bounds } = await session.send('Browser.getWindowForTarget', {});
    const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = bounds;
    if (!this.visible) {
      if (!this.#gone || windowState === 'minimized') return;
      // The member brought it back from the task bar.
      this.#surface = windowState;
      this.show();
    }
    if (windowState === 'minimized' && this.#isReturning) {
      this.#surface = windowState;
      return this.#change(session, (later) => this.#insist(later));
    }
    const place = { x: left, y: top, width, height };
    // On its way to or from the task bar a window has a place outside every screen.
    if (windowState === 'normal' && this.#parts.screens.reach(place)) this.#bounds = place;
    const { minimumWidth = 0, minimumHeight = 0 } = this.#options;
    // The browser knows no least size, so a window that was drawn too small grows back.
    if (
      windowState === 'normal' &&
      this.#windowId !== null &&
      (width < minimumWidth || height < minimumHeight)
    ) {
      await session.send('Browser.setWindowBounds', {
        windowId: this.#windowId,
        bounds: { width: Math.max(width, minimumWidth), height: Math.max(height, minimumHeight) },
      });
    }
    this.#surface = windowState;
    this.minimized = windowState === 'minimized';
    if (!this.minimized) this.maximized = windowState === 'maximized';
  }
}
