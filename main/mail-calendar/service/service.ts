/*
 * Routes each named request of the mail and calendar pages to the part that answers it, and runs
 * background work between requests. The constructor builds one shared context and hands it to the
 * parts, then fills a table from method names to handlers. A request is parsed, passed to its
 * handler and tracked as pending until it settles. Polling goes through one loop helper keyed by
 * name, used for visible pages and for the coming events alike. Disposal stops loops and timers,
 * waits for pending work, and only then closes the store.
 */
import { ConnectorFileFailure } from '../../cloud-client/transfers.ts';
import type { CalendarEvent, CalendarRange } from '../../contracts/mail/calendar.ts';
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import {
  MAIL_CALENDAR_METHODS,
  type MailCalendarInvocation,
  type MailCalendarMethods,
} from '../../contracts/mail/methods.ts';
import { availabilityFor } from '../connectors/connection.ts';
import { fetchRemoteImages } from '../content/remote-images.ts';
import type { AccountScope } from '../store/accounts.ts';
import { MailActions } from './actions.ts';
import { downloadAttachment, inlineImages } from './attachments.ts';
import { CalendarSync, REMINDER_WINDOW_MS } from './calendars.ts';
import { ServiceContext, type ServiceOptions } from './context.ts';
import { readThread } from './conversations.ts';
import { EventWriter } from './event-writes.ts';
import { ForwardedFiles } from './forwarded-files.ts';
import { MailLists } from './mail-lists.ts';
import { MailSender } from './sending.ts';

const HOUR_MS = 3_600_000;
const PAGE_POLL_MS = 120_000;
const CALENDAR_BACKGROUND_POLL_MS = 300_000;
/** The loop that keeps them fresh for meeting reminders. */
const COMING_EVENTS = 'calendar-background';

/**
 * Lets a handler whose result is null simply return nothing; invoke turns that undefined back into
 * null. The tuple brackets keep a union whole, so string | null stays as it is instead of being
 * split into string | void.
 */
type Answer<Value> = [Value] extends [null] ? void : Value;
type Handlers = {
  readonly [Name in keyof MailCalendarMethods]: (
    input: ReturnType<MailCalendarMethods[Name]['input']>,
  ) =>
    | Answer<ReturnType<MailCalendarMethods[Name]['result']>>
    | Promise<Answer<ReturnType<MailCalendarMethods[Name]['result']>>>;
};

/** Answers the Email and Calendar pages for one member in one organization. It owns its store. */
export class MailCalendarService {
  readonly #context: ServiceContext;
  readonly #lists: MailLists;
  readonly #sender: MailSender;
  readonly #forwarded: ForwardedFiles;
  readonly #calendar: CalendarSync;
  readonly #handlers: Handlers;
  /** What ends each running loop. */
  readonly #loops = new Map<string, () => void>();
  /**
   * Null until a first read has succeeded. A failed read leaves the earlier time in place.
   */
  #comingEventsReadAt: string | null = null;
  #disposal: Promise<void> | undefined;

  constructor(options: ServiceOptions) {
    const context = (this.#context = new ServiceContext(options));
    const lists = (this.#lists = new MailLists(context));
    const forwarded = (this.#forwarded = new ForwardedFiles(context, lists));
    const actions = new MailActions(context, lists);
    const sender = (this.#sender = new MailSender(context, lists, forwarded));
    const calendar = (this.#calendar = new CalendarSync(context));
    const events = new EventWriter(context, calendar);
    const pictures = {
      fetch: options.fetchImage ?? fetch,
      signal: context.signal,
      onError: (error: unknown) => context.report(error),
    };
    this.#handlers = {
      availability: async (scope) => availabilityFor(scope, await context.connections(scope)),
      mailAccounts: () => lists.mailAccounts(),
      mailFolders: (accountId) => lists.mailFolders(accountId),
      listThreads: (query) => lists.listThreads(query),
      readThread: ({ accountId, threadId }) => readThread(context, lists, accountId, threadId),
      applyThreadAction: (request) => actions.apply(request),
      send: (draft) => sender.send(draft),
      saveDraft: (draft) => sender.saveDraft(draft),
      cancelScheduled: (queuedId) => sender.cancelScheduled(queuedId),
      failedSends: () => sender.failedSends(),
      copyAttachments: (request) => forwarded.copy(request),
      downloadAttachment: (request) => downloadAttachment(context, lists, request),
      revealDownload: (path) => options.files.reveal(path),
      inlineImages: (request) => inlineImages(context, lists, request),
      remoteImages: (urls) => fetchRemoteImages(urls, pictures),
      calendarAccounts: () => calendar.calendarAccounts(),
      calendars: () => calendar.calendars(),
      setCalendarVisible: ({ calendarId, visible }) => calendar.setCalendarVisible(calendarId, visible),
      listEvents: (range) => calendar.listEvents(range),
      createEvent: (draft) => events.createEvent(draft),
      updateEvent: ({ eventId, draft }) => events.updateEvent(eventId, draft),
      deleteEvent: (eventId) => events.deleteEvent(eventId),
      respond: ({ eventId, response }) => events.respond(eventId, response),
      refresh: (scope) => this.#syncPage(scope, true),
      setActive: ({ scope, active }) => this.#setActive(scope, active),
    };
  }

  /** Reports what an earlier run left half sent, and begins to send scheduled mail and to read the coming events. */
  start(): void {
    this.#sender.start();
    void this.#context.background(this.#context.pending.track(this.#forwarded.prune()));
    this.#loop(COMING_EVENTS, CALENDAR_BACKGROUND_POLL_MS, () => this.#readComingEvents());
  }

  /**
   * The input is parsed before the handler is called, so malformed input rejects without any
   * handler running. Promise.try turns a synchronous throw, as from cancelScheduled, into a
   * rejection, so synchronous and asynchronous handlers are tracked and fail the same way.
   */
  async invoke({ method, input }: MailCalendarInvocation): Promise<unknown> {
    const handler = this.#handlers[method] as (input: unknown) => unknown;
    try {
      return (
        (await this.#context.pending.track(
          Promise.try(handler, MAIL_CALENDAR_METHODS[method].input(input)),
        )) ?? null
      );
    } catch (error) {
      // It names the attachment that is missing or too large.
      throw error instanceof ConnectorFileFailure
        ? new MailCalendarError('invalid_request', withoutFolders(error.message), { cause: error })
        : error;
    }
  }

  /**
   * Reads synchronously and outside the pending work that disposal waits for, so once disposal has
   * begun it answers with an empty list rather than reach for a store that is closing.
   */
  upcomingEvents(range: CalendarRange): CalendarEvent[] {
    return this.#disposal ? [] : this.#calendar.upcomingEvents(range);
  }

  /** While the computer slept, its timers stood still, but mail has come due and meetings may have been moved. */
  wake(): void {
    const context = this.#context;
    // Replaces the old timer with a wait worked out from the current clock. A mail that came due
    // ten minutes ago gets a wait of 0.
    this.#sender.armOutbox();
    const isLate = context.isStale(this.#comingEventsReadAt, CALENDAR_BACKGROUND_POLL_MS);
    if (isLate && this.#loops.has(COMING_EVENTS))
      void context.background(context.track(COMING_EVENTS, () => this.#readComingEvents()));
  }

  /** Settles when nothing is under way. */
  async idle(): Promise<void> {
    // This signal is never aborted, so it cannot cut the wait short. The context's own would not
    // do, since dispose ends the context before it waits here.
    await this.#context.pending.drain(new AbortController().signal);
  }

  dispose(): Promise<void> {
    // A second call gets the same promise, so the shutdown runs once. The order matters: loops and
    // the outbox timer stop first so that they start nothing new, and the store closes last
    // because work still under way may write to it.
    this.#disposal ??= (async () => {
      for (const end of this.#loops.values()) end();
      this.#sender.stop();
      this.#context.end();
      await this.idle();
      this.#context.store.close();
    })();
    return this.#disposal;
  }

  async #readComingEvents(): Promise<void> {
    const context = this.#context;
    // From the last full hour, so that the next 24 are always covered.
    const from = Math.floor(context.options.now() / HOUR_MS) * HOUR_MS;
    await this.#calendar.syncCalendarWindow({
      from: new Date(from).toISOString(),
      to: new Date(from + REMINDER_WINDOW_MS).toISOString(),
    });
    this.#comingEventsReadAt = context.now();
  }

  /**
   * Only the calendar takes force: a refresh asked for by the member passes true, polling passes
   * false.
   */
  #syncPage(scope: AccountScope, force: boolean): Promise<void> {
    return scope === 'mail' ? this.#lists.syncMail() : this.#calendar.syncCalendarPage(force);
  }

  /** A page's data are polled only while it is shown. */
  #setActive(scope: AccountScope, active: boolean): void {
    // Gives mail-page or calendar-page, both distinct from the key of the background loop, so
    // hiding the calendar page does not stop the reads for reminders.
    const key = `${scope}-page`;
    if (active) this.#loop(key, PAGE_POLL_MS, () => this.#syncPage(scope, false));
    else this.#loops.get(key)?.();
  }

  /** Runs at once, and again after the pause that follows each run, also a failed one. */
  #loop(key: string, pauseMs: number, task: () => Promise<void>): void {
    const context = this.#context;
    if (this.#loops.has(key) || context.signal.aborted) return;
    let cancelTimer: (() => void) | undefined;
    // During a run there may be no timer to cancel. Removing the entry is then what keeps that run
    // from scheduling another; the run itself is not interrupted.
    const end = () => {
      this.#loops.delete(key);
      cancelTimer?.();
    };
    const run = async () => {
      await context.background(context.track(key, task));
      // Compares the function, not just the key. If a page is hidden and shown again during a run,
      // the key holds the new loop's end, so the old run stops here and two chains never poll side
      // by side.
      if (this.#loops.get(key) === end)
        cancelTimer = context.options.scheduler.schedule(pauseMs, () => void run());
    };
    this.#loops.set(key, end);
    void run();
  }
}

/** Agents are told a file's whole path, as a JSON text; members know it by its name. */
function withoutFolders(message: string): string {
  // Shortens the first quoted path to what follows its last separator: "/home/docs/a.pdf" is too
  // large becomes “a.pdf” is too large. A message without a match is returned unchanged.
  return message.replace(/"(?:[^"\\]|\\.)*[\\/]((?:[^"\\/]|\\")+)"/, '“$1”');
}
