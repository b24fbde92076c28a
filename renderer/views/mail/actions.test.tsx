/*
 * Checks how "Undo" behaves over several filings in ThreadActions, by clicking its buttons and
 * reading the text of the notices. The service is a stub, so the tests cover which offers are
 * shown and which requests are sent, not the filing itself.
 */
import { expect, test } from 'vitest';
import type {
  MailAccount,
  MailFolder,
  MailFolderRole,
  MailThreadSummary,
} from '../../../main/contracts/mail/mail-records.ts';
import { click, refusal, showPage, value } from '../../testing/page.tsx';
import { ThreadActions } from './actions.tsx';

const ACCOUNT = { id: 'a1', provider: 'gmail' } as MailAccount;
const FOLDERS = (['inbox', 'archive', 'trash'] as const).map(
  (role) => ({ id: role.toUpperCase(), role, name: role }) as MailFolder,
);

/**
 * The key changes with the chosen conversations, so another choice mounts a new component. An
 * offer that is still there afterwards has outlived the one that made it.
 */
const actionsFor = (role: MailFolderRole, ...ids: readonly string[]) => (
  <ThreadActions
    key={ids.join()}
    account={ACCOUNT}
    folders={FOLDERS}
    folder={FOLDERS.find((folder) => folder.role === role)}
    onLeft={() => undefined}
    threads={ids.map((id) => ({ id, labels: [] as readonly string[] }) as MailThreadSummary)}
  />
);
const notices = () => document.querySelector('[role=region]')?.textContent;

test('"Undo" is withdrawn once one of its conversations is filed elsewhere', async () => {
  const { show } = await showPage(actionsFor('inbox', 'offer', 'news'), {
    'mail.applyThreadAction': () => value(null),
  });
  await click('Move to Archive');
  await show(actionsFor('inbox', 'invoice'));
  await click('Move to Archive');
  expect(notices()).toBe('Moved to Archive.UndoMoved to Archive.Undo');
  await show(actionsFor('archive', 'offer'));
  await click('Move to Trash');
  // Filing "offer" alone withdraws the offer it shared with "news"; that of "invoice" stays. The
  // move to the trash has no "Undo" because it did not start in the inbox.
  expect(notices()).toBe('Moved to Archive.UndoMoved to Trash.');
});

test('an "Undo" that fails is offered again until it works', async () => {
  const requests: unknown[] = [];
  let isOffline = false;
  await showPage(actionsFor('inbox', 'offer'), {
    'mail.applyThreadAction': (request: unknown) => {
      requests.push(request);
      return isOffline ? refusal('offline') : value(null);
    },
  });
  await click('Move to Archive');
  isOffline = true;
  await click('Undo');
  expect(notices()).toBe('There was no connection. Try again when you are back online.Undo');
  isOffline = false;
  await click('Undo');
  // An undo that works shows no notice of its own, so none is left.
  expect(notices()).toBe('');
  expect(requests).toHaveLength(3);
  // The retry repeats the failed undo exactly; the first request was the archiving.
  expect(requests[2]).toEqual(requests[1]);
  expect(requests[2]).toMatchObject({ undo: true, action: { kind: 'move', folderId: 'INBOX' } });
});
