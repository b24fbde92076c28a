// How each provider is asked for calendars and events.
import type { CalendarRange } from '../../contracts/mail/calendar.ts';
import { hasTool, type MailCalendarConnection } from '../connectors/connection.ts';
import { eventList, type ProviderCalendar, type ProviderEvent } from '../providers/events.ts';
import { googleCalendars, googleEvent } from '../providers/google-calendar.ts';
import { outlookCalendars, outlookEvent } from '../providers/outlook-calendar.ts';
import { at, providerId } from '../providers/values.ts';
import type { StoredCalendar } from '../store/calendars.ts';
import { eventKey } from '../store/keys.ts';
import type { ServiceContext } from './context.ts';

const GOOGLE_PAGE_SIZE = 250;
const OUTLOOK_PAGE_SIZE = 50;
const MAX_CALENDAR_PAGES = 4;
/**
 * Halving four times cuts a range into at most 16 parts, which bounds one calendar at 1 + 2 + 4 +
 * 8 + 16 = 31 requests.
 */
const MAX_SPLIT_DEPTH = 4;
const MIN_SPLIT_MS = 3_600_000;
/** Asked for without an id, which means the member's own calendar. */
const DEFAULT_CALENDAR: ProviderCalendar = {
  providerId: '',
  name: 'Calendar',
  color: null,
  primary: true,
  ownerAddress: null,
};

export const isGoogle = ({ kind }: MailCalendarConnection) => kind === 'google_calendar';

export async function fetchCalendars(
  context: ServiceContext,
  connection: MailCalendarConnection,
): Promise<readonly ProviderCalendar[]> {
  if (!isGoogle(connection)) {
    const tool = 'outlook_calendar_list_calendars';
    const listed = hasTool(connection, tool)
      ? outlookCalendars(await context.read(connection, tool, { top: OUTLOOK_PAGE_SIZE }))
      : [];
    // A missing tool and an empty answer both lead to the default calendar, so the account still
    // has one to show. A failed read is thrown instead.
    return listed.length > 0 ? listed : [DEFAULT_CALENDAR];
  }
  const all: ProviderCalendar[] = [];
  let token: string | null | undefined;
  // The token starts undefined, so the first request names no page, and null marks the last one.
  // The page limit ends the loop after 4 × 250 = 1000 calendars even if more tokens come.
  for (let page = 0; page < MAX_CALENDAR_PAGES && token !== null; page++) {
    const input = { max_results: GOOGLE_PAGE_SIZE, next_page_token: token };
    const { calendars, nextPageToken } = googleCalendars(
      await context.read(connection, 'google_calendar_list_calendars', input),
    );
    all.push(...calendars);
    token = nextPageToken;
  }
  return all;
}

/** The tools have no next page: a full one is asked for again in halves. */
export async function fetchEvents(
  context: ServiceContext,
  connection: MailCalendarConnection,
  calendar: StoredCalendar,
  { from, to }: CalendarRange,
  depth = 0,
): Promise<readonly ProviderEvent[]> {
  const google = isGoogle(connection);
  const limit = google ? GOOGLE_PAGE_SIZE : OUTLOOK_PAGE_SIZE;
  // Google's bounds are a minimum end and a maximum start, which also match events that only reach
  // into the range.
  const input = google
    ? { min_end_datetime: from, max_start_datetime: to, max_results: limit }
    : { start_datetime: from, end_datetime: to, top: limit };
  const payload = await context.read(connection, `${connection.kind}_list_events`, {
    calendar_id: calendar.providerId || undefined,
    ...input,
  });
  const list = eventList(payload, google ? 'google' : 'microsoft');
  const length = Date.parse(to) - Date.parse(from);
  // A page below the limit is taken as complete. A full one may have been cut off, so it is split,
  // unless the depth or the length of an hour stops that; then the full page is kept as it is.
  if (list.length < limit || depth >= MAX_SPLIT_DEPTH || length <= MIN_SPLIT_MS) {
    // One entry without an id must not hide the others.
    const named = list.filter((raw) => providerId(at(raw, 'id')) !== null);
    // An entry that the provider's parser turns into null or undefined is dropped by the empty
    // array.
    return named.flatMap((raw) => normalize(context, connection, calendar, raw) ?? []);
  }
  // For 00:00 to 03:00 the middle is 01:30. Both halves are still longer than an hour, so each can
  // be split once more, into 45 minutes. The halves share the middle as a bound, so no moment
  // falls between them.
  const middle = new Date(Date.parse(from) + Math.floor(length / 2)).toISOString();
  const halves = [
    { from, to: middle },
    { from: middle, to },
  ];
  // An event across the middle comes twice, and is stored once.
  return (
    await Promise.all(halves.map((half) => fetchEvents(context, connection, calendar, half, depth + 1)))
  ).flat();
}

export function normalize(
  context: ServiceContext,
  connection: MailCalendarConnection,
  { id }: StoredCalendar,
  raw: unknown,
) {
  const eventContext = {
    calendarId: id,
    memberAddress: context.address(connection) || null,
    // The key is built from the calendar's id as well as the event's, so the parsers need not know
    // how the store names events.
    eventId: (eventId: string) => eventKey(id, eventId),
  };
  return (isGoogle(connection) ? googleEvent : outlookEvent)(raw, eventContext);
}
