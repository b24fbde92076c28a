/*
 * Runs the mail and calendar store against real SQLite and checks what each part keeps, drops and
 * refuses. Tests that need no file take a fresh in-memory database from `open()`, which is closed
 * when the test ends; those about reopening, damage, links or power cuts use a test folder. Every
 * time is passed in as a value made by `day`, so no outcome depends on the clock. The small
 * builders turn short ids into provider-shaped mail, so that a test states only the ids and order
 * it cares about.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { MailDraft } from '../../contracts/mail/mail-requests.ts';
import { SqliteConnection } from '../../local-data/sqlite.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { gmailSearchPage, gmailThreadMessages } from '../providers/gmail.ts';
import { googleEvent } from '../providers/google-calendar.ts';
import type { StoredAccount } from './accounts.ts';
import { MailCalendarStore } from './store.ts';

const SCOPE = { accountId: randomUUID(), organizationId: randomUUID() };
const INBOX = { folderId: 'INBOX', filter: 'all' } as const;
/**
 * Day numbers count from 1 January 2027 and roll over past the month's end, so day(491) is a valid
 * date in May 2028. ISO strings of this form sort as text in the order of time.
 */
const day = (number: number) => new Date(Date.UTC(2027, 0, number)).toISOString();
const NOW = day(1);
const DRAFT: MailDraft = {
  mode: 'new',
  sourceMessageId: null,
  html: '',
  attachmentPaths: [],
  accountId: 'a',
  to: [],
  cc: [],
  bcc: [],
  subject: '',
  sendAt: null,
};

const account = (id: string): StoredAccount => ({
  id,
  scope: 'mail',
  provider: 'gmail',
  address: '',
  displayName: id,
  syncedAt: null,
});

function open() {
  const connection = SqliteConnection.open(':memory:');
  // Attaching applies the migrations and binds the database to SCOPE. The bare connection is
  // handed out too, so that a test can spoil a row or attach a second time behind the store's
  // back.
  const store = MailCalendarStore.attach(connection, SCOPE);
  onTestFinished(() => store.close());
  return {
    connection,
    mail: store.mail,
    accounts: store.accounts,
    calendars: store.calendars,
    outbox: store.outbox,
  };
}

/**
 * All messages carry the same date, so an order that a test expects comes from the order of the
 * ids and not from their times.
 */
const emails = (threadId: string, ...ids: string[]) => ids.map((id) => ({ id, threadId, date: NOW }));
const threads = (...list: object[]) => gmailSearchPage(list, 'a', NOW).threads;
/**
 * Each id becomes a thread with one message of the same id. Only summaries are in the page:
 * listing a thread does not store it, which needs `putThreads`. Without ids it is a page that was
 * fetched and is empty.
 */
const page = (...ids: string[]) => ({
  threads: threads(...ids.flatMap((id) => emails(id, id))).map(({ summary }) => summary),
  nextCursor: null,
  total: null,
  syncedAt: NOW,
});

test('the file keeps its mail, opens for its own scope alone, and lies behind no link', async () => {
  const [root, elsewhere] = [testFolder(), testFolder()];
  const first = await MailCalendarStore.open(root, SCOPE, () => undefined);
  first.outbox.enqueue({ id: 'q', draft: DRAFT, sendAt: day(2), createdAt: NOW });
  first.close();
  const second = await MailCalendarStore.open(root, SCOPE, () => undefined);
  expect(second.outbox.nextOutboxAt()).toBe(day(2));
  second.close();

  // This connection is already bound to SCOPE. The second attach ignores its own insert, reads
  // back the first organization and throws.
  expect(() => MailCalendarStore.attach(open().connection, { ...SCOPE, organizationId: 'other' })).toThrow(
    'belongs to another account',
  );
  const linked = testFolder({ 'mail-calendar/': '' });
  // The link stands for a folder on the way to the database. Creating folders recursively accepts
  // a link to a directory, so only the `lstat` after it, which looks at the link itself, can
  // refuse.
  symlinkSync(elsewhere, path.join(linked, 'mail-calendar', 'accounts'));
  await expect(MailCalendarStore.open(linked, SCOPE, () => undefined)).rejects.toThrow(
    'non-directory or symlink',
  );
  // Each folder is checked before the next one is made, so nothing may have been created behind
  // the link.
  expect(readdirSync(elsewhere)).toEqual([]);
});

test('a scheduled mail whose text is damaged in the file stays in its mailbox, as one that cannot be sent', async () => {
  const root = testFolder();
  const first = await MailCalendarStore.open(root, SCOPE, () => undefined);
  first.accounts.upsertAccount(account('a'));
  for (const id of ['damaged', 'sound'])
    first.outbox.enqueue({ id, draft: { ...DRAFT, subject: id }, sendAt: day(2), createdAt: NOW });
  first.close();
  const names = readdirSync(root, { recursive: true, encoding: 'utf8' });
  // The folders above the file are derived from the scope, so the file is found by its ending.
  const file = path.join(
    root,
    names.find((name) => name.endsWith('.sqlite3'))!,
  );
  const bytes = readFileSync(file);
  // One byte is overwritten, the quote that opens the key. The file keeps its length and layout,
  // but this draft is no longer JSON. The account is a column of its own beside the draft, so the
  // mail can still be found under 'a'.
  bytes.write('#', bytes.indexOf('"subject":"damaged"'));
  writeFileSync(file, bytes);
  const second = await MailCalendarStore.open(root, SCOPE, () => undefined);
  const pending = second.outbox.pendingOutbox('a');
  second.close();
  expect(pending.map(({ id, damage }) => [id, damage !== null])).toEqual([
    ['damaged', true],
    ['sound', false],
  ]);
});

test('a thread keeps the messages and attachments that a later page does not show, until they have moved', () => {
  const { mail } = open();
  const [known] = threads(...emails('t', 'a', 'b'));
  mail.putThreads('a', [{ ...known!, summary: { ...known!.summary, hasAttachments: true } }], NOW);
  // The later page shows 'c' and 'a', without 'b' and without attachments. The result must be the
  // new ids first and then the known ones it left out: 'c', 'a', 'b', with the attachment mark
  // kept.
  mail.putThreads('a', threads(...emails('t', 'c', 'a')), NOW);
  mail.putMessages('a', gmailThreadMessages({ emails: emails('t', 'a', 'b') }, NOW), NOW);
  expect(mail.thread('a', 't')).toMatchObject({
    messageIds: ['c', 'a', 'b'],
    summary: { hasAttachments: true },
  });
  // Forgetting 'a' must remove it from the thread's ids and from the stored messages. 'c' stays as
  // an id alone, since no message was ever stored for it, which is why the two lists differ.
  mail.forgetMessages('a', 't', ['a']);
  expect([
    mail.thread('a', 't')?.messageIds,
    mail.messages('a', 't').map(({ message }) => message.id),
  ]).toEqual([['c', 'b'], ['b']]);
});

test('a view lists what it can read, in the order of its page', () => {
  const { mail, connection } = open();
  const listed = () => mail.listing('a', INBOX)?.threads.map(({ id }) => id);
  mail.putThreads('a', threads(...['x', 'y', 'damaged'].flatMap((id) => emails(id, id))), NOW);
  // This is valid JSON but no summary, so reading the row fails while the row itself remains.
  connection.exec("UPDATE threads SET summary_json = '{}' WHERE id = 'damaged'");
  // The page names a thread that was never stored, one that cannot be read, and 'y' twice. What is
  // left is 'y' at its first place, then 'x', although 'x' was stored first.
  mail.replaceListing('a', INBOX, page('y', 'unknown', 'damaged', 'x', 'y'));
  expect(listed()).toEqual(['y', 'x']);
  mail.removeFromListings('a', ['y']);
  // The listing still holds the place of 'damaged'. Once its summary is stored again it appears
  // there, ahead of 'x', without a new page.
  mail.putThreads('a', threads(...emails('damaged', 'd')), NOW);
  expect(listed()).toEqual(['damaged', 'x']);
  mail.replaceListing('a', INBOX, page('y'));
  expect(listed()).toEqual(['y']);
});

test('an account that is gone takes its mail and all notes about it along, but not its outbox', () => {
  const { accounts, mail, outbox } = open();
  const notes = (id: string) => [`address:${id}`, `answered:${id}:thread`];
  for (const id of ['a', 'b']) {
    accounts.upsertAccount(account(id));
    mail.replaceListing(id, INBOX, page());
    for (const key of notes(id)) accounts.setState(key, 'x', NOW);
  }
  outbox.enqueue({ id: 'q', draft: DRAFT, sendAt: NOW, createdAt: NOW });
  // Keeping no calendar accounts must leave the mail accounts alone; only the next call drops 'a'.
  accounts.retainAccounts('calendar', []);
  accounts.retainAccounts('mail', ['b']);
  expect(accounts.accounts('mail').map(({ id }) => id)).toEqual(['b']);
  const kept = [...notes('a'), ...notes('b')].filter((key) => accounts.state(key) !== null);
  expect(kept).toEqual(notes('b'));
  // The empty page of 'b' still counts as a listing, while that of 'a' is gone. The mail waiting
  // under 'a' remains, because it exists nowhere else.
  expect([mail.listingKeys('a', 9), mail.listingKeys('b', 9), outbox.pendingOutbox('a').length]).toEqual([
    [],
    [INBOX],
    1,
  ]);
});

test('a range replaces the events that overlap it, and a hidden calendar stays hidden with its events', () => {
  const { calendars } = open();
  const calendar = { id: 'c', providerId: 'p', name: 'Work', color: '#000000', primary: true };
  const event = (id: string, from: number, to: number) =>
    googleEvent(
      { id, start: { dateTime: day(from) }, end: { dateTime: day(to) } },
      { calendarId: 'c', memberAddress: null, eventId: String },
    )!;
  const range = (from: number, to: number) => ({ from: day(from), to: day(to) });
  const ids = (from: number, to: number) => calendars.events(['c'], range(from, to)).map(({ id }) => id);
  calendars.replaceCalendars('a', [calendar]);
  calendars.replaceEvents(
    'c',
    range(1, 8),
    [event('before', 1, 2), event('moment', 2, 2), event('after', 3, 4)],
    NOW,
  );
  // Ranges that only touch do not overlap: 'before' ends at day 2 and 'after' starts at day 3, so
  // neither is listed. An event without length counts if it lies on the range's start.
  expect(ids(2, 3)).toEqual(['moment']);
  // An empty answer for days 2 to 3 removes 'moment' and nothing else, and notes a newer fetch for
  // that range.
  calendars.replaceEvents('c', range(2, 3), [], day(2));
  calendars.setCalendarVisible('c', false, NOW);
  calendars.replaceCalendars('a', [{ ...calendar, name: 'Job' }]);
  expect([ids(1, 8), calendars.calendar('c')]).toMatchObject([
    ['before', 'after'],
    { name: 'Job', visible: false },
  ]);
  // Days 2 to 3 were fetched last at day 2. Days 1 to 3 are covered whole only by the first fetch,
  // and days 7 to 9 reach past its end at day 8, so they count as not fetched.
  expect([range(2, 3), range(1, 3), range(7, 9)].map((one) => calendars.windowSyncedAt('c', one))).toEqual([
    day(2),
    NOW,
    null,
  ]);

  // These 49 ranges bring the fetches to 51. The oldest, days 1 to 8, is then forgotten, so days 4
  // to 5 no longer overlap a known one, while the second oldest, days 2 to 3, is still known.
  for (let week = 1; week < 50; week++)
    calendars.replaceEvents('c', range(week * 10, week * 10 + 1), [], day(3));
  expect([range(4, 5), range(2, 3)].map((one) => calendars.windowOverlaps('c', one))).toEqual([false, true]);
  calendars.replaceCalendars('a', []);
  expect(calendars.event('before')).toBeNull();
});

test.each([false, true])(
  'a calendar that comes back after an outage is as visible as before: %s',
  (visible) => {
    const { accounts, calendars } = open();
    const calendar = { id: 'c', providerId: 'p', name: 'Work', color: '#000000', primary: true };
    calendars.replaceCalendars('a', [calendar]);
    // The opposite choice is made first, so the last one must win, and no fixed default could pass
    // both cases.
    for (const choice of [!visible, visible]) calendars.setCalendarVisible('c', choice, NOW);
    accounts.retainAccounts('calendar', []);
    calendars.replaceCalendars('a', [calendar]);
    expect(calendars.calendars()).toMatchObject([{ visible }]);
  },
);

test('what the outbox notes survives a power cut', async () => {
  const connection = SqliteConnection.open(path.join(testFolder(), 'mail.sqlite3'));
  const store = MailCalendarStore.attach(connection, SCOPE);
  onTestFinished(() => store.close());
  // SQLite reports the setting as a number. It belongs to the connection and is not stored in the
  // file, so it is read from the very connection that was attached.
  const FULL = 2;
  expect(connection.get('PRAGMA synchronous')).toEqual({ synchronous: FULL });
});

test('a mail is claimed once, cannot be cancelled then, and counts as interrupted after a restart', () => {
  const { outbox } = open();
  outbox.enqueue({ id: 'q', draft: DRAFT, sendAt: day(2), createdAt: NOW });
  // A mail is due from its exact time on: not at day 1, but at day 2 itself.
  expect([NOW, day(2)].map((now) => outbox.nextDue(now)?.id)).toEqual([undefined, 'q']);
  // The change applies only while the mail is in the state named first. The second attempt finds
  // it 'sending' and gets false, which keeps two runs from sending the same mail.
  expect([1, 2].map(() => outbox.transitionOutbox('q', 'scheduled', 'sending', NOW))).toEqual([true, false]);
  expect(outbox.deleteOutbox('q', ['scheduled', 'failed'])).toBe(false);
  // The answer shows the mail as it was found, still 'sending'; the row itself is failed
  // afterwards.
  expect(outbox.interruptedOutbox(NOW)).toMatchObject([{ id: 'q', state: 'sending' }]);
  // Pruning is for sent mail, so the failed one must outlast it, however old it is.
  outbox.pruneSentOutbox(day(9));
  expect(outbox.outboxItem('q')).toMatchObject({ state: 'failed', failure: 'interrupted', attempts: 1 });
});
