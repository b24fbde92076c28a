/*
 * Feeds small hand-written answers, as Gmail, Google Calendar and Outlook would send them, to the
 * functions that turn them into the app's own records, and compares the results. No connection or
 * store is involved: a raw object goes in, and a record, null or an error comes out. The tables at
 * the top cover times and meeting links. The two groups below cover events and mail, and share
 * fixtures that the tests read but do not change.
 */
import { describe, expect, test } from 'vitest';
import { meetingLinkIn } from '../video-links.ts';
import { type EventContext, eventList } from './events.ts';
import { gmailFolders, gmailSearchPage, gmailThreadMessages } from './gmail.ts';
import { googleCalendars, googleEvent } from './google-calendar.ts';
import { summaryFromMessages } from './messages.ts';
import { outlookCalendars, outlookEvent } from './outlook-calendar.ts';
import { outlookFolders, outlookMessage, outlookMessagePage } from './outlook-mail.ts';
import { iso, providerInstant } from '../provider-times.ts';

/**
 * Handed to the mail readers as the time to fall back on. Being fixed, it can be compared exactly
 * when a date is missing or unusable.
 */
const NOW = '2027-01-01T00:00:00.000Z';

// Amsterdam is two hours ahead of UTC in July, so 09:00 becomes 07:00; at 01:30 on 31 March the
// clocks have not yet moved, so it is one hour. Windows zone names work too, and digits beyond
// milliseconds are cut. An offset in the text wins over the zone, and an unknown zone counts as
// UTC. 30 February gives null instead of rolling over into March.
test.for([
  ['2024-07-01T09:00:00', 'Europe/Amsterdam', '2024-07-01T07:00:00.000Z'],
  ['2024-03-31T01:30:00', 'Europe/Amsterdam', '2024-03-31T00:30:00.000Z'],
  ['2024-07-01T09:00:00.1234567', 'Pacific Standard Time', '2024-07-01T16:00:00.123Z'],
  ['2024-07-01T09:00', 'Customized Time Zone', '2024-07-01T09:00:00.000Z'],
  ['2024-07-01T09:00:00+02:00', 'Asia/Tokyo', '2024-07-01T07:00:00.000Z'],
  ['2024-02-30T09:00:00', 'UTC', null],
  ['2024-07-01T25:00:00', 'Asia/Tokyo', null],
] as const)('%s in %s is %s', ([text, zone, instant]) => {
  expect(providerInstant(text, zone)).toBe(instant);
});

// Digits are milliseconds since 1970, and a time without a zone is read as UTC. The last row lies
// tens of thousands of years ahead, so the fallback takes its place.
test.for([
  ['1719820800000', '2024-07-01T08:00:00.000Z'],
  ['2024-07-01T10:00:00', '2024-07-01T10:00:00.000Z'],
  ['Mon, 1 Jul 2024 10:00:00 +0200 (CEST)', '2024-07-01T08:00:00.000Z'],
  ['999999999999999', NOW],
] as const)('the mail time %s is %s', ([text, instant]) => {
  expect(iso(text, NOW)).toBe(instant);
});

// A link that is no meeting is passed over, the full stop that ends the sentence is dropped, and
// &amp; is decoded. The host must be zoom.us or lie below it: merely beginning or ending with
// those letters is not enough.
test.for([
  ['See https://a.example, then https://eu.zoom.us/j/1.', 'https://eu.zoom.us/j/1'],
  ['<a href="https://zoom.us/j/1?a=1&amp;pwd=2">Join</a>', 'https://zoom.us/j/1?a=1&pwd=2'],
  ['https://zoom.us.evil.example/j/1 https://notzoom.us/j/1', null],
] as const)('the meeting link in %s is %s', ([text, link]) => {
  expect(meetingLinkIn(text)).toBe(link);
});

describe('events', () => {
  const context: EventContext = {
    calendarId: 'cal',
    memberAddress: 'me@own.example',
    // Makes it visible that the id went through the context: g comes out as evt-g.
    eventId: (id) => `evt-${id}`,
  };
  const times = { start: { dateTime: '2024-05-01T09:00:00' }, end: { dateTime: '2024-05-01T10:00:00' } };
  const person = (address: string, response?: string) => ({
    emailAddress: { address },
    status: { response },
  });

  test('a Google invitation knows the answer of the member, and a blank guest does not hide it', () => {
    const attendees = [
      { email: ' ' },
      { email: 'host@other.example', displayName: ' ' },
      { email: 'ME@own.example', responseStatus: 'tentative' },
    ];
    const raw = {
      id: 'g',
      ...times,
      organizer: { email: 'Host@other.example' },
      attendees,
      description: '<b>Hi</b>\n- you',
      recurringEventId: 's',
    };
    expect(googleEvent(raw, context)?.event).toMatchObject({
      id: 'evt-g',
      description: 'Hi\n- you',
      recurrence: 'recurring',
      myResponse: 'tentative',
      attendees: [
        { name: null, organizer: true, external: true, response: 'needs_action' },
        { organizer: false, external: false },
      ],
    });
    // The organizer of an event has nothing to answer, even though the guest list still holds a
    // tentative for the same address.
    expect(googleEvent({ ...raw, organizer: { self: true } }, context)?.event.myResponse).toBeNull();
  });

  const agenda = 'Agenda (https://docs.example/a) https://b.example ann@x.example';
  // Three kinds of link: one whose words differ from its address, which must keep both; one that
  // shows its own address, which must not appear twice; and a mailto link, of which the words
  // suffice.
  const links =
    '<a href="https://docs.example/a">Agenda</a> <a href="https://b.example/">https://b.example</a> <a href="mailto:ann@x.example">ann@x.example</a>';
  // Angle brackets around an address, a link or an unknown word are text, not tags. For Outlook
  // the contentType decides, so <b> survives in a text body.
  test.each([
    [googleEvent, { description: links }, agenda],
    [
      googleEvent,
      { description: `<b>Hi</b> <ann@x.example>\n<https://b.example>` },
      'Hi <ann@x.example>\n<https://b.example>',
    ],
    [googleEvent, { description: 'a < b, or <c>' }, 'a < b, or <c>'],
    [
      outlookEvent,
      { body: { contentType: 'html', content: `<html><body>${links}<br>x</body></html>` } },
      `${agenda}\nx`,
    ],
    [
      outlookEvent,
      { body: { contentType: 'text', content: '<b>1</b>\n<ann@x.example>' } },
      '<b>1</b>\n<ann@x.example>',
    ],
  ])('the text of %o with %j keeps all that a guest needs', (read, fields, description) => {
    expect(read({ id: 'e', ...times, ...fields }, context)?.event.description).toBe(description);
  });

  test('an Outlook organizer is listed once, and only an event with guests asks for an answer', () => {
    const raw = {
      id: 'o',
      ...times,
      organizer: person('host@own.example'),
      attendees: [person('HOST@own.example')],
    };
    expect(outlookEvent(raw, context)?.event).toMatchObject({
      myResponse: null,
      attendees: [{ organizer: true }],
    });
    // Every plain object inherits a member called constructor, so looking this response up
    // carelessly would find a function. It must count as unanswered.
    const invited = outlookEvent({ ...raw, attendees: [person('me@own.example', 'constructor')] }, context);
    expect(invited?.event).toMatchObject({
      myResponse: 'needs_action',
      attendees: [{ response: 'accepted' }, { response: 'needs_action' }],
    });
  });

  test('all-day events lie at midnight UTC, whatever their zone', () => {
    // Midnight in Tokyo is 15:00 UTC on the day before, so converting by the zone would move the
    // event to 30 April.
    const day = (date: string) => ({ dateTime: `${date}T00:00:00.0000000`, timeZone: 'Tokyo Standard Time' });
    const events = [
      googleEvent({ id: 'g', start: { date: '2024-05-01' }, end: { date: '2024-05-02' } }, context),
      outlookEvent({ id: 'o', isAllDay: true, start: day('2024-05-01'), end: day('2024-05-02') }, context),
    ];
    for (const one of events)
      expect(one?.event).toMatchObject({
        allDay: true,
        startsAt: '2024-05-01T00:00:00.000Z',
        endsAt: '2024-05-02T00:00:00.000Z',
      });
  });

  test('what cannot be shown is left out; what has no id or no list is no answer', () => {
    // In turn: a cancelled event, one that ends before it starts, and one without an end.
    const unusable = [
      { ...times, status: 'cancelled' },
      { start: times.end, end: times.start },
      { start: times.start },
    ];
    expect(unusable.map((raw) => googleEvent({ id: 'g', ...raw }, context))).toEqual([null, null, null]);
    expect(() => outlookEvent(times, context)).toThrow('The calendar sent an unexpected answer.');
    expect(() => eventList({ value: [] }, 'google')).toThrow('The calendar sent an unexpected answer.');
  });

  test("the member's address is learnt from their own calendar", () => {
    // The id of the primary Google calendar is the member's address, here put in lower case.
    // Another calendar's id says nothing about the member, and the entry without an id is dropped.
    const google = googleCalendars({
      calendars: [{ id: 'Me@own.example', primary: true }, { id: 'team@own.example' }, {}],
    });
    expect(google.calendars.map(({ ownerAddress }) => ownerAddress)).toEqual(['me@own.example', null]);
    expect(
      outlookCalendars({ value: [{ id: 'c', color: 'lightTeal', owner: { address: 'Me@own.example' } }] }),
    ).toEqual([
      { providerId: 'c', name: 'Calendar', color: '#4bacc6', primary: false, ownerAddress: 'me@own.example' },
    ]);
  });
});

describe('mail', () => {
  // The middle entry has a number as messageId and no threadId, and shows up in no result.
  const emails = [
    {
      id: 'old',
      threadId: 't',
      internalDate: '1719820800000',
      labelIds: ['UNREAD'],
      labels: [
        { type: 'user', name: 'Beans' },
        { type: 'user', name: ' ' },
      ],
    },
    { messageId: 7, id: 'odd' },
    {
      id: 'new',
      threadId: 't',
      date: '2024-07-02T10:00:00',
      from: '" " <a@b.example>',
      subject: 'Re:\r\nOffer',
      snippet: '&amp;lt; &#x41;&#0;&nbsp;',
      body: { html: '<b>Hi</b>' },
      attachments: ['x', { name: '\u202EA.ICS' }],
    },
  ];

  test('a Gmail page groups its messages into threads, and a blank sender name hides nothing', () => {
    // Subject, snippet and sender come from the newest message, while unread and the label come
    // from the older one. Entities are decoded once, so &amp;lt; ends as &lt; and not as a
    // bracket.
    expect(gmailSearchPage(emails, 'a', NOW).threads).toMatchObject([
      {
        messageIds: ['new', 'old'],
        summary: {
          subject: 'Re: Offer',
          snippet: '&lt; A&#0;',
          from: { name: null, address: 'a@b.example' },
          unread: true,
          labels: ['Beans'],
        },
      },
    ]);
    expect(() => gmailSearchPage({ emails: {} }, 'a', NOW)).toThrow('The mailbox sent an unexpected answer.');
  });

  test('a Gmail thread is read oldest first, and gives its own summary', () => {
    const entries = gmailThreadMessages({ emails: emails.toReversed() }, NOW);
    expect(entries.map(({ message: { id, html, text } }) => [id, html, text])).toEqual([
      ['old', null, ''],
      ['new', '<b>Hi</b>', 'Hi'],
    ]);
    // The bare 'x' is dropped, and the invisible character that reverses the direction of text is
    // taken out of the name.
    expect(entries[1]?.message.attachments).toEqual([
      { id: '0', name: 'A.ICS', mimeType: 'application/octet-stream', size: 0 },
    ]);
    expect(summaryFromMessages('a', 't', entries)).toMatchObject({
      snippet: 'Hi',
      unread: true,
      hasAttachments: true,
      invitation: { eventId: null },
    });
  });

  test('a conversation with an unsent answer is still that of its newest letter', () => {
    const letters = gmailThreadMessages({ emails }, NOW);
    // This draft has no date and stands last, yet the summary must come from the newest letter.
    // Only a conversation of nothing but drafts is summed up by one.
    const [draft] = gmailThreadMessages(
      { emails: [{ id: 'draft', threadId: 't', labelIds: ['DRAFT'], body: { text: 'I think' } }] },
      NOW,
    );
    expect(summaryFromMessages('a', 't', [...letters, draft!])).toMatchObject({
      snippet: 'Hi',
      invitation: { eventId: null },
    });
    expect(summaryFromMessages('a', 't', [draft!]).snippet).toBe('I think');
  });

  test('folders begin with the fixed ones, in whatever language the mailbox has', () => {
    const labels = [
      { id: 'INBOX', name: 'INBOX', threadsUnread: 2 },
      { id: 'CATEGORY', name: 'c', type: 'system' },
      { id: 'l', name: 'Beans' },
    ];
    const value = ['Posteingang', 'Postausgang', 'Archive', 'Archiv'].map((displayName, id) => ({
      id: `f${id}`,
      displayName,
      unreadItemCount: 2,
    }));
    for (const [folders, own] of [
      [gmailFolders({ labels }, 'a'), 'Beans'],
      [outlookFolders({ value }, 'a'), 'Archiv'],
    ] as const) {
      // Eight fixed folders come first, so position 8 is where the member's own begin. Gmail's
      // system category and three of the four Outlook folders must not show up there.
      expect([folders[0], ...folders.slice(8)]).toMatchObject([
        { role: 'inbox', name: 'Inbox', unread: 2 },
        { role: 'label', name: own },
      ]);
    }
  });

  // A number to skip wins over a token, and a token in the link wins over $skip=0. That zero alone
  // would read the first page again, so paging ends.
  test.for([
    [{ next_skip: 50, nextPageToken: 'x' }, 'skip:50'],
    [{ '@odata.nextLink': 'https://a.example/?$skip=0&$skiptoken=x' }, 'token:x'],
    [{ '@odata.nextLink': 'https://a.example/?$skip=0' }, null],
  ] as const)('the Outlook page %j goes on with %s', ([paging, cursor]) => {
    expect(outlookMessagePage({ value: [], ...paging }, 'a', NOW).nextPageToken).toBe(cursor);
  });

  test('an Outlook text body is never taken for HTML, and a blank sender gives way to the next', () => {
    const raw = {
      id: 'm',
      '@odata.type': '#graph.eventMessage',
      body: { contentType: 'text', content: '<b>' },
      from: { emailAddress: { name: ' ' } },
      sender: { emailAddress: { address: 's@b.example' } },
    };
    // Without a conversation id the message's own id serves as its thread.
    expect(outlookMessage(raw, [], NOW)).toMatchObject({
      invitation: true,
      message: { threadId: 'm', html: null, text: '<b>', from: { address: 's@b.example' } },
    });
  });
});
