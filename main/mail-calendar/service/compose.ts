// A member's draft as the call of a provider's tool.
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import type { MailMessage, ShownAddress } from '../../contracts/mail/mail-records.ts';
import type { MailDraft } from '../../contracts/mail/mail-requests.ts';
import { topicOf } from '../../contracts/mail/subjects.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { hasTool, type MailCalendarConnection } from '../connectors/connection.ts';
import { escapeAttribute, htmlToText, textToHtml } from '../content/text.ts';
import type { MailMessageEntry } from '../providers/messages.ts';
import { normalAddress, unlessEmpty } from './context.ts';

const QUOTE_STYLE = 'margin:0 0 0 0.8ex;border-left:1px solid #cccccc;padding-left:1ex';

export interface Composition {
  readonly connection: MailCalendarConnection;
  readonly draft: MailDraft;
  /** The message that it answers or forwards, if the copy still holds that. */
  readonly source: MailMessageEntry | null;
  /** The provider no longer has that one, so it can only be quoted. */
  readonly isSourceGone?: boolean;
  /** Empty while it is unknown. */
  readonly ownAddress: string;
}

export interface ToolCall {
  readonly tool: string;
  readonly input: PlainRecord;
}

type Recipients = Readonly<Record<'to' | 'cc' | 'bcc', readonly string[]>>;

const addressesOf = (list: readonly ShownAddress[]) => list.map(({ address }) => address);
const noRecipient = () => new MailCalendarError('invalid_request', 'Add at least one recipient.');

export function sendCall(composition: Composition): ToolCall {
  const { connection, draft, ownAddress } = composition;
  const [to, cc, bcc] = [addressesOf(draft.to), addressesOf(draft.cc), addressesOf(draft.bcc)];
  // Providers want somebody in To, and Bcc recipients put there would see each other.
  const shown = unlessEmpty(to) ?? unlessEmpty(cc) ?? (bcc.length > 0 && ownAddress ? [ownAddress] : null);
  // Nobody in To or Cc, and Bcc recipients without a known own address, leave nobody to show, so
  // the mail is refused.
  if (!shown) throw noRecipient();
  // When Cc has moved up into To it must be emptied, or its people would be listed twice: To [],
  // Cc [a], Bcc [b] becomes To [a], Cc [], Bcc [b].
  const recipients = { to: shown, cc: to.length > 0 ? cc : [], bcc };
  if (connection.kind === 'gmail')
    return { tool: 'gmail_send_email', input: gmailMail(composition, recipients) };
  // The native reply or forward is tried first; null means that the draft needs an ordinary new
  // mail.
  return (
    outlookNative(composition) ?? {
      tool: 'outlook_mail_send_mail',
      input: outlookMail(composition, recipients),
    }
  );
}

export function draftCall(composition: Composition): ToolCall {
  const { connection, draft } = composition;
  // Stricter than `sendCall`: a draft needs somebody in To, and neither Cc nor the own address
  // stands in.
  if (draft.to.length === 0) throw noRecipient();
  const recipients = { to: addressesOf(draft.to), cc: addressesOf(draft.cc), bcc: addressesOf(draft.bcc) };
  return connection.kind === 'gmail'
    ? { tool: 'gmail_draft_email', input: gmailMail(composition, recipients) }
    : { tool: 'outlook_mail_create_draft', input: outlookMail(composition, recipients) };
}

function gmailMail({ draft, source, isSourceGone }: Composition, { to, cc, bcc }: Recipients): PlainRecord {
  const htmlBody = composeHtml(draft, source?.message);
  // A forward, or an answer to a message that the provider no longer has, gets no thread and no
  // `inReplyTo`. The source is still quoted, because `composeHtml` receives it either way.
  const answered = draft.mode === 'forward' || isSourceGone ? null : source;
  return {
    to,
    cc: unlessEmpty(cc),
    bcc: unlessEmpty(bcc),
    subject: draft.subject,
    body: htmlToText(htmlBody),
    htmlBody,
    mimeType: 'multipart/alternative',
    threadId: answered?.message.threadId,
    inReplyTo: answered?.internetMessageId ?? undefined,
    attachments: attachmentsOf(draft),
  };
}

function outlookMail({ draft, source }: Composition, { to, cc, bcc }: Recipients): PlainRecord {
  return {
    to_recipients: to,
    cc_recipients: unlessEmpty(cc),
    bcc_recipients: unlessEmpty(bcc),
    subject: draft.subject,
    body_content: composeHtml(draft, source?.message),
    body_type: 'html',
    attachments: attachmentsOf(draft),
  };
}

function attachmentsOf({ attachmentPaths }: MailDraft) {
  return unlessEmpty(attachmentPaths.map((path) => ({ path })));
}

/** Outlook's own reply and forward keep the conversation together, but only fit a draft that they would equal. */
function outlookNative(composition: Composition): ToolCall | null {
  const { connection, draft, source, isSourceGone, ownAddress } = composition;
  // The native calls built below have no field for attachments or Bcc, so a draft with either
  // would lose them.
  if (!source || isSourceGone || draft.attachmentPaths.length > 0 || draft.bcc.length > 0) return null;
  const { id, subject, from, replyTo = [from], to, cc } = source.message;
  // No subject is passed to the native tools, so one that the member changed to another topic has
  // to go out as an ordinary mail.
  if (topicOf(subject) !== topicOf(draft.subject)) return null;
  // Only the member's own text is passed, without the quote that `composeHtml` would add.
  const common = { message_id: id, comment: draft.html };
  let call: ToolCall;
  if (draft.mode === 'forward') {
    // The forward call carries To alone, so Cc recipients rule it out.
    if (draft.cc.length > 0) return null;
    call = {
      tool: 'outlook_mail_forward_message',
      input: { ...common, to_recipients: addressesOf(draft.to) },
    };
  } else {
    const toAll = draft.mode === 'reply_all';
    const setOf = (list: readonly ShownAddress[]) => new Set(addressesOf(list).map(normalAddress));
    // The reply tool is given no recipients, just `reply_all`, so the draft must name exactly the
    // people expected from the source. `ownAddress` is compared as it stands and must already be
    // in the form that `normalAddress` gives.
    const expected = setOf(toAll ? [...replyTo, ...to, ...cc] : replyTo).difference(
      new Set(['', ownAddress]),
    );
    // To and Cc are compared as one set. If a wrote to me and b with c in Cc, a reply to all
    // expects a, b and c; a draft without c differs by one and returns null.
    if (expected.symmetricDifference(setOf([...draft.to, ...draft.cc])).size > 0) return null;
    call = { tool: 'outlook_mail_reply_message', input: { ...common, reply_all: toAll } };
  }
  return hasTool(connection, call.tool) ? call : null;
}

/** The header above the quote has no words, so that it reads the same in every language. */
function composeHtml({ html }: MailDraft, source: MailMessage | undefined): string {
  if (!source) return html;
  const { name, address } = source.from;
  // Sixteen characters of the ISO time reach to the minute, so a time of 09:30:15 is shown as
  // 09:30. The label is fixed text, so `sentAt` has to be in UTC.
  const header = `${source.sentAt.slice(0, 16).replace('T', ' ')} UTC, ${name ? `${name} <${address}>` : address}:`;
  const quoted = source.html ?? textToHtml(source.text);
  // The header is escaped because the angle brackets around the address would otherwise be read as
  // a tag.
  return `${html}<br><br><p>${escapeAttribute(header)}</p><blockquote style="${QUOTE_STYLE}">${quoted}</blockquote>`;
}
