import type { MailCalendarConnection } from '../connectors/connection.ts';
import type { OutboxItem, Sender } from '../store/outbox.ts';
import { labelledAddress, type ServiceContext } from './context.ts';
import type { MailLists } from './mail-lists.ts';

export function senderOf(context: ServiceContext, connection: MailCalendarConnection): Sender {
  return { address: context.address(connection), signIn: connection.signIn };
}

/**
 * Whether a scheduled mail would still go out in the name of whoever wrote it. A connector keeps its id when it is signed
 * in anew, and not every one names its account.
 */
export async function isStillSender(
  context: ServiceContext,
  lists: MailLists,
  { accountId, sender }: OutboxItem,
): Promise<boolean> {
  const connection = await context.currentConnection('mail', accountId);
  if (!sender || sender.signIn === connection.signIn) return true;
  if (sender.address === '') return false;
  const address = labelledAddress(connection);
  return address === '' ? lists.isMailboxOf(accountId, sender.address) : address === sender.address;
}
