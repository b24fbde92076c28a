/*
 * Presents an account's calendars as Google Calendar tools. Handlers that take a calendar id first
 * pass it through open, which yields the calendars and the internal key that later calls need.
 * Input times go through timesOf into milliseconds, and events go back out through view, which
 * builds the shape the caller sees. All-day events are read and written as UTC dates, and timed
 * ones are shown in HOME_ZONE. A ToolRefusal from these helpers reaches the caller as an error
 * result.
 */
import { z } from 'zod';
import { DAY_MS, offsetAt } from '../../../main/contracts/values/wall-time.ts';
import { utcTime } from '../../backend/clock.ts';
import type { CalendarEvent } from '../calendar/calendar-event.ts';
import { Calendars, guestsOf } from '../calendar/events.ts';
import { HOME_ZONE } from '../calendar/recurrence.ts';
import { jsonResult, tool, type ConnectorCall, type HostedConnector } from '../connector.ts';
import { pageOf } from '../paging.ts';
import { isSamePerson, type Person } from '../people.ts';
import { ToolRefusal } from '../tool-refusal.ts';

const id = z.string().min(1);
const instant = z.iso.datetime({ offset: true });
const time = z
  .union([instant, z.iso.date()])
  .describe('With its offset; a date alone makes an all-day event.');
const addresses = z.array(z.email());
/**
 * At most one rule, because an event holds a single one; the handlers read just the first entry.
 */
const rules = z.array(z.string().startsWith('RRULE:')).max(1);
const paging = { max_results: z.int().min(1).max(250).default(50), next_page_token: id.optional() };
const calendar_id = id.default('primary');
const send_updates = z.enum(['all', 'externalOnly', 'none']).optional();

/**
 * The id that callers see for a shared calendar; open finds the key again by building this id for
 * each shared calendar and comparing.
 */
const sharedId = (key: string) => `${key}@group.calendar.example`;
const calendarsOf = ({ store, account }: ConnectorCall) => new Calendars(store, 'google', account);

function open(call: ConnectorCall, calendarId: string) {
  const calendars = calendarsOf(call);
  // The own calendar answers to two names, since the list of calendars shows it under the owner's
  // address while the tools default to "primary".
  const isOwn = calendarId === 'primary' || calendarId === calendars.owner.address;
  const key = isOwn ? 'primary' : calendars.shared.find((shared) => sharedId(shared.key) === calendarId)?.key;
  if (!key) throw new ToolRefusal('Not Found (404 notFound)');
  return { calendars, key };
}

/**
 * With neither time it returns an empty object, so an update that names no times passes none on.
 * One time alone, or a date paired with a time, is refused.
 */
function timesOf(start: string | undefined, end: string | undefined) {
  if (start === undefined && end === undefined) return {};
  if (start === undefined || end === undefined || start.includes('T') !== end.includes('T'))
    throw new ToolRefusal('Start and end must both be dates, or both be times.');
  // A date alone parses as midnight UTC: 2025-03-04 becomes 2025-03-04T00:00Z, and view cuts the
  // same date from it again, whatever HOME_ZONE is.
  return { start: Date.parse(start), end: Date.parse(end), allDay: !start.includes('T') };
}

/** On the calendar's own clock, with its offset. */
function zonedTime(at: number): string {
  // The offset is in milliseconds. Adding it and printing the sum as UTC gives the local clock:
  // 14:00Z with an offset of -18,000,000 prints as 09:00:00. The offset's own size, printed as a
  // time of day, gives 05:00, and the sign goes in front, for -05:00.
  const offset = offsetAt(at, HOME_ZONE);
  const sign = offset < 0 ? '-' : '+';
  return `${utcTime(at + offset).slice(0, 19)}${sign}${utcTime(Math.abs(offset)).slice(11, 16)}`;
}

function view(event: CalendarEvent, owner: Person) {
  // All-day dates must be cut from the UTC time, as timesOf made them; going through the zone
  // could move them to a neighbouring day.
  const timeOf = (at: number) =>
    event.allDay ? { date: utcTime(at).slice(0, 10) } : { dateTime: zonedTime(at), timeZone: HOME_ZONE };
  // The self mark is true or absent, not false, because undefined fields drop out of the JSON.
  const personOf = (person: Person) => ({
    email: person.address,
    displayName: person.name ?? undefined,
    self: isSamePerson(person, owner) || undefined,
  });
  const guests = event.guests.map((guest) => ({
    ...personOf(guest),
    responseStatus: guest.response.replace('needs_action', 'needsAction'),
  }));
  // The organizer is not among the stored guests, so an entry is made that counts as accepted. It
  // heads the attendees, but only when there are guests; otherwise the whole list is left out.
  const organizer = { ...personOf(event.organizer), organizer: true, responseStatus: 'accepted' };
  // An event's overrides are spread last, so they replace computed fields of the same name.
  return {
    id: event.id,
    status: 'confirmed',
    summary: event.title,
    start: timeOf(event.start),
    end: timeOf(event.end),
    organizer: personOf(event.organizer),
    attendees: guests.length > 0 ? [organizer, ...guests] : undefined,
    description: event.description || undefined,
    location: event.location || undefined,
    hangoutLink: event.hasVideo ? `https://meet.example/${event.id.slice(0, 10)}` : undefined,
    recurrence: event.rule ? [event.rule] : undefined,
    recurringEventId: event.seriesId,
    ...event.overrides,
  };
}

export const GOOGLE_CALENDAR: HostedConnector = {
  key: 'google-calendar',
  name: 'Google Calendar',
  description: 'See your calendars, plan meetings and answer invitations.',
  signIn: 'browser',
  tools: [
    tool(
      {
        name: 'google_calendar_list_events',
        description: 'Lists the events of a calendar in a range of time; by default those of the next week.',
        risk: 'read',
        input: {
          calendar_id,
          min_end_datetime: instant.optional(),
          max_start_datetime: instant.optional(),
          ...paging,
        },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        // A missing start means now, and a missing end means seven days after the start, not after
        // now: a start of 1 March 00:00Z alone lists up to 8 March 00:00Z.
        const from = input.min_end_datetime ? Date.parse(input.min_end_datetime) : call.store.now;
        const to = input.max_start_datetime ? Date.parse(input.max_start_datetime) : from + 7 * DAY_MS;
        const { items, next } = pageOf(
          calendars.between(key, from, to),
          input.max_results,
          input.next_page_token,
        );
        return jsonResult({
          events: items.map((event) => view(event, calendars.owner)),
          nextPageToken: next,
        });
      },
    ),
    tool(
      {
        name: 'google_calendar_list_calendars',
        description: 'Lists your calendars.',
        risk: 'read',
        input: paging,
      },
      (call, input) => {
        const { owner, shared } = calendarsOf(call);
        // The own calendar comes first and shows the first word of the owner's name, such as Ada
        // for Ada Example; without a name that field is absent.
        const all = [
          {
            id: owner.address,
            summary: owner.address,
            summaryOverride: owner.name?.split(' ')[0],
            backgroundColor: '#0E6B78',
            primary: true,
          },
          ...shared.map(({ key, name, color }) => ({
            id: sharedId(key),
            summary: name,
            backgroundColor: color,
          })),
        ];
        const { items, next } = pageOf(all, input.max_results, input.next_page_token);
        return jsonResult({ calendars: items, nextPageToken: next });
      },
    ),
    tool(
      {
        name: 'google_calendar_create_event',
        description: 'Creates an event and invites its guests.',
        risk: 'write',
        input: {
          calendar_id,
          summary: id,
          start_datetime: time,
          end_datetime: time,
          description: z.string().optional(),
          location: z.string().optional(),
          attendees: addresses.default([]),
          add_google_meet: z.boolean().optional(),
          recurrence: rules.default([]),
          send_updates,
        },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        // The schema requires both times here, so timesOf either returns them or refuses. An empty
        // recurrence list gives an undefined rule.
        const event = calendars.create(key, {
          title: input.summary,
          ...timesOf(input.start_datetime, input.end_datetime),
          description: input.description,
          location: input.location,
          guests: guestsOf(input.attendees),
          hasVideo: input.add_google_meet,
          rule: input.recurrence[0],
        });
        return jsonResult({ event: view(event, calendars.owner) });
      },
    ),
    tool(
      {
        name: 'google_calendar_update_event',
        description: 'Changes the named fields of an event.',
        risk: 'write',
        input: {
          calendar_id,
          event_id: id,
          updated_summary: id.optional(),
          updated_start_datetime: time.optional(),
          updated_end_datetime: time.optional(),
          updated_description: z.string().optional(),
          updated_location: z.string().optional(),
          attendees_to_add: addresses.default([]),
          attendees_to_remove: addresses.default([]),
          updated_recurrence: rules.optional(),
          send_updates,
        },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        const before = calendars.find(key, input.event_id);
        // Added guests are first taken out of the old list too, so adding somebody already invited
        // leaves one entry. With guests A and B, removing A and adding B and C keeps nobody and
        // then appends B and C. An address in both lists ends up invited.
        const replaced = guestsOf([...input.attendees_to_remove, ...input.attendees_to_add]);
        const kept = before.guests.filter((guest) => !replaced.some((other) => isSamePerson(guest, other)));
        // Fields the caller left out arrive as undefined. The rule has three cases: undefined when
        // no recurrence was sent, null for an empty list, and otherwise the rule itself, so update
        // can tell leaving it alone from clearing it.
        const event = calendars.update(before, {
          title: input.updated_summary,
          ...timesOf(input.updated_start_datetime, input.updated_end_datetime),
          description: input.updated_description,
          location: input.updated_location,
          guests: [...kept, ...guestsOf(input.attendees_to_add, before.guests)],
          rule: input.updated_recurrence && (input.updated_recurrence[0] ?? null),
        });
        return jsonResult({ event: view(event, calendars.owner) });
      },
    ),
    tool(
      {
        name: 'google_calendar_delete_event',
        description: 'Deletes an event, or a whole series.',
        risk: 'destructive',
        input: { calendar_id, event_id: id, send_updates },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        calendars.remove(calendars.find(key, input.event_id));
        return jsonResult({ deleted: true });
      },
    ),
    tool(
      {
        name: 'google_calendar_respond_to_event',
        description: 'Answers an invitation.',
        risk: 'write',
        input: { calendar_id, event_id: id, response: z.enum(['accepted', 'declined', 'tentative']) },
      },
      (call, input) => {
        const { calendars, key } = open(call, input.calendar_id);
        // The reply is built from the event that respond returns, not from the one looked up
        // before the answer.
        const event = calendars.respond(calendars.find(key, input.event_id), input.response);
        return jsonResult({ event: view(event, calendars.owner) });
      },
    ),
  ],
};
