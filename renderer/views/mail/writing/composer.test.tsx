import { useState } from 'react';
import { expect, test } from 'vitest';
import type { DesktopApi } from '../../../../bridge/desktop-api.ts';
import { ipcSuccess } from '../../../../main/contracts/ipc/envelope.ts';
import { after, click, control, showPage, type } from '../../../testing/page.tsx';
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
