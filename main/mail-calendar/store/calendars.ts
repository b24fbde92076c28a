/*
 * Keeps a local SQLite copy of calendars and their events, and remembers for which time ranges
 * that copy is whole. `replaceEvents` writes the events of a range together with a window row for
 * it; `events` reads whatever is stored, and `windowSyncedAt` tells whether one window vouches for
 * the range asked for. Events and windows refer to a row in `calendars`, so `replaceCalendars` has
 * to come first, and by the schema both go when that row goes. Times are compared as text, which
 * needs timestamps of one sortable format.
 */
import {
  type CalendarEvent,
  type CalendarRange,
  type CalendarSummary,
  parseCalendarEvent,
} from '../../contracts/mail/calendar.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import {
  expectNullableSqliteString,
  expectSqliteString,
  sqliteBoolean,
  type SqliteConnection,
  type SqliteRow,
} from '../../local-data/sqlite.ts';
import type { ProviderEvent } from '../providers/events.ts';
import { inList, jsonOf, readable } from './rows.ts';

/**
 * Counted per calendar. `replaceEvents` drops the windows beyond it, but not the events that were
 * read for them.
 */
const MAX_WINDOWS = 50;
/** An event without duration at the start of the range lies inside it. */
const OVERLAPS = 'starts_at < @to AND (ends_at > @from OR starts_at >= @from)';
/** A short connector outage removes an account's calendars; the sync state outlives that. */
const HIDDEN_KEY = "'hidden:' || @id";

export interface StoredCalendar extends CalendarSummary {
  /** Empty for the default calendar of an account whose calendars cannot be listed. */
  readonly providerId: string;
}

/** The copy of what was read from calendars, and the ranges ("windows") for which it is whole. */
export class CalendarStore {
  readonly #connection: SqliteConnection;

  constructor(connection: SqliteConnection) {
    this.#connection = connection;
  }

  /** A calendar that stays keeps its events, and whether the member shows it. */
  replaceCalendars(
    accountId: string,
    calendars: readonly Omit<StoredCalendar, 'accountId' | 'visible'>[],
  ): void {
    const ids = JSON.stringify(calendars.map(({ id }) => id));
    this.#connection.transaction(() => {
      // Runs before the inserts, so that a row which is leaving cannot collide with a new one on
      // the unique pair of account and provider id.
      this.#connection.run(
        `DELETE FROM calendars WHERE account_id = @accountId AND id NOT ${inList('ids')}`,
        { accountId, ids },
      );
      for (const [position, { id, providerId, name, color, primary }] of calendars.entries()) {
        // `visible` is missing from the update, so a known calendar keeps it; only a new row looks
        // for the hidden mark. An upsert rather than REPLACE, which would delete the old row first
        // and take its events along by the cascade.
        this.#connection.run(
          `INSERT INTO calendars VALUES (@id, @accountId, @providerId, @name, @color, @primary,
             NOT EXISTS (SELECT 1 FROM sync_state WHERE key = ${HIDDEN_KEY}), @position)
           ON CONFLICT DO UPDATE SET name = @name, color = @color, is_primary = @primary, position = @position`,
          { id, accountId, providerId, name, color, primary: sqliteBoolean(primary), position },
        );
      }
    });
  }

  calendars(): StoredCalendar[] {
    return this.#connection
      .all('SELECT * FROM calendars ORDER BY account_id, is_primary DESC, position')
      .map(calendarOf);
  }

  calendar(id: string): StoredCalendar | null {
    return this.#connection.all('SELECT * FROM calendars WHERE id = @id', { id }).map(calendarOf)[0] ?? null;
  }

  /** False when there is no such calendar. */
  setCalendarVisible(id: string, visible: boolean, now: string): boolean {
    const connection = this.#connection;
    return connection.transaction(() => {
      const row = { id, visible: sqliteBoolean(visible) };
      // SQLite counts matched rows, even if the value stays the same, so zero means an unknown id.
      // Returning here leaves no hidden mark for it.
      if (connection.run('UPDATE calendars SET visible = @visible WHERE id = @id', row).changes === 0)
        return false;
      if (visible) connection.run(`DELETE FROM sync_state WHERE key = ${HIDDEN_KEY}`, { id });
      else connection.run(`REPLACE INTO sync_state VALUES (${HIDDEN_KEY}, '', @now)`, { id, now });
      return true;
    });
  }

  replaceEvents(
    calendarId: string,
    { from, to }: CalendarRange,
    events: readonly ProviderEvent[],
    now: string,
  ): void {
    const window = { calendarId, from, to };
    this.#connection.transaction(() => {
      // Clears by overlap, so events that are gone at the provider vanish. For 10:00 to 11:00 this
      // takes one from 09:30 to 10:30, but leaves one from 09:00 to 10:00, which ends as the range
      // starts.
      this.#connection.run(`DELETE FROM events WHERE calendar_id = @calendarId AND ${OVERLAPS}`, window);
      for (const event of events) this.putEvent(event, now);
      // Drops windows inside the new one, an identical one included, which would break the primary
      // key at the insert. With a new window of days 1 to 31, one of days 10 to 20 goes, and one
      // of days 20 to 40 stays.
      this.#connection.run(
        'DELETE FROM event_windows WHERE calendar_id = @calendarId AND from_at >= @from AND to_at <= @to',
        window,
      );
      this.#connection.run('INSERT INTO event_windows VALUES (@calendarId, @from, @to, @now)', {
        ...window,
        now,
      });
      // Comes after the insert, so the new window counts among those kept. Expired windows have an
      // empty `synced_at`, sort last and are the first to go.
      this.#connection.run(
        `DELETE FROM event_windows WHERE calendar_id = @calendarId AND (from_at, to_at) NOT IN
           (SELECT from_at, to_at FROM event_windows WHERE calendar_id = @calendarId
            ORDER BY synced_at DESC, from_at DESC LIMIT ${MAX_WINDOWS})`,
        { calendarId },
      );
    });
  }

  /**
   * The columns repeat fields of the JSON so that SQL can filter and sort by them. REPLACE also
   * removes another row with the same calendar and provider id. Windows are left as they are.
   */
  putEvent({ providerId, event }: ProviderEvent, now: string): void {
    const { id, calendarId, startsAt, endsAt } = event;
    this.#connection.run(
      'REPLACE INTO events VALUES (@id, @calendarId, @providerId, @startsAt, @endsAt, @json, @now)',
      {
        id,
        calendarId,
        providerId,
        startsAt,
        endsAt,
        json: JSON.stringify(event),
        now,
      },
    );
  }

  deleteEvent(id: string): void {
    this.#connection.run('DELETE FROM events WHERE id = @id', { id });
  }

  event(id: string): ProviderEvent | null {
    const rows = this.#connection.all('SELECT * FROM events WHERE id = @id', { id });
    return (
      readable(rows, (row) => ({
        providerId: expectSqliteString(row, 'provider_id'),
        event: eventOf(row),
      }))[0] ?? null
    );
  }

  /**
   * Does not look at `visible`: the caller picks the calendars. At the limit, the events that
   * start last are cut off.
   */
  events(calendarIds: readonly string[], { from, to }: CalendarRange): CalendarEvent[] {
    const rows = this.#connection.all(
      `SELECT event_json FROM events WHERE calendar_id ${inList('ids')} AND ${OVERLAPS}
       ORDER BY starts_at, ends_at, id LIMIT ${LIMITS.events}`,
      { ids: JSON.stringify(calendarIds), from, to },
    );
    return readable(rows, eventOf);
  }

  /** When a window that covers the whole range was last synced. */
  windowSyncedAt(calendarId: string, { from, to }: CalendarRange): string | null {
    // One window has to cover the range alone: days 1 to 10 and 10 to 20 do not add up for 5 to
    // 15. Null means that none covers it, an empty string that only expired ones do.
    const sql =
      'SELECT max(synced_at) AS at FROM event_windows WHERE calendar_id = @calendarId AND from_at <= @from AND to_at >= @to';
    return expectNullableSqliteString(this.#connection.get(sql, { calendarId, from, to }) ?? {}, 'at');
  }

  /** Their events stay readable, and are fetched again when next shown. */
  expireWindows(calendarId: string): void {
    const sql = "UPDATE event_windows SET synced_at = '' WHERE calendar_id = @calendarId";
    this.#connection.run(sql, { calendarId });
  }

  /**
   * Partial overlap is enough, and expired windows count too. Ranges that merely touch do not
   * overlap: a window of days 1 to 10 against 10 to 20 gives false.
   */
  windowOverlaps(calendarId: string, { from, to }: CalendarRange): boolean {
    const sql =
      'SELECT 1 FROM event_windows WHERE calendar_id = @calendarId AND from_at < @to AND to_at > @from';
    return this.#connection.get(sql, { calendarId, from, to }) !== undefined;
  }
}

function eventOf(row: SqliteRow): CalendarEvent {
  return parseCalendarEvent(jsonOf(row, 'event_json'));
}

function calendarOf(row: SqliteRow): StoredCalendar {
  return {
    id: expectSqliteString(row, 'id'),
    accountId: expectSqliteString(row, 'account_id'),
    providerId: expectSqliteString(row, 'provider_id'),
    name: expectSqliteString(row, 'name'),
    color: expectSqliteString(row, 'color'),
    primary: row['is_primary'] === 1,
    visible: row['visible'] === 1,
  };
}
