/*
 * Connects a shown view with the surface that stands for it in a window's page. Pictures, dialogs,
 * glow and placement go out through `send`, and answers come back through `#hear`, which passes
 * the member's input on to the guest page. Both directions carry the presentation's id. Input
 * reaches the page only after `stream` has supplied a session, and `end` has to be called to
 * remove the listeners and the surface.
 */
import { cutText } from '../../main/contracts/values/text.ts';
import { SerialQueue } from '../../main/support/serial-queue.ts';
import { settlesWithin } from '../../main/support/wait.ts';
import type { Detail, ProtocolSession } from '../chromium/protocol.ts';
import {
  SURFACE_CHANNEL,
  type FromGuest,
  type FromSurface,
  type MemberInput,
  type ToSurface,
} from '../page/surface/messages.ts';
import type { AppWindow, Bounds, Glow, Remove, Size } from '../ports.ts';
import type { ViewPage } from '../windows/page.ts';
import { dispatchInput } from './member-input.ts';
import { PictureStream } from './picture-stream.ts';

interface PresentedView {
  readonly zoom: () => number;
  readonly isScaled: () => boolean;
  readonly size: () => Size;
  readonly setScale: (scale: number) => void;
  readonly captureStill: () => Promise<string>;
  readonly escape: () => boolean;
  readonly edited: () => void;
  /** The window's page has gone, and the surface with it. */
  readonly lost: () => void;
}

/** How long a click or key entitles the page to the clipboard, a picker or a file dialog. */
const GESTURE_MS = 5_000;
/** A minimised window runs no animations, and nobody should wait for it. */
const GLOW_TIMEOUT_MS = 1_000;
const INPUT_TIMEOUT_MS = 2_000;
const MAX_DIALOG_TEXT = 2_000;

/**
 * Counted for the whole module, so a message meant for an earlier stay in the same window is not
 * taken for this one.
 */
let lastId = 0;

/** One stay of a view in a window: pictures go to its surface, the member's input comes back. */
export class Presentation {
  readonly window: AppWindow;
  readonly #id = ++lastId;
  readonly #view: PresentedView;
  readonly #removers: readonly Remove[];
  readonly #inputs = new SerialQueue();
  #session: ProtocolSession | null = null;
  #stream: PictureStream | null = null;
  /**
   * Minus infinity makes `hasGesture` false until the first real input; zero would count as a
   * gesture during the first five seconds of the process.
   */
  #gestureAt = -Infinity;
  #dialogOpen = false;
  /**
   * Passes the picked value to the page that last asked for a picker.
   */
  #setPicked: ((value: string) => void) | null = null;
  #glowUpdate = 0;
  #glowSettled = Promise.withResolvers<void>();

  constructor(window: AppWindow, view: PresentedView) {
    this.window = window;
    this.#view = view;
    // Every page of this layer is one of these.
    const page = window.page as ViewPage;
    this.#removers = [
      page.onSurfaceMessage(([id, message]) => id === this.#id && this.#hear(message)),
      page.on('load-started', view.lost),
      page.on('renderer-gone', view.lost),
      page.on('destroyed', view.lost),
    ];
  }

  get hasGesture(): boolean {
    return performance.now() - this.#gestureAt < GESTURE_MS;
  }

  place(bounds: Bounds, bottomRadius: number): void {
    this.send({ kind: 'place', bounds: { ...bounds }, bottomRadius });
  }

  /** Starts the pictures, or starts them anew at another size. */
  stream(session: ProtocolSession): void {
    this.#session = session;
    this.#stream ??= new PictureStream({
      session,
      captureStill: this.#view.captureStill,
      isScaled: this.#view.isScaled,
      send: (base64) => this.send({ kind: 'picture', base64 }),
    });
    this.#stream.start(this.#view.size());
  }

  async setGlow(glow: Glow | null): Promise<void> {
    // Releases a caller still waiting for the previous glow, which the new one replaces.
    this.#glowSettled.resolve();
    this.#glowSettled = Promise.withResolvers();
    this.send({ kind: 'glow', glow, update: ++this.#glowUpdate });
    // Goes on after a second even without an answer, so a caller is delayed but never stuck.
    await settlesWithin(this.#glowSettled.promise, GLOW_TIMEOUT_MS);
  }

  showDialog({ type, url, message, defaultPrompt = '' }: Detail<'Page.javascriptDialogOpening'>): void {
    this.#dialogOpen = true;
    // The member sees "beforeunload" as a plain confirmation. The host is left empty when the
    // address cannot be parsed or its host ends in `.invalid`, and both texts are cut to 2,000.
    this.send({
      kind: 'dialog',
      dialog: {
        type: type === 'beforeunload' ? 'confirm' : type,
        host: URL.parse(url)?.host.replace(/^.*\.invalid$/, '') ?? '',
        message: cutText(message, MAX_DIALOG_TEXT),
        defaultText: cutText(defaultPrompt, MAX_DIALOG_TEXT),
      },
    });
  }

  dialogClosed(): void {
    // A dialog may be reported closed when none is shown here; the surface is told only if there
    // is one to remove.
    if (this.#dialogOpen) this.send({ kind: 'dialog', dialog: null });
    this.#dialogOpen = false;
  }

  relay(message: Exclude<FromGuest, { kind: 'title' }>, run: (script: string) => void): void {
    // The page may change the cursor at any time, but its other requests count only within five
    // seconds of a click, key or dialog answer.
    if (message.kind !== 'cursor' && !this.hasGesture) return;
    // `JSON.stringify` turns the value into a script literal, so quotes or line breaks in it
    // cannot end the string early.
    if (message.kind === 'picker') this.#setPicked = (value) => run(`setPicked(${JSON.stringify(value)})`);
    this.send(message);
  }

  send(message: ToSurface): void {
    this.window.page.push(SURFACE_CHANNEL, [this.#id, message]);
  }

  end(): void {
    // Listeners go first, so nothing that happens during the rest of the teardown calls back into
    // the view.
    for (const remove of this.#removers) remove();
    this.#stream?.stop();
    this.#glowSettled.resolve();
    // Nobody could answer it any more, and it would block the page.
    if (this.#dialogOpen) this.#session?.post('Page.handleJavaScriptDialog', { accept: false });
    this.send({ kind: 'remove' });
  }

  #hear(message: FromSurface): void {
    switch (message.kind) {
      case 'ready':
        return this.#view.setScale(message.scale);
      case 'drawn':
        // Reports a picture as shown, which lets the stream send one that it kept waiting.
        return this.#stream?.drawn();
      case 'picked':
        // A picked value changes the form without any typed text, so it is counted as an edit
        // here.
        this.#view.edited();
        return this.#setPicked?.(message.value);
      case 'dialog-closed':
        // Answering a dialog is an act of the member and renews the gesture.
        this.#gestureAt = performance.now();
        return this.#session?.post('Page.handleJavaScriptDialog', {
          accept: message.accept,
          promptText: message.text,
        });
      case 'glow-settled':
        // If update 3 has been sent, a late answer to update 2 must not end the wait for 3.
        if (message.update === this.#glowUpdate) this.#glowSettled.resolve();
        return;
      default:
        this.#dispatch(message);
    }
  }

  #dispatch(input: MemberInput): void {
    // `escape` is asked only when the key goes down. If it takes the key, the page never sees the
    // press and the surface gives up the keyboard.
    if (input.kind === 'key' && input.down && input.key === 'Escape' && this.#view.escape()) {
      return this.send({ kind: 'blur' });
    }
    // Moving the mouse or scrolling shows no intent, so it neither renews the gesture nor holds up
    // the input behind it.
    const isMotion = input.kind === 'wheel' || (input.kind === 'mouse' && input.type === 'mouseMoved');
    if (!isMotion) this.#gestureAt = performance.now();
    // Keys that produce no text, such as arrows, do not count as edits.
    if ('text' in input && input.text !== '') this.#view.edited();
    const session = this.#session;
    // Before `stream` there is no page to send to, and the input is dropped instead of kept for
    // later.
    if (session === null) return;
    // Keys, text and clicks take different ways into the page, and would overtake each other.
    void this.#inputs.run(async () => {
      const dispatched = dispatchInput(session, input, this.#view.zoom()).catch(() => {});
      // Each click or key waits for the one before, but for two seconds at most, so a hanging page
      // cannot block the queue for good.
      if (!isMotion) await settlesWithin(dispatched, INPUT_TIMEOUT_MS);
    });
  }
}
