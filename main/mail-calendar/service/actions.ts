import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import type { MailThreadSummary } from '../../contracts/mail/mail-records.ts';
import type { MailThreadAction } from '../../contracts/mail/mail-requests.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { hasTool, type MailCalendarConnection } from '../connectors/connection.ts';
import { saysNotFound, toolPayload } from '../connectors/results.ts';
import { gmailIdsOutsideTrash } from '../providers/gmail.ts';
import { GMAIL_ARCHIVE_FOLDER, OUTLOOK_STARRED_FOLDER, SCHEDULED_FOLDER } from '../providers/messages.ts';
import { at, providerId, recordsOf } from '../providers/values.ts';
import { type ServiceContext, unlessEmpty } from './context.ts';
import type { MailLists } from './mail-lists.ts';
import { outlookMessagesIn } from './outlook-thread.ts';

const GMAIL_BATCH_SIZE = 1000;
/** Gmail shows what has one of these labels nowhere else, and deletes it in the end. */
const GMAIL_HIDING = ['TRASH', 'SPAM'];
const GMAIL_DRAFTS = 'DRAFT';

interface ThreadActionRequest {
  readonly accountId: string;
  readonly folderId?: string;
  readonly draftId?: string;
  readonly threadIds: readonly string[];
  readonly action: MailThreadAction;
}

export async function applyThreadAction(
  context: ServiceContext,
  lists: MailLists,
  request: ThreadActionRequest,
): Promise<void> {
  const { accountId, folderId, draftId, threadIds, action } = request;
  const { mail } = context.store;
  const connection = await context.connection('mail', accountId);
  if (action.kind === 'move' && [SCHEDULED_FOLDER, OUTLOOK_STARRED_FOLDER].includes(action.folderId)) {
    throw new MailCalendarError('invalid_request', "Conversations can't be moved there.");
  }
  const moves = action.kind === 'archive' || action.kind === 'trash' || action.kind === 'move';
  const isLabel = (id: string) =>
    mail.folders(accountId).some((one) => one.id === id && one.role === 'label');
  const filing = moves && connection.kind === 'gmail' ? gmailFiling(action, folderId, isLabel) : null;
  const draftsFolder = mail.folders(accountId).find(({ role }) => role === 'drafts')?.id ?? GMAIL_DRAFTS;
  const isDiscarding = action.kind === 'trash' && (draftId !== undefined || folderId === draftsFolder);
  const messageIds = new Map<string, readonly string[]>();
  for (const id of threadIds) {
    const stored = mail.messages(accountId, id).map(({ message }) => message.id);
    const known = [...new Set([...(mail.thread(accountId, id)?.messageIds ?? []), ...stored])];
    const place = { ...request, isDiscarding };
    const filed = moves ? await messagesToFile(context, connection, place, id, known[0] ?? id) : [];
    // A draft that was sent or discarded elsewhere does not keep the others.
    if (!isDiscarding || filed.length > 0) messageIds.set(id, filed.length > 0 ? filed : known);
  }
  if (isDiscarding && messageIds.size === 0)
    throw new MailCalendarError('not_found', 'This draft is no longer available.');
  try {
    if (connection.kind === 'gmail')
      await gmailAction(context, connection, messageIds, filing?.change ?? gmailMark(action));
    else await outlookAction(context, connection, messageIds, action);
  } catch (error) {
    // Some messages may have changed all the same, and only the provider knows which.
    lists.changed(accountId, { expire: true });
    throw error;
  }
  if (isDiscarding) {
    // The rest of the conversation stays where it is.
    for (const [threadId, ids] of messageIds) mail.forgetMessages(accountId, threadId, ids);
    mail.removeFromListings(accountId, threadIds, [draftsFolder]);
  } else if (moves) mail.removeFromListings(accountId, threadIds, filing?.leaves);
  else mail.updateSummaries(accountId, threadIds, (summary) => changedSummary(summary, action));
  // Stars and labels are folders too. A conversation that is being read stays in the list of unread ones.
  lists.changed(accountId, { expire: action.kind !== 'mark_read' });
}

/** Those of a conversation that leave the folder with it; empty when all do, or when no draft is left to discard. */
async function messagesToFile(
  context: ServiceContext,
  connection: MailCalendarConnection,
  { folderId, draftId, action, isDiscarding }: ThreadActionRequest & { readonly isDiscarding: boolean },
  threadId: string,
  firstMessageId: string,
): Promise<readonly string[]> {
  if (draftId !== undefined) return [draftId];
  if (folderId === undefined) return [];
  if (connection.kind === 'outlook_mail') {
    // Its conversations lie in several folders: answers stay among the sent mail, and deleted messages in the trash.
    const folder = folderId === OUTLOOK_STARRED_FOLDER ? 'inbox' : folderId;
    const held = outlookMessagesIn(context, connection, folder, threadId);
    return isDiscarding ? held : held.catch(() => []);
  }
  if (isDiscarding)
    return outsideTrash(context, connection, firstMessageId, GMAIL_DRAFTS).catch((error: unknown) => {
      if (saysNotFound(error)) return [];
      throw error;
    });
  const isIntoSpam = action.kind === 'move' && action.folderId === 'SPAM';
  return isIntoSpam && folderId !== 'TRASH' ? outsideTrash(context, connection, firstMessageId) : [];
}

/** Gmail no longer lists a deleted message in the trash once it is spam as well. */
async function outsideTrash(
  context: ServiceContext,
  connection: MailCalendarConnection,
  messageId: string,
  label?: string,
): Promise<readonly string[]> {
  const input = { messageId, scope: 'thread' };
  return gmailIdsOutsideTrash(await context.read(connection, 'gmail_read_email', input), label);
}

function changedSummary(summary: MailThreadSummary, action: MailThreadAction): MailThreadSummary {
  if (action.kind === 'mark_read') return { ...summary, unread: !action.read };
  if (action.kind === 'star') return { ...summary, starred: action.starred };
  if (action.kind !== 'labels') return summary;
  const labels = new Set([
    ...summary.labels.filter((label) => !action.remove.includes(label)),
    ...action.add,
  ]);
  return { ...summary, labels: [...labels].slice(0, LIMITS.labels) };
}

type MessageIds = ReadonlyMap<string, readonly string[]>;

async function gmailAction(
  context: ServiceContext,
  connection: MailCalendarConnection,
  threads: MessageIds,
  change: PlainRecord,
) {
  // A Gmail thread has the id of its first message.
  const ids = [
    ...new Set([...threads].flatMap(([threadId, known]) => (known.length > 0 ? known : [threadId]))),
  ];
  if (!hasTool(connection, 'gmail_batch_modify_emails')) {
    for (const messageId of ids)
      await context.call(connection, 'write', 'gmail_modify_email', { messageId, ...change });
    return;
  }
  for (let from = 0; from < ids.length; from += GMAIL_BATCH_SIZE) {
    const messageIds = ids.slice(from, from + GMAIL_BATCH_SIZE);
    const answer = toolPayload(
      await context.call(connection, 'write', 'gmail_batch_modify_emails', { messageIds, ...change }),
    );
    if (recordsOf(at(answer, 'results')).some(({ success }) => success === false)) {
      throw new MailCalendarError('provider_failed', "Gmail didn't change every message.");
    }
  }
}

function gmailMark(action: MailThreadAction): PlainRecord {
  const set = (label: string, isOn: boolean) =>
    isOn ? { addLabelIds: [label] } : { removeLabelIds: [label] };
  if (action.kind === 'mark_read') return set('UNREAD', !action.read);
  if (action.kind === 'star') return set('STARRED', action.starred);
  return action.kind === 'labels'
    ? { addLabelNames: unlessEmpty(action.add), removeLabelNames: unlessEmpty(action.remove) }
    : {};
}

/**
 * A Gmail conversation lies in each folder whose label it has. It leaves the inbox, and the folder from which it is filed,
 * if that is the trash, spam or a label that it is moved away from. Deleted messages of it stay in the trash.
 */
function gmailFiling(
  action: Extract<MailThreadAction, { kind: 'archive' | 'trash' | 'move' }>,
  from: string | undefined,
  isLabel: (folderId: string) => boolean,
) {
  const to =
    action.kind === 'move' ? action.folderId : { trash: 'TRASH', archive: GMAIL_ARCHIVE_FOLDER }[action.kind];
  const left =
    from === undefined
      ? GMAIL_HIDING
      : [from].filter((id) => GMAIL_HIDING.includes(id) || (to !== GMAIL_ARCHIVE_FOLDER && isLabel(id)));
  const removeLabelIds = ['INBOX', ...left].filter((label) => label !== to);
  return {
    change: { addLabelIds: to === GMAIL_ARCHIVE_FOLDER ? undefined : [to], removeLabelIds },
    /** The folders whose lists it leaves; all of them when it goes where nothing else shows it. */
    leaves: GMAIL_HIDING.includes(to)
      ? undefined
      : [...removeLabelIds, ...(to === 'INBOX' ? [GMAIL_ARCHIVE_FOLDER] : [])],
  };
}

async function outlookAction(
  context: ServiceContext,
  connection: MailCalendarConnection,
  threads: MessageIds,
  action: MailThreadAction,
) {
  if ([...threads.values()].some((ids) => ids.length === 0))
    throw new MailCalendarError('not_found', 'Open the conversation first.');
  if (action.kind === 'mark_read' || action.kind === 'star') {
    throw new MailCalendarError('unsupported', "Outlook read and flag changes aren't available yet.");
  }
  const [tool, change] =
    action.kind === 'labels'
      ? ['outlook_mail_modify_categories', { add_categories: action.add, remove_categories: action.remove }]
      : [
          'outlook_mail_move_message',
          {
            destination_folder_id:
              action.kind === 'move'
                ? action.folderId
                : { trash: 'deleteditems', archive: 'archive' }[action.kind],
          },
        ];
  const { mail, outbox } = context.store;
  const accountId = connection.connectorId;
  for (const [threadId, ids] of threads) {
    const unknown: unknown[] = [];
    for (const id of ids) {
      let newId: string | null = id;
      try {
        const answer = await context.call(connection, 'write', tool, { message_id: id, ...change });
        // With a deleted message still in the conversation, the next action would bring it back.
        if (action.kind === 'trash') newId = null;
        else if (action.kind !== 'labels') newId = movedId(answer);
      } catch (error) {
        // Moved elsewhere, for example in the member's other mail program.
        if (!saysNotFound(error)) throw error;
        if (unknown.push(error) < ids.length) newId = null;
      }
      if (newId === null) mail.forgetMessages(accountId, threadId, [id]);
      else if (newId !== id) {
        mail.renameMessage(accountId, threadId, id, newId);
        outbox.renameSource(accountId, id, newId);
      }
    }
    if (unknown.length === ids.length) throw unknown[0];
  }
}

/** Null when the answer does not tell. */
function movedId(answer: PlainRecord): string | null {
  try {
    return providerId(at(toolPayload(answer), 'id'));
  } catch {
    return null;
  }
}
