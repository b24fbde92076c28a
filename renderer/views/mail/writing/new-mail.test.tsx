/*
 * Runs the dialog for a new mail on a test page, with answers given for the calls it makes to the
 * main process. Small components open it, either blank or with a prepared letter, and the tests
 * then click and type as a member would. They cover what outlasts a single view: files of a
 * resumed forward, a send cut off by a closed window, and a letter whose mailbox is no longer
 * there.
 */
import { expect, test } from 'vitest';
import type { MailAccount, MailMessage } from '../../../../main/contracts/mail/mail-records.ts';
import { after, click, control, showPage, type, value } from '../../../testing/page.tsx';
import { addressesOf } from '../../mail-calendar/addresses.ts';
import { answerTo, blankLetter } from './letter.ts';
import { useNewMail } from './new-mail.tsx';

const OUTLOOK = { id: 'a1', provider: 'outlook', address: 'mara@acme.example' } as MailAccount;
const person = { name: null, address: 'ann@x.example' };
const source = {
  id: 'm1',
  threadId: 't1',
  from: person,
  to: [],
  cc: [],
  subject: 'Offer',
  attachments: [{ id: 'f1', name: 'offer.pdf', mimeType: 'application/pdf', size: 1 }],
} as unknown as MailMessage;

function Resumed() {
  const { dialog, openWith } = useNewMail([OUTLOOK], OUTLOOK);
  return (
    <>
      <button onClick={() => openWith(answerTo(OUTLOOK, source, 'forward'))}>Stop and edit</button>
      {dialog}
    </>
  );
}

test('a plain Outlook forward that is taken up again keeps the original’s files once it gets a copy', async () => {
  await showPage(<Resumed />, {
    'mail.readThread': () => value({ messages: [source] }),
    'mail.copyAttachments': () => value({ paths: ['/forwarded/offer.pdf'], missing: [] }),
  });
  await click('Stop and edit');
  // Still a plain forward, which Outlook sends with its files itself, so no copy is listed.
  expect(document.body.textContent).not.toContain('offer.pdf');
  await click('Cc, Bcc');
  await type('Cc', 'ben@x.example');
  // The copying starts in an effect and is awaited, so the list is checked a step later.
  await after(() => undefined);
  expect(control('Remove offer.pdf')).toBeTruthy();
});

test('a letter that was being sent when its window was closed says that it may have gone out', async () => {
  // Lives outside the page, so what the first window saved is there for the second.
  const notes = new Map<string, string>();
  // An unknown id loads as empty text, and saving answers null.
  const store = {
    'itemNotes.load': ({ workflowIds: [id = ''] }: { workflowIds: string[] }) =>
      value({ [id]: notes.get(id) ?? '' }),
    'itemNotes.save': ({ workflowId, text }: { workflowId: string; text: string }) =>
      value(notes.set(workflowId, text) && null),
  };
  function Written() {
    const { dialog, open } = useNewMail([OUTLOOK], OUTLOOK);
    return (
      <>
        <button onClick={open}>New email</button>
        {dialog}
      </>
    );
  }
  // This send does not settle, so the letter is still marked as submitted when the window goes.
  const window = await showPage(<Written />, { ...store, 'mail.send': () => new Promise(() => undefined) });
  await click('New email');
  await type('To', 'ann@x.example');
  await click('Send email');
  expect(document.body.textContent).not.toContain('may have been sent');
  // Takes the component away while the call is still open.
  await window.show(null);
  await showPage(<Written />, store);
  await click('New email');
  expect(document.body.textContent).toContain('The message may have been sent.');
});

test('a letter whose mailbox is gone leaves from another one only when the member chooses that', async () => {
  // Its account is not among the connected ones, which are `a1` alone.
  const begun = { ...blankLetter('work'), to: addressesOf([person]), subject: 'Salaries' };
  const senders: string[] = [];
  function Begun() {
    const { dialog, openWith } = useNewMail([OUTLOOK], OUTLOOK);
    return (
      <>
        <button onClick={() => openWith(begun)}>Continue</button>
        {dialog}
      </>
    );
  }
  await showPage(<Begun />, {
    'mail.send': ({ accountId }: { accountId: string }) => {
      // Noted before the refusal, so a further attempt from `a1` would show up in the list as
      // well.
      senders.push(accountId);
      return { ok: false, issue: 'failed_precondition', message: '', retryable: false };
    },
  });
  await click('Continue');
  await click('Send email');
  expect(senders).toEqual(['work']);
  expect(control('Mailbox').textContent).toBe('Not connected');
});
