/*
 * Connects the window's browser requests to the managed browser service. Each request is checked
 * for its sender, parsed and carried out, and the answer is the state of the chat's browser
 * afterwards; state changes are also pushed as they come. The channel remembers which chat is on
 * screen and numbers the presentations, so that late or outdated ones can be told apart. When the
 * page goes the browser is hidden, and when the channels close it is reset.
 */
import type { AppWindow, DialogsPort, Sender } from '../../../platform/ports.ts';
import {
  BrowserPreviewRequestSchema,
  BrowserUiRequestSchema,
  type BrowserState,
  type BrowserUiRequest,
} from '../../contracts/ipc/browser.ts';
import { BROWSER_CHANNELS } from '../../contracts/ipc/channels.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import type { WindowChannels } from './channels.ts';
import { FollowedPages } from './documents.ts';

type RequestOf<Kind extends BrowserUiRequest['kind']> = Extract<BrowserUiRequest, { kind: Kind }>;

/** What a member does in the browser of a chat; the agent waits meanwhile. */
type BrowserOperation =
  | { readonly kind: 'back' | 'forward' | 'reload' | 'close'; readonly tabId: string }
  | { readonly kind: 'navigate'; readonly tabId: string; readonly url: string }
  | { readonly kind: 'open'; readonly url: string };

/** The browser that agents use in chats, as its member watches and steers it. */
export interface ManagedBrowserService {
  /** Fails for a chat of somebody else. */
  state(sessionId: string): BrowserState | Promise<BrowserState>;
  /**
   * Takes no chat, because it reaches beyond a single one: the dialog in `#clear` speaks of all
   * tasks of the account.
   */
  clearData(): Promise<void>;
  control(sessionId: string, action: RequestOf<'control'>['action']): Promise<unknown>;
  operate(sessionId: string, operation: BrowserOperation): Promise<unknown>;
  /** `isCurrent` turns false when a later presentation takes over. */
  present(request: RequestOf<'present'>, isCurrent: () => boolean): Promise<unknown>;
  signIn(request: RequestOf<'signIn'>): Promise<unknown>;
  capture(sessionId: string, tabId: string): Promise<string | null>;
  reset(): Promise<unknown>;
  readonly subscribe: Source<BrowserState>;
}

export interface BrowserServices {
  readonly browser: ManagedBrowserService;
  readonly dialogs: Pick<DialogsPort, 'ask'>;
  /**
   * A function rather than a window, so that the owner is looked up at the moment a dialog opens.
   */
  readonly getWindow: () => AppWindow | null;
}

export function registerBrowserIpc(channels: WindowChannels, services: BrowserServices): void {
  new BrowserChannel(channels, services.browser, services).open();
}

class BrowserChannel {
  readonly #channels: WindowChannels;
  readonly #browser: ManagedBrowserService;
  readonly #services: Omit<BrowserServices, 'browser'>;
  /** A page that goes takes the browser off the screen. */
  readonly #pages = new FollowedPages(() => this.#hide());
  /**
   * The chat whose browser is on screen, or null when none is. Only `#present` sets it.
   */
  #presented: string | null = null;
  /**
   * Grows by one with each presentation, including those that hide the browser.
   */
  #revision = 0;

  constructor(channels: WindowChannels, browser: ManagedBrowserService, services: BrowserServices) {
    this.#channels = channels;
    this.#browser = browser;
    this.#services = services;
  }

  open(): void {
    // `handleFreely` checks no sender and wraps no errors, so the check must come first here, and
    // whatever is thrown rejects the window's call.
    this.#channels.handleFreely(BROWSER_CHANNELS.request, async (value, sender) => {
      this.#assertSender(sender, 'Browser request rejected.');
      const request = BrowserUiRequestSchema.parse(value);
      // Follows the page before serving, so that it is already watched while the presentation is
      // still running.
      if (request.kind === 'present') this.#pages.follow(sender.page);
      await this.#serve(request);
      // Read only after the operation has finished, so the answer reflects its effect.
      return this.#browser.state(request.sessionId);
    });
    this.#channels.handleFreely(BROWSER_CHANNELS.preview, async (value, sender) => {
      this.#assertSender(sender, 'Browser preview rejected.');
      const { sessionId, tabId } = BrowserPreviewRequestSchema.parse(value);
      return this.#browser.capture(sessionId, tabId);
    });
    this.#channels.follow(BROWSER_CHANNELS.changed, (listener) => this.#browser.subscribe(listener));
    this.#channels.onClose(() => {
      this.#pages.close();
      // Closing does not wait for the reset, so a rejection has to be caught here or it would go
      // unhandled.
      this.#browser.reset().catch(() => undefined);
    });
  }

  async #serve(request: BrowserUiRequest): Promise<unknown> {
    const browser = this.#browser;
    const { sessionId } = request;
    switch (request.kind) {
      case 'state':
        // Nothing to do, as the caller answers with the state anyway.
        return;
      case 'clear':
        return this.#clear(sessionId);
      case 'navigation':
        return browser.operate(sessionId, { kind: request.direction, tabId: request.tabId });
      case 'control':
        return browser.control(sessionId, request.action);
      case 'present':
        // Only the chat on screen may hide the browser. If `a` sends null bounds after `b` was
        // presented, obeying would take away the browser of `b`.
        if (request.bounds === null && this.#presented !== sessionId) return;
        return this.#present(request);
      case 'navigate': {
        const { tabId, url } = request;
        // Without a tab to steer, the address opens in a new one.
        return browser.operate(
          sessionId,
          tabId === null ? { kind: 'open', url } : { kind: 'navigate', tabId, url },
        );
      }
      case 'close':
        return browser.operate(sessionId, { kind: 'close', tabId: request.tabId });
      case 'signIn':
        return browser.signIn(request);
    }
  }

  async #clear(sessionId: string): Promise<void> {
    // Nobody is asked about the browser of somebody else's chat.
    await this.#browser.state(sessionId);
    const { dialogs, getWindow } = this.#services;
    // Looked up after the wait above, since the window may have changed meanwhile. With no window
    // the question is asked without an owner.
    const owner = getWindow();
    const pressed = await dialogs.ask({
      type: 'question',
      title: 'Clear website data?',
      message: 'Sign out of websites for this account?',
      detail:
        'This closes browser tabs in all its tasks and clears saved website logins and cache on this device.',
      buttons: ['Cancel', 'Clear website data'],
      defaultButton: 0,
      cancelButton: 0,
      ...(owner && { owner }),
    });
    // 1 is the index of the clearing button. Cancel is both the default and the cancel button, so
    // dismissing the dialog leaves the data alone.
    if (pressed === 1) await this.#browser.clearData();
  }

  /**
   * Number and chat are both set before the browser is called, so requests that overlap see the
   * latest values. Each call keeps its own number: after two calls the first compares 1 with 2 and
   * is no longer current, while the second compares 2 with 2.
   */
  #present(request: RequestOf<'present'>): Promise<unknown> {
    this.#revision += 1;
    const revision = this.#revision;
    this.#presented = request.bounds === null ? null : request.sessionId;
    return this.#browser.present(request, () => revision === this.#revision);
  }

  #hide(): void {
    const sessionId = this.#presented;
    // Keeps a page that goes from causing a needless call when nothing is shown, for instance
    // after an earlier navigation.
    if (sessionId === null) return;
    // Goes through `#present` so that a presentation still under way stops being current. Nobody
    // awaits the result, hence the catch.
    this.#present({ kind: 'present', sessionId, tabId: null, bounds: null }).catch(() => undefined);
  }

  #assertSender(sender: Sender, refusal: string): void {
    try {
      this.#channels.assertSender(sender);
    } catch (cause) {
      // The window gets the channel's own sentence, and the actual reason stays in `cause`.
      throw new Error(refusal, { cause });
    }
  }
}
