/*
 * Checks how letters are made from answers, links and saved drafts, and what holds one back from
 * the mail service. The helpers build just a few fields and cast the rest away, so a test that
 * reaches further has to add its own. Nothing is rendered or sent, and the clock is a fixed value
 * passed in.
 */
import { expect, test } from 'vitest';
import type { MailAccount, MailMessage, MailThread } from '../../../../main/contracts/mail/mail-records.ts';
import { parseMailDraft } from '../../../../main/contracts/mail/mail-requests.ts';
import { commitAddresses, type Addresses } from '../../mail-calendar/addresses.ts';
import {
  answerTo,
  blankLetter,
  draftOf,
  needsAttachments,
  letterFromDraft,
  letterFromLink,
  type Letter,
} from './letter.ts';

/**
 * Without a zone this is local time, like `sendAt`, so the rows below hold in any time zone.
 */
const NOW = new Date('2026-10-14T12:00');
const OUTLOOK = { id: 'a', provider: 'outlook', address: 'me@x.example' } as MailAccount;

const people = (...names: string[]) => names.map((name) => ({ name: null, address: `${name}@x.example` }));
const names = (field: Addresses) => field.people.map(({ address }) => address.split('@')[0]);
const typed = (text: string) => ({ people: [], text });
const message = (from: string, to: string[], cc: string[] = []) =>
  ({
    id: 'm',
    from: people(from)[0],
    to: people(...to),
    cc: people(...cc),
    subject: 'RE: AW: Beans',
    attachments: [{}],
  }) as unknown as MailMessage;

// In the second row ann, Me, bo and ANN shrink to ann and bo: the member is filtered out, and case
// makes no second person. In the last row that filter leaves nobody, so the member stays as the
// recipient.
test.each([
  ['reply', message('ann', ['Me', 'bo'], ['cy']), ['ann'], []],
  ['reply_all', message('ann', ['Me', 'bo', 'ANN'], ['cy', 'bo', 'me', 'no address']), ['ann', 'bo'], ['cy']],
  ['reply', message('me', ['ann', 'bo']), ['ann', 'bo'], []],
  ['reply', { ...message('form', ['me']), replyTo: people('ann') }, ['ann'], []],
  ['reply_all', { ...message('bot', ['me', 'bo']), replyTo: people('ann') }, ['ann', 'bo'], []],
  ['reply_all', message('me', ['me']), ['me'], []],
] as const)('%s reaches everybody once, and not the member (%#)', (mode, source, to, cc) => {
  const letter = answerTo(OUTLOOK, source, mode);
  expect([names(letter.to), names(letter.cc), letter.subject]).toEqual([to, cc, 'Re: Beans']);
});

// The comma inside quotes does not split, a blank between two addresses does, and `A@` repeats
// `a@`.
test('pasted addresses become people, and what is none stays to be mended', () => {
  expect(
    commitAddresses(typed('"Falk, Ingrid" <i@x.example>; a@x.example b@x.example, A@x.example, Bo,')),
  ).toEqual({
    people: [{ name: 'Falk, Ingrid', address: 'i@x.example' }, ...people('a', 'b')],
    text: 'Bo',
  });
});

// The empty time gives an invalid date, which is neither later nor earlier than now. It is caught
// because the code demands a later one.
test.each<[Partial<Letter>, 'send' | 'saveDraft', string]>([
  [{ to: typed('a@x.example'), bcc: typed('half@') }, 'send', 'address'],
  [{ bcc: typed('a@x.example') }, 'saveDraft', 'noRecipient'],
  // Either would go out at once.
  [{ to: typed('a@x.example'), sendAt: '2026-10-14T11:59' }, 'send', 'time'],
  [{ to: typed('a@x.example'), sendAt: '' }, 'send', 'time'],
])('a letter with %j is held back', (fields, purpose, kind) => {
  expect(draftOf({ ...blankLetter('a'), ...fields }, purpose, NOW)).toMatchObject({ kind });
});

test('a link fills in no hidden recipient and no markup, and the result can be sent', () => {
  // `+` would decode to a blank if it were not escaped first. `%0A` becomes a line break and then
  // a blank.
  const link = new URL('mailto:a+b@x.example?bcc=spy@y.example&subject=One%0ATwo&body=<img>');
  const draft = parseMailDraft(draftOf(letterFromLink('a', link), 'send', NOW));
  expect(draft).toMatchObject({ to: people('a+b'), bcc: [], subject: 'One Two', html: '&#60;img&#62;' });
});

const continued = (...messages: MailMessage[]) =>
  letterFromDraft(
    { summary: { id: 't', accountId: 'a' }, messages } as unknown as MailThread,
    messages.at(-1)!,
  );

test('only a draft that is whole in its letter is replaced by it', () => {
  // `html` is given because the fallback would escape `text`, which this message lacks.
  const withFile = { ...message('me', ['ann']), html: 'Hi' };
  const replaces = { accountId: 'a', threadId: 't', draftId: 'm' };
  expect(continued({ ...withFile, attachments: [] })).toMatchObject({ mode: 'new', replaces });
  expect(continued(withFile).replaces).toBeNull();
});

// `Fwd: Beans` and `RE: AW: Beans` share a topic, so the first row counts as unchanged. The last
// row has a new subject too, but its files are already settled.
test.each<[Partial<Letter>, boolean]>([
  [{}, false],
  [{ cc: typed('a@x.example') }, true],
  [{ attachmentPaths: ['/a'] }, true],
  [{ subject: 'Prices' }, true],
  [{ subject: 'Prices', forwarded: { missing: [] } }, false],
])('an Outlook forward with %j needs copies of the attachments: %s', (fields, expected) => {
  const source = message('ann', ['me']);
  expect(needsAttachments({ ...answerTo(OUTLOOK, source, 'forward'), ...fields }, OUTLOOK, source)).toBe(
    expected,
  );
});
