/*
 * Checks that `letterFromDraft` turns a saved draft back into a reply to the right mail and leaves
 * out the quotation at its end. The first test finds the source in the draft's own conversation,
 * the second is handed it.
 */
import { expect, test } from 'vitest';
import type { MailMessage, MailThread } from '../../../../main/contracts/mail/mail-records.ts';
import { letterFromDraft } from './letter.ts';

/**
 * Carries the sender's address, by which `withoutQuote` recognizes the header of a quotation.
 */
const HEADER = '2026-10-14 09:00 UTC, Ann &lt;ann@x.example&gt;:';
/**
 * Holds a quotation of its own, so a draft has more than one candidate. The inner one follows a
 * paragraph without the sender's address and is passed over.
 */
const ORIGINAL = '<p>Ten bags?</p><blockquote>Old</blockquote>';

// The first case also loses the line breaks before the header. In the last one the tail holds
// "Yes" besides the header and the original, so nothing is cut.
test.each([
  ['ours', `<p>Yes</p><br><br><p>${HEADER}</p><blockquote>${ORIGINAL}</blockquote>`, '<p>Yes</p>'],
  ['Outlook’s', `<p>Yes</p><hr><div>${HEADER}</div><div>${ORIGINAL}</div>`, '<p>Yes</p>'],
  ['none', '<p>Ten bags?</p>', '<p>Ten bags?</p>'],
  [
    'text behind it',
    `<p>${HEADER}</p><blockquote>${ORIGINAL}</blockquote>Yes`,
    `<p>${HEADER}</p><blockquote>${ORIGINAL}</blockquote>Yes`,
  ],
])(
  'a draft in a conversation answers it, without the quotation that sending adds: %s',
  (_case, html, own) => {
    const [ann, me] = ['ann', 'me'].map((name) => ({ name, address: `${name}@x.example` }));
    const common = { cc: [], subject: 'Beans', attachments: [] };
    const source = { ...common, id: 'source', from: ann, to: [me], html: ORIGINAL };
    const draft = { ...common, id: 'draft', from: me, to: [ann], html, draft: true };
    const thread = { summary: { id: 't', accountId: 'a' }, messages: [source, draft] };
    const letter = letterFromDraft(thread as unknown as MailThread, draft as unknown as MailMessage);
    expect(letter).toMatchObject({ mode: 'reply', sourceMessageId: 'source', html: own });
  },
);

// The draft is alone in its conversation and the source belongs to another, so the reply can only
// be linked through the third argument.
test('a draft that stands by itself answers the mail for which it was saved', () => {
  const [ann, me] = ['ann', 'me'].map((name) => ({ name, address: `${name}@x.example` }));
  const html = `Yes<p>${HEADER}</p><blockquote>${ORIGINAL}</blockquote>`;
  const draft = { id: 'draft', from: me, to: [ann], cc: [], subject: 'Beans', attachments: [], html };
  const source = { id: 'source', threadId: 'other', from: ann, html: ORIGINAL } as unknown as MailMessage;
  const bcc = { people: [], text: 'hidden' };
  const thread = { summary: { id: 't', accountId: 'a' }, messages: [draft] } as unknown as MailThread;
  expect(letterFromDraft(thread, thread.messages[0]!, { mode: 'reply', bcc, source })).toMatchObject({
    mode: 'reply',
    sourceMessageId: 'source',
    bcc,
    html: 'Yes',
    isPartial: false,
  });
});
