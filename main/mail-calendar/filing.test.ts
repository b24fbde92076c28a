/*
 * Checks that an action on a conversation reaches its old messages too, beyond what a list page
 * shows. Each test fills a provider's mailbox through "control", acts on it through "ask", and
 * then reads the mailbox back to see where every message ended up. The Gmail test also covers
 * undo, marking as read and filing while reading needs permission; the Outlook test covers reading
 * and a very long conversation.
 */
import { expect, test } from 'vitest';
import { mailbox, OFFER, PROVIDERS } from './testing/mailbox.ts';

const [GMAIL, OUTLOOK] = PROVIDERS;
/** More than a list page shows. */
const NEWS = Array.from({ length: 60 }, (_, index) => ({ subject: `News ${index}`, text: 'Hello' }));

test('filing a Gmail conversation from the list takes its old messages along, and an undo puts each back', async () => {
  const { ask, accountId, folderOf, list, control, world, address, elsewhere, inputsOf } =
    await mailbox(GMAIL);
  const [inbox, label] = [folderOf('inbox'), folderOf('label')];
  const act = (action: object, folderId = inbox, undo = false) => ({
    accountId,
    threadIds: ['offer'],
    folderId,
    action,
    undo,
  });
  // The preparing actions go through this second party, so "ask" takes no part in them.
  const other = await elsewhere();
  // One message is in the trash, one was filed, one lies unread in the inbox since long ago.
  for (const kind of ['trash', 'archive']) {
    // Adds to the mailbox instead of replacing it: after both rounds and the call below, the
    // conversation has four messages.
    await control.mailbox('gmail', address, [OFFER]);
    await other.ask('refresh', { scope: 'mail' });
    await other.ask('applyThreadAction', act({ kind }));
  }
  // The sixty news mails between the two offers push the older one off the first list page.
  await control.mailbox('gmail', address, [OFFER, ...NEWS, OFFER]);
  await ask('refresh', { scope: 'mail' });
  const conversation = async () =>
    (await control.mailbox('gmail', address)).filter(({ threadId }) => threadId === 'offer');
  const places = async () => (await conversation()).map((message) => [message.places, message.labels]);
  const before = await places();
  // Taken after the preparation, so the later comparison covers just the nine actions below: four
  // filings, four undos and one marking as read.
  const earlier = (await inputsOf('gmail_read_email')).length;
  expect(before).toEqual([
    [['inbox'], []],
    [['inbox'], []],
    [[], []],
    [['trash'], []],
  ]);

  for (const [action, target] of [
    [{ kind: 'archive' }, folderOf('archive')],
    [{ kind: 'trash' }, folderOf('trash')],
    [{ kind: 'move', folderId: folderOf('spam') }, folderOf('spam')],
    [{ kind: 'move', folderId: label }, label],
  ] as const) {
    await ask('applyThreadAction', act(action));
    expect((await places()).flat(2)).not.toContain('inbox');
    // A plain move to the inbox would bring all four messages there. As an undo, it must leave the
    // trashed and the archived one where they were before.
    await ask('applyThreadAction', act({ kind: 'move', folderId: inbox }, target, true));
    // The action stands on both sides so that a failure shows which one it was.
    expect([action, await places()]).toEqual([action, before]);
  }
  await ask('applyThreadAction', act({ kind: 'mark_read', read: true }));
  expect((await conversation()).filter(({ unread }) => unread)).toEqual([]);
  // It was read once, and again for what is in the trash.
  expect(await inputsOf('gmail_read_email')).toHaveLength(earlier + 2);

  // Where reading has to be asked for, filing still works.
  world.preferences.set('gmail_read_email', 'ask');
  const [news] = await list('inbox', { search: 'News 59' });
  await ask('applyThreadAction', { ...act({ kind: 'archive' }), threadIds: [news!.id] });
  expect(await list('inbox', { search: 'News 59' })).toEqual([]);
});

test('an Outlook conversation shows its old messages too, and is filed whole however long it is', async () => {
  const { ask, accountId, folderOf, control, address } = await mailbox(OUTLOOK);
  await control.mailbox('outlook', address, [OFFER, ...NEWS, { ...OFFER, text: 'Twelve!' }]);
  await ask('refresh', { scope: 'mail' });
  const { messages } = await ask('readThread', { accountId, threadId: 'offer' });
  expect(messages.map(({ text }) => text)).toEqual([OFFER.text, 'Twelve!']);

  // Sixty more join the two from above, which makes the 62 expected at the end.
  await control.mailbox(
    'outlook',
    address,
    Array.from({ length: 60 }, () => OFFER),
  );
  await ask('refresh', { scope: 'mail' });
  const request = { accountId, threadIds: ['offer'], folderId: folderOf('inbox') };
  await ask('applyThreadAction', { ...request, action: { kind: 'labels', add: ['Beans'], remove: [] } });
  await ask('applyThreadAction', { ...request, action: { kind: 'archive' } });
  // Demands label and archive together, so a message that either action missed lowers the count.
  const filed = (await control.mailbox('outlook', address)).filter(
    ({ places, labels }) => places.includes('archive') && labels.includes('Beans'),
  );
  expect(filed).toHaveLength(62);
});
