// A member's event as the arguments of a provider's tool. An update names only what the member changed: the form
// knows less of an event than the provider does, and would flatten its rule, its text and its guests.
import type { CalendarEvent, CalendarEventDraft } from '../../contracts/mail/calendar.ts';
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { isMailAddress } from '../../contracts/mail/fields.ts';
import { recurrenceFrequency } from '../../contracts/mail/recurrence.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { normalAddress, unlessEmpty } from './context.ts';

const rulesOf = ({ recurrence }: CalendarEventDraft) =>
  recurrence === 'none' ? [] : [`RRULE:FREQ=${recurrence.toUpperCase()}`];
const googleTime = ({ allDay }: CalendarEventDraft, instant: string) =>
  allDay ? instant.slice(0, 10) : instant;

export function googleCreation(draft: CalendarEventDraft): PlainRecord {
  return {
    summary: draft.title,
    start_datetime: googleTime(draft, draft.startsAt),
    end_datetime: googleTime(draft, draft.endsAt),
    description: draft.description || undefined,
    location: draft.location || undefined,
    attendees: unlessEmpty(draft.attendees),
    add_google_meet: draft.addVideoLink || undefined,
    recurrence: unlessEmpty(rulesOf(draft)),
    send_updates: 'all',
  };
}

export function outlookCreation(draft: CalendarEventDraft): PlainRecord {
  if (draft.recurrence !== 'none') throw noOutlookSeries();
  return {
    subject: draft.title,
    ...outlookTimes(draft),
    is_all_day: draft.allDay || undefined,
    ...outlookBody(draft.description || undefined),
    location: draft.location || undefined,
    attendees: unlessEmpty(draft.attendees),
    teams_meeting: draft.addVideoLink || undefined,
  };
}

export function googleUpdate(draft: CalendarEventDraft, stored: CalendarEvent): PlainRecord {
  const { title, hasTimes, description, location, invited, uninvited } = changesOf(draft, stored);
  // An instance keeps the rule of its series.
  const hasNewRule =
    stored.recurrence !== 'recurring' && draft.recurrence !== recurrenceFrequency(stored.recurrence);
  return {
    updated_summary: title,
    ...(hasTimes && {
      updated_start_datetime: googleTime(draft, draft.startsAt),
      updated_end_datetime: googleTime(draft, draft.endsAt),
    }),
    updated_description: description,
    updated_location: location,
    attendees_to_add: unlessEmpty(invited),
    attendees_to_remove: unlessEmpty(uninvited),
    updated_recurrence: hasNewRule ? rulesOf(draft) : undefined,
    send_updates: 'all',
  };
}

export function outlookUpdate(draft: CalendarEventDraft, stored: CalendarEvent): PlainRecord {
  if (draft.recurrence !== 'none' && stored.recurrence === null) throw noOutlookSeries();
  const { title, hasTimes, description, location, invited, uninvited } = changesOf(draft, stored);
  return {
    subject: title,
    ...(hasTimes && outlookTimes(draft)),
    is_all_day: hasTimes && (draft.allDay || stored.allDay) ? draft.allDay : undefined,
    ...outlookBody(description),
    location,
    attendees: invited.length + uninvited.length > 0 ? draft.attendees : undefined,
  };
}

/** What the member left as it was is not sent: a colleague may have changed it since it was read. */
function changesOf(draft: CalendarEventDraft, stored: CalendarEvent) {
  const text = (field: 'title' | 'description' | 'location') =>
    (draft[field] ?? '').trim() === (stored[field] ?? '').trim() ? undefined : (draft[field] ?? '');
  const addresses = (list: readonly { readonly address: string }[]) =>
    new Set(list.map(({ address }) => normalAddress(address)));
  const after = new Set(draft.attendees.map(normalAddress));
  // The form can hold neither the organizer's absence nor an odd address.
  const removable = addresses(
    stored.attendees.filter(({ organizer, address }) => !organizer && isMailAddress(address)),
  );
  return {
    // Sent again, in UTC, they would also give a series another time zone.
    hasTimes: (['allDay', 'startsAt', 'endsAt'] as const).some((field) => draft[field] !== stored[field]),
    title: text('title'),
    description: text('description'),
    location: text('location'),
    invited: [...after.difference(addresses(stored.attendees))],
    uninvited: [...removable.difference(after)],
  };
}

function outlookTimes({ startsAt, endsAt }: CalendarEventDraft) {
  return { start_datetime: startsAt.slice(0, 19), end_datetime: endsAt.slice(0, 19), time_zone: 'UTC' };
}

function outlookBody(text: string | undefined) {
  return text !== undefined && { body_content: text, body_type: 'text' };
}

function noOutlookSeries(): MailCalendarError {
  return new MailCalendarError('unsupported', "Repeating Outlook events can't be created here yet.");
}
