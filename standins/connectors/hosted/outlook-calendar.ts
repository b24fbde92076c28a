/*
 * Exposes the shared calendar store in Outlook's vocabulary. Calendar tools that take an id go
 * through open, which maps the opaque id back to a calendar key; changesOf then turns input into
 * store fields, and view turns an event into the answer. Times are asymmetric: written times are
 * wall times read as UTC, while answers show timed events in the mailbox's zone. Events are always
 * looked up under the key that open returned, before they are changed, removed or answered.
 */
import { z } from 'zod';
import { DAY_MS, offsetAt } from '../../../main/contracts/values/wall-time.ts';
import { utcTime } from '../../backend/clock.ts';
import type { CalendarEvent } from '../calendar/calendar-event.ts';
import { Calendars, guestsOf } from '../calendar/events.ts';
import { rulePart } from '../calendar/recurrence.ts';
import { jsonResult, tool, type ConnectorCall, type HostedConnector } from '../connector.ts';
import { isSamePerson, outlookPerson, type Person } from '../people.ts';
import { ToolRefusal } from '../tool-refusal.ts';

/** Outlook answers in the mailbox's zone, under its Windows name. */
const MAILBOX_ZONE = { windows: 'W. Europe Standard Time', iana: 'Europe/Berlin' };
/**
 * Keyed by the responses stored with guests; view uses it for the attendees and for the owner's
 * own answer.
 */
const RESPONSES = {
  accepted: 'accepted',
  declined: 'declined',
  tentative: 'tentativelyAccepted',
  needs_action: 'notResponded',
};
/**
 * Keyed by the FREQ part of a recurrence rule, so "FREQ=WEEKLY" is reported as "weekly".
 */
const PATTERNS: Readonly<Record<string, string>> = {
  DAILY: 'daily',
  WEEKLY: 'weekly',
  MONTHLY: 'absoluteMonthly',
  YEARLY: 'absoluteYearly',
};

const id = z.string().min(1);
/**
 * Used for the range of a listing, where a time without an offset or Z is rejected. Creating and
 * updating use wallTime instead, which rejects the offset.
 */
const instant = z.iso.datetime({ offset: true });
const wallTime = z
  .string()
  .regex(/^\d{4}-\d\d-\d\d(?:T\d\d:\d\d:\d\d)?$/)
  .describe('Without an offset; a date alone makes an all-day event.');
const top = z.int().min(1).max(50).default(10);
const calendar_id = id.optional();
/**
 * Everything is optional because an update names only what changes. Creating spreads these first
 * and then overrides subject, start and end with required versions, so the order of that spread
 * matters.
 */
const fields = {
  calendar_id,
  subject: id.optional(),
  start_datetime: wallTime.optional(),
  end_datetime: wallTime.optional(),
  time_zone: z.literal('UTC').optional(),
  is_all_day: z.boolean().optional(),
  body_content: z.string().optional(),
  body_type: z.enum(['text', 'html']).optional(),
  location: z.string().optional(),
  attendees: z.array(z.email()).optional(),
};

/**
 * The key "primary" becomes "AAMkCalcHJpbWFyeQ=". The final sign is a fixed suffix, since
 * base64url output from Buffer has no padding.
 */
const calendarId = (key: string) => `AAMkCal${Buffer.from(key).toString('base64url')}=`;
const calendarsOf = ({ store, account }: ConnectorCall) => new Calendars(store, 'microsoft', account);

function open(call: ConnectorCall, asked = calendarId('primary')) {
  const calendars = calendarsOf(call);
  // The id is never decoded: the known keys are encoded and compared, so only the primary calendar
  // and the account's shared ones can match.
  const key = ['primary', ...calendars.shared.map((shared) => shared.key)].find(
    (own) => calendarId(own) === asked,
  );
  if (!key) throw new ToolRefusal('Id is malformed. (400 ErrorInvalidIdMalformed)');
  return { calendars, key };
}

/**
 * Fields missing from the input stay undefined in the result. An update passes the event as it
 * was, so that guestsOf gets the current guests along with the new addresses; creating passes
 * none.
 */
function changesOf(input: z.output<z.ZodObject<typeof fields>>, before?: CalendarEvent) {
  // JavaScript reads a bare date as UTC but a date with a time as local to the machine, hence the
  // added Z. Both "2025-03-04" and "2025-03-04T00:00:00" thus give midnight UTC.
  const instantOf = (text: string | undefined) =>
    text === undefined ? undefined : Date.parse(text.includes('T') ? `${text}Z` : text);
  const [start, end] = [instantOf(input.start_datetime), instantOf(input.end_datetime)];
  // An explicit flag wins. Otherwise the form of the start decides: "2025-03-04" makes an all-day
  // event, "2025-03-04T09:30:00" a timed one, and without a start the matter stays undecided.
  const allDay = input.is_all_day ?? (start === undefined ? undefined : !input.start_datetime?.includes('T'));
  // A start or end that was not given defaults to 0 and passes. One at 09:30 leaves a remainder of
  // 34,200,000 ms and is refused.
  if (allDay && [start, end].some((at = 0) => at % DAY_MS !== 0))
    throw new ToolRefusal('An all-day event must start and end at midnight.');
  // An empty list still counts as given, because arrays are truthy; only a missing one leaves
  // guests undefined.
  const guests = input.attendees && guestsOf(input.attendees, before?.guests);
  return {
    title: input.subject,
    start,
    end,
    allDay,
    description: input.body_content,
    location: input.location,
    guests,
  };
}

function view(event: CalendarEvent, owner: Person) {
  // A winter event at 09:30 UTC is shown as 10:30, one hour ahead in Berlin. All-day events are
  // not shifted, or their midnight would turn into one or two in the morning.
  const timeOf = (at: number) => ({
    dateTime: `${utcTime(event.allDay ? at : at + offsetAt(at, MAILBOX_ZONE.iana)).slice(0, 19)}.0000000`,
    timeZone: MAILBOX_ZONE.windows,
  });
  const isOrganizer = isSamePerson(event.organizer, owner);
  // Undefined when the owner is not among the guests; the response is then "none", unless the
  // owner is the organizer, which is tested first.
  const own = event.guests.find((guest) => isSamePerson(guest, owner));
  // A rule takes precedence over a seriesId when the type is chosen. The body counts as HTML only
  // if it starts with "<". The overrides are spread last, so they replace fields of the same name
  // set above them.
  return {
    id: event.id,
    type: event.rule ? 'seriesMaster' : event.seriesId ? 'occurrence' : 'singleInstance',
    seriesMasterId: event.seriesId ?? null,
    recurrence: event.rule && { pattern: { type: PATTERNS[rulePart(event.rule, 'FREQ') ?? ''] } },
    subject: event.title,
    isCancelled: false,
    isAllDay: event.allDay,
    start: timeOf(event.start),
    end: timeOf(event.end),
    isOrganizer,
    organizer: outlookPerson(event.organizer),
    attendees: event.guests.map((guest) => ({
      ...outlookPerson(guest),
      status: { response: RESPONSES[guest.response] },
    })),
    responseStatus: { response: isOrganizer ? 'organizer' : own ? RESPONSES[own.response] : 'none' },
    body: { contentType: event.description.startsWith('<') ? 'html' : 'text', content: event.description },
    location: { displayName: event.location },
    onlineMeeting: event.hasVideo ? { joinUrl: `https://meet.example/${event.id.slice(0, 10)}` } : null,
    ...event.overrides,
  };
}

export const OUTLOOK_CALENDAR: HostedConnector = {
  key: 'outlook-calendar',
  name: 'Outlook Calendar',
  description: 'See your calendars, plan meetings and answer invitations.',
  signIn: 'browser',
  tools: [
    tool(
      {
        name: 'outlook_calendar_list_events',
        description: 'Lists the events of a calendar in a range of time; by default those of the next week.',
        risk: 'read',
        input: { calendar_id, start_datetime: instant.optional(), end_datetime: instant.optional(), top },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        // The default start comes from the store's clock, not the machine's, so a listing agrees
        // with the time the store works in.
        const from = input.start_datetime ? Date.parse(input.start_datetime) : call.store.now;
        // Counted from the chosen start and not from now: a start of 1 March without an end lists
        // up to 8 March.
        const to = input.end_datetime ? Date.parse(input.end_datetime) : from + 7 * DAY_MS;
        const events = calendars.between(key, from, to).slice(0, input.top);
        return jsonResult({ value: events.map((event) => view(event, calendars.owner)) });
      },
    ),
    tool(
      {
        name: 'outlook_calendar_list_calendars',
        description: 'Lists your calendars.',
        risk: 'read',
        input: { top },
      },
      (call, input) => {
        const { owner, shared } = calendarsOf(call);
        // The primary calendar comes first, so it survives the cut below even when top is 1.
        const value = [
          {
            id: calendarId('primary'),
            name: 'Calendar',
            color: 'lightBlue',
            hexColor: '',
            isDefaultCalendar: true,
            owner,
          },
          ...shared.map(({ key, name, color }) => ({
            id: calendarId(key),
            name,
            color: 'auto',
            hexColor: color,
          })),
        ];
        return jsonResult({ value: value.slice(0, input.top) });
      },
    ),
    tool(
      {
        name: 'outlook_calendar_create_event',
        description: 'Creates an event and invites its guests.',
        risk: 'write',
        input: {
          ...fields,
          subject: id,
          start_datetime: wallTime,
          end_datetime: wallTime,
          teams_meeting: z.boolean().optional(),
        },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        // The video flag is added here because changesOf does not handle it; the update tool has
        // no input for it.
        const event = calendars.create(key, { ...changesOf(input), hasVideo: input.teams_meeting });
        return jsonResult(view(event, calendars.owner));
      },
    ),
    tool(
      {
        name: 'outlook_calendar_update_event',
        description: 'Changes the named fields of an event. A list of attendees replaces the whole list.',
        risk: 'write',
        input: { ...fields, event_id: id },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        // Fetched before the changes are worked out, since both changesOf and update need the
        // existing event.
        const before = calendars.find(key, input.event_id);
        return jsonResult(view(calendars.update(before, changesOf(input, before)), calendars.owner));
      },
    ),
    tool(
      {
        name: 'outlook_calendar_delete_event',
        description: 'Deletes an event, or a whole series.',
        risk: 'destructive',
        input: { calendar_id, event_id: id },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        calendars.remove(calendars.find(key, input.event_id));
        // Reached only if neither the lookup nor the removal threw, so the fixed answer does not
        // need to look at a result.
        return jsonResult({ deleted: true });
      },
    ),
    tool(
      {
        name: 'outlook_calendar_respond_to_event',
        description: 'Answers an invitation.',
        risk: 'write',
        input: { calendar_id, event_id: id, response: z.enum(['accepted', 'declined', 'tentative']) },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        // The input allows three answers and leaves out needs_action, so an invitation cannot be
        // set back to unanswered through this tool.
        calendars.respond(calendars.find(key, input.event_id), input.response);
        return jsonResult({ responded: true });
      },
    ),
  ],
};
