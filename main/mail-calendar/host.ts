/*
 * Ties the life of the mail and calendar service to the signed-in member. Asking for the service
 * starts it on first use, and a change of member ends the old one before the new one is created.
 * All of this hangs on two fields: the current entry, which holds a promise so that callers during
 * a start share it, and a chain of endings that each new start waits for.
 */
import path from 'node:path';
import { type LocalDataScope, scopesEqual } from '../contracts/cloud/local-data.ts';
import { type CalendarEvent, parseCalendarRange } from '../contracts/mail/calendar.ts';
import { ProductBoundaryError } from '../contracts/product/boundary-error.ts';
import type { MailCalendarConnectorPort } from './connector-port.ts';
import type { ServiceOptions } from './service/context.ts';
import { MailCalendarService } from './service/service.ts';
import { mailCalendarFolder, MailCalendarStore } from './store/store.ts';

interface HostOptions extends Omit<ServiceOptions, 'store' | 'connectors' | 'forwardedRoot'> {
  /** Null while nobody is signed in. */
  readonly scope: () => LocalDataScope | null;
  readonly durableRoot: string;
  readonly connectors: (scope: LocalDataScope) => MailCalendarConnectorPort;
}

/** Keeps the one service of whoever is signed in. Two never run at once, and none serves another member. */
export class MailCalendarHost {
  readonly #options: HostOptions;
  #current: { readonly scope: LocalDataScope; readonly service: Promise<MailCalendarService> } | null = null;
  /** Settles when every earlier service has ended. Never rejects. */
  #closed: Promise<void> = Promise.resolve();
  #isDisposed = false;

  constructor(options: HostOptions) {
    this.#options = options;
  }

  async service(): Promise<MailCalendarService> {
    if (this.#isDisposed) throw new ProductBoundaryError('unavailable', 'Ostrel is closing.', false);
    const scope = this.#options.scope();
    if (!scope) throw new ProductBoundaryError('auth_expired', 'Sign in to use Email and Calendar.', false);
    // Nothing is awaited between this check and storing the new entry, so two calls in a row
    // cannot start two services.
    if (this.#current && scopesEqual(this.#current.scope, scope)) return this.#current.service;
    this.#close();
    const entry = { scope, service: this.#closed.then(() => this.#create(scope)) };
    this.#current = entry;
    // A failed start is forgotten, so the next call tries again. The comparison protects an entry
    // that has replaced this one meanwhile.
    entry.service.catch(() => {
      if (this.#current === entry) this.#current = null;
    });
    return entry.service;
  }

  /** Starts the new member's service at once: their scheduled mail must not wait until they open a page. */
  scopeChanged(): void {
    if (this.#isDisposed || !this.#options.scope()) this.#close();
    else this.service().catch(this.#options.onBackgroundError);
  }

  wake(): void {
    this.#current?.service.then((service) => service.wake()).catch(this.#options.onBackgroundError);
  }

  /** For meeting reminders: from the copy alone, and never failing. */
  async upcomingEvents(from: string, to: string): Promise<CalendarEvent[]> {
    // Checked outside the try, so being signed out is not reported as an error.
    if (this.#isDisposed || !this.#options.scope()) return [];
    try {
      return (await this.service()).upcomingEvents(parseCalendarRange({ from, to }));
    } catch (error) {
      this.#options.onBackgroundError(error);
      return [];
    }
  }

  dispose(): Promise<void> {
    // Set first, so that no call can start a service once closing has begun.
    this.#isDisposed = true;
    this.#close();
    return this.#closed;
  }

  async #create(scope: LocalDataScope): Promise<MailCalendarService> {
    const { durableRoot, connectors, onBackgroundError } = this.#options;
    const store = await MailCalendarStore.open(durableRoot, scope, onBackgroundError);
    const service = new MailCalendarService({
      ...this.#options,
      store,
      connectors: connectors(scope),
      forwardedRoot: path.join(mailCalendarFolder(durableRoot, scope), 'forwarded'),
    });
    try {
      service.start();
      return service;
    } catch (error) {
      // Awaited before the error goes on: the entry is cleared only after that, so a retry cannot
      // run beside the failed service.
      await service.dispose();
      throw error;
    }
  }

  #close(): void {
    if (!this.#current) return;
    // A service still starting is waited for and then disposed. Its start already waited for the
    // earlier endings, so this one promise covers them too.
    this.#closed = this.#current.service
      .then((service) => service.dispose())
      .catch(this.#options.onBackgroundError);
    this.#current = null;
  }
}
