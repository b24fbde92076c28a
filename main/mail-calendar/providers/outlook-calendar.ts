/*
 * Maps Outlook's calendar list and its single events to the shapes that both providers share.
 * outlookEvent gathers times, people and texts, and providerEvent checks the id and validates the
 * result. Outlook names the organizer apart from the attendees, so the two are merged here into
 * one list with the organizer first.
 */
import type { CalendarResponse } from '../../contracts/mail/calendar.ts';
import { isMailAddress, MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { cleanLine } from '../content/text.ts';
import {
  attendee,
  type EventContext,
  htmlDescription,
  isSameAddress,
  locationText,
  plainDescription,
  type ProviderCalendar,
  type ProviderEvent,
  providerEvent,
} from './events.ts';
import { dateOnly, providerInstant } from '../provider-times.ts';
import { outlookVideoLink } from '../video-links.ts';
import { at, hexColor, providerId, recordsOf, requireList, textOf } from './values.ts';

/**
 * Used only when the calendar has no readable hexColor. A name that is not listed gives null.
 */
const OUTLOOK_COLORS = new Map<unknown, string>([
  ['lightBlue', '#5b9bd5'],
  ['lightGreen', '#70ad47'],
  ['lightOrange', '#ed7d31'],
  ['lightGray', '#a5a5a5'],
  ['lightYellow', '#ffc000'],
  ['lightTeal', '#4bacc6'],
  ['lightPink', '#f4b6c2'],
  ['lightBrown', '#c69c6d'],
  ['lightRed', '#ff6b6b'],
  ['maxColor', '#7f7f7f'],
]);
/**
 * An organizer counts as having accepted. Values not listed here fall to needs_action in
 * responseOf.
 */
const OUTLOOK_RESPONSE = new Map<unknown, CalendarResponse>([
  ['accepted', 'accepted'],
  ['organizer', 'accepted'],
  ['declined', 'declined'],
  ['tentativelyAccepted', 'tentative'],
]);

const responseOf = (response: unknown) => OUTLOOK_RESPONSE.get(response) ?? 'needs_action';

/**
 * The owner is read for each calendar and not just for the default one, and is null unless it is a
 * mail address.
 */
export function outlookCalendars(payload: unknown): ProviderCalendar[] {
  return recordsOf(requireList(at(payload, 'value'), 'calendar')).flatMap((entry) => {
    const id = providerId(entry['id']);
    const owner = textOf(at(entry, 'owner', 'address')) ?? '';
    if (id === null) return [];
    return {
      providerId: id,
      name: cleanLine(entry['name'], LIMITS.name) || 'Calendar',
      color: hexColor(entry['hexColor']) ?? OUTLOOK_COLORS.get(entry['color']) ?? null,
      primary: entry['isDefaultCalendar'] === true,
      ownerAddress: isMailAddress(owner) ? owner.toLowerCase() : null,
    };
  });
}

/**
 * The content type is compared without regard to case, and any type other than html is taken as
 * plain text.
 */
function bodyText(body: unknown): string | null {
  const { contentType, content } = fieldsOf(body);
  const isHtml = textOf(contentType)?.toLowerCase() === 'html';
  return isHtml && typeof content === 'string' ? htmlDescription(content) : plainDescription(content);
}

/**
 * A cancelled event is passed on with null fields, so providerEvent still checks its id before it
 * returns null.
 */
export function outlookEvent(raw: unknown, context: EventContext): ProviderEvent | null {
  const entry = fieldsOf(raw);
  if (entry['isCancelled'] === true) return providerEvent(raw, context, null);
  const allDay = entry['isAllDay'] === true;
  // For a whole day only the date part counts: "2024-05-01T00:00:00" is cut to "2024-05-01". The
  // time zone is left out, so it cannot move the event to another day.
  const time = (side: string) => {
    const written = textOf(at(entry, side, 'dateTime'));
    return allDay ? dateOnly(written?.slice(0, 10)) : providerInstant(written, at(entry, side, 'timeZone'));
  };
  const personOf = (value: unknown) => ({
    address: at(value, 'emailAddress', 'address'),
    name: at(value, 'emailAddress', 'name'),
  });
  const host = personOf(entry['organizer']);
  // One place is kept free for the host, who is put in front below, so the list stays within the
  // limit. A host who is also among the attendees is removed here to avoid a double entry.
  const guests = recordsOf(entry['attendees'])
    .slice(0, LIMITS.attendees - 1)
    .filter((guest) => !isSameAddress(personOf(guest).address, host.address))
    .flatMap((guest) =>
      attendee(
        { ...personOf(guest), response: responseOf(at(guest, 'status', 'response')), organizer: false },
        context,
      ),
    );
  const own = at(entry, 'responseStatus', 'response');
  // Any of the three signs will do, so the host is recognized even while the member's address is
  // unknown.
  const isHost =
    entry['isOrganizer'] === true ||
    own === 'organizer' ||
    isSameAddress(host.address, context.memberAddress);
  // One occurrence carries no pattern of its own, so these signs are what makes it "recurring".
  const isOccurrence = textOf(entry['seriesMasterId']) !== null || entry['type'] === 'occurrence';
  // The preview stands in when the body yields no text. A host without an address adds no
  // attendee, and myResponse is null for the host and for an event without other guests.
  return providerEvent(raw, context, {
    title: cleanLine(entry['subject'], LIMITS.subject),
    startsAt: time('start'),
    endsAt: time('end'),
    allDay,
    location: locationText(at(entry, 'location', 'displayName')),
    description: bodyText(entry['body']) ?? plainDescription(entry['bodyPreview']),
    videoUrl: outlookVideoLink(entry),
    recurrence:
      cleanLine(at(entry, 'recurrence', 'pattern', 'type'), LIMITS.recurrence) ||
      (isOccurrence ? 'recurring' : null),
    attendees: [...attendee({ ...host, response: 'accepted', organizer: true }, context), ...guests],
    myResponse: isHost || guests.length === 0 ? null : responseOf(own),
  });
}
