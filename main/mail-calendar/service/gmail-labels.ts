// What an action on Gmail conversations changes: there, every folder is a label.
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import type { MailThreadAction } from '../../contracts/mail/mail-requests.ts';
import { hasTool, type MailCalendarConnection } from '../connectors/connection.ts';
import { toolPayload } from '../connectors/results.ts';
import { GMAIL_ARCHIVE_FOLDER, type MailMessageEntry } from '../providers/messages.ts';
import { at, recordsOf } from '../providers/values.ts';
import type { LabelIdChange } from '../store/mail.ts';
import { type ServiceContext, unlessEmpty } from './context.ts';

export const GMAIL_INBOX = 'INBOX';
const GMAIL_BATCH_SIZE = 1000;
/** Gmail shows what has one of these labels nowhere else, and deletes it in the end. */
const GMAIL_HIDING = ['TRASH', 'SPAM'];

interface LabelChange extends LabelIdChange {
  readonly addLabelNames?: readonly string[] | undefined;
  readonly removeLabelNames?: readonly string[] | undefined;
}

export interface LabelStep {
  readonly messageIds: readonly string[];
  readonly change: LabelChange;
}

/** A message's labels at some time. */
export type LabelledMessage = Pick<MailMessageEntry, 'labelIds'> & { readonly id: string };

export function gmailMark(action: MailThreadAction): LabelChange {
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
export function gmailFiling(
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
  const removeLabelIds = [GMAIL_INBOX, ...left].filter((label) => label !== to);
  return {
    change: { addLabelIds: to === GMAIL_ARCHIVE_FOLDER ? undefined : [to], removeLabelIds },
    /** The folders whose lists it leaves; all of them when it goes where nothing else shows it. */
    leaves: GMAIL_HIDING.includes(to)
      ? undefined
      : [...removeLabelIds, ...(to === GMAIL_INBOX ? [GMAIL_ARCHIVE_FOLDER] : [])],
  };
}

/** Of a change that moves a conversation back, what gives each message the labels that it had before. */
export function undoingSteps(before: readonly LabelledMessage[], back: LabelIdChange): readonly LabelStep[] {
  const steps = before.map(({ id, labelIds }) => ({
    id,
    change: {
      addLabelIds: unlessEmpty((back.addLabelIds ?? []).filter((label) => labelIds.includes(label))),
      removeLabelIds: unlessEmpty((back.removeLabelIds ?? []).filter((label) => !labelIds.includes(label))),
    },
  }));
  return [...Map.groupBy(steps, ({ change }) => JSON.stringify(change)).values()]
    .map((alike) => ({ messageIds: alike.map(({ id }) => id), change: alike[0]!.change }))
    .filter(({ change }) => change.addLabelIds || change.removeLabelIds);
}

export async function changeLabels(
  context: ServiceContext,
  connection: MailCalendarConnection,
  { messageIds: all, change }: LabelStep,
): Promise<void> {
  const { mail } = context.store;
  const isBatch = hasTool(connection, 'gmail_batch_modify_emails');
  const size = isBatch ? GMAIL_BATCH_SIZE : 1;
  for (let from = 0; from < all.length; from += size) {
    const messageIds = all.slice(from, from + size);
    const [tool, input] = isBatch
      ? ['gmail_batch_modify_emails', { messageIds }]
      : ['gmail_modify_email', { messageId: messageIds[0] }];
    const answer = await context.call(connection, 'write', tool, { ...input, ...change });
    if (isBatch && recordsOf(at(toolPayload(answer), 'results')).some(({ success }) => success === false))
      throw new MailCalendarError('provider_failed', "Gmail didn't change every message.");
    mail.relabelMessages(connection.connectorId, messageIds, change);
  }
}
