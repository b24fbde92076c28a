/*
 * Puts a mailbox on top of the desk, with account and folder ids already looked up, so that the
 * same test can run for each entry of PROVIDERS. Folders are addressed by role because their ids
 * differ between providers. The helpers either ask the member's host or act on the backend's
 * mailboxes directly, and `receive` joins both.
 */
import { onTestFinished, vi } from 'vitest';
import type { MailFolderRole } from '../../contracts/mail/mail-records.ts';
import { mailDesk } from './desk.ts';

export const MINUTE = 60_000;
export const ELIF = 'elif@northfold.example';
export const to = (...addresses: string[]) => addresses.map((address) => ({ name: null, address }));
export const OFFER = {
  subject: 'Offer',
  text: 'Ten bags?',
  thread: 'offer',
  from: { name: 'Elif', address: ELIF },
};
export const PROVIDERS = [
  { person: 'mara', provider: 'gmail', sendTool: 'gmail_send_email', readTool: 'gmail_search_emails' },
  {
    person: 'jonas',
    provider: 'outlook',
    sendTool: 'outlook_mail_send_mail',
    readTool: 'outlook_mail_list_messages',
  },
] as const;

export async function mailbox({ person, provider }: (typeof PROVIDERS)[number]) {
  const desk = await mailDesk(person);
  const { ask, control } = desk;
  const accountId = (await ask('mailAccounts'))[0]!.id;
  const folders = await ask('mailFolders', { accountId });
  const folderOf = (role: MailFolderRole) => folders.find((folder) => folder.role === role)!.id;
  const list = async (role: MailFolderRole, more = {}) =>
    (
      await ask('listThreads', {
        accountId,
        folderId: folderOf(role),
        filter: 'all',
        search: null,
        cursor: null,
        ...more,
      })
    ).threads;
  /** A folder as it is once the refresh behind it has ended. */
  const fresh = async (role: MailFolderRole, more = {}) => (
    await list(role, more),
    await desk.idle(),
    list(role, more)
  );
  const draft = (more: object) => ({
    accountId,
    mode: 'new',
    sourceMessageId: null,
    to: to(ELIF),
    cc: [],
    bcc: [],
    subject: 'Cups',
    html: '<p>Ready?</p>',
    attachmentPaths: [],
    sendAt: null,
    ...more,
  });
  // The mail is placed at the provider, fetched by a refresh and then found by its subject. The
  // first match is taken, so the subject should be unique in the inbox.
  const receive = async (mail: NonNullable<Parameters<typeof control.mailbox>[2]>[number]) => {
    await control.mailbox(provider, desk.address, [mail]);
    await ask('refresh', { scope: 'mail' });
    const { id } = (await list('inbox')).find(({ subject }) => subject === mail.subject)!;
    return ask('readThread', { accountId, threadId: id });
  };
  // This looks into Elif's own mailbox, which is a Gmail one whichever provider the sender uses.
  const arrived = async (subject: string) =>
    (await control.mailbox('gmail', ELIF)).filter((mail) => mail.subject === subject);
  return { ...desk, accountId, folderOf, list, fresh, draft, receive, arrived };
}

/**
 * Only the next call throws, at once and not through a promise; later calls reach the real method
 * again. The error is returned so that a test can recognise the very same object.
 */
export function failOnce<Method extends string>(
  owner: Record<Method, (...input: any[]) => unknown>,
  method: Method,
) {
  const failure = new Error('The disk is full.');
  const spy = vi
    .spyOn(owner as Record<string, () => unknown>, method as string)
    .mockImplementationOnce(() => {
      throw failure;
    });
  // Without this an unused failure would stay on the owner after the test.
  onTestFinished(() => spy.mockRestore());
  return failure;
}
