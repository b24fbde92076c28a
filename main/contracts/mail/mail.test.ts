/*
 * Exercises the mail and calendar readers with values on both sides of their limits. For drafts
 * and events, a table lists a small change and the message it must cause. The unchanged fixture is
 * asserted to pass in the same test, so a refusal can only come from the change. Fixtures are
 * shared between cases and spread into copies, so no case alters what another one sees.
 */
import { expect, test } from 'vitest';
import { parseCalendarEvent, parseCalendarEventDraft, parseCalendarRange } from './calendar.ts';
import { isMailAddress, parseMailCalendarTimestamp } from './fields.ts';
import { parseMailInlineImages } from './images.ts';
import { parseMailThread } from './mail-records.ts';
import { parseMailDraft, parseMailThreadAction } from './mail-requests.ts';
import { MAIL_CALENDAR_METHODS, parseMailCalendarInvocation } from './methods.ts';

// 10:00 at +02:00 is 08:00 in UTC. The second case takes a lower-case z and brings nine digits of
// a second down to three.
test.each([
  ['2024-05-01T10:00+02:00', '2024-05-01T08:00:00.000Z'],
  ['2024-05-01T10:00:00.123456789z', '2024-05-01T10:00:00.123Z'],
])('the instant %s goes on in canonical UTC', (text, canonical) => {
  expect(parseMailCalendarTimestamp(text)).toBe(canonical);
});

// In order: no offset, a space in place of the T, an offset without its colon, and a day that
// February does not have. The last one has the right form, so a pattern alone would let it
// through.
test.each(['2024-05-01T10:00', '2024-05-01 10:00Z', '2024-05-01T10:00+0200', '2024-02-30T10:00Z'])(
  '%s is no instant',
  (text) => {
    // An error object makes `toThrow` compare the whole message; a string would only have to occur
    // somewhere in it.
    expect(() => parseMailCalendarTimestamp(text)).toThrow(new TypeError('Invalid timestamp'));
  },
);

test('a mail address needs no dot and allows no second address', () => {
  expect(isMailAddress('ann@intranet')).toBe(true);
  // The last entry has 65 characters before the @, one more than the 64 that mail standards allow
  // there.
  for (const text of ['ann', 'a@b@c', 'Ann <a@b>', 'a@b,c@d', `${'a'.repeat(65)}@b`]) {
    expect(isMailAddress(text), text).toBe(false);
  }
});

const time = '2024-05-01T08:00:00.000Z';
const later = '2024-05-01T09:00:00.000Z';
const ann = { name: null, address: 'ann@example.org' };
/**
 * A valid draft at the edges of what is allowed: nobody in `to`, a subject of one space, a body
 * with a line break, and absolute paths in POSIX, drive-letter and UNC form.
 */
const draft = {
  accountId: 'gmail',
  mode: 'new',
  sourceMessageId: null,
  to: [],
  cc: [ann],
  bcc: [],
  subject: ' ',
  html: '<p>Hello</p>\n',
  attachmentPaths: ['/tmp/a', 'C:\\a', '\\\\server\\a'],
  sendAt: null,
};

// The first two rows break one rule from both sides: a reply without a source, and a new mail with
// one. The two rows on paths differ in their message, since a repeated path is a fault of the list
// and a relative one a fault of the path itself.
test.each<[Record<string, unknown>, string]>([
  [{ mode: 'reply' }, 'Invalid draft source'],
  [{ sourceMessageId: 'm' }, 'Invalid draft source'],
  [{ attachmentPaths: ['/a', '/a'] }, 'Invalid attachments'],
  [{ attachmentPaths: ['a'] }, 'Invalid attachment path'],
  [{ subject: 'a\tb' }, 'Invalid subject'],
  [{ to: [{ ...ann, address: 'ann' }] }, 'Invalid address'],
  [{ extra: null }, 'Invalid draft'],
])('a draft with %o is refused', (change, message) => {
  expect(parseMailDraft(draft)).toEqual(draft);
  expect(() => parseMailDraft({ ...draft, ...change })).toThrow(new TypeError(message));
});

test('a change of labels changes something and never takes back what it adds', () => {
  // The two labels differ only in case and therefore count as different. The first change below
  // makes them equal, the second leaves nothing to do.
  const action = { kind: 'labels', add: ['Work'], remove: ['work'] };
  expect(parseMailThreadAction(action)).toEqual(action);
  for (const change of [{ remove: ['Work'] }, { add: [], remove: [] }]) {
    expect(() => parseMailThreadAction({ ...action, ...change })).toThrow('Invalid label change');
  }
});

test('a thread holds messages, all of them its own', () => {
  // The sender is not a valid address and is still accepted, unlike a recipient of a draft. The
  // text may hold tabs and line breaks, which a subject may not.
  const message = {
    id: 'm',
    threadId: 't',
    from: { name: null, address: 'not an address' },
    to: [],
    cc: [],
    subject: '',
    sentAt: time,
    html: null,
    text: 'a\tb\r\n',
    attachments: [],
  };
  const summary = {
    id: 't',
    accountId: 'gmail',
    subject: '',
    snippet: '',
    from: message.from,
    receivedAt: time,
    unread: true,
    starred: false,
    hasAttachments: false,
    labels: [],
    messageCount: 1,
    invitation: { eventId: null },
    scheduled: null,
  };
  const thread = { summary, messages: [message] };
  expect(parseMailThread(thread)).toEqual(thread);
  // A thread without messages is refused, and so is one where a message of its own is followed by
  // one whose `threadId` is not the summary's id.
  for (const messages of [[], [message, { ...message, threadId: 'other' }]]) {
    expect(() => parseMailThread({ summary, messages })).toThrow('Invalid thread messages');
  }
});

test('a picture is base64 of a known kind', () => {
  const picture = (dataUrl: string) => [{ contentId: 'logo', dataUrl }];
  expect(parseMailInlineImages(picture('data:image/png;base64,AA=='))).toHaveLength(1);
  for (const url of ['data:image/svg+xml;base64,AA', 'data:image/png;base64,A\nA', 'https://a/b.png']) {
    expect(() => parseMailInlineImages(picture(url))).toThrow('Invalid inline image data');
  }
});

const eventDraft = {
  calendarId: 'c',
  title: 'Review',
  startsAt: time,
  endsAt: later,
  allDay: false,
  recurrence: 'none',
  attendees: ['ann@example.org'],
  addVideoLink: false,
  location: null,
  description: 'a\nb',
};
/**
 * This event ends at the moment it starts, which is accepted when an event is read; a draft with
 * equal times is refused below.
 */
const event = {
  id: 'e',
  calendarId: 'c',
  title: ' ',
  startsAt: time,
  endsAt: time,
  allDay: false,
  location: null,
  description: null,
  videoUrl: 'https://meet.example.org/a',
  recurrence: null,
  attendees: [],
  myResponse: 'needs_action',
};

// Each read is wrapped in a function so that it throws inside `expect` and not while the table is
// built. 'a@b' and 'A@b' count as one attendee, so case is ignored there. The longest range is 62
// days: from 1 May 08:00 to 2 July 08:00 passes, and one millisecond more is refused.
test.each<[() => unknown, string]>([
  [() => parseCalendarEventDraft({ ...eventDraft, endsAt: time }), 'Invalid event duration'],
  [() => parseCalendarEventDraft({ ...eventDraft, attendees: ['a@b', 'A@b'] }), 'Invalid attendees'],
  [() => parseCalendarEvent({ ...event, videoUrl: 'https://ann@example.org' }), 'Invalid link'],
  [() => parseCalendarRange({ from: time, to: time }), 'Invalid calendar range'],
  [() => parseCalendarRange({ from: time, to: '2024-07-02T08:00:00.001Z' }), 'Invalid calendar range'],
])('an event or range is refused: %#', (read, message) => {
  expect(parseCalendarEventDraft(eventDraft)).toEqual(eventDraft);
  expect(parseCalendarEvent(event)).toEqual(event);
  expect(parseCalendarRange({ from: time, to: '2024-07-02T10:00+02:00' }).to).toBe(
    '2024-07-02T08:00:00.000Z',
  );
  expect(read).toThrow(new TypeError(message));
});

test('a call names a method and brings its input, which is passed on as it came', () => {
  expect(Object.keys(MAIL_CALENDAR_METHODS)).toHaveLength(25);
  // The +02:00 offset would turn into UTC if the call came back with its input as read, so the
  // comparison below proves that the original input is kept.
  const range = { from: '2024-05-01T10:00+02:00', to: later };
  for (const call of [
    { method: 'listEvents', input: range },
    { method: 'mailAccounts', input: null },
    { method: 'mailAccounts', input: {} },
    { method: 'refresh', input: { scope: 'mail' } },
  ]) {
    expect(parseMailCalendarInvocation(call)).toEqual(call);
  }
});

// The first row shows that `input` must be present even for a method that takes nothing, where
// null would do. 'toString' is a name that plain objects inherit, so a bare property lookup in the
// table would find it.
test.each<[unknown, string]>([
  [{ method: 'mailAccounts' }, 'Invalid mail and calendar request'],
  [{ method: 'mailAccounts', input: { all: true } }, 'Invalid empty input'],
  [{ method: 'toString', input: null }, 'Unknown mail and calendar operation'],
  [{ method: 'availability', input: { scope: 'tasks' } }, 'Invalid scope'],
  [{ method: 'mailFolders', input: null }, 'Invalid folders'],
  [{ method: 'setActive', input: { scope: 'mail', active: 'yes' } }, 'Invalid active'],
])('the call %o is refused', (call, message) => {
  expect(() => parseMailCalendarInvocation(call)).toThrow(new TypeError(message));
});
