import { readFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { Connections } from '../../standins/connectors/connections.ts';
import { Mailbox } from '../../standins/connectors/mail/mailbox.ts';
import type { MailListPage } from '../contracts/mail/mail-records.ts';
import { MailSender } from './service/sending.ts';
import { MailCalendarStore } from './store/store.ts';
import { GATEWAY } from './testing/desk.ts';
import { ELIF, failOnce, mailbox, MINUTE, OFFER, PROVIDERS } from './testing/mailbox.ts';

// Each test in this block has to hold for both kinds of mailbox; where a provider differs, the
// test branches on `setup.provider`.
describe.for(PROVIDERS)('$provider', (setup) => {
  test('a mail of a nameless sender is read safely, with its picture and file, and stays readable offline', async () => {
    const { ask, accountId, receive, list, control, world } = await mailbox(setup);
    // Two files share a name and the picture lies between them, so the attachment ids '0' and '2'
    // below are positions in this list and not names.
    const files = [
      { name: 'terms.txt', mimeType: 'text/plain', base64: btoa('first') },
      { name: 'logo.png', mimeType: 'image/png', base64: btoa('png') },
      { name: 'terms.txt', mimeType: 'text/plain', base64: btoa('second') },
    ];
    const html = '<p onclick="x()">Hello<img src="cid:logo.png@1"></p>';
    const thread = await receive({
      subject: 'Offer',
      html,
      files,
      from: { name: ' ', address: 'a@b.example' },
    });
    const [message] = thread.messages;
    // The script attribute is gone, and the picture keeps its content id in `data-cid` without a
    // source, so showing the mail loads nothing until `inlineImages` supplies the data.
    expect(message?.html).toBe('<p>Hello<img data-cid="logo.png@1" hidden></p>');
    const key = { accountId, messageId: message!.id };
    expect(await ask('inlineImages', { ...key, contentIds: ['logo.png@1'] })).toEqual([
      { contentId: 'logo.png@1', dataUrl: `data:image/png;base64,${btoa('png')}` },
    ]);
    // The first download takes the name terms.txt. Without it the second file would not need the "
    // (2)" that is expected below.
    await ask('downloadAttachment', { ...key, attachmentId: '0' });
    const saved = await ask('downloadAttachment', { ...key, attachmentId: '2' });
    expect([path.basename(saved), readFileSync(saved, 'utf8')]).toEqual(['terms (2).txt', 'second']);

    // The list is taken while the backend still answers. After that every connection is closed and
    // an hour has passed, so equal results can come only from the stored copy.
    const before = await list('inbox');
    await control.fail({ path: '*', times: 1_000, action: { kind: 'close', when: 'before' } });
    world.aheadMs = 60 * MINUTE;
    expect(await list('inbox')).toEqual(before);
    expect(await ask('readThread', { accountId, threadId: thread.summary.id })).toEqual(thread);
  });

  test('a conversation goes to the trash and back, and is then there once, and no longer in the trash', async () => {
    const { ask, accountId, receive, list, fresh, folderOf, control, address } = await mailbox(setup);
    const threadId = (await receive({ subject: 'Offer', text: 'Hello' })).summary.id;
    const act = (action: object) => ask('applyThreadAction', { accountId, threadIds: [threadId], action });
    await act({ kind: 'trash' });
    expect((await list('inbox')).map(({ id }) => id)).not.toContain(threadId);
    expect((await fresh('trash')).map(({ id }) => id)).toContain(threadId);
    await act({ kind: 'move', folderId: folderOf('inbox') });
    await fresh('inbox');
    // A move that left the trashed copy in the conversation next to the moved one would give two
    // messages here.
    expect((await ask('readThread', { accountId, threadId })).messages).toHaveLength(1);
    await act({ kind: 'labels', add: ['Beans'], remove: [] });
    const stored = (await control.mailbox(setup.provider, address)).find(
      ({ subject }) => subject === 'Offer',
    );
    // `toMatchObject` compares arrays in full, so a leftover 'trash' or a second label would fail
    // this check.
    expect(stored).toMatchObject({ places: ['inbox'], labels: ['Beans'] });
  });

  test('an action reaches every message of a large selection', async () => {
    const { ask, accountId, control, address, folderOf } = await mailbox(setup);
    // The remainder of 21 spreads the mails over 21 conversations: 1,050 mails make 50 in each,
    // 210 make 10 in each. The selection is therefore small in conversations but large in
    // messages.
    const mails = Array.from({ length: setup.provider === 'gmail' ? 1_050 : 210 }, (_, index) => ({
      subject: `Batch ${index % 21}`,
      text: 'Hello',
      thread: `batch-${index % 21}`,
    }));
    await control.mailbox(setup.provider, address, mails);
    await ask('refresh', { scope: 'mail' });
    const seen = new Set<string>();
    const inbox = { accountId, folderId: folderOf('inbox'), filter: 'all', search: null };
    let cursor: string | null = null;
    // The cursor of one page asks for the next until it is null. The set keeps a conversation once
    // even if two pages list it, and the prefix passes over mail that was in the mailbox before.
    do {
      const page: MailListPage = await ask('listThreads', {
        ...inbox,
        cursor,
      });
      for (const { id, subject } of page.threads) if (subject.startsWith('Batch')) seen.add(id);
      cursor = page.nextCursor;
    } while (cursor !== null);
    const threadIds = [...seen];
    await ask('applyThreadAction', { accountId, threadIds, action: { kind: 'trash' } });
    const stored = await control.mailbox(setup.provider, address);
    // This counts messages, not conversations: an action that stopped after the first part of the
    // selection would leave fewer than `mails.length` in the trash.
    expect(stored.filter(({ places }) => places.includes('trash'))).toHaveLength(mails.length);
  });

  test('an unread answer stays unread in the inbox, whatever the other folders list of its conversation', async () => {
    const { ask, accountId, draft, receive, list, control, address, world } = await mailbox(setup);
    const { messages } = await receive(OFFER);
    await ask('send', draft({ mode: 'reply', sourceMessageId: messages[0]!.id, subject: 'Re: Offer' }));
    // The new mail joins the conversation after the member's answer, so the same conversation is
    // now read in the sent folder and unread in the inbox.
    await control.mailbox(setup.provider, address, [{ ...OFFER, text: 'Twelve!' }]);
    // The second round repeats the refresh after another three minutes, because a later refresh or
    // the listing of the sent mail could overwrite an inbox row that was right at first.
    for (let round = 0; round < 2; round += 1) {
      world.aheadMs += 3 * MINUTE;
      await ask('refresh', { scope: 'mail' });
      const [sent] = await list('sent');
      expect(sent).toMatchObject({ unread: false });
      // The row is found by the id of the sent one, which proves that both folders list the same
      // conversation and still differ in sender and unread state.
      expect((await list('inbox')).find(({ id }) => id === sent!.id)).toMatchObject({
        from: OFFER.from,
        unread: true,
        snippet: 'Twelve!',
      });
    }
    // The remaining step, marking the whole conversation as read, is checked for Gmail alone.
    if (setup.provider === 'outlook') return;
    const action = { kind: 'mark_read', read: true };
    await ask('applyThreadAction', { accountId, threadIds: [messages[0]!.threadId], action });
    expect((await list('inbox')).find(({ id }) => id === messages[0]!.threadId)?.unread).toBe(false);
  });

  test('a conversation needs a reply until the member has written one, and again after the next mail', async () => {
    const { ask, draft, receive, list, fresh, control, address } = await mailbox(setup);
    const { messages } = await receive(OFFER);
    // The filter is asked anew at each call, so the three results follow the conversation from
    // waiting to answered and back to waiting.
    const waits = async () =>
      (await fresh('inbox', { filter: 'needs_reply' })).some(({ subject }) => subject === OFFER.subject);
    expect(await waits()).toBe(true);
    await ask('send', draft({ mode: 'reply', sourceMessageId: messages[0]!.id, subject: 'Re: Offer' }));
    expect(await waits()).toBe(false);
    // The conversation must still be in the inbox; otherwise the false above could come from its
    // having left the folder and not from the answer.
    expect((await list('inbox')).map(({ subject }) => subject)).toContain(OFFER.subject);
    await control.mailbox(setup.provider, address, [OFFER]);
    await ask('refresh', { scope: 'mail' });
    expect(await waits()).toBe(true);
  });

  test('a conversation shows what the member has sent from another computer', async () => {
    const { ask, accountId, draft, receive, address, elsewhere } = await mailbox(setup);
    const { messages } = await receive(OFFER);
    const other = await elsewhere();
    await other.ask('readThread', { accountId, threadId: 'offer' });
    await other.ask('send', draft({ mode: 'reply', sourceMessageId: messages[0]!.id, subject: 'Re: Offer' }));
    await ask('refresh', { scope: 'mail' });
    const shown = (await ask('readThread', { accountId, threadId: 'offer' })).messages;
    // Messages come oldest first: the offer from the other side, then the answer that this
    // computer did not send itself.
    expect(shown.map(({ from }) => from.address)).toEqual([ELIF, address]);
  });

  test('a tool that is set to ask stops reading but not sending; a blocked one stops that too', async () => {
    const { ask, draft, list, world, arrived } = await mailbox(setup);
    // Preferences are held per tool, so reading and sending can be set apart from each other even
    // though both start at 'ask' here.
    world.preferences.set(setup.readTool, 'ask').set(setup.sendTool, 'ask');
    expect(await ask('availability', { scope: 'mail' })).toEqual({ kind: 'blocked', reason: 'tool_asks' });
    await expect(list('inbox')).rejects.toThrow('Reading this mailbox is blocked or set to ask.');
    await ask('send', draft({}));
    world.preferences.set(setup.sendTool, 'block');
    await expect(ask('send', draft({}))).rejects.toMatchObject({ code: 'blocked' });
    // One mail arrived out of two attempts: the one sent under 'ask' went through, the one under
    // 'block' did not.
    expect(await arrived('Cups')).toHaveLength(1);
  });
});

test('a page that was under way while the member archived does not bring the conversation back', async () => {
  const { ask, accountId, list, world, idle } = await mailbox(PROVIDERS[0]);
  const [first] = await list('inbox');
  world.aheadMs = 3 * MINUTE;
  world.answered = async () => {
    // The hook replaces itself before it archives. The archive action makes backend calls of its
    // own, which would otherwise enter the hook again and archive without end.
    world.answered = async () => undefined;
    await ask('applyThreadAction', { accountId, threadIds: [first!.id], action: { kind: 'archive' } });
  };
  // This call sets off the race: its page is answered with the conversation still in the inbox
  // while the archive runs. `idle` then lets the work in the background end before the list is
  // judged.
  await list('inbox');
  await idle();
  expect((await list('inbox')).map(({ id }) => id)).not.toContain(first!.id);
});

// The third value says whether the conversation is still listed in the folder it was filed from.
// Archiving takes it out of the inbox but leaves star, sent mail and label alone, while a move to
// another folder ends the listing in the folder it came from.
test.for([
  ['inbox', 'archive', false],
  ['starred', 'archive', true],
  ['sent', 'archive', true],
  ['label', 'archive', true],
  ['label', 'inbox', false],
  ['starred', 'spam', false],
  ['trash', 'inbox', false],
] as const)(
  'a Gmail conversation filed from %s in %s is then where Gmail has it',
  async ([from, into, stays]) => {
    const box = await mailbox(PROVIDERS[0]);
    const { ask, accountId, folderOf, list, fresh, control, address } = box;
    const { summary, messages } = await box.receive({ subject: 'Offer', text: 'Hello', thread: 'offer' });
    const threadIds = [summary.id];
    // Without a folder the spread adds nothing, so the request has no `folderId` key at all
    // instead of an undefined one.
    const act = (action: object, folderId?: string) =>
      ask('applyThreadAction', { accountId, threadIds, action, ...(folderId && { folderId }) });
    // An earlier message of it was deleted.
    await act({ kind: 'trash' });
    // The new mail gives the conversation a message outside the trash next to the deleted one, so
    // it can be listed in both places at once.
    await control.mailbox('gmail', address, [{ subject: 'Re: Offer', text: 'Ten bags?', thread: 'offer' }]);
    // The label action takes the name of a label, whereas the lists take a folder id, so the name
    // has to be looked up first.
    const { name } = (await ask('mailFolders', { accountId })).find(({ id }) => id === folderOf('label'))!;
    const answer = box.draft({ mode: 'reply', sourceMessageId: messages[0]!.id, subject: 'Re: Offer' });
    await ask('refresh', { scope: 'mail' });
    if (from === 'sent') await ask('send', answer);
    // Star and label are set in every case, so that one preparation serves all rows of the table.
    await act({ kind: 'star', starred: true });
    await act({ kind: 'labels', add: [name], remove: [] });
    const isListed = (threads: Awaited<ReturnType<typeof list>>) =>
      threads.some(({ id }) => id === summary.id);
    // The conversation must be listed before it is filed; a false afterwards would otherwise prove
    // nothing.
    expect(isListed(await fresh(from))).toBe(true);

    await act(
      into === 'archive' ? { kind: into } : { kind: 'move', folderId: folderOf(into) },
      folderOf(from),
    );
    // The first value is the list right after the action, the second the one after a fresh look at
    // the backend. Both must agree, or the row would vanish and return.
    expect([isListed(await list(from)), isListed(await fresh(from))]).toEqual([stays, stays]);
    // The message deleted at the start stays in the trash unless the conversation was filed from
    // there, in which case the move takes it along.
    expect(isListed(await fresh('trash'))).toBe(from !== 'trash');
  },
);

test('the copy can be read after a moment while the backend is silent', async () => {
  const { ask, receive, list, control, scheduler } = await mailbox(PROVIDERS[0]);
  const { summary } = await receive(OFFER);
  // Silence differs from a closed connection: no error arrives, so a time limit has to end the
  // wait before the copy is shown.
  await control.fail({ path: '*', times: 1_000, action: { kind: 'silence' } });
  // The promise is left pending on purpose. Awaiting it here would hang, since the 3,000 ms limit
  // runs out only when the next line makes it.
  const shown = list('inbox');
  await scheduler.expire(3_000);
  expect((await shown).map(({ subject }) => subject)).toContain('Offer');
  const thread = await ask('readThread', { accountId: summary.accountId, threadId: summary.id });
  expect(thread.messages).toHaveLength(1);
});

test('an action that fails half-way leaves no conversation in a list that it has left', async () => {
  const { ask, accountId, receive, fresh, world } = await mailbox(PROVIDERS[1]);
  const threadIds: string[] = [];
  for (const subject of ['One', 'Two'])
    threadIds.push((await receive({ subject, text: 'Hello' })).summary.id);
  let moved = 0;
  world.answered = async (tool) => {
    // The count rises only for the move tool, because `&&` skips the increment for other calls.
    // The first conversation is moved normally and the error strikes at the second.
    if (tool === 'outlook_mail_move_message' && ++moved === 2) throw new Error('The answer was lost.');
  };
  await expect(ask('applyThreadAction', { accountId, threadIds, action: { kind: 'trash' } })).rejects.toThrow(
    'The answer was lost.',
  );
  const left = (await fresh('inbox')).map(({ id }) => id);
  // Neither conversation may be left in the inbox, not even the second, whose move was reported as
  // failed.
  expect(threadIds.filter((id) => left.includes(id))).toEqual([]);
});

test('what arrives of a mailbox after the member has taken it away is not kept', async () => {
  const { ask, list, world, idle, control } = await mailbox(PROVIDERS[0]);
  await list('inbox');
  world.answered = async (tool) => {
    if (tool !== 'gmail_search_emails') return;
    // The hook is switched off before the tool is blocked, so it acts on one search. Asking for
    // the accounts inside it makes the removal take place while the page is still on its way.
    world.answered = async () => undefined;
    world.preferences.set(tool, 'block');
    expect(await ask('mailAccounts')).toEqual([]);
  };
  // The refresh may fail or succeed once its mailbox is gone; the test cares only about what is
  // left afterwards.
  await ask('refresh', { scope: 'mail' }).catch(() => undefined);
  await idle();
  world.preferences.clear();
  expect(await ask('availability', { scope: 'mail' })).toEqual({ kind: 'ready' });
  // With the tool allowed again and the backend cut off, the inbox could be shown only from a kept
  // copy. The rejection proves that there is none.
  await control.fail({ path: '*', times: 1_000, action: { kind: 'close', when: 'before' } });
  await expect(list('inbox')).rejects.toThrow(/./);
});

test.each([
  ['goes out after the same member has signed in anew', 'mara@northfold.example', 1],
  ['does not go out once somebody else has signed in', 'priya@northfold.example', 0],
])('at a connector that names no account, a scheduled mail %s', async (_, login, count) => {
  // The real methods are taken before the spies are set. Read afterwards, they would be the mocks,
  // which would then call themselves.
  const state = Reflect.get(Connections.prototype, 'state');
  const connect = Reflect.get(Connections.prototype, 'connect');
  const unnamed = vi.spyOn(Connections.prototype, 'state').mockImplementation(function (
    this: Connections,
    ...input
  ) {
    return { ...state.apply(this, input), accountLabel: null };
  });
  onTestFinished(() => unnamed.mockRestore());
  const box = await mailbox(PROVIDERS[0]);
  const { ask, draft, now, control, organizationId, address, arrived, notices } = box;
  await ask('send', draft({ subject: 'Plates' }));
  await ask('refresh', { scope: 'mail' });
  await ask('send', draft({ sendAt: new Date(now() + 60 * MINUTE).toISOString() }));
  // The connection is made again under the login of the table row, while the request below still
  // names the same member.
  const again = vi.spyOn(Connections.prototype, 'connect').mockImplementation(function (
    this: Connections,
    member,
    connector,
  ) {
    return connect.call(this, member, connector, login);
  });
  onTestFinished(() => again.mockRestore());
  const connector = 'google-gmail';
  await control.change({ change: 'connect_connector', organizationId, email: address, connector });
  // The mail is due after 60 minutes and the time is put at 61, so it is already due when the
  // timer is made to expire.
  box.world.aheadMs = 61 * MINUTE;
  await box.scheduler.expire(15 * MINUTE);
  await box.idle();
  // The mail either arrives once without a notice, or does not arrive and the member is told why;
  // silence in the second case would fail too.
  expect([(await arrived('Cups')).length, notices]).toEqual([
    count,
    count === 1 ? [] : [{ subject: 'Cups', reason: 'not_connected' }],
  ]);
});

test('a connector that is connected again under another address sends and shows nothing of the former one', async () => {
  const {
    ask,
    draft,
    list,
    now,
    world,
    scheduler,
    idle,
    notices,
    control,
    organizationId,
    address,
    arrived,
  } = await mailbox(PROVIDERS[0]);
  await control.mailbox('gmail', address, [{ subject: 'Of the former', text: 'Hello' }]);
  await ask('refresh', { scope: 'mail' });
  // The mail is scheduled while the former address is still connected, so it belongs to that
  // address when the other one takes its place.
  await ask('send', draft({ sendAt: new Date(now() + 60 * MINUTE).toISOString() }));
  const connect = Reflect.get(Connections.prototype, 'connect');
  const spy = vi.spyOn(Connections.prototype, 'connect').mockImplementation(function (
    this: Connections,
    member,
    connector,
  ) {
    return connect.call(this, member, connector, 'priya@northfold.example');
  });
  onTestFinished(() => spy.mockRestore());
  await control.change({
    change: 'connect_connector',
    organizationId,
    email: address,
    connector: 'google-gmail',
  });
  // The change of address shows up only some time after the connector was changed, so the test
  // asks repeatedly for up to 20 seconds before it looks at the list.
  await expect
    .poll(async () => (await ask('mailAccounts'))[0]?.address, { timeout: 20_000 })
    .toBe('priya@northfold.example');
  expect((await list('inbox')).map(({ subject }) => subject)).not.toContain('Of the former');
  world.aheadMs = 61 * MINUTE;
  await scheduler.expire(15 * MINUTE);
  await idle();
  expect([await arrived('Cups'), notices]).toEqual([[], [{ subject: 'Cups', reason: 'not_connected' }]]);
});

test('an Outlook conversation that was filed at another computer opens, and shows each message once', async () => {
  const { ask, accountId, receive, list, control, address, elsewhere } = await mailbox(PROVIDERS[1]);
  await receive(OFFER);
  await control.mailbox('outlook', address, [{ ...OFFER, text: 'Twelve!' }]);
  await ask('refresh', { scope: 'mail' });
  const other = await elsewhere();
  await other.ask('applyThreadAction', { accountId, threadIds: ['offer'], action: { kind: 'archive' } });
  const texts = async () =>
    (await ask('readThread', { accountId, threadId: 'offer' })).messages.map(({ text }) => text);
  // Until the archive is listed here, the conversation opens with the first mail alone. Listing
  // the archive brings in the second, and neither may then appear twice.
  expect(await texts()).toEqual([OFFER.text]);
  await list('archive');
  expect(await texts()).toEqual([OFFER.text, 'Twelve!']);
});

test('a Gmail invitation is one also when it is opened again', async () => {
  const { ask, accountId, receive } = await mailbox(PROVIDERS[0]);
  const files = [{ name: 'invite.ics', mimeType: 'text/calendar', base64: '' }];
  const { summary } = await receive({ subject: 'Tasting', text: 'Hello', files });
  await ask('refresh', { scope: 'mail' });
  expect((await ask('readThread', { accountId, threadId: summary.id })).summary.invitation).toEqual(
    summary.invitation,
  );
  // Two missing invitations would be equal as well, so the comparison above counts only together
  // with this check.
  expect(summary.invitation).not.toBeNull();
});

test('a deleted Outlook mail stays deleted when the next one of its conversation is filed', async () => {
  const { ask, accountId, receive, control, address } = await mailbox(PROVIDERS[1]);
  await receive(OFFER);
  const apply = (kind: string) =>
    ask('applyThreadAction', { accountId, threadIds: ['offer'], action: { kind } });
  await apply('trash');
  await control.mailbox('outlook', address, [{ ...OFFER, text: 'Twelve!' }]);
  await ask('refresh', { scope: 'mail' });
  const { messages } = await ask('readThread', { accountId, threadId: 'offer' });
  expect(messages.map(({ text }) => text)).toEqual(['Twelve!']);
  await apply('archive');
  const newestFirst = (await control.mailbox('outlook', address)).filter(
    ({ threadId }) => threadId === 'offer',
  );
  // The later mail went to the archive and the earlier one kept its place in the trash, although
  // the action named the whole conversation.
  expect(newestFirst.map(({ places }) => places)).toEqual([['archive'], ['trash']]);
});

test('what is filed from the Outlook inbox leaves answers among the sent mail and deleted mail in the trash', async () => {
  const { ask, accountId, draft, receive, fresh, folderOf, control, address } = await mailbox(PROVIDERS[1]);
  const sourceMessageId = (await receive(OFFER)).messages[0]!.id;
  await ask('send', draft({ mode: 'reply', sourceMessageId, subject: 'Re: Offer' }));
  const file = async (kind: string) => {
    await ask('refresh', { scope: 'mail' });
    // The request names the inbox as the folder it files from; that is what limits the action to
    // the part of the conversation lying there.
    const request = { accountId, folderId: folderOf('inbox'), threadIds: ['offer'], action: { kind } };
    await ask('applyThreadAction', request);
  };
  await file('trash');
  await fresh('trash');
  await control.mailbox('outlook', address, [{ ...OFFER, text: 'Twelve!' }]);
  await file('archive');
  const conversation = (await control.mailbox('outlook', address)).filter(
    ({ threadId }) => threadId === 'offer',
  );
  // One place for each of three messages: the second offer archived, the answer still sent, the
  // first offer still in the trash. Sorting makes the order of the messages irrelevant.
  expect(conversation.flatMap(({ places }) => places).toSorted()).toEqual(['archive', 'sent', 'trash']);
});

test('a Gmail draft that was sent from another computer is no longer in its conversation', async () => {
  const { ask, accountId, draft, receive, elsewhere } = await mailbox(PROVIDERS[0]);
  const answer = {
    mode: 'reply',
    sourceMessageId: (await receive(OFFER)).messages[0]!.id,
    subject: 'Re: Offer',
  };
  const other = await elsewhere();
  await other.ask('readThread', { accountId, threadId: 'offer' });
  await other.ask('saveDraft', draft({ ...answer, html: 'I think' }));
  // Listing the drafts makes the draft saved at the other computer known here, so there is
  // something that must later disappear.
  await ask('listThreads', { accountId, folderId: 'DRAFT', filter: 'all', search: null, cursor: null });
  const shown = async () =>
    (await ask('readThread', { accountId, threadId: 'offer' })).messages.map(
      ({ text }) => text.split('\n')[0],
    );
  expect(await shown()).toEqual([OFFER.text, 'I think']);
  const all = Reflect.get(Mailbox.prototype, 'messages');
  const spy = vi.spyOn(Mailbox.prototype, 'messages').mockImplementation(function (this: Mailbox) {
    return all.call(this).filter(({ places }) => !places.includes('drafts'));
  });
  onTestFinished(() => spy.mockRestore());
  await other.ask('send', draft({ ...answer, html: 'I think so' }));
  await ask('refresh', { scope: 'mail' });
  expect(await shown()).toEqual([OFFER.text, 'I think so']);
});

// The place is a function because the id of the draft is known only once the draft was saved and
// read; the second row ignores it.
test.each([
  ['once its answer is sent', (draftId: string) => ({ draftId })],
  ['from the drafts', () => ({ folderId: 'DRAFT' })],
])('only the draft of a conversation is discarded %s', async (_case, place) => {
  const { ask, accountId, draft, receive, fresh } = await mailbox(PROVIDERS[0]);
  const answer = { mode: 'reply', sourceMessageId: (await receive(OFFER)).messages[0]!.id };
  const shown = async () =>
    (await ask('readThread', { accountId, threadId: 'offer' })).messages.map((message) => [
      message.text.split('\n')[0],
      message.draft,
    ]);
  await ask('saveDraft', draft({ ...answer, html: 'I think' }));
  await fresh('drafts');
  expect(await shown()).toEqual([
    [OFFER.text, undefined],
    ['I think', true],
  ]);
  // For a draft the list shows the person it is written to, not the member who writes it.
  expect((await fresh('drafts'))[0]?.from.address).toBe(ELIF);
  // The id is read while the draft is still the second message, since the answer sent next takes
  // that position.
  const written = (await ask('readThread', { accountId, threadId: 'offer' })).messages[1]!;
  await ask('send', draft({ ...answer, html: 'I think so' }));
  const action = { kind: 'trash' };
  await ask('applyThreadAction', { accountId, threadIds: ['offer'], ...place(written.id), action });
  // The action names the whole conversation, yet the offer and the sent answer must both survive
  // it.
  expect(await shown()).toEqual([
    [OFFER.text, undefined],
    ['I think so', undefined],
  ]);
  expect(await fresh('drafts')).not.toContainEqual(expect.objectContaining({ id: 'offer' }));
  expect(await fresh('inbox')).toContainEqual(expect.objectContaining({ id: 'offer' }));
});

test.each(PROVIDERS)('chosen $provider drafts are discarded but for those that are gone', async (setup) => {
  const { ask, accountId, draft, fresh, folderOf, control, elsewhere } = await mailbox(setup);
  const tool = setup.provider === 'gmail' ? 'gmail_read_email' : setup.readTool;
  const before = await fresh('drafts');
  for (const subject of ['Cups', 'Beans', 'Spoons']) await ask('saveDraft', draft({ subject }));
  // The three new drafts are expected ahead of those already there, so the first three rows are
  // the ones just saved.
  const threadIds = (await fresh('drafts')).slice(0, 3).map(({ id }) => id);
  const discard = (ids: readonly string[]) => ({
    accountId,
    folderId: folderOf('drafts'),
    threadIds: ids,
    action: { kind: 'trash' },
  });
  // Another computer discards the first draft, so this one asks below for a draft that is gone
  // together with one that still exists.
  await (await elsewhere()).ask('applyThreadAction', discard(threadIds.slice(0, 1)));
  const refuse = (text: string, times = 1) =>
    control.fail({ path: GATEWAY, tool, times, action: { kind: 'refuse', text } });
  // It was deleted for good.
  if (setup.provider === 'gmail') await refuse('Requested entity was not found. (404 notFound)');
  await ask('applyThreadAction', discard(threadIds.slice(0, 2)));
  // The missing draft did not stop the second from being discarded, and the third and the older
  // ones are untouched.
  expect((await fresh('drafts')).map(({ id }) => id)).toEqual([threadIds[2], ...before.map(({ id }) => id)]);
  // When none of the chosen drafts is left, the call fails instead of reporting a success that did
  // nothing.
  await expect(ask('applyThreadAction', discard(threadIds.slice(0, 2)))).rejects.toThrow(
    'no longer available',
  );

  // A refusal for another reason must not count as a draft that is gone. It is repeated nine times
  // so that a further attempt meets it as well.
  await refuse('Too many requests.', 9);
  await expect(ask('applyThreadAction', discard(threadIds.slice(2)))).rejects.toThrow('Too many requests.');
});

test('the Outlook search cannot leave its clause', async () => {
  const { list, receive } = await mailbox(PROVIDERS[1]);
  await receive({ subject: "Mara's cups", text: 'Hello' });
  // The apostrophe would end a quoted clause early if it were passed on as it is; here it has to
  // be matched as part of the text.
  expect((await list('inbox', { search: "ra's" })).map(({ subject }) => subject)).toEqual(["Mara's cups"]);
});

/**
 * Puts `count` mails with numbered texts into one conversation and returns a `read` that asks for
 * it anew at each call, so a test can watch it grow. The conversation must be on the first inbox
 * page, or the lookup of its id fails.
 */
async function longConversation(setup: (typeof PROVIDERS)[number], count: number) {
  const box = await mailbox(setup);
  const texts = Array.from({ length: count }, (_, index) => `Number ${index}`);
  const mails = texts.map((text) => ({ subject: 'Long', text, thread: 'long' }));
  await box.control.mailbox(setup.provider, box.address, mails);
  await box.ask('refresh', { scope: 'mail' });
  const threadId = (await box.list('inbox')).find(({ subject }) => subject === 'Long')!.id;
  const read = async () =>
    (await box.ask('readThread', { accountId: box.accountId, threadId })).messages.map(({ text }) => text);
  return { ...box, texts, read };
}

test('a long conversation shows its newest 100 messages', async () => {
  const { read } = await longConversation(PROVIDERS[0], 101);
  expect(await read()).toHaveLength(100);
});

test('a long Outlook conversation opens with its newest messages, and the others follow', async () => {
  const { read, texts, idle, changes } = await longConversation(PROVIDERS[1], 25);
  // The array is emptied in place, because the mailbox helper goes on adding to the same one; only
  // changes from the reading onwards are then counted.
  changes.length = 0;
  expect(await read()).toHaveLength(10);
  await idle();
  expect(changes.length).toBeGreaterThan(0);
  // The first reading gave 10 of the 25 messages and the rest came in the background. Both sides
  // are sorted as text, so only completeness is checked and not order.
  expect((await read()).toSorted()).toEqual(texts.toSorted());
});

test('the sent mail names whom it went to', async () => {
  for (const setup of PROVIDERS) {
    const { ask, draft, fresh, accountId, list } = await mailbox(setup);
    await ask('send', draft({}));
    const [sent] = await fresh('sent');
    await ask('readThread', { accountId, threadId: sent!.id });
    // Opening the conversation reads a message whose sender is the member; the row in the sent
    // mail must still show the recipient after that.
    expect((await list('sent'))[0]?.from.address).toBe(ELIF);
    expect((await fresh('archive')).map(({ id }) => id)).not.toContain(sent!.id);
  }
});

test('a service that cannot start closes its store, and the next call starts another', async () => {
  const { host, world, ask } = await mailbox(PROVIDERS[0]);
  const close = vi.spyOn(MailCalendarStore.prototype, 'close');
  onTestFinished(() => close.mockRestore());
  // Signing out and reporting the change ends the running service, which accounts for the first of
  // the two closes; the failed start accounts for the second.
  world.isSignedIn = false;
  host.scopeChanged();
  world.isSignedIn = true;
  // The start fails a single time, so the call after it can build a working service and find the
  // account again.
  const failure = failOnce(MailSender.prototype, 'start');
  await expect(host.service()).rejects.toBe(failure);
  expect(close).toHaveBeenCalledTimes(2);
  expect(await ask('mailAccounts')).toHaveLength(1);
});
