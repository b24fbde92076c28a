// A scheduled mail as the Scheduled folder shows it.
import path from 'node:path';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import type { MailThread, MailThreadSummary } from '../../contracts/mail/mail-records.ts';
import { shownAddress } from '../content/addresses.ts';
import { cleanLine, htmlToText } from '../content/text.ts';
import { attachmentsOf, body } from '../providers/messages.ts';
import type { OutboxItem } from '../store/outbox.ts';

const SNIPPET_CHARACTERS = 200;

/**
 * The draft's HTML becomes a single line for the snippet: each run of whitespace, line breaks
 * included, shrinks to one space before cleanLine gets the limit. With no To address the first Cc
 * stands in, then the first Bcc. A sent item has a null scheduled field; any other state passes on
 * its send time, state and failure.
 */
export function outboxSummary({
  id,
  accountId,
  draft,
  sendAt,
  state,
  failure,
}: OutboxItem): MailThreadSummary {
  return {
    id,
    accountId,
    subject: draft.subject,
    snippet: cleanLine(htmlToText(draft.html).replace(/\s+/g, ' '), SNIPPET_CHARACTERS),
    // The list shows whom it goes to.
    from: draft.to[0] ?? draft.cc[0] ?? draft.bcc[0] ?? shownAddress(null, null),
    receivedAt: sendAt,
    unread: false,
    starred: false,
    hasAttachments: draft.attachmentPaths.length > 0,
    labels: [],
    messageCount: 1,
    invitation: null,
    scheduled: state === 'sent' ? null : { sendAt, state, failure },
  };
}

/**
 * A conversation of one message, with the outbox id as both message id and thread id. Unlike in
 * the summary, from is the member's own address here. Attachments appear by base name: /tmp/a.pdf
 * becomes a.pdf.
 */
export function outboxThread(item: OutboxItem, ownAddress: string): MailThread {
  const { id, sendAt, draft } = item;
  const message = {
    id,
    threadId: id,
    from: shownAddress(null, ownAddress),
    to: draft.to,
    cc: draft.cc,
    subject: draft.subject,
    sentAt: sendAt,
    ...body(draft.html, null),
    attachments: attachmentsOf(
      draft.attachmentPaths.slice(0, LIMITS.attachments).map((file) => ({ name: path.basename(file) })),
    ),
  };
  return { summary: outboxSummary(item), messages: [message] };
}
