import { isDeepStrictEqual } from 'node:util';
import type {
  CalendarAccount,
  CalendarEvent,
  CalendarRange,
  CalendarSummary,
} from '../../contracts/mail/calendar.ts';
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import type { MailCalendarConnection } from '../connectors/connection.ts';
import type { StoredCalendar } from '../store/calendars.ts';
import { calendarKey } from '../store/keys.ts';
import { fetchCalendars, fetchEvents } from './calendar-fetch.ts';
import { failuresOf, finishAll, type ServiceContext } from './context.ts';

const CALENDAR_STALE_MS = 300_000;
const CALENDAR_LIST_STALE_MS = 1_800_000;
/** How far ahead events are kept fresh for meeting reminders. */
export const REMINDER_WINDOW_MS = 25 * 3_600_000;
const CALENDAR_PALETTE = [
  '#3b82f6',
  '#10b981',
  '#f59e0b',
  '#ef4444',
  '#8b5cf6',
  '#ec4899',
  '#14b8a6',
  '#6366f1',
];

export const calendarGone = () => new MailCalendarError('not_found', 'This calendar is gone.');

const runKey = (calendarId: string, { from, to }: CalendarRange) => `events:${calendarId}:${from}:${to}`;

interface ShownCalendar {
  readonly connection: MailCalendarConnection;
  readonly calendar: StoredCalendar;
}

/** Calendars and their events, answered from the copy and refreshed behind it. */
export class CalendarSync {
  readonly #context: ServiceContext;
  /** What the Calendar page last asked for. */
  #lastRange: CalendarRange | null = null;
  #edits = 0;
  /** The runs that could not read the rest of a range of which only a part is stored. */
  readonly #unread = new Set<string>();

  constructor(context: ServiceContext) {
    this.#context = context;
  }

  async calendarAccounts(): Promise<CalendarAccount[]> {
    await this.#context.readableConnections('calendar');
    return this.#context.store.accounts.accounts('calendar').map(({ id, provider, address, syncedAt }) => {
      return { id, provider: provider === 'google' ? 'google' : 'microsoft', address, syncedAt };
    });
  }

  async calendars(): Promise<CalendarSummary[]> {
    return (await this.#listedCalendars())
      .slice(0, LIMITS.calendars)
      .map(({ calendar: { id, accountId, name, color, primary, visible } }) => ({
        id,
        accountId,
        name,
        color,
        primary,
        visible,
      }));
  }

  /** A choice of this device; no provider is asked. */
  setCalendarVisible(calendarId: string, visible: boolean): void {
    const { calendars } = this.#context.store;
    const calendar = calendars.calendar(calendarId);
    if (!calendar) throw calendarGone();
    calendars.setCalendarVisible(calendarId, visible, this.#context.now());
    this.#context.emit('calendar', calendar.accountId);
  }

  /** Waits only for calendars of which the copy knows nothing in the range. */
  async listEvents(range: CalendarRange): Promise<CalendarEvent[]> {
    const context = this.#context;
    const { calendars } = context.store;
    this.#lastRange = range;
    const visible = (await this.#listedCalendars()).filter(({ calendar }) => calendar.visible);
    const missing: ShownCalendar[] = [];
    for (const shown of visible) {
      const { id, accountId } = shown.calendar;
      const syncedAt = calendars.windowSyncedAt(id, range);
      const isPartial = syncedAt === null;
      if (!calendars.windowOverlaps(id, range) || (isPartial && this.#unread.has(runKey(id, range))))
        missing.push(shown);
      else if (context.isStale(syncedAt, CALENDAR_STALE_MS)) {
        const reading = this.#syncEvents(shown, range, { announce: true }).catch((error: unknown) => {
          if (isPartial) {
            this.#unread.add(runKey(id, range));
            // The page asks again, and learns that the other days are not free but unknown.
            context.emit('calendar', accountId);
          }
          throw error;
        });
        void context.background(reading);
      }
    }
    // The caller gets these events in the answer, but meeting reminders learn of them only by a notice.
    const now = context.options.now();
    const announce = Date.parse(range.to) > now && Date.parse(range.from) < now + REMINDER_WINDOW_MS;
    await this.#unlessAllFail(
      missing.map((shown) => this.#syncEvents(shown, range, { announce })),
      visible.length,
    );
    return calendars.events(
      visible.map(({ calendar }) => calendar.id),
      range,
    );
  }

  /** Never asks a provider. */
  upcomingEvents(range: CalendarRange): CalendarEvent[] {
    const { calendars } = this.#context.store;
    return calendars.events(
      calendars
        .calendars()
        .filter(({ visible }) => visible)
        .map(({ id }) => id),
      range,
    );
  }

  async syncCalendarWindow(range: CalendarRange, force = false): Promise<void> {
    const context = this.#context;
    const isDue = ({ calendar: { id, visible } }: ShownCalendar) =>
      visible &&
      (force || context.isStale(context.store.calendars.windowSyncedAt(id, range), CALENDAR_STALE_MS / 2));
    await finishAll(
      (await this.#listedCalendars())
        .filter(isDue)
        .map((shown) => this.#syncEvents(shown, range, { announce: true })),
    );
  }

  async syncCalendarPage(force: boolean): Promise<void> {
    if (this.#lastRange) return this.syncCalendarWindow(this.#lastRange, force);
    if (force)
      await finishAll(
        (await this.#context.readableConnections('calendar')).map((connection) =>
          this.#syncCalendars(connection),
        ),
      );
  }

  /** To be called after the member changed an event at the provider, with the event before and after. */
  changed({ id, accountId }: StoredCalendar, versions: readonly CalendarEvent[]): void {
    this.#edits += 1;
    // Only the provider knows the other occurrences of a series.
    if (versions.some(({ recurrence }) => recurrence !== null))
      this.#context.store.calendars.expireWindows(id);
    this.#context.emit('calendar', accountId);
  }

  async #listedCalendars(): Promise<ShownCalendar[]> {
    const context = this.#context;
    const { accounts, calendars } = context.store;
    const connections = await context.readableConnections('calendar');
    const stored = calendars.calendars();
    const firstSyncs = connections.flatMap((connection) => {
      // An account that was unreadable for a while has lost its calendars, though not the time of their sync.
      if (!stored.some(({ accountId }) => accountId === connection.connectorId))
        return this.#syncCalendars(connection);
      const listedAt = accounts.state(`calendars:${connection.connectorId}`);
      if (context.isStale(listedAt, CALENDAR_LIST_STALE_MS))
        void context.background(this.#syncCalendars(connection));
      return [];
    });
    await this.#unlessAllFail(firstSyncs, connections.length);
    return calendars.calendars().flatMap((calendar) => {
      const connection = connections.find(({ connectorId }) => connectorId === calendar.accountId);
      return connection ? { connection, calendar } : [];
    });
  }

  /** One account or calendar that fails hides no other. */
  async #unlessAllFail(work: readonly Promise<void>[], total: number): Promise<void> {
    const failures = await failuresOf(work);
    if (failures.length > 0 && failures.length === total) throw failures[0];
    for (const failure of failures) this.#context.report(failure);
  }

  #syncCalendars(connection: MailCalendarConnection): Promise<void> {
    const context = this.#context;
    const { accounts, calendars } = context.store;
    const accountId = connection.connectorId;
    const stored = () => calendars.calendars().filter((calendar) => calendar.accountId === accountId);
    return context.track(`calendars:${accountId}`, async () => {
      const listed = (await fetchCalendars(context, connection)).slice(0, LIMITS.calendars);
      context.learnAddress(
        connection,
        listed.find(({ primary, ownerAddress }) => primary && ownerAddress)?.ownerAddress ?? '',
      );
      const before = stored();
      calendars.replaceCalendars(
        accountId,
        listed.map(({ providerId, name, color, primary }, place) => {
          const shownColor = color ?? CALENDAR_PALETTE[place % CALENDAR_PALETTE.length]!;
          return { id: calendarKey(accountId, providerId), providerId, name, color: shownColor, primary };
        }),
      );
      accounts.setState(`calendars:${accountId}`, context.now(), context.now());
      if (before.length > 0 && !isDeepStrictEqual(before, stored())) context.emit('calendar', accountId);
    });
  }

  /** Without `announce`, the first events of a range send no notice. */
  #syncEvents(
    { connection, calendar }: ShownCalendar,
    range: CalendarRange,
    { announce }: { readonly announce: boolean },
  ): Promise<void> {
    const context = this.#context;
    const { accounts, calendars } = context.store;
    const key = runKey(calendar.id, range);
    return context.track(key, async () => {
      let events;
      let edits;
      // An answer from before the member's change would undo it in the copy.
      do {
        edits = this.#edits;
        events = await fetchEvents(context, connection, calendar, range);
      } while (edits !== this.#edits);
      if (!calendars.calendar(calendar.id)) return;
      const before = calendars.events([calendar.id], range);
      calendars.replaceEvents(calendar.id, range, events, context.now());
      accounts.markSynced('calendar', calendar.accountId, context.now());
      const hasChanged = !isDeepStrictEqual(before, calendars.events([calendar.id], range));
      // The page may still say that these days are not known.
      const wasUnread = this.#unread.delete(key);
      if (wasUnread || (hasChanged && (announce || before.length > 0)))
        context.emit('calendar', calendar.accountId);
    });
  }
}
