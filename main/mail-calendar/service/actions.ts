import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import type { MailThreadSummary } from '../../contracts/mail/mail-records.ts';
import type { MailThreadAction, MailThreadActionRequest } from '../../contracts/mail/mail-requests.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { isReadable, type MailCalendarConnection } from '../connectors/connection.ts';
import { saysNotFound, toolPayload } from '../connectors/results.ts';
import { gmailDraftIds } from '../providers/gmail.ts';
import { OUTLOOK_STARRED_FOLDER, SCHEDULED_FOLDER } from '../providers/messages.ts';
import { at, providerId } from '../providers/values.ts';
import { finishAll, type ServiceContext } from './context.ts';
import { fetchThread, isKnownWhole } from './conversations.ts';
import {
  changeLabels,
  GMAIL_INBOX,
  gmailFiling,
  gmailMark,
  type LabelledMessage,
  type LabelStep,
  undoingSteps,
} from './gmail-labels.ts';
import type { MailLists } from './mail-lists.ts';
import { outlookMessagesIn } from './outlook-thread.ts';

const GMAIL_DRAFTS = 'DRAFT';
const READS_AT_ONCE = 10;
/** Conversations whose filing can be taken back. */
const MAX_UNDOABLE = 1000;

type MessageIds = ReadonlyMap<string, readonly string[]>;

const threadKey = (accountId: string, threadId: string) => `${accountId}\0${threadId}`;

/** What the member does with conversations: each action reaches all their messages, also those that no list has shown. */
export class MailActions {
  readonly #context: ServiceContext;
  readonly #lists: MailLists;
  /** How the messages of a Gmail conversation were labelled when it last left the inbox. */
  readonly #labelsInInbox = new Map<string, readonly LabelledMessage[]>();

  constructor(context: ServiceContext, lists: MailLists) {
    this.#context = context;
    this.#lists = lists;
  }

  async apply(request: MailThreadActionRequest): Promise<void> {
    const [context, lists] = [this.#context, this.#lists];
    const { accountId, folderId, draftId, threadIds, action, undo = false } = request;
    const { mail } = context.store;
    const connection = await context.connection('mail', accountId);
    if (action.kind === 'move' && [SCHEDULED_FOLDER, OUTLOOK_STARRED_FOLDER].includes(action.folderId)) {
      throw new MailCalendarError('invalid_request', "Conversations can't be moved there.");
    }
    const isGmail = connection.kind === 'gmail';
    const moves = action.kind === 'archive' || action.kind === 'trash' || action.kind === 'move';
    const isLabel = (id: string) =>
      mail.folders(accountId).some((one) => one.id === id && one.role === 'label');
    const filing = moves && isGmail ? gmailFiling(action, folderId, isLabel) : null;
    const draftsFolder = mail.folders(accountId).find(({ role }) => role === 'drafts')?.id ?? GMAIL_DRAFTS;
    const isDiscarding = action.kind === 'trash' && (draftId !== undefined || folderId === draftsFolder);
    if (isGmail && !isDiscarding && !undo) await this.#learnMessages(connection, request);
    const messageIds = new Map<string, readonly string[]>();
    for (const id of threadIds) {
      const stored = mail.messages(accountId, id).map(({ message }) => message.id);
      const known = [...new Set([...(mail.thread(accountId, id)?.messageIds ?? []), ...stored])];
      const chosen = await this.#messagesIn(connection, { ...request, isDiscarding }, id, known);
      // A draft that was sent or discarded elsewhere does not keep the others.
      if (!isDiscarding || chosen.length > 0) messageIds.set(id, chosen.length > 0 ? chosen : known);
    }
    if (isDiscarding && messageIds.size === 0)
      throw new MailCalendarError('not_found', 'This draft is no longer available.');
    const leavesInbox = filing && !isDiscarding && folderId === GMAIL_INBOX;
    const before = leavesInbox ? threadIds.map((id) => [id, this.#labelsOf(accountId, id)] as const) : [];
    try {
      if (isGmail) {
        const change = filing?.change ?? gmailMark(action);
        for (const step of this.#gmailSteps(accountId, messageIds, change, undo))
          await changeLabels(context, connection, step);
      } else await outlookAction(context, connection, messageIds, action);
    } catch (error) {
      // Some messages may have changed all the same, and only the provider knows which.
      lists.changed(accountId, { expire: true });
      throw error;
    }
    for (const [id, labels] of before) this.#remember(threadKey(accountId, id), labels);
    if (isDiscarding) {
      // The rest of the conversation stays where it is.
      for (const [threadId, ids] of messageIds) mail.forgetMessages(accountId, threadId, ids);
      mail.removeFromListings(accountId, threadIds, [draftsFolder]);
    } else if (moves) mail.removeFromListings(accountId, threadIds, filing?.leaves);
    else mail.updateSummaries(accountId, threadIds, (summary) => changedSummary(summary, action));
    // Stars and labels are folders too. A conversation that is being read stays in the list of unread ones.
    lists.changed(accountId, { expire: action.kind !== 'mark_read' });
  }

  /** Reads the Gmail conversations of which the copy may lack messages. */
  async #learnMessages(
    connection: MailCalendarConnection,
    { accountId, threadIds, action }: MailThreadActionRequest,
  ): Promise<void> {
    // One message is enough to show a conversation as unread or starred.
    const isSign =
      (action.kind === 'mark_read' && !action.read) || (action.kind === 'star' && action.starred);
    if (isSign || !isReadable(connection)) return;
    // Which messages are in the trash may have changed elsewhere.
    const unknown = threadIds.filter(
      (id) => isIntoSpam(action) || !isKnownWhole(this.#context, accountId, id),
    );
    for (let from = 0; from < unknown.length; from += READS_AT_ONCE) {
      const reads = unknown
        .slice(from, from + READS_AT_ONCE)
        .map((id) => fetchThread(this.#context, this.#lists, connection, id).catch(unlessUnreadable));
      await finishAll(reads);
    }
  }

  /** Those of a conversation that the action is for; empty when it is for all that are known, or when no draft is left to discard. */
  async #messagesIn(
    connection: MailCalendarConnection,
    request: MailThreadActionRequest & { readonly isDiscarding: boolean },
    threadId: string,
    known: readonly string[],
  ): Promise<readonly string[]> {
    const context = this.#context;
    const { accountId, folderId, draftId, action, isDiscarding } = request;
    if (draftId !== undefined) return [draftId];
    if (folderId === undefined) return [];
    if (connection.kind === 'outlook_mail') {
      if (action.kind === 'labels' && isKnownWhole(context, accountId, threadId)) return [];
      // Its conversations lie in several folders: answers stay among the sent mail, and deleted messages in the trash.
      const folder = folderId === OUTLOOK_STARRED_FOLDER ? 'inbox' : folderId;
      const held = outlookMessagesIn(context, connection, folder, threadId);
      if (isDiscarding) return held;
      const found = (await held.catch(unlessUnreadable)) ?? [];
      return action.kind === 'labels' ? [...new Set([...known, ...found])] : found;
    }
    if (isDiscarding) {
      const input = { messageId: known[0] ?? threadId, scope: 'thread' };
      return context.read(connection, 'gmail_read_email', input).then(gmailDraftIds, (error: unknown) => {
        if (saysNotFound(error)) return [];
        throw error;
      });
    }
    if (!isIntoSpam(action) || folderId === 'TRASH') return [];
    // Gmail no longer lists a deleted message in the trash once it is spam as well.
    const labelled = this.#labelsOf(accountId, threadId);
    return labelled.filter(({ labelIds }) => !labelIds.includes('TRASH')).map(({ id }) => id);
  }

  #gmailSteps(
    accountId: string,
    messageIds: MessageIds,
    change: LabelStep['change'],
    undo: boolean,
  ): readonly LabelStep[] {
    const before = (threadId: string) => {
      const labelled = undo ? this.#labelsInInbox.get(threadKey(accountId, threadId)) : undefined;
      // The copy may be older than the conversation's place in the inbox.
      return labelled?.some(({ labelIds }) => labelIds.includes(GMAIL_INBOX)) ? labelled : undefined;
    };
    const undone = [...messageIds.keys()].flatMap((threadId) => before(threadId) ?? []);
    const others = [...messageIds]
      .filter(([threadId]) => !before(threadId))
      // A Gmail thread has the id of its first message.
      .flatMap(([threadId, known]) => (known.length > 0 ? known : [threadId]));
    return [...undoingSteps(undone, change), { messageIds: [...new Set(others)], change }];
  }

  #remember(key: string, labels: readonly LabelledMessage[]): void {
    const known = this.#labelsInInbox;
    known.delete(key);
    known.set(key, labels);
    const [oldest] = known.keys();
    if (known.size > MAX_UNDOABLE && oldest !== undefined) known.delete(oldest);
  }

  #labelsOf(accountId: string, threadId: string): readonly LabelledMessage[] {
    const stored = this.#context.store.mail.messages(accountId, threadId);
    return stored.map(({ message, labelIds }) => ({ id: message.id, labelIds }));
  }
}

const isIntoSpam = (action: MailThreadAction) => action.kind === 'move' && action.folderId === 'SPAM';

/** Where nothing may be read, an action still reaches the messages that the copy knows. */
function unlessUnreadable(error: unknown): void {
  const isPassing =
    !(error instanceof MailCalendarError) || (error.code === 'provider_failed' && !saysNotFound(error));
  if (isPassing) throw error;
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
