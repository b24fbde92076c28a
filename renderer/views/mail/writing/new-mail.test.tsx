import { expect, test } from 'vitest';
import type { MailAccount, MailMessage } from '../../../../main/contracts/mail/mail-records.ts';
import { after, click, control, showPage, type, value } from '../../../testing/page.tsx';
import { answerTo } from './letter.ts';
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
  expect(document.body.textContent).not.toContain('offer.pdf');
  await click('Cc, Bcc');
  await type('Cc', 'ben@x.example');
  await after(() => undefined);
  expect(control('Remove offer.pdf')).toBeTruthy();
});
