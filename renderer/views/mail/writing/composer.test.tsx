/*
 * Tests the composer on a rendered page with the answers of the main process scripted. A small
 * owner holds the letter in state, as a real view would, so that changes travel out through
 * onChange and back in as a prop. The last test sets the bar of a scheduled mail beside it, to see
 * what one leaves for the other.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import type { DesktopApi } from '../../../../bridge/desktop-api.ts';
import { ipcSuccess } from '../../../../main/contracts/ipc/envelope.ts';
import { after, click, control, showPage, type, value } from '../../../testing/page.tsx';
import type { MailThread } from '../../../../main/contracts/mail/mail-records.ts';
import { addressesOf } from '../../mail-calendar/addresses.ts';
import { ScheduledBar } from '../reading/scheduled.tsx';
import { Composer } from './composer.tsx';
import { blankLetter, type Letter } from './letter.ts';

/**
 * Starts from a blank letter with the given fields laid over it. Because onDone does nothing, the
 * composer stays after a send or a save and can be used again.
 */
function NewLetter({ begun }: { readonly begun?: Partial<Letter> }) {
  const [letter, setLetter] = useState(() => ({ ...blankLetter('a1'), ...begun }));
  return (
    <Composer
      draftKey="new"
      provider="outlook"
      letter={letter}
      autoFocus={false}
      onChange={setLetter}
      onDone={() => undefined}
    />
  );
}

test('what changes in a mail while its files are being chosen stays', async () => {
  // Keeps the file dialog open until the test resolves it, so that the subject can be typed in
  // between.
  const picked = Promise.withResolvers<unknown>();
  const mail = { pickAttachments: () => picked.promise } as unknown as DesktopApi['mail'];
  await showPage(<NewLetter />, {}, { mail });
  await click('Attach files');
  await type('Subject', 'Offer');
  await after(() => picked.resolve(ipcSuccess(['/home/mara/offer.pdf'])));
  expect(document.body.textContent).toContain('offer.pdf');
  // Had the paths been added to the letter as it was when the dialog opened, the subject would be
  // empty again.
  expect(control<HTMLInputElement>('Subject').value).toBe('Offer');
});

test('a member is found by name, and a complaint about the address goes with the change', async () => {
  const person = (name: string) => ({ id: name, name, initials: 'X', email: `${name}@acme.example` });
  await showPage(<NewLetter />, {
    // As before the search for what is typed has been answered.
    'people.search': () => value({ items: ['elif', 'jonas'].map(person), nextCursor: null }),
    'people.cancel': () => value(null),
  });
  // Nobody is chosen yet, so “jon” is still plain text in the field when the mail is sent.
  await type('To', 'jon');
  await click('Send email');
  expect(document.body.textContent).toContain('“jon” is not an email address.');
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  // Enter takes the offered colleague. That changes the letter, and a change clears the complaint.
  await after(() => control('To').dispatchEvent(enter));
  expect(control('Remove jonas@acme.example')).toBeTruthy();
  expect(document.body.textContent).not.toContain('is not an email address');
});

test.each([
  ['acme', []],
  ['jo', ['Jonas <jw@acme.example>']],
  ['jw@', ['Jonas <jw@acme.example>']],
])('"%s" offers the colleagues whom it names, and not all who share its domain', async (typed, offered) => {
  // Both are returned whatever is typed, so the narrowing has to happen on the page. “acme” occurs
  // in the domain of both and must offer nobody, while “jw@” fits the front of one address.
  const people = [
    { id: 'elif', name: 'Elif', initials: 'E', email: 'elif@acme.example' },
    { id: 'jonas', name: 'Jonas', initials: 'J', email: 'jw@acme.example' },
  ];
  await showPage(<NewLetter />, {
    'people.search': () => value({ items: people, nextCursor: null }),
    'people.cancel': () => value(null),
  });
  await type('To', typed);
  const options = Array.from(document.querySelectorAll('[role=option]'), ({ textContent }) => textContent);
  expect(options).toEqual(offered);
});

test('a scheduled mail is edited with its Bcc and files, however many drafts were saved since', async () => {
  const person = { name: null, address: 'ann@x.example' };
  // The message below has neither Bcc nor files, so these can reach the edited letter just through
  // the details kept when it was scheduled.
  const hidden = { bcc: addressesOf([person]), attachmentPaths: ['/home/mara/offer.pdf'] };
  // Far enough ahead that the mail is not overdue whenever the test runs.
  const sendAt = '2999-01-01T08:00:00.000Z';
  const thread = {
    summary: { id: 'queued', accountId: 'a1', scheduled: { failure: null, state: 'scheduled', sendAt } },
    messages: [{ to: [person], cc: [], subject: 'Offer', html: 'Hello' }],
  } as unknown as MailThread;
  const edited: Letter[] = [];
  let saved = 0;
  await showPage(
    <>
      <NewLetter begun={{ ...hidden, to: addressesOf([person]), sendAt: '2999-01-01T08:00' }} />
      <ScheduledBar thread={thread} onWrite={(letter) => edited.push(letter)} />
    </>,
    {
      'mail.send': () => value({ queuedId: 'queued' }),
      'mail.saveDraft': () => value({ draftId: `draft-${(saved += 1)}` }),
    },
  );
  await click('Schedule');
  // Each save gets an id of its own and adds to the saved details, which are kept apart from the
  // scheduled ones.
  for (let count = 0; count < 20; count += 1) await click('Save in Drafts');
  await click('Stop and edit');
  // The count shows that the saves really went through. A false isPartial shows that the details
  // were found.
  expect([saved, edited]).toMatchObject([20, [{ ...hidden, isPartial: false }]]);
});
