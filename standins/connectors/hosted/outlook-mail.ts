/*
 * Answers Outlook-style mail tools from the mailbox of the calling account. Each handler opens a
 * Mailbox on the shared store, so no state stays here between calls. Folder ids become places
 * through placeOf, and messages go out in the shape that row gives them. New mail is first built
 * as a letter, by letterOf or answerTo, and then goes to Mailbox.send, which delivers it, or to
 * Mailbox.add, which just stores it as a draft. Wrong ids surface as a ToolRefusal.
 */
import { z } from 'zod';
import { utcTime } from '../../backend/clock.ts';
import { jsonResult, tool, type ConnectorCall, type HostedConnector } from '../connector.ts';
import { attachmentLinks, attachmentsSchema, readAttachment, takeUploads } from '../mail/attachments.ts';
import { Mailbox } from '../mail/mailbox.ts';
import type { Message } from '../mail/message.ts';
import { outlookFilter, plainText } from '../mail/search.ts';
import { pageOf } from '../paging.ts';
import { isSamePerson, outlookPerson, personAt } from '../people.ts';
import { ToolRefusal } from '../tool-refusal.ts';

/**
 * The place is what a message's places hold, and the id is derived from it: "inbox" is aW5ib3g in
 * base64url, so its id is AQMkaW5ib3g=. The ids are therefore the same on every run, and renaming
 * a place changes its id and loses the messages already filed there. A folder whose wellKnown is
 * null can be reached by its id alone.
 */
const FOLDERS = [
  { place: 'inbox', wellKnown: 'inbox', displayName: 'Inbox' },
  { place: 'drafts', wellKnown: 'drafts', displayName: 'Drafts' },
  { place: 'sent', wellKnown: 'sentitems', displayName: 'Sent Items' },
  { place: 'archive', wellKnown: 'archive', displayName: 'Archive' },
  { place: 'spam', wellKnown: 'junkemail', displayName: 'Junk Email' },
  { place: 'trash', wellKnown: 'deleteditems', displayName: 'Deleted Items' },
  { place: 'outbox', wellKnown: 'outbox', displayName: 'Outbox' },
  { place: 'Contracts', wellKnown: null, displayName: 'Contracts' },
  { place: 'Receipts', wellKnown: null, displayName: 'Receipts' },
].map((folder) => ({ ...folder, id: `AQMk${Buffer.from(folder.place).toString('base64url')}=` }));

const id = z.string().min(1);
const top = z.int().min(1).max(50).default(10);
const recipients = z.array(z.email()).max(100);
const categories = z.array(id).default([]);
/**
 * Shared by sending and drafting, so a draft needs a recipient as well. The values of body_type
 * must stay the names of the two body fields of a Letter, because letterOf uses them as a key.
 */
const composed = {
  to_recipients: recipients.min(1),
  cc_recipients: recipients.default([]),
  bcc_recipients: recipients.default([]),
  subject: z.string(),
  body_content: z.string(),
  body_type: z.enum(['text', 'html']).default('text'),
  attachments: attachmentsSchema,
};

/**
 * Opening is more than a lookup: the first one for an account fills its mailbox with labels and
 * sample mail, even when a read tool does it.
 */
const mailboxOf = ({ store, account }: ConnectorCall) => new Mailbox(store, 'outlook', account);

/**
 * Takes a folder's id or its well-known name, in exact spelling. "sentitems" gives "sent", while
 * the display name "Sent Items" is refused.
 */
function placeOf(folderId: string): string {
  const folder = FOLDERS.find(({ id: ownId, wellKnown }) => folderId === ownId || folderId === wellKnown);
  if (!folder) throw new ToolRefusal('Id is malformed. (400 ErrorInvalidIdMalformed)');
  return folder.place;
}

function row(message: Message) {
  // Spreading false adds no key, so meetingMessageType is absent from ordinary mail rather than
  // null.
  const isInvitation = message.attachments.some(({ mimeType }) => mimeType === 'text/calendar');
  // The preview is cut after plainText has dropped the tags, so its 255 characters hold text and
  // not markup. conversationId is the same thread id that outlookFilter compares.
  return {
    id: message.id,
    conversationId: message.threadId,
    receivedDateTime: utcTime(message.at),
    subject: message.subject,
    bodyPreview: plainText(message).slice(0, 255),
    from: outlookPerson(message.from),
    toRecipients: message.to.map(outlookPerson),
    isRead: !message.unread,
    isDraft: message.places.includes('drafts'),
    flag: { flagStatus: message.starred ? 'flagged' : 'notFlagged' },
    hasAttachments: message.attachments.length > 0,
    categories: message.labels,
    ...(isInvitation && { meetingMessageType: 'meetingRequest' }),
  };
}

/**
 * The computed key fills one body field and leaves the other unset: body_type "html" sets html and
 * no text. The sender is missing on purpose, since send puts in the owner and the draft tool adds
 * it itself. A refused upload throws here, before any message is stored.
 */
function letterOf(call: ConnectorCall, input: z.output<z.ZodObject<typeof composed>>) {
  return {
    to: input.to_recipients.map(personAt),
    cc: input.cc_recipients.map(personAt),
    bcc: input.bcc_recipients.map(personAt),
    subject: input.subject,
    [input.body_type]: input.body_content,
    files: takeUploads(call, input.attachments),
  };
}

/** Outlook's own reply and forward choose the subject and quote the original themselves. */
function answerTo(source: Message, prefix: string, comment: string) {
  // Plain text must be escaped before it is put into HTML, and the ampersand has to go first. In
  // the other order "<" would become "&lt;" and then "&amp;lt;".
  const quoted = source.html ?? plainText(source).replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  // Old prefixes are stripped in a row, so they do not pile up: a reply to "Re: FW: Offer" is "RE:
  // Offer". The inReplyTo lets add find the thread, for a forward as well as for a reply.
  return {
    subject: `${prefix}: ${source.subject.replace(/^(?:(?:re|fwd?):\s*)+/i, '')}`,
    html: `${comment}<hr><p><b>From:</b> ${source.from.address}</p>${quoted}`,
    inReplyTo: source.internetId,
  };
}

export const OUTLOOK_MAIL: HostedConnector = {
  key: 'outlook-mail',
  name: 'Outlook Mail',
  description: 'Search, read, file and send your mail.',
  signIn: 'browser',
  tools: [
    tool(
      {
        name: 'outlook_mail_list_messages',
        description:
          'Lists the messages of a folder, newest first. The query is an OData filter that begins with receivedDateTime.',
        risk: 'read',
        input: { folder_id: id.default('inbox'), query: id.optional(), top, next_page_token: id.optional() },
      },
      (call, input) => {
        // An unknown folder is refused before the mailbox is opened.
        const place = placeOf(input.folder_id);
        // Both filters run before the page is cut, so a page is filled with matches, still newest
        // first. Without a query the filter has no clauses, and every message of the folder
        // passes.
        const found = mailboxOf(call)
          .messages()
          .filter(({ places }) => places.includes(place))
          .filter(outlookFilter(input.query ?? ''));
        const { items, next } = pageOf(found, input.top, input.next_page_token);
        // On the last page next is falsy and no link is built.
        const nextLink = next && `https://outlook.example/me/messages?$skiptoken=${next}`;
        return jsonResult({ value: items.map(row), '@odata.nextLink': nextLink });
      },
    ),
    tool(
      {
        name: 'outlook_mail_read_message',
        description: 'Reads a message.',
        risk: 'read',
        input: { message_id: id },
      },
      (call, input) => {
        const message = mailboxOf(call).require(input.message_id);
        // A stored message may lack replyTo, unlike its other lists of people, hence the fallback.
        // HTML wins over text when a message has both.
        return jsonResult({
          ...row(message),
          sentDateTime: utcTime(message.at),
          internetMessageId: message.internetId,
          ccRecipients: message.cc.map(outlookPerson),
          bccRecipients: message.bcc.map(outlookPerson),
          replyTo: (message.replyTo ?? []).map(outlookPerson),
          body: { contentType: message.html ? 'html' : 'text', content: message.html ?? message.text ?? '' },
        });
      },
    ),
    tool(
      {
        name: 'outlook_mail_get_email_attachments',
        description: 'Fetches the files attached to a message.',
        risk: 'read',
        input: { message_id: id },
      },
      (call, input) => attachmentLinks(mailboxOf(call).require(input.message_id)),
    ),
    tool(
      {
        name: 'outlook_mail_list_folders',
        description: 'Lists the folders with their unread counts.',
        risk: 'read',
        input: { top },
      },
      (call, input) => {
        const messages = mailboxOf(call).messages();
        // The default top of 10 covers all nine folders. A smaller one keeps the first of them in
        // the order of FOLDERS.
        const value = FOLDERS.slice(0, input.top).map((folder) => ({
          id: folder.id,
          displayName: folder.displayName,
          isHidden: false,
          unreadItemCount: messages.filter(({ unread, places }) => unread && places.includes(folder.place))
            .length,
        }));
        return jsonResult({ value });
      },
    ),
    tool(
      {
        name: 'outlook_mail_move_message',
        description: 'Moves a message to another folder, where it has a new id.',
        risk: 'write',
        input: { message_id: id, destination_folder_id: id },
      },
      (call, input) => {
        const mailbox = mailboxOf(call);
        // Both ids are checked before the move, so a refusal leaves the message where it was. The
        // answer is the caller's source for the new id.
        return jsonResult(
          row(mailbox.move(mailbox.require(input.message_id), placeOf(input.destination_folder_id))),
        );
      },
    ),
    tool(
      {
        name: 'outlook_mail_modify_categories',
        description: 'Adds categories to a message and removes others.',
        risk: 'write',
        input: { message_id: id, add_categories: categories, remove_categories: categories },
      },
      (call, input) => {
        const mailbox = mailboxOf(call);
        const message = mailbox.require(input.message_id);
        // Removal comes first, so a category named in both lists stays on the message. With
        // Suppliers on it, removing Suppliers and adding Suppliers and Wholesale gives both, and
        // the Set keeps each name once.
        const kept = message.labels.filter((name) => !input.remove_categories.includes(name));
        const labels = [...new Set([...kept, ...input.add_categories])];
        mailbox.save({ ...message, labels });
        return jsonResult({ id: message.id, categories: labels });
      },
    ),
    tool(
      { name: 'outlook_mail_send_mail', description: 'Sends a message.', risk: 'write', input: composed },
      (call, input) => {
        mailboxOf(call).send(letterOf(call, input));
        return jsonResult({ sent: true });
      },
    ),
    tool(
      {
        name: 'outlook_mail_reply_message',
        description: 'Replies to the sender of a message, or to all.',
        risk: 'write',
        input: { message_id: id, comment: z.string(), reply_all: z.boolean().default(false) },
      },
      (call, input) => {
        const mailbox = mailboxOf(call);
        const source = mailbox.require(input.message_id);
        // Yields nobody unless reply_all is set. The owner is left out, or they would receive
        // their own answer.
        const others = (people: Message['to']) =>
          people.filter((person) => input.reply_all && !isSamePerson(person, mailbox.owner));
        // A replyTo on the source takes the place of its sender. Somebody who ends up in the list
        // twice still gets one copy, as send delivers once per address.
        const to = [...(source.replyTo ?? [source.from]), ...others(source.to)];
        mailbox.send({ ...answerTo(source, 'RE', input.comment), to, cc: others(source.cc) });
        return jsonResult({ sent: true });
      },
    ),
    tool(
      {
        name: 'outlook_mail_forward_message',
        description: 'Forwards a message with its attachments.',
        risk: 'write',
        input: { message_id: id, to_recipients: recipients.min(1), comment: z.string().default('') },
      },
      (call, input) => {
        const mailbox = mailboxOf(call);
        const source = mailbox.require(input.message_id);
        const to = input.to_recipients.map(personAt);
        // The stored attachments are read back into bytes, because a letter carries whole files.
        // Adding them again lands on the same digests.
        mailbox.send({ ...answerTo(source, 'FW', input.comment), to, files: mailbox.files(source) });
        return jsonResult({ sent: true });
      },
    ),
    tool(
      { name: 'outlook_mail_create_draft', description: 'Saves a draft.', risk: 'write', input: composed },
      (call, input) => {
        const mailbox = mailboxOf(call);
        // Uses add and not send, so nobody receives anything. The owner has to be given as from,
        // which add does not fill in.
        return jsonResult(
          row(mailbox.add({ ...letterOf(call, input), from: mailbox.owner }, { places: ['drafts'] })),
        );
      },
    ),
  ],
  // The uri is looked up in the caller's own mailbox, so a link to a message in another one finds
  // nothing.
  readResource: (call, uri) => readAttachment(mailboxOf(call), uri),
};
