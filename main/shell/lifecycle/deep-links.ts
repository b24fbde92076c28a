/*
 * Sorts links by kind and keeps the ones that finish a sign-in or sign-up until someone can take
 * them. A link is checked when it arrives, waits in one queue and is handed on in order of
 * arrival, one at a time. Without a receiver the queue stands still, so whoever provides one has
 * to call the drain afterwards. A refused link ends up as a diagnostic record, not as an error for
 * the caller.
 */
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { classifyDiagnosticError } from '../../contracts/diagnostics/identifiers.ts';
import { isDesktopOpenUrl, parseRuntimeDesktopAuthCallback } from '../../contracts/links/sign-in-callback.ts';

/**
 * Links beyond this are dropped with a warning. The one being handed on has left the queue and
 * does not count.
 */
const MAX_WAITING = 4;
const CONFIRMATION_PATH = '/email-verified';

/** Who finishes what was begun in the browser; absent until the signed-in application stands. */
export interface LinkReceiver {
  readonly confirmSignup: (link: string) => Promise<unknown>;
  /**
   * Null makes a sign-in link end as rejected, while confirmations still go through.
   */
  readonly finishSignIn: ((link: string) => Promise<unknown>) | null;
}

interface DesktopLinksOptions {
  readonly scheme: string;
  readonly callbackUrl: string;
  /** Throws for a link that confirms no sign-up. */
  readonly checkConfirmation: (link: string, expectedUrl: string) => unknown;
  readonly openWindow: () => void;
  readonly receiver: () => LinkReceiver | null;
  readonly record: RecordDiagnostic;
}

/** Takes the links of the product's scheme: they open the window, finish a sign-in or confirm a sign-up. */
export class DesktopLinks {
  readonly #options: DesktopLinksOptions;
  readonly #waiting: string[] = [];
  #draining = false;

  constructor(options: DesktopLinksOptions) {
    this.#options = options;
  }

  /** Returns whether any of the texts was a link of the product, valid or not. */
  enqueueRuntimeUrls(texts: readonly string[]): boolean {
    // The colon keeps "ostrel-staging:" from passing as "ostrel", and the plain arguments of a
    // command line fall out here.
    const links = texts.filter((text) => text.startsWith(`${this.#options.scheme}:`));
    for (const link of links) this.#take(link);
    void this.drainDesktopAuthCallbackUrls();
    return links.length > 0;
  }

  async drainDesktopAuthCallbackUrls(): Promise<void> {
    const receiver = this.#options.receiver();
    // One drain at a time keeps the order. A second call can return at once, because the running
    // loop also takes what is queued while it awaits.
    if (this.#draining || !receiver) return;
    this.#draining = true;
    try {
      for (let link = this.#waiting.shift(); link !== undefined; link = this.#waiting.shift()) {
        await this.#handOn(link, receiver);
      }
    } finally {
      this.#draining = false;
    }
  }

  #take(link: string): void {
    if (isDesktopOpenUrl(link, this.#options.scheme)) {
      this.#options.openWindow();
    } else if (!this.#isCallback(link)) {
      this.#warn('desktop-protocol', 'invalid-desktop-url');
    } else if (this.#waiting.length >= MAX_WAITING) {
      this.#warn('desktop-auth', 'callback-queue-full');
    } else {
      this.#waiting.push(link);
    }
  }

  #isCallback(link: string): boolean {
    const { callbackUrl, checkConfirmation } = this.#options;
    try {
      if (isConfirmation(link)) {
        checkConfirmation(link, callbackUrl.replace('/callback', CONFIRMATION_PATH));
      } else {
        parseRuntimeDesktopAuthCallback(link, callbackUrl);
      }
      return true;
    } catch {
      // Also reached when the text is no URL at all and `new URL` throws.
      return false;
    }
  }

  /**
   * Catches what the receiver throws, so that one refused link does not end the drain. The link
   * has already left the queue and is not tried again.
   */
  async #handOn(link: string, receiver: LinkReceiver): Promise<void> {
    try {
      if (isConfirmation(link)) {
        this.#options.openWindow();
        await receiver.confirmSignup(link);
      } else {
        if (!receiver.finishSignIn) throw new Error('Browser sign-in unavailable');
        await receiver.finishSignIn(link);
      }
      this.#options.record({ level: 'info', component: 'desktop-auth', code: 'callback-completed' });
    } catch (error) {
      this.#warn('desktop-auth', 'callback-rejected', { ...classifyDiagnosticError(error) });
    }
  }

  /** The link itself is never recorded: it may hold a code. */
  #warn(component: string, code: string, attributes?: Readonly<Record<string, string>>): void {
    this.#options.record({ level: 'warning', component, code, ...(attributes && { attributes }) });
  }
}

function isConfirmation(link: string): boolean {
  return new URL(link).pathname === CONFIRMATION_PATH;
}
