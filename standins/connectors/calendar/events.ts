/*
 * Keeps the sample calendars in one document store and shows each address its own view of them.
 * Every read decides through #calendarOf in which calendar, if any, an event appears for the
 * owner. A series is stored as one event with a rule, and its later occurrences are computed when
 * asked for. An occurrence gets a document of its own only when it is changed; the series then
 * lists its start as an exception, so that it does not appear twice. Creating, changing and
 * answering all end in #replace, which checks the event and does that detaching.
 */
import { randomBytes } from 'node:crypto';
import type { RowStore } from '../../backend/store/rows.ts';
import { Documents } from '../documents.ts';
import { COLLEAGUES, isSamePerson, personAt, type Person } from '../people.ts';
import { ToolRefusal } from '../tool-refusal.ts';
import type { CalendarEvent, CalendarProvider, EventChanges, Response } from './calendar-event.ts';
import { occurrenceStarts } from './recurrence.ts';
import { sampleEvents } from './sample.ts';

/** Beside their own ("primary"), all sample members have these. */
const SHARED_CALENDARS = [
  { key: 'marketing', name: 'Marketing', color: '#6A4BB0' },
  { key: 'cafes', name: 'Cafés', color: '#3D7A2C' },
  { key: 'holidays', name: 'Public holidays', color: '#A85A14' },
] as const;

const NOT_FOUND = {
  google: 'Not Found (404 notFound)',
  microsoft: 'The specified object was not found in the store. (404 ErrorItemNotFound)',
};

/** The calendars of one address at one provider. A meeting is stored once, so all who take part see the same. */
export class Calendars {
  readonly owner: Person;
  readonly #provider: CalendarProvider;
  readonly #events: Documents<CalendarEvent>;

  constructor(store: RowStore, provider: CalendarProvider, address: string) {
    this.owner = personAt(address);
    this.#provider = provider;
    this.#events = new Documents(store.database, 'calendar-events');
    const seeds = new Documents(store.database, 'calendar-seeds');
    // The marker is saved in the same transaction as the events, so the samples are added once,
    // and a failure halfway leaves neither.
    if (seeds.find('week')) return;
    store.database.transaction(() => {
      seeds.save({ id: 'week' });
      for (const event of sampleEvents(store.now)) this.#add(event);
    });
  }

  get shared() {
    return COLLEAGUES.includes(this.owner) ? SHARED_CALENDARS : [];
  }

  /** As they are stored: a series is one event. */
  all(): CalendarEvent[] {
    return this.#events.all().filter((event) => this.#calendarOf(event) !== undefined);
  }

  /** By start. A series stands for its first occurrence; the later ones have ids of their own. */
  between(calendar: string, from: number, to: number): CalendarEvent[] {
    // The search starts one duration early to catch occurrences already under way. For a 90-minute
    // series and a range from 10:00 it starts at 8:30, so one that began at 9:30 is found. The
    // overlap filter then drops what ends exactly at the start of the range or begins at its end.
    return this.all()
      .filter((event) => this.#calendarOf(event) === calendar)
      .flatMap((event) => [event, ...occurrences(event, from - (event.end - event.start), to)])
      .filter(({ start, end }) => start < to && end > from)
      .sort((left, right) => left.start - right.start);
  }

  create(calendar: string, fields: EventChanges): CalendarEvent {
    this.#assertWritable(calendar);
    // These three come after the fields, so a caller cannot create an event for another organizer
    // or provider.
    return this.#add({ ...fields, calendar, provider: this.#provider, organizer: this.owner });
  }

  find(calendar: string, id: string): CalendarEvent {
    // A computed occurrence has the id of its series, an underscore and its start in milliseconds.
    // Generated ids are hexadecimal, so they hold no underscore.
    const [seriesId = '', start] = id.split('_');
    const series = this.#events.find(seriesId);
    // A stored document wins, so a changed occurrence is found as changed. Otherwise the
    // occurrence is computed from a range one millisecond wide, which gives nothing if the rule
    // does not fall on that start or it is an exception.
    const event =
      this.#events.find(id) ?? (series && occurrences(series, Number(start), Number(start) + 1).at(0));
    if (!event || this.#calendarOf(event) !== calendar) throw new ToolRefusal(NOT_FOUND[this.#provider]);
    return event;
  }

  /** Changes only the fields that are named. */
  update(event: CalendarEvent, changes: EventChanges): CalendarEvent {
    this.#assertWritable(event.calendar);
    // In a shared calendar all who can write may change an event; in "primary" the organizer alone
    // may.
    if (event.calendar === 'primary' && !isSamePerson(event.organizer, this.owner))
      throw new ToolRefusal('Only the organizer can change this event.');
    return this.#replace(event, changes);
  }

  respond(event: CalendarEvent, response: Response): CalendarEvent {
    if (!this.#isGuest(event)) throw new ToolRefusal('You are not a guest of this event.');
    const guests = event.guests.map((guest) =>
      isSamePerson(guest, this.owner) ? { ...guest, response } : guest,
    );
    // Answering for a computed occurrence stores that occurrence and leaves the rest of the series
    // unanswered.
    return this.#replace(event, { guests });
  }

  /** A guest only leaves the meeting. */
  remove(event: CalendarEvent): void {
    this.#assertWritable(event.calendar);
    if (event.calendar === 'primary' && this.#isGuest(event)) {
      this.#replace(event, { guests: event.guests.filter((guest) => !isSamePerson(guest, this.owner)) });
      return;
    }
    // For a computed occurrence this is the whole deletion: its start becomes an exception and the
    // loop finds no document. For a series, the loop removes it together with its changed
    // occurrences.
    this.#detach(event);
    for (const { id, seriesId } of this.#events.all())
      if (id === event.id || seriesId === event.id) this.#events.remove(id);
  }

  #add(fields: EventChanges): CalendarEvent {
    // Start and end are both 0, so an event created without times fails the check for an empty
    // range.
    const blank = { calendar: 'primary', organizer: this.owner, guests: [], title: '', start: 0, end: 0 };
    const plain = { allDay: false, description: '', location: '', hasVideo: false, rule: null };
    return this.#replace({ id: randomBytes(13).toString('hex'), ...blank, ...plain }, fields);
  }

  #replace(event: CalendarEvent, changes: EventChanges): CalendarEvent {
    // Undefined means "not named" and keeps the old value. Null is a value, so a rule of null ends
    // the repetition.
    const named = Object.entries(changes).filter(([, value]) => value !== undefined);
    const changed: CalendarEvent = { ...event, ...Object.fromEntries(named) };
    // Written as a negation so that a NaN time is refused too.
    if (!(changed.end > changed.start)) throw new ToolRefusal('The specified time range is empty.');
    if (changed.seriesId && changed.rule)
      throw new ToolRefusal('An occurrence cannot have a rule of its own.');
    // Takes the event as it was, because the series must skip the old start even when the
    // occurrence moves. It must also run before the save, after which the occurrence would count
    // as stored already.
    this.#detach(event);
    this.#events.save(changed);
    return changed;
  }

  #detach({ id, seriesId, start }: CalendarEvent): void {
    // Only an occurrence without a document needs this. One that is stored had its start excepted
    // when it was first changed.
    const series = seriesId && !this.#events.find(id) ? this.#events.find(seriesId) : undefined;
    if (series) this.#events.save({ ...series, exceptions: [...(series.exceptions ?? []), start] });
  }

  #assertWritable(calendar: string): void {
    if (calendar === 'holidays') throw new ToolRefusal('You need to have writer access to this calendar.');
  }

  #isGuest({ guests }: CalendarEvent): boolean {
    return guests.some((guest) => isSamePerson(guest, this.owner));
  }

  #calendarOf(event: CalendarEvent): string | undefined {
    // Comes first, so a member who is a guest of a marketing event sees it under "marketing" and
    // not a second time under "primary". A guest without the shared calendars sees it under
    // "primary".
    if (this.shared.some(({ key }) => key === event.calendar)) return event.calendar;
    // An organizer sees an event only at the provider where it was made; one without a provider,
    // such as a sample, shows at both.
    const isOwn =
      isSamePerson(event.organizer, this.owner) && (event.provider ?? this.#provider) === this.#provider;
    return isOwn || this.#isGuest(event) ? 'primary' : undefined;
  }
}

function occurrences(series: CalendarEvent, from: number, to: number): CalendarEvent[] {
  // Exceptions belong to the series and are left out of the copies. Each copy keeps the duration
  // and has no rule, so it cannot repeat in turn.
  const { exceptions = [], ...event } = series;
  return occurrenceStarts(series, from, to)
    .filter((start) => !exceptions.includes(start))
    .map((start) => ({
      ...event,
      id: `${series.id}_${start}`,
      seriesId: series.id,
      rule: null,
      start,
      end: start + series.end - series.start,
    }));
}

/** Guests who stay keep their answer. */
export function guestsOf(addresses: readonly string[], before: CalendarEvent['guests'] = []) {
  return addresses.map(personAt).map(
    (person) =>
      before.find((guest) => isSamePerson(guest, person)) ?? {
        ...person,
        response: 'needs_action' as const,
      },
  );
}
