/*
 * Offers a connected account's mailbox as Gmail tools. The mailbox keeps places, flags and label
 * names on each message, while callers see one flat list of label ids: labelIds translates one way
 * and modify translates back, both through PLACES. Handlers get input that the zod shapes have
 * already checked, and open the mailbox for their call's account. A ToolRefusal thrown on the way
 * becomes an error result in the tool wrapper. Sending and drafting share letterOf, which checks
 * the thread and collects the uploads.
 */
import { z } from 'zod';
import { jsonResult, tool, type ConnectorCall, type HostedConnector } from '../connector.ts';
import { attachmentLinks, attachmentsSchema, readAttachment, takeUploads } from '../mail/attachments.ts';
import { Mailbox } from '../mail/mailbox.ts';
import type { Label, Message } from '../mail/message.ts';
import { gmailQuery, plainText } from '../mail/search.ts';
import { pageOf } from '../paging.ts';
import { personAt, type Person } from '../people.ts';
import { ToolRefusal } from '../tool-refusal.ts';

/**
 * Label id to mailbox place, read in both directions. A place without an entry here would have no
 * label id, and modify would drop it from a message on saving.
 */
const PLACES = new Map([
  ['INBOX', 'inbox'],
  ['SENT', 'sent'],
  ['DRAFT', 'drafts'],
  ['SPAM', 'spam'],
  ['TRASH', 'trash'],
]);
const SYSTEM_LABELS = [...PLACES.keys(), 'UNREAD', 'STARRED', 'CATEGORY_UPDATES'];

const id = z.string().min(1);
/**
 * Defaults to an empty list, so the handlers need no test for a missing one.
 */
const ids = z.array(id).max(100).default([]);
const recipients = z.array(z.email()).max(100);
const change = { addLabelIds: ids, removeLabelIds: ids, addLabelNames: ids, removeLabelNames: ids };
const composed = {
  to: recipients.min(1),
  cc: recipients.default([]),
  bcc: recipients.default([]),
  subject: z.string(),
  body: z.string(),
  htmlBody: z.string().optional(),
  mimeType: z.enum(['text/plain', 'text/html', 'multipart/alternative']).default('text/plain'),
  threadId: id.optional(),
  inReplyTo: id.optional(),
  attachments: attachmentsSchema,
};

const mailboxOf = ({ store, account }: ConnectorCall) => new Mailbox(store, 'gmail', account);

/**
 * A name is written as a quoted string, so a comma or quote in it does not break up the list: the
 * name Lee, Ada becomes "Lee, Ada" before the address in angle brackets.
 */
const header = (people: readonly Person[]) =>
  people
    .map(({ name, address }) => (name === null ? address : `${JSON.stringify(name)} <${address}>`))
    .join(', ');

/**
 * Messages hold user labels by name, so their ids come from the mailbox's label list. An unread
 * message in the inbox with no other marks gives INBOX and UNREAD.
 */
function labelIds(message: Message, labels: readonly Label[]): string[] {
  return [
    ...[...PLACES].filter(([, place]) => message.places.includes(place)).map(([labelId]) => labelId),
    ...(message.unread ? ['UNREAD'] : []),
    ...(message.starred ? ['STARRED'] : []),
    ...labels.filter(({ name }) => message.labels.includes(name)).map((label) => label.id),
  ];
}

/** A search row says nothing about attachments, and its snippet is escaped for HTML. */
function row(message: Message, labels: readonly Label[]) {
  return {
    messageId: message.id,
    threadId: message.threadId,
    internalDate: String(message.at),
    labelIds: labelIds(message, labels),
    labels: message.labels.map((name) => ({ type: 'user', name })),
    subject: message.subject,
    snippet: plainText(message)
      .slice(0, 200)
      .replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`),
    from: header([message.from]),
  };
}

/** Labels stay until they are removed by name: nothing follows from another one. */
function modify(mailbox: Mailbox, messageId: string, input: z.output<z.ZodObject<typeof change>>): void {
  const message = mailbox.require(messageId);
  // Labels to add are ensured before the list is read, so that the list has an id for each of
  // them.
  for (const name of input.addLabelNames) mailbox.ensureLabel(name);
  const labels = mailbox.labels();
  const named = (names: string[]) =>
    labels.filter(({ name }) => names.includes(name)).map((label) => label.id);
  const known = [...SYSTEM_LABELS, ...labels.map((label) => label.id)];
  // SENT and DRAFT are known labels but can be neither added nor removed, so a message stays sent
  // or a draft whatever a caller asks. The check comes before the save, and a bad id leaves the
  // message as it was.
  const invalid = [...input.addLabelIds, ...input.removeLabelIds].find(
    (labelId) => !known.includes(labelId) || labelId === 'SENT' || labelId === 'DRAFT',
  );
  if (invalid) throw new ToolRefusal(`Invalid label: ${invalid}`);
  const removed = [...input.removeLabelIds, ...named(input.removeLabelNames)];
  // Removal wins: a label that is both added and removed ends up off. From INBOX and UNREAD,
  // removing INBOX and adding STARRED leaves UNREAD and STARRED, so the message is then in no
  // place, unread and starred.
  const after = [...labelIds(message, labels), ...input.addLabelIds, ...named(input.addLabelNames)].filter(
    (labelId) => !removed.includes(labelId),
  );
  // Places, labels and flags are all rebuilt from the resulting ids; the remaining fields are
  // carried over.
  mailbox.save({
    ...message,
    places: [...PLACES].filter(([labelId]) => after.includes(labelId)).map(([, place]) => place),
    labels: labels.filter((label) => after.includes(label.id)).map(({ name }) => name),
    unread: after.includes('UNREAD'),
    starred: after.includes('STARRED'),
  });
}

function letterOf(call: ConnectorCall, input: z.output<z.ZodObject<typeof composed>>) {
  const { threadId } = input;
  // Checked before the uploads are taken, so a letter with an unknown thread is refused without
  // touching its files.
  if (
    threadId &&
    !mailboxOf(call)
      .messages()
      .some((message) => message.threadId === threadId)
  )
    throw new ToolRefusal('Invalid thread id.');
  // An HTML body counts only when the type is not text/plain, which is the default: a caller who
  // sends htmlBody without mimeType gets a plain message.
  return {
    to: input.to.map(personAt),
    cc: input.cc.map(personAt),
    bcc: input.bcc.map(personAt),
    subject: input.subject,
    text: input.body,
    html: input.mimeType === 'text/plain' ? undefined : input.htmlBody,
    inReplyTo: input.inReplyTo,
    files: takeUploads(call, input.attachments),
  };
}

export const GMAIL: HostedConnector = {
  key: 'google-gmail',
  name: 'Gmail',
  description: 'Search, read, label and send your mail.',
  signIn: 'browser',
  tools: [
    tool(
      {
        name: 'gmail_search_emails',
        description: 'Finds messages, newest first, with Gmail’s search syntax.',
        risk: 'read',
        input: {
          query: z.string().min(1).optional(),
          includeLabelIds: ids,
          maxResults: z.int().min(1).max(500).default(10),
          pageToken: id.optional(),
        },
      },
      (call, { query = '', includeLabelIds, maxResults, pageToken }) => {
        const mailbox = mailboxOf(call);
        const labels = mailbox.labels();
        // Only ids that name a place go to the query as places. Others, such as UNREAD or a user
        // label, map to nothing here and are left to the filter below.
        const places = includeLabelIds.flatMap((labelId) => PLACES.get(labelId) ?? []);
        // A message must carry every requested label: INBOX with UNREAD finds just the unread
        // messages of the inbox.
        const found = mailbox
          .messages()
          .filter(gmailQuery(query, mailbox.owner, places))
          .filter((message) =>
            includeLabelIds.every((labelId) => labelIds(message, labels).includes(labelId)),
          );
        // Paging comes after filtering, so the size estimate below is the full number of matches
        // and not that of the page.
        const { items, next } = pageOf(found, maxResults, pageToken);
        const emails = items.map((message) => row(message, labels));
        return jsonResult({ emails, nextPageToken: next, resultSizeEstimate: found.length });
      },
    ),
    tool(
      {
        name: 'gmail_read_email',
        description: 'Reads a message, or its whole thread.',
        risk: 'read',
        input: { messageId: id, scope: z.enum(['message', 'thread']).default('message') },
      },
      (call, { messageId, scope }) => {
        const mailbox = mailboxOf(call);
        const labels = mailbox.labels();
        const asked = mailbox.require(messageId);
        const thread = mailbox.messages().filter(({ threadId }) => threadId === asked.threadId);
        // The mailbox's order is the one that search presents as newest first, so the thread is
        // reversed to read from its oldest message. The reversal works in place, on the array that
        // filter has just made.
        const emails = (scope === 'thread' ? thread.reverse() : [asked]).map((message) => ({
          ...row(message, labels),
          to: header(message.to),
          cc: header(message.cc),
          headers: {
            'Message-Id': message.internetId,
            ...(message.replyTo && { 'Reply-To': header(message.replyTo) }),
          },
          body: { html: message.html, text: message.text },
          attachments: message.attachments.map(({ name, mimeType, size }) => ({
            filename: name,
            mimeType,
            size,
          })),
        }));
        return jsonResult({ threadId: asked.threadId, emails });
      },
    ),
    tool(
      {
        name: 'gmail_list_labels',
        description: 'Lists the labels with their unread counts.',
        risk: 'read',
        input: {},
      },
      (call) => {
        const mailbox = mailboxOf(call);
        const labels = mailbox.labels();
        const unread = mailbox.messages().filter((message) => message.unread);
        // Counts threads, not messages: two unread messages of one thread under the same label add
        // one.
        const threadsUnread = (labelId: string) =>
          new Set(unread.filter((m) => labelIds(m, labels).includes(labelId)).map((m) => m.threadId)).size;
        // System and user labels are brought to one shape first, so that one step can add the
        // count to both by id.
        return jsonResult({
          labels: [
            ...SYSTEM_LABELS.map((name) => ({ id: name, name, type: 'system' })),
            ...labels.map(({ color, ...label }) => ({
              ...label,
              type: 'user',
              color: { backgroundColor: color },
            })),
          ].map((label) => ({ ...label, threadsUnread: threadsUnread(label.id) })),
        });
      },
    ),
    tool(
      {
        name: 'gmail_modify_email',
        description: 'Adds labels to a message and removes others.',
        risk: 'write',
        input: { messageId: id, ...change },
      },
      (call, { messageId, ...input }) => {
        // What is left of the input after messageId is exactly the four lists of label changes
        // that modify takes.
        modify(mailboxOf(call), messageId, input);
        return jsonResult({ messageId });
      },
    ),
    tool(
      {
        name: 'gmail_batch_modify_emails',
        description: 'Adds labels to up to 1,000 messages and removes others.',
        risk: 'write',
        input: { messageIds: z.array(id).min(1).max(1000), ...change },
      },
      (call, { messageIds, ...input }) => {
        const mailbox = mailboxOf(call);
        // An unknown message is reported with success false and the rest go on. An invalid label
        // id is different: it throws at the first message found, before any message is saved, and
        // refuses the whole batch.
        const results = messageIds.map((messageId) => {
          const success = mailbox.find(messageId) !== undefined;
          if (success) modify(mailbox, messageId, input);
          return { messageId, success };
        });
        return jsonResult({ results });
      },
    ),
    tool(
      { name: 'gmail_send_email', description: 'Sends a message.', risk: 'write', input: composed },
      (call, input) => {
        const sent = mailboxOf(call).send(letterOf(call, input), input.threadId);
        return jsonResult({ id: sent.id, threadId: sent.threadId });
      },
    ),
    tool(
      { name: 'gmail_draft_email', description: 'Saves a draft.', risk: 'write', input: composed },
      (call, input) => {
        const mailbox = mailboxOf(call);
        // A draft names the mailbox's owner as its sender here, since letterOf gives none.
        const letter = { ...letterOf(call, input), from: mailbox.owner };
        // The draft id is the message id with a prefix, so it is not the id that the reading and
        // labelling tools look up.
        return jsonResult({ draftId: `r-${mailbox.add(letter, { places: ['drafts'] }, input.threadId).id}` });
      },
    ),
    tool(
      {
        name: 'gmail_get_email_attachments',
        description: 'Fetches the files attached to a message.',
        risk: 'read',
        input: { messageId: id },
      },
      (call, { messageId }) => attachmentLinks(mailboxOf(call).require(messageId)),
    ),
  ],
  readResource: (call, uri) => readAttachment(mailboxOf(call), uri),
};
