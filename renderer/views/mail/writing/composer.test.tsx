import { useState } from 'react';
import { expect, test } from 'vitest';
import type { DesktopApi } from '../../../../bridge/desktop-api.ts';
import { ipcSuccess } from '../../../../main/contracts/ipc/envelope.ts';
import { after, click, control, showPage, type, value } from '../../../testing/page.tsx';
import { Composer } from './composer.tsx';
import { blankLetter } from './letter.ts';

function NewLetter() {
  const [letter, setLetter] = useState(() => blankLetter('a1'));
  return (
    <Composer
      draftKey="new"
      letter={letter}
      autoFocus={false}
      onChange={setLetter}
      onDone={() => undefined}
    />
  );
}

test('what changes in a mail while its files are being chosen stays', async () => {
  const picked = Promise.withResolvers<unknown>();
  const mail = { pickAttachments: () => picked.promise } as unknown as DesktopApi['mail'];
  await showPage(<NewLetter />, {}, { mail });
  await click('Attach files');
  await type('Subject', 'Offer');
  await after(() => picked.resolve(ipcSuccess(['/home/mara/offer.pdf'])));
  expect(document.body.textContent).toContain('offer.pdf');
  expect(control<HTMLInputElement>('Subject').value).toBe('Offer');
});

test('a member is found by name, and a complaint about the address goes with the change', async () => {
  const person = (name: string) => ({ id: name, name, initials: 'X', email: `${name}@acme.example` });
  await showPage(<NewLetter />, {
    // As before the search for what is typed has been answered.
    'people.search': () => value({ items: ['elif', 'jonas'].map(person), nextCursor: null }),
    'people.cancel': () => value(null),
  });
  await type('To', 'jon');
  await click('Send email');
  expect(document.body.textContent).toContain('“jon” is not an email address.');
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  await after(() => control('To').dispatchEvent(enter));
  expect(control('Remove jonas@acme.example')).toBeTruthy();
  expect(document.body.textContent).not.toContain('is not an email address');
});
