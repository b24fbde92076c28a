// What the events of both calendar providers have in common.
import {
  type CalendarAttendee,
  type CalendarEvent,
  type CalendarResponse,
  parseCalendarEvent,
} from '../../contracts/mail/calendar.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import { MAIL_ELEMENTS } from '../../contracts/mail/html.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { domainOf, shownAddress } from '../content/addresses.ts';
import { cleanText, htmlToText } from '../content/text.ts';
import { at, providerId, requireList, unexpectedAnswer, validated } from './values.ts';

export interface ProviderCalendar {
  readonly providerId: string;
  readonly name: string;
  readonly color: string | null;
  readonly primary: boolean;
  /** In lower case. */
  readonly ownerAddress: string | null;
}

export interface ProviderEvent {
  readonly providerId: string;
  readonly event: CalendarEvent;
}

export interface EventContext {
  readonly calendarId: string;
  /** Null while it has not been learnt. */
  readonly memberAddress: string | null;
  readonly eventId: (providerEventId: string) => string;
}

export function eventList(payload: unknown, provider: 'google' | 'microsoft'): readonly unknown[] {
  return requireList(at(payload, provider === 'google' ? 'events' : 'value'), 'calendar', LIMITS.events);
}

/** The event in the answer to a write. */
export function singleEvent(payload: unknown): unknown {
  const inner = at(payload, 'event');
  return isPlainRecord(inner) ? inner : payload;
}

type EventFields = Omit<CalendarEvent, 'id' | 'calendarId' | 'startsAt' | 'endsAt'> & {
  readonly startsAt: string | null;
  readonly endsAt: string | null;
};

/** Null for an event that is cancelled or cannot be shown. Throws for one without an id. */
export function providerEvent(
  raw: unknown,
  context: EventContext,
  fields: EventFields | null,
): ProviderEvent | null {
  const id = providerId(at(raw, 'id'));
  if (id === null) throw unexpectedAnswer('calendar');
  if (!fields?.startsAt || !fields.endsAt) return null;
  const { startsAt, endsAt } = fields;
  const event = validated(parseCalendarEvent, {
    ...fields,
    startsAt,
    endsAt,
    id: context.eventId(id),
    calendarId: context.calendarId,
  });
  return event && { providerId: id, event };
}

/** No attendee, for a blank address. */
export function attendee(
  given: {
    readonly address: unknown;
    readonly name: unknown;
    readonly response: CalendarResponse;
    readonly organizer: boolean;
  },
  { memberAddress }: EventContext,
): CalendarAttendee[] {
  const shown = shownAddress(given.name, given.address);
  const [own, theirs] = [domainOf(memberAddress ?? ''), domainOf(shown.address)];
  const external = own !== null && theirs !== null && own !== theirs;
  return shown.address === ''
    ? []
    : [{ ...shown, response: given.response, organizer: given.organizer, external }];
}

export function isSameAddress(left: unknown, right: unknown): boolean {
  return (
    typeof left === 'string' &&
    typeof right === 'string' &&
    left !== '' &&
    left.toLowerCase() === right.toLowerCase()
  );
}

/** Elements that a provider's text may hold beside those of a mail. */
const PAGE_ELEMENTS =
  'html head body meta title style script link section article header footer main nav form';
const TAG_NAME = `/?(?:${[...MAIL_ELEMENTS, ...PAGE_ELEMENTS.split(' ')].join('|')})(?=[\\s/>])`;
const TAG = new RegExp(`<${TAG_NAME}`, 'i');
const NO_TAG = new RegExp(`<(?!!--|${TAG_NAME})`, 'gi');

/** Google's texts are HTML when they hold a tag, and their line breaks count all the same. */
export function googleDescription(value: unknown): string | null {
  const tag = typeof value === 'string' ? value.search(TAG) : -1;
  const isHtml = typeof value === 'string' && tag >= 0 && value.includes('>', tag);
  return isHtml ? htmlDescription(value.replaceAll('\n', '<br>')) : plainDescription(value);
}

/** The text goes back to the provider when the member edits it, so it must hold all that the HTML says. */
export function htmlDescription(html: string): string | null {
  // Somebody may have typed <ann@example.org>, which is no tag.
  return plainDescription(htmlToText(html.replaceAll(NO_TAG, '&lt;'), { withAddresses: true }));
}

export function plainDescription(value: unknown): string | null {
  return cleanText(value, LIMITS.description).trim() || null;
}

export function locationText(value: unknown): string | null {
  return cleanText(value, LIMITS.location) || null;
}
