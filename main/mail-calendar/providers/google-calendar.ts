/*
 * Maps Google's calendar list and its single events to the shapes that both providers share.
 * googleEvent gathers the fields and leaves the id check, the validation and the final record to
 * providerEvent. The member's address in the context helps to tell which guest is the member, and
 * so whose response is reported.
 */
import type { CalendarResponse } from '../../contracts/mail/calendar.ts';
import { isMailAddress, MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import { fieldsOf, itemsOf } from '../../contracts/values/records.ts';
import { cleanLine } from '../content/text.ts';
import {
  attendee,
  type EventContext,
  googleDescription,
  isSameAddress,
  locationText,
  type ProviderCalendar,
  type ProviderEvent,
  providerEvent,
} from './events.ts';
import { dateOnly, providerInstant } from '../provider-times.ts';
import { googleVideoLink } from '../video-links.ts';
import { at, hexColor, providerId, recordsOf, requireList, textOf } from './values.ts';

/**
 * Any other status, a missing one included, counts as not answered.
 */
const responseOf = (status: unknown): CalendarResponse =>
  status === 'accepted' || status === 'declined' || status === 'tentative' ? status : 'needs_action';

/**
 * An entry without a usable id is dropped. A calendar without a name shows its id, and only a
 * primary calendar whose id is a mail address gets an owner.
 */
export function googleCalendars(payload: unknown): {
  calendars: ProviderCalendar[];
  nextPageToken: string | null;
} {
  const calendars = recordsOf(requireList(at(payload, 'calendars'), 'calendar')).flatMap((entry) => {
    const id = providerId(entry['id']);
    if (id === null) return [];
    const primary = entry['primary'] === true;
    return {
      providerId: id,
      name:
        cleanLine(textOf(entry['summaryOverride']) ?? entry['summary'], LIMITS.name) ||
        cleanLine(id, LIMITS.name),
      color: hexColor(entry['backgroundColor']),
      primary,
      ownerAddress: primary && isMailAddress(id) ? id.toLowerCase() : null,
    };
  });
  return { calendars, nextPageToken: textOf(at(payload, 'nextPageToken')) };
}

/**
 * A cancelled event still goes through providerEvent, with null for its fields, so that a missing
 * id throws there as for any other event.
 */
export function googleEvent(raw: unknown, context: EventContext): ProviderEvent | null {
  const entry = fieldsOf(raw);
  if (entry['status'] === 'cancelled') return providerEvent(raw, context, null);
  // The start alone decides for both ends, so an event with a start date has its end read as a
  // date too.
  const allDay = typeof at(entry, 'start', 'date') === 'string';
  const time = (side: string) =>
    allDay
      ? dateOnly(at(entry, side, 'date'))
      : providerInstant(at(entry, side, 'dateTime'), at(entry, side, 'timeZone'));
  // Google's own mark is enough, which matters while the member's address is still null.
  const isMember = (person: unknown) =>
    at(person, 'self') === true || isSameAddress(at(person, 'email'), context.memberAddress);
  // The cut comes before the filter, so guests without an address use up places within the limit.
  const guests = recordsOf(entry['attendees'])
    .slice(0, LIMITS.attendees)
    .filter(({ email }) => textOf(email));
  // An organizer has no response of their own to give, so myResponse ends up null. Otherwise the
  // last guest that matches the member counts.
  const own = isMember(entry['organizer']) ? undefined : guests.findLast(isMember);
  // Only the first RRULE line is kept. Lines of other kinds, such as EXDATE, are passed over.
  const rule = itemsOf(entry['recurrence']).find((line) => textOf(line)?.startsWith('RRULE:'));
  // An event without a rule that names a series is one of its occurrences and gets the plain word
  // "recurring".
  return providerEvent(raw, context, {
    title: cleanLine(entry['summary'], LIMITS.subject),
    startsAt: time('start'),
    endsAt: time('end'),
    allDay,
    location: locationText(entry['location']),
    description: googleDescription(entry['description']),
    videoUrl: googleVideoLink(entry),
    recurrence: cleanLine(rule, LIMITS.recurrence) || (textOf(entry['recurringEventId']) && 'recurring'),
    attendees: guests.flatMap(({ email: address, displayName: name, responseStatus, organizer: flag }) => {
      // Either the guest's own flag or a match with the event's organizer address is enough.
      const organizer = flag === true || isSameAddress(address, at(entry, 'organizer', 'email'));
      return attendee({ address, name, response: responseOf(responseStatus), organizer }, context);
    }),
    myResponse: own ? responseOf(own['responseStatus']) : null,
  });
}
