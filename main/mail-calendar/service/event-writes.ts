/*
 * Creates, updates, deletes and answers calendar events through the tools of the account's
 * connector. Each operation resolves the calendar and its connection before anything is sent, and
 * an event enters or leaves the copy only once the provider has accepted the call. All calls go
 * out through `#write`, and what comes back is put in the copy and announced to the calendar sync.
 * A creation that may have gone through despite an error gets an error of its own, because
 * repeating it could make a second event.
 */
import type { CalendarEvent, CalendarEventDraft, CalendarResponse } from '../../contracts/mail/calendar.ts';
import { EVENT_OUTCOME_UNKNOWN, MailCalendarError } from '../../contracts/mail/failures.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { MailCalendarConnection } from '../connectors/connection.ts';
import { saysNotFound, toolPayload } from '../connectors/results.ts';
import { type ProviderEvent, singleEvent } from '../providers/events.ts';
import type { StoredCalendar } from '../store/calendars.ts';
import { isGoogle, normalize } from './calendar-fetch.ts';
import { calendarGone, type CalendarSync } from './calendars.ts';
import { normalAddress, type ServiceContext } from './context.ts';
import { deliveryFailure } from './delivery-failure.ts';
import { googleCreation, googleUpdate, outlookCreation, outlookUpdate } from './event-arguments.ts';

const eventGone = (options?: ErrorOptions) =>
  new MailCalendarError('not_found', 'This event is gone.', options);

interface Target {
  readonly connection: MailCalendarConnection;
  readonly calendar: StoredCalendar;
}

/** Writes events at the provider and then in the copy, so that the page and the reminders need not wait for a sync. */
export class EventWriter {
  readonly #context: ServiceContext;
  readonly #sync: CalendarSync;

  constructor(context: ServiceContext, sync: CalendarSync) {
    this.#context = context;
    this.#sync = sync;
  }

  async createEvent(draft: CalendarEventDraft): Promise<CalendarEvent> {
    const target = await this.#targetOf(draft.calendarId);
    // Built outside the try: a repeating Outlook draft throws here, and that error reaches the
    // caller unchanged.
    const input = (isGoogle(target.connection) ? googleCreation : outlookCreation)(draft);
    // Set by the `onSubmit` callback that travels with the call. The same outage counts as "later"
    // while this is false and as "interrupted" once it is true.
    let wasSubmitted = false;
    let answer: PlainRecord | undefined;
    try {
      answer = await this.#write(target, 'create_event', input, () => (wasSubmitted = true));
      // `#storeWritten` is synchronous, so what it throws lands in the catch below, with `answer`
      // already set.
      return this.#storeWritten(target, answer);
    } catch (error) {
      // Once there is an answer the provider has accepted the call, so even a failure to read or
      // store it leaves the outcome open. A blocked tool gives neither an answer nor
      // "interrupted", and its error is rethrown as it is.
      if (answer || deliveryFailure(error, wasSubmitted) === 'interrupted') this.#mayBeCreated(target, error);
      throw error;
    }
  }

  async updateEvent(eventId: string, draft: CalendarEventDraft): Promise<CalendarEvent> {
    const { providerId, event } = this.#stored(eventId);
    if (draft.calendarId !== event.calendarId)
      throw new MailCalendarError('unsupported', "Events can't be moved to another calendar yet.");
    const target = await this.#targetOf(event.calendarId);
    // A draft that asks for a link passes if the event has one already; the update arguments never
    // mention video links.
    if (draft.addVideoLink && event.videoUrl === null) {
      throw new MailCalendarError('unsupported', 'A video link can only be added when the event is created.');
    }
    const input = (isGoogle(target.connection) ? googleUpdate : outlookUpdate)(draft, event);
    // The former event goes along so that the sync hears of the old times as well as the new ones.
    return this.#storeWritten(
      target,
      await this.#write(target, 'update_event', { event_id: providerId, ...input }),
      event,
    );
  }

  async deleteEvent(eventId: string): Promise<void> {
    const { providerId, event } = this.#stored(eventId);
    const target = await this.#targetOf(event.calendarId);
    await this.#writeExisting(target, 'delete_event', {
      event_id: providerId,
      send_updates: isGoogle(target.connection) ? 'all' : undefined,
    });
    // Reached only if the provider deleted the event; after a failure the copy keeps it.
    this.#context.store.calendars.deleteEvent(eventId);
    this.#sync.changed(target.calendar, [event]);
  }

  async respond(eventId: string, response: CalendarResponse): Promise<void> {
    const { providerId, event } = this.#stored(eventId);
    const target = await this.#targetOf(event.calendarId);
    await this.#writeExisting(target, 'respond_to_event', { event_id: providerId, response });
    // Comes in normalized form, so each guest's address is normalized before the two are compared.
    const own = this.#context.address(target.connection);
    const attendees = event.attendees.map((guest) =>
      normalAddress(guest.address) === own ? { ...guest, response } : guest,
    );
    this.#store(target, { providerId, event: { ...event, attendees, myResponse: response } });
  }

  /** Saved again, there would be two, and the guests would be invited twice. */
  #mayBeCreated({ calendar }: Target, cause: unknown): never {
    const context = this.#context;
    // The error thrown below doesn't carry the cause, so it would be lost if it weren't reported
    // here.
    context.report(cause);
    const refresh = () => {
      context.store.calendars.expireWindows(calendar.id);
      this.#sync.changed(calendar, []);
    };
    // `Promise.try` turns a synchronous throw of the refresh into a rejection, which `background`
    // reports. Otherwise a failing store would replace the error that warns against saving again.
    void context.background(Promise.try(refresh));
    throw new ProductBoundaryError('failed_precondition', EVENT_OUTCOME_UNKNOWN, false);
  }

  #stored(eventId: string): ProviderEvent {
    const stored = this.#context.store.calendars.event(eventId);
    if (!stored) throw eventGone();
    return stored;
  }

  /**
   * Rejects if the copy lacks the calendar or its account is not connected.
   */
  async #targetOf(calendarId: string): Promise<Target> {
    const calendar = this.#context.store.calendars.calendar(calendarId);
    if (!calendar) throw calendarGone();
    return { calendar, connection: await this.#context.connection('calendar', calendar.accountId) };
  }

  #write(
    { connection, calendar }: Target,
    operation: string,
    input: PlainRecord,
    onSubmit?: () => void,
  ): Promise<PlainRecord> {
    // An empty provider id becomes undefined, and `call` drops undefined values, so the tool gets
    // no `calendar_id` at all.
    const request = { calendar_id: calendar.providerId || undefined, ...input };
    return this.#context.call(connection, 'write', `${connection.kind}_${operation}`, request, onSubmit);
  }

  /** For tools that are told of nothing but the event, so that only the event can be what was not found. */
  async #writeExisting(target: Target, operation: string, input: PlainRecord): Promise<void> {
    try {
      await this.#write(target, operation, input);
    } catch (error) {
      if (!saysNotFound(error)) throw error;
      // Its organizer may have deleted it since the last sync, so the calendar is to be read again.
      this.#context.store.calendars.expireWindows(target.calendar.id);
      this.#sync.changed(target.calendar, []);
      throw eventGone({ cause: error });
    }
  }

  #storeWritten(target: Target, result: PlainRecord, before?: CalendarEvent): CalendarEvent {
    const written = normalize(
      this.#context,
      target.connection,
      target.calendar,
      singleEvent(toolPayload(result)),
    );
    // After a creation, `createEvent` replaces this with the error for an unknown outcome; after
    // an update it reaches the caller.
    if (!written) throw new MailCalendarError('invalid_response', "The calendar didn't return the event.");
    this.#store(target, written, before);
    return written.event;
  }

  /**
   * Without a former version, `before` is the written event itself, so the sync is handed the same
   * event twice.
   */
  #store({ calendar }: Target, written: ProviderEvent, before = written.event): void {
    this.#context.store.calendars.putEvent(written, this.#context.now());
    this.#sync.changed(calendar, [before, written.event]);
  }
}
