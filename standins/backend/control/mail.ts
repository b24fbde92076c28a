/*
 * Fills a mailbox or a calendar on a test's order and answers with all that it then holds. The
 * schemas check the whole order before the store is touched, so a malformed last item keeps the
 * first from being added too. Each function then opens the box or calendars of one address at one
 * provider and adds the items in the given order.
 */
import { z } from 'zod';
import { CALENDAR_PROVIDERS } from '../../connectors/calendar/calendar-event.ts';
import { Calendars, guestsOf } from '../../connectors/calendar/events.ts';
import { MAIL_PROVIDERS, Mailbox } from '../../connectors/mail/mailbox.ts';
import { personAt } from '../../connectors/people.ts';
import type { RowStore } from '../store/rows.ts';

/**
 * Takes a UTC time as ISO text and passes on milliseconds: "1970-01-01T00:00:01Z" becomes 1000.
 */
const instant = z.iso.datetime().transform(Date.parse);

const person = z.strictObject({ name: z.string().nullable(), address: z.string() });

const letter = z.strictObject({
  from: person.default(personAt('sender@outside.example')),
  replyTo: z.array(person).optional(),
  subject: z.string(),
  html: z.string().optional(),
  text: z.string().optional(),
  files: z.array(z.strictObject({ name: z.string(), mimeType: z.string(), base64: z.string() })).default([]),
  /** Letters with the same key make one conversation. */
  thread: z.string().optional(),
});

const event = z.strictObject({
  title: z.string(),
  start: instant,
  end: instant,
  allDay: z.boolean().optional(),
  description: z.string().optional(),
  location: z.string().optional(),
  rule: z.string().optional(),
  guests: z.array(z.string()).default([]),
  overrides: z.record(z.string(), z.unknown()).optional(),
});

const mailbox = z.strictObject({
  provider: z.enum(MAIL_PROVIDERS),
  address: z.string(),
  add: z.array(letter),
});
const calendar = z.strictObject({
  provider: z.enum(CALENDAR_PROVIDERS),
  address: z.string(),
  add: z.array(event),
});

/**
 * The input side of the schema, so that callers may leave out what has a default, such as the
 * sender or the files.
 */
export type MailboxOrder = z.input<typeof mailbox>;
export type CalendarOrder = z.input<typeof calendar>;

/** Delivers letters to an inbox, and returns all that the mailbox holds. */
export function controlMailbox(store: RowStore, input: unknown) {
  const { provider, address, add } = mailbox.parse(input);
  const box = new Mailbox(store, provider, address);
  for (const { files, thread, ...fields } of add) {
    const attached = files.map(({ base64, ...file }) => ({ ...file, bytes: Buffer.from(base64, 'base64') }));
    // An order names no recipient: each letter goes to the owner of the box and arrives unread in
    // the inbox.
    box.add({ ...fields, to: [box.owner], files: attached }, { places: ['inbox'], unread: true }, thread);
  }
  return box.messages();
}

/** Adds events to somebody's own calendar, and returns all of their events. */
export function controlCalendar(store: RowStore, input: unknown) {
  const { provider, address, add } = calendar.parse(input);
  const calendars = new Calendars(store, provider, address);
  // Guests come as plain strings and have to pass through guestsOf first; the other fields go on
  // as parsed.
  for (const { guests, ...fields } of add)
    calendars.create('primary', { ...fields, guests: guestsOf(guests) });
  return calendars.all();
}
