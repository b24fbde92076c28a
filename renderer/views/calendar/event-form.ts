import { z } from 'zod';
import type {
  CalendarAccount,
  CalendarEvent,
  CalendarEventDraft,
} from '../../../main/contracts/mail/calendar.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../../main/contracts/mail/fields.ts';
import { recurrenceFrequency } from '../../../main/contracts/mail/recurrence.ts';
import type { Translate } from '../../i18n/texts.ts';
import { addDays, localClock, localDay, startOfDay } from '../../rules/days.ts';
import { type Addresses, addressesOf, AddressesSchema, commitAddresses } from '../mail-calendar/addresses.ts';
import { daysOf } from './layout.ts';

const HOUR_MS = 3_600_000;

export const TypedSchema = z.object({
  title: z.string(),
  location: z.string(),
  description: z.string(),
  guests: AddressesSchema,
});

/** What was typed into a form that was closed, and whom the event had invited then. */
export const KeptSchema = TypedSchema.extend({ invited: z.array(z.string()) }).partial();
export type Kept = z.infer<typeof KeptSchema>;

export interface EventForm
  extends
    z.infer<typeof TypedSchema>,
    Pick<CalendarEventDraft, 'calendarId' | 'allDay' | 'recurrence' | 'addVideoLink'> {
  /** Local days and times, as their fields hold them. The last day of an all-day event belongs to it. */
  readonly startDay: string;
  readonly startTime: string;
  readonly endDay: string;
  readonly endTime: string;
  /** The last complete start: while a new one is typed, its fields are empty for a moment. */
  readonly lastStart?: Date;
}

export interface Slot {
  readonly day: string;
  readonly hour: number;
  /** One, unless the member has chosen more. */
  readonly hours?: number;
}

type EventProblem =
  | { readonly kind: 'address'; readonly text: string }
  | { readonly kind: 'title' | 'times' | 'tooMany' };

const startOf = (form: EventForm) => new Date(`${form.startDay}T${form.startTime}`);
const endOf = (form: EventForm) => new Date(`${form.endDay}T${form.endTime}`);

function timesOf(start: Date, end: Date) {
  return {
    startDay: localDay(start),
    startTime: localClock(start),
    endDay: localDay(end),
    endTime: localClock(end),
  };
}

export function newForm({ day, hour, hours = 1 }: Slot, calendarId: string): EventForm {
  const start = startOfDay(day);
  start.setHours(hour);
  const typed = { title: '', location: '', description: '', guests: addressesOf() };
  const times = timesOf(start, new Date(start.getTime() + hours * HOUR_MS));
  return { ...typed, ...times, calendarId, allDay: false, recurrence: 'none', addVideoLink: false };
}

export function formOf(event: CalendarEvent): EventForm {
  const [startDay, endDay] = daysOf(event);
  return {
    title: event.title,
    location: event.location ?? '',
    description: event.description ?? '',
    guests: addressesOf(event.attendees.filter(({ organizer }) => !organizer)),
    calendarId: event.calendarId,
    allDay: event.allDay,
    recurrence: recurrenceFrequency(event.recurrence),
    addVideoLink: false,
    ...(event.allDay
      ? { startDay, startTime: '09:00', endDay, endTime: '10:00' }
      : timesOf(new Date(event.startsAt), new Date(event.endsAt))),
  };
}

export const addressesIn = ({ people }: Addresses) => people.map(({ address }) => address.toLowerCase());

/** The guests as the member has changed them. Whom others have invited or taken off since then stays so. */
export function mergeGuests(typed: Addresses, before: readonly string[], now: Addresses): Addresses {
  const isIn = (list: readonly string[], address: string) => list.includes(address.toLowerCase());
  const present = addressesIn(now);
  const kept = typed.people.filter(({ address }) => !isIn(before, address) || isIn(present, address));
  const added = now.people.filter(({ address }) => !isIn(before, address));
  return { ...addressesOf([...kept, ...added]), text: typed.text };
}

/** In UTC, so that a change to summer time does not move what is counted from it. */
const wallTime = (day: string, time: string) => new Date(`${day}T${time}Z`);

/** A new start takes the end along. */
export function moveStart(
  form: EventForm,
  change: Partial<Pick<EventForm, 'startDay' | 'startTime'>>,
): Partial<EventForm> {
  const before = form.lastStart ?? wallTime(form.startDay, form.startTime);
  const start = wallTime(change.startDay ?? form.startDay, change.startTime ?? form.startTime);
  if (Number.isNaN(start.getTime())) return { ...change, lastStart: before };
  const end = new Date(wallTime(form.endDay, form.endTime).getTime() + start.getTime() - before.getTime());
  if (Number.isNaN(end.getTime())) return { ...change, lastStart: start };
  const [endDay = '', endTime = ''] = end.toISOString().slice(0, 16).split('T');
  return { ...change, lastStart: start, endDay, endTime };
}

/** An event that ends at midnight does not take up the day that begins then. */
export function chooseAllDay(form: EventForm, allDay: boolean): Partial<EventForm> {
  if (form.endTime !== '00:00' || form.endDay === '') return { allDay };
  const endDay = addDays(form.endDay, allDay ? -1 : 1);
  return endDay < form.startDay ? { allDay } : { allDay, endDay };
}

/** What the service takes, or what has to be mended first. Times that were not touched stay exactly as they are. */
export function eventDraftOf(
  form: EventForm,
  stored: CalendarEvent | null,
): CalendarEventDraft | EventProblem {
  const title = form.title.replace(/\p{Cc}/gu, ' ').trim();
  if (!title) return { kind: 'title' };
  const guests = commitAddresses(form.guests);
  if (guests.text) return { kind: 'address', text: guests.text };
  if (guests.people.length > LIMITS.attendees) return { kind: 'tooMany' };
  const before = stored && formOf(stored);
  const isKept = (...fields: (keyof EventForm)[]) => fields.every((field) => before?.[field] === form[field]);
  let [start, end] = form.allDay
    ? [new Date(form.startDay), new Date(addDays(form.endDay, 1))]
    : [startOf(form), endOf(form)];
  if (stored && isKept('allDay', 'startDay', 'startTime')) start = new Date(stored.startsAt);
  if (stored && isKept('allDay', 'endDay', 'endTime')) end = new Date(stored.endsAt);
  if (!(end > start)) return { kind: 'times' };
  const { calendarId, allDay, recurrence, addVideoLink } = form;
  const text = (value: string) => value.replace(/[^\P{Cc}\t\n\r]/gu, '') || null;
  return {
    calendarId,
    title,
    startsAt: start.toISOString(),
    endsAt: end.toISOString(),
    allDay,
    recurrence,
    attendees: guests.people.map(({ address }) => address),
    addVideoLink,
    location: text(form.location),
    description: text(form.description),
  };
}

/** The event stands for all of its occurrences; a single one is marked "recurring". */
const isSeries = ({ recurrence }: CalendarEvent) => recurrence !== null && recurrence !== 'recurring';

/** What a change of a repeating event reaches, and where the rest of its series can be changed. */
export function seriesNote(
  event: CalendarEvent,
  provider: CalendarAccount['provider'] | undefined,
  t: Translate,
): string {
  if (isSeries(event)) return t('calendar.wholeSeries');
  return t('calendar.oneOccurrence', { service: provider === 'google' ? 'Google' : 'Outlook' });
}
