/*
 * Sends mail through the whole service against simulated mailboxes, and checks what arrives, what
 * stays queued and what the member is told. mailbox() sets up one desk for a provider; requests go
 * in through ask, and arrived shows what was delivered. Time is not waited for: a test moves the
 * clock with world.aheadMs, lets the timer of a given delay run out with scheduler.expire, and
 * then awaits idle before it looks. Failures have to be armed with control.fail before the step
 * that should meet them. The first half is about sending at once and about answers whose source
 * has moved, the last group about the outbox.
 */
import { existsSync, truncateSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { SEND_OUTCOME_UNKNOWN } from '../contracts/mail/failures.ts';
import { SqliteConnection } from '../local-data/sqlite.ts';
import { testFolder } from '../support/testing/folder.ts';
import { MailLists } from './service/mail-lists.ts';
import { OutboxStore } from './store/outbox.ts';
import { GATEWAY } from './testing/desk.ts';
import { ELIF, failOnce, mailbox, MINUTE, OFFER, PROVIDERS, to } from './testing/mailbox.ts';

describe.for(PROVIDERS)('$provider', (setup) => {
  test('Bcc recipients stay hidden also when there is nobody else', async () => {
    const { ask, draft, arrived, address } = await mailbox(setup);
    await ask('send', draft({ to: [], bcc: to(ELIF, 'priya@northfold.example') }));
    // With hidden recipients alone, the To field holds the member's own address, and the delivered
    // copy names none of the others.
    expect(await arrived('Cups')).toMatchObject([{ to: [{ address }], cc: [], bcc: [] }]);
    await expect(ask('send', draft({ to: [] }))).rejects.toThrow('Add at least one recipient.');
  });

  test('a reply quotes its source once, and keeps an edited subject', async () => {
    const { ask, draft, receive, arrived } = await mailbox(setup);
    const source = (
      await receive({ subject: 'Offer', html: '<p>Ten bags</p>', from: { name: 'Elif', address: ELIF } })
    ).messages[0]!;
    // The first subject is the one a reply gets by itself, the second one was edited. Both answer
    // the same message.
    for (const subject of ['Re: Offer', 'A new offer'])
      await ask('send', draft({ mode: 'reply', sourceMessageId: source.id, subject }));
    const [edited] = await arrived('A new offer');
    // Anchored at the start: the new text comes first, then the line that says who wrote when,
    // then the quoted source.
    expect(edited?.html).toMatch(
      /^<p>Ready\?<\/p><br><br><p>.* UTC, Elif &lt;elif@northfold.example&gt;:<\/p><blockquote .*><p>Ten bags<\/p>/,
    );
    // A reply made by Outlook's own tool arrives with RE:, one sent as an ordinary mail keeps Re:.
    // Adding both up shows that exactly one was delivered, whichever way it went.
    expect([...(await arrived('Re: Offer')), ...(await arrived('RE: Offer'))]).toHaveLength(1);
  });

  test('an answer goes where the sender has asked for it, and nowhere else', async () => {
    const { ask, draft, receive, arrived } = await mailbox(setup);
    const from = { name: 'Forms', address: 'noreply@forms.example' };
    const { messages } = await receive({ subject: 'Quote', text: 'Ten bags?', from, replyTo: to(ELIF) });
    const [source] = messages;
    expect(source).toMatchObject({ from, replyTo: [{ address: ELIF }] });
    // The source asks for answers at another address than its sender's, but the member has put the
    // sender in the To field, and that choice counts.
    const answer = { mode: 'reply', sourceMessageId: source!.id, subject: 'Re: Quote' };
    // Outlook's own reply would go to Elif here too.
    await ask('send', draft({ ...answer, to: [from] }));
    expect([...(await arrived('Re: Quote')), ...(await arrived('RE: Quote'))]).toEqual([]);
  });

  test('a reply that was sent shows in its conversation', async () => {
    const { ask, accountId, draft, receive, fresh, address } = await mailbox(setup);
    const from = { name: 'Elif', address: ELIF };
    const { summary, messages } = await receive({ subject: 'Offer', text: 'Ten bags?', from });
    await ask('send', draft({ mode: 'reply', sourceMessageId: messages[0]!.id, subject: 'Re: Offer' }));
    await fresh('inbox');
    const shown = (await ask('readThread', { accountId, threadId: summary.id })).messages;
    // Oldest first: the letter received, then the member's own answer from the mailbox's address.
    expect(shown.map((message) => message.from.address)).toEqual([ELIF, address]);
  });
});

test('an answer that is saved as a draft shows in its Gmail conversation at once, and so does its next version', async () => {
  const { ask, accountId, draft, receive } = await mailbox(PROVIDERS[0]);
  const answer = { mode: 'reply', sourceMessageId: (await receive(OFFER)).messages[0]!.id };
  // Reads the conversation anew at each call, so it shows what the last save or action has left.
  const drafts = async () =>
    (await ask('readThread', { accountId, threadId: 'offer' })).messages.filter((message) => message.draft);
  await ask('saveDraft', draft({ ...answer, html: 'I think' }));
  const [first] = await drafts();
  expect(first?.text).toMatch(/^I think\n/);
  await ask('saveDraft', draft({ ...answer, html: 'I think so' }));
  // With a draftId, trash discards that one message and leaves the rest of the conversation alone.
  // The version saved afterwards has to survive it.
  await ask('applyThreadAction', {
    accountId,
    threadIds: ['offer'],
    draftId: first!.id,
    action: { kind: 'trash' },
  });
  // The quoted source follows the member's words, so only the first line is compared.
  expect((await drafts()).map(({ text }) => text.split('\n')[0])).toEqual(['I think so']);
});

test('a scheduled answer stays in its Outlook conversation when that is filed meanwhile', async () => {
  const { ask, accountId, draft, receive, now, world, scheduler, idle, arrived, control, address } =
    await mailbox(PROVIDERS[1]);
  const sourceMessageId = (await receive(OFFER)).messages[0]!.id;
  const sendAt = new Date(now() + 60 * MINUTE).toISOString();
  await ask('send', draft({ mode: 'reply', sourceMessageId, subject: 'Re: Offer', sendAt }));
  // Archiving in Outlook can give a message a new id. The action passes it on to the outbox,
  // without which the queued answer would look for its source under the old one.
  await ask('applyThreadAction', { accountId, threadIds: ['offer'], action: { kind: 'archive' } });
  // The mail is due after 60 minutes, so at 61 it is one minute late.
  world.aheadMs = 61 * MINUTE;
  await scheduler.expire(15 * MINUTE);
  await idle();
  // The prefix RE: shows that Outlook's own reply was used, which keeps the answer in its
  // conversation, as the thread id of the sent copy confirms below.
  expect(await arrived('RE: Offer')).toMatchObject([{ html: expect.stringContaining(OFFER.text) }]);
  const sent = (await control.mailbox('outlook', address)).find(({ places }) => places.includes('sent'));
  expect(sent?.threadId).toBe('offer');
});

test('an answer goes out although its Outlook conversation was filed at another computer', async () => {
  const { ask, accountId, draft, receive, elsewhere, arrived } = await mailbox(PROVIDERS[1]);
  const sourceMessageId = (await receive(OFFER)).messages[0]!.id;
  // A second desk on the same mailbox. What it files is not noted in the first one's store, which
  // goes on using the old message id.
  const other = await elsewhere();
  await other.ask('applyThreadAction', { accountId, threadIds: ['offer'], action: { kind: 'archive' } });
  await ask('send', draft({ mode: 'reply', sourceMessageId, subject: 'Re: Offer' }));
  // The subject arrives as written, with Re: and not the RE: of Outlook's reply tool, and the
  // source is quoted all the same.
  expect(await arrived('Re: Offer')).toMatchObject([{ html: expect.stringContaining(OFFER.text) }]);
});

test('a scheduled answer waits for the network though its first try was refused', async () => {
  const { ask, accountId, draft, receive, now, world, scheduler, idle, elsewhere, control, notices, list } =
    await mailbox(PROVIDERS[1]);
  const sourceMessageId = (await receive(OFFER)).messages[0]!.id;
  const sendAt = new Date(now() + 60 * MINUTE).toISOString();
  await ask('send', draft({ mode: 'reply', sourceMessageId, subject: 'Re: Offer', sendAt }));
  const other = await elsewhere();
  await other.ask('applyThreadAction', { accountId, threadIds: ['offer'], action: { kind: 'archive' } });
  // The source was filed elsewhere, so the reply tool refuses. As soon as it has answered, the
  // next request is set to lose its connection before it takes effect. Nothing can have gone out
  // then, so the mail must stay scheduled, without a notice.
  world.answered = async (tool) =>
    tool === 'outlook_mail_reply_message' &&
    control.fail({ path: GATEWAY, action: { kind: 'close', when: 'before' } });
  world.aheadMs = 61 * MINUTE;
  await scheduler.expire(15 * MINUTE);
  await idle();
  expect([(await list('scheduled'))[0]?.scheduled?.state, notices]).toEqual(['scheduled', []]);
});

test('a send whose answer is lost says that it may have gone out', async () => {
  const { ask, draft, control, arrived } = await mailbox(PROVIDERS[0]);
  // Closing after the request means that the mail was sent and just the answer got lost. The error
  // must therefore not claim that sending failed.
  await control.fail({ path: GATEWAY, tool: 'gmail_send_email', action: { kind: 'close', when: 'after' } });
  await expect(ask('send', draft({}))).rejects.toThrow(SEND_OUTCOME_UNKNOWN);
  expect(await arrived('Cups')).toHaveLength(1);
});

test('more scheduled mails than a page holds can still be listed', async () => {
  const { ask, draft, list, now } = await mailbox(PROVIDERS[0]);
  const sendAt = new Date(now() + 60 * MINUTE).toISOString();
  // One more than the 100 that a listing returns.
  for (let count = 0; count < 101; count += 1) await ask('send', draft({ sendAt }));
  expect(await list('scheduled')).toHaveLength(100);
});

test('a mail that went out is not reported as failed because the copy could not be updated', async () => {
  const { ask, draft, arrived, backgroundErrors } = await mailbox(PROVIDERS[0]);
  // Makes the step that announces changed lists throw once, after the mail has gone out. The
  // member gets a normal answer, and the error ends up among the background errors.
  const diskFull = failOnce(MailLists.prototype, 'changed');
  expect(await ask('send', draft({}))).toEqual({ queuedId: null });
  expect([(await arrived('Cups')).length, backgroundErrors]).toEqual([1, [diskFull]]);
});

test('a forward takes the original’s files along, whose copies go once it is sent', async () => {
  for (const setup of PROVIDERS) {
    const { ask, accountId, draft, list, control, address } = await mailbox(setup);
    const threadId = (await list('inbox')).find(({ subject }) => subject.includes('price list'))!.id;
    const { messages } = await ask('readThread', { accountId, threadId });
    const source = messages.find(({ attachments }) => attachments.length > 0)!;
    // Puts copies of the source's files on disk, which the forward then attaches by path.
    const { paths, missing } = await ask('copyAttachments', { accountId, messageId: source.id });
    expect([paths.map((file) => path.basename(file)), missing]).toEqual([
      source.attachments.map(({ name }) => name),
      [],
    ]);
    const forward = draft({
      mode: 'forward',
      sourceMessageId: source.id,
      subject: 'Fwd: Prices',
      to: to(address),
      attachmentPaths: paths,
    });
    await ask('send', forward);
    // The forward goes to the member's own address, so it lies among the sent mail too. The check
    // on the inbox picks the copy that was delivered.
    const arrived = (await control.mailbox(setup.provider, address)).find(
      ({ subject, places }) => subject === 'Fwd: Prices' && places.includes('inbox'),
    );
    expect(arrived?.attachments.map(({ name }) => name)).toEqual(source.attachments.map(({ name }) => name));
    // The copies may be removed a moment after the send has answered, hence the polling.
    await expect.poll(() => paths.some((file) => existsSync(file))).toBe(false);
  }
});

test('an attachment that cannot be sent is named, also when the mail is only scheduled', async () => {
  const { ask, draft, arrived, list, now } = await mailbox(PROVIDERS[0]);
  const film = path.join(testFolder({ 'film.mp4': '' }), 'film.mp4');
  // Stretches the empty file to 60 times 1,048,576 bytes without writing any content, which the
  // message gives as 60.0 MB.
  truncateSync(film, 60 * 2 ** 20);
  // Null sends at once, the other value schedules. Both have to fail while the member is still
  // there to choose another file.
  for (const sendAt of [null, new Date(now() + 60 * MINUTE).toISOString()]) {
    for (const [file, message] of [
      ['/nowhere/terms.pdf', '“terms.pdf” is not there any more.'],
      [film, expect.stringMatching(/^“film.mp4” is 60.0 MB, and a mail takes files up to \d+.0 MB.$/)],
    ]) {
      const letter = draft({ sendAt, attachmentPaths: [file] });
      await expect(ask('send', letter)).rejects.toMatchObject({ code: 'invalid_request', message });
    }
  }
  expect([await arrived('Cups'), await list('scheduled')]).toEqual([[], []]);
});

test('where answers go is also learned for mail that an earlier version has read', async () => {
  const run = vi.spyOn(SqliteConnection.prototype, 'run');
  const { ask, accountId, host, idle, receive, world } = await mailbox(PROVIDERS[0]);
  const address = 'sales@northfold.example';
  const [source] = (await receive({ ...OFFER, replyTo: to(address) })).messages;
  const isOfMail = ([sql]: readonly unknown[]) => String(sql).includes('INTO messages');
  // The spy recorded on which object each statement ran, so the call that stored a message leads
  // to the database connection in use.
  const store = run.mock.contexts[run.mock.calls.findIndex(isOfMail)] as SqliteConnection;
  run.mockRestore();
  await idle();
  // Leaves the rows as if replyTo had never been stored, and forgets the later migrations so that
  // they run again when the store is next opened.
  store.run("UPDATE messages SET message_json = json_remove(message_json, '$.replyTo')");
  store.run('DELETE FROM mail_calendar_schema_migrations WHERE version > 4');
  // Signing out and in again makes the service start afresh on the altered data. Reading the
  // conversation must then bring the missing addresses back.
  world.isSignedIn = false;
  host.scopeChanged();
  world.isSignedIn = true;
  const { messages } = await ask('readThread', { accountId, threadId: source!.threadId });
  expect(messages[0]?.replyTo).toMatchObject([{ address }]);
});

describe('a scheduled mail', () => {
  async function scheduled() {
    const box = await mailbox(PROVIDERS[0]);
    const { queuedId } = await box.ask(
      'send',
      box.draft({ sendAt: new Date(box.now() + 60 * MINUTE).toISOString() }),
    );
    /** Lets the outbox's timer run out at the mail's time. */
    const dispatch = async (delay: number) => {
      box.world.aheadMs = 61 * MINUTE;
      await box.scheduler.expire(delay);
      await box.idle();
    };
    // Gives the reason for a mail that has failed, and the plain state for one that still waits.
    const states = async () =>
      (await box.list('scheduled')).map(({ scheduled: one }) => one?.failure ?? one?.state);
    return { ...box, queuedId, dispatch, states };
  }

  test('waits for its time, and can be read and cancelled until then', async () => {
    const { ask, accountId, queuedId, scheduler, idle, arrived, states } = await scheduled();
    // The outbox's timer runs for 15 minutes although the mail is 60 away. The clock has not moved
    // here, so when it runs out nothing may be sent.
    await scheduler.expire(15 * MINUTE);
    await idle();
    expect((await ask('readThread', { accountId, threadId: queuedId })).messages).toMatchObject([
      { text: 'Ready?', to: to(ELIF) },
    ]);
    await ask('cancelScheduled', { queuedId });
    // Once the mail is cancelled, the outbox's 15-minute timer is gone and just an unrelated one
    // of five minutes remains.
    expect([await states(), await arrived('Cups'), scheduler.delays]).toEqual([[], [], [5 * MINUTE]]);
  });

  test('goes out as soon as the computer wakes, once its network is back', async () => {
    const { host, world, control, dispatch, states, arrived, notices } = await scheduled();
    const path = GATEWAY.replace('*', 'mcp/google-gmail');
    // The connection breaks before the request is handled, so trying again cannot send the mail
    // twice.
    await control.fail({ path, action: { kind: 'close', when: 'before' } });
    world.aheadMs = 61 * MINUTE;
    host.wake();
    // Waking sets a timer that is due at once. The first try meets the broken connection, and the
    // next follows a minute later.
    await dispatch(0);
    expect(await states()).toEqual(['scheduled']);
    await dispatch(MINUTE);
    expect([await states(), (await arrived('Cups')).length, notices]).toEqual([[], 1, []]);
  });

  test('waits for a member who was signed out at its minute', async () => {
    const { host, world, scheduler, dispatch, arrived, notices } = await scheduled();
    // Taken while the member is still signed in, so that its work can be awaited after the
    // sign-out.
    const service = await host.service();
    world.aheadMs = 61 * MINUTE;
    world.isSignedIn = false;
    await scheduler.expire(15 * MINUTE);
    await service.idle();
    host.scopeChanged();
    expect(await arrived('Cups')).toEqual([]);
    world.isSignedIn = true;
    host.scopeChanged();
    // The mail is already late at the new sign-in, so its timer has no delay.
    await dispatch(0);
    expect([(await arrived('Cups')).length, notices]).toEqual([1, []]);
  });

  // A plain refusal is final. A timeout leaves open whether the mail went out, even when it comes
  // as a refusal, and so does a lost answer; in the last row one mail has in fact arrived.
  test.for([
    [{ kind: 'refuse', text: 'Mailbox full' }, 'rejected', 0],
    [{ kind: 'refuse', text: 'The request timed out. (504 GatewayTimeout)' }, 'interrupted', 0],
    [{ kind: 'close', when: 'after' }, 'interrupted', 1],
  ] as const)('that meets %j is reported as %s and never sent again', async ([action, reason, count]) => {
    const { ask, control, scheduler, dispatch, states, arrived, notices } = await scheduled();
    await control.fail({ path: GATEWAY, tool: 'gmail_send_email', action });
    await dispatch(15 * MINUTE);
    expect([await states(), notices, (await arrived('Cups')).length]).toEqual([
      [reason],
      [{ subject: 'Cups', reason }],
      count,
    ]);
    // No timer of the outbox is left, so there will be no second try.
    expect(scheduler.delays).toEqual([5 * MINUTE]);
    // A window that opens later reads them.
    expect(await ask('failedSends')).toEqual(notices);
  });

  // A mail that is far too late may have gone out already, so the sent mail is searched first. The
  // same mail there ends the matter, a different one does not count, and without a look the member
  // has to decide.
  test.for([
    ['is not sent again when it is among the sent mail', 'is there', 0, []],
    ['goes out when another mail with its subject is there', 'is another', 1, []],
    ['waits for the member when nobody can look there', 'is hidden', 0, ['interrupted']],
  ] as const)('that is long overdue %s', async ([, found, count, failures]) => {
    for (const setup of PROVIDERS) {
      const box = await mailbox(setup);
      const sendAt = new Date(box.now() + 10 * MINUTE).toISOString();
      await box.ask('send', box.draft({ sendAt }));
      const html = found === 'is another' ? '<p>Not yet.</p>' : '<p>Ready?</p>';
      // As the outbox of a restored backup finds it.
      await (await box.elsewhere()).ask('send', box.draft({ html }));
      // Counted after the other desk has sent its mail, so the difference at the end is what the
      // outbox itself delivered.
      const before = (await box.arrived('Cups')).length;
      // A read tool that has to ask first cannot be used while nobody is there to answer.
      if (found === 'is hidden') box.world.preferences.set(setup.readTool, 'ask');
      box.world.aheadMs = 60 * MINUTE;
      box.host.wake();
      await box.scheduler.expire(0);
      await box.idle();
      const left = (await box.list('scheduled')).map(({ scheduled: one }) => one?.failure ?? one?.state);
      expect([(await box.arrived('Cups')).length - before, left]).toEqual([count, failures]);
    }
  });

  // In the first three rows the mail differs from the one sent below in its text or its files, so
  // it goes out. An answer of just a question mark gives too little to compare, and is left to the
  // member.
  test.for([
    ['nothing but an emoji', { html: '<p>👍</p>' }, 1, []],
    ['no text', { html: '' }, 1, []],
    ['another file', { attachmentPaths: ['may.pdf'] }, 1, []],
    ['an answer without words', { html: '?', mode: 'reply' }, 0, ['interrupted']],
  ] as const)(
    'that is long overdue with %s is not taken for a mail like it',
    async ([, more, count, failures]) => {
      const box = await mailbox(PROVIDERS[0]);
      const folder = testFolder({ 'may.pdf': 'May' });
      const source = (await box.receive(OFFER)).messages[0]!;
      // The source and the folder exist only at run time, so the rows merely hint at them, and the
      // real id and path are filled in here.
      const letter = box.draft({
        ...more,
        ...('mode' in more && { sourceMessageId: source.id }),
        ...('attachmentPaths' in more && { attachmentPaths: [path.join(folder, 'may.pdf')] }),
      });
      await box.ask('send', { ...letter, sendAt: new Date(box.now() + 10 * MINUTE).toISOString() });
      await box.ask('send', box.draft({}));
      box.world.aheadMs = 60 * MINUTE;
      box.host.wake();
      await box.scheduler.expire(0);
      await box.idle();
      const left = (await box.list('scheduled')).map(({ scheduled: one }) => one?.failure ?? one?.state);
      // One is taken off for the mail that was sent at once.
      expect([(await box.arrived('Cups')).length - 1, left]).toEqual([count, failures]);
    },
  );

  test('that can no longer be read is reported and can be deleted, and the others go out', async () => {
    const enqueue = Reflect.get(OutboxStore.prototype, 'enqueue');
    // Changes just the first mail that is queued, giving it a mode that cannot be read back. Later
    // ones are stored as usual.
    const spy = vi.spyOn(OutboxStore.prototype, 'enqueue').mockImplementationOnce(function (
      this: OutboxStore,
      { draft, ...item },
    ) {
      enqueue.call(this, { ...item, draft: { ...draft, mode: 'of a later version' as 'new' } });
    });
    onTestFinished(() => spy.mockRestore());
    const { ask, now, draft, queuedId, dispatch, arrived, list, states, notices } = await scheduled();
    await ask('send', draft({ subject: 'Beans', sendAt: new Date(now() + 60 * MINUTE).toISOString() }));
    expect((await list('scheduled')).map(({ subject }) => subject)).toEqual(['Cups', 'Beans']);
    await dispatch(15 * MINUTE);
    // The unreadable mail is reported by its subject and does not hold up the one behind it.
    expect([await states(), notices]).toEqual([['rejected'], [{ subject: 'Cups', reason: 'rejected' }]]);
    expect([(await arrived('Cups')).length, (await arrived('Beans')).length]).toEqual([0, 1]);
    await ask('cancelScheduled', { queuedId });
    expect(await states()).toEqual([]);
  });

  test('that is on its way at a sign-out is reported as interrupted at the next sign-in', async () => {
    const { host, world, control, scheduler, ask, queuedId, arrived, states, notices } = await scheduled();
    // The mail is delivered but its answer never comes, which keeps the send under way for the
    // rest of the test.
    await control.fail({
      path: GATEWAY,
      tool: 'gmail_send_email',
      action: { kind: 'silence', committed: true },
    });
    world.aheadMs = 61 * MINUTE;
    await scheduler.expire(15 * MINUTE);
    // Awaiting idle would hang on the silent request, so the test waits for the mail to arrive
    // instead.
    await expect.poll(() => arrived('Cups'), { timeout: 20_000 }).toHaveLength(1);
    await expect(ask('cancelScheduled', { queuedId })).rejects.toThrow('This message is already being sent.');
    world.isSignedIn = false;
    host.scopeChanged();
    world.isSignedIn = true;
    // Asking for the list starts the service anew for the member. It finds a mail whose sending
    // was begun and never concluded, and must not send it again.
    expect([await states(), notices]).toEqual([
      ['interrupted'],
      [{ subject: 'Cups', reason: 'interrupted' }],
    ]);
  });
});
