import { randomUUID } from 'node:crypto';
import { MailCalendarError, SEND_OUTCOME_UNKNOWN } from '../../contracts/mail/failures.ts';
import type { MailOutboxFailure } from '../../contracts/mail/mail-records.ts';
import type { MailDraft } from '../../contracts/mail/mail-requests.ts';
import { MAX_OUTBOX_NOTICES, type MailOutboxNotice } from '../../contracts/mail/notices.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { timestamp } from '../../support/clock.ts';
import { hasTool } from '../connectors/connection.ts';
import { saysNotFound, toolPayload } from '../connectors/results.ts';
import type { MailMessageEntry } from '../providers/messages.ts';
import { at, providerId } from '../providers/values.ts';
import type { OutboxItem } from '../store/outbox.ts';
import { assertAttachable } from './attachment-limits.ts';
import { type Composition, draftCall, sendCall } from './compose.ts';
import type { ServiceContext } from './context.ts';
import { answeredKey, draftedKey, lettersOf } from './conversations.ts';
import { deliveryFailure } from './delivery-failure.ts';
import { isAmongSent } from './late-mail.ts';
import type { ForwardedFiles } from './forwarded-files.ts';
import type { MailLists } from './mail-lists.ts';
import { isStillSender, senderOf } from './sender.ts';

/** Timers pause while the computer sleeps, and its clock can be set. */
const OUTBOX_MAX_WAIT_MS = 900_000;
/** From this age on, a mail may have gone out already: a restored backup holds it again. */
const LATE_MS = 900_000;
const OUTBOX_RETRY_MS = 60_000;
const KEEP_RECEIPT_MS = 86_400_000;

/** Sends mail now or at its time. A mail that may have gone out is never sent again. */
export class MailSender {
  readonly #context: ServiceContext;
  readonly #lists: MailLists;
  readonly #forwarded: ForwardedFiles;
  #started = false;
  #cancelTimer: (() => void) | undefined;

  constructor(context: ServiceContext, lists: MailLists, forwarded: ForwardedFiles) {
    this.#context = context;
    this.#lists = lists;
    this.#forwarded = forwarded;
  }

  start(): void {
    this.#started = true;
    for (const item of this.#context.store.outbox.interruptedOutbox(this.#context.now()))
      this.#reportFailure(item, 'interrupted');
    this.armOutbox();
  }

  stop(): void {
    this.#started = false;
    this.#cancelTimer?.();
  }

  async send(draft: MailDraft): Promise<{ queuedId: string | null }> {
    const context = this.#context;
    const { accountId, sendAt } = draft;
    if (sendAt === null || sendAt <= context.now()) {
      const failure = await this.#deliverNoted(draft);
      if (failure?.outcome === 'interrupted')
        throw new ProductBoundaryError('failed_precondition', SEND_OUTCOME_UNKNOWN, false);
      if (failure) throw failure.error;
      this.#attempt(() => this.#filed(draft, 'sent'));
      return { queuedId: null };
    }
    const composition = await this.#compose(draft);
    const { tool } = sendCall(composition);
    if (!hasTool(composition.connection, tool)) {
      throw new MailCalendarError(
        composition.connection.tools.has(tool) ? 'blocked' : 'unsupported',
        'Sending is not available.',
      );
    }
    await assertAttachable(tool, draft.attachmentPaths);
    const queuedId = randomUUID();
    const sender = senderOf(context, composition.connection);
    context.store.outbox.enqueue({ id: queuedId, draft, sendAt, createdAt: context.now(), sender });
    this.armOutbox();
    context.emit('mail', accountId);
    return { queuedId };
  }

  async saveDraft(draft: MailDraft): Promise<{ draftId: string }> {
    const composition = await this.#compose(draft);
    const { tool, input } = draftCall(composition);
    await assertAttachable(tool, draft.attachmentPaths);
    const answer = toolPayload(await this.#context.call(composition.connection, 'write', tool, input));
    const draftId = providerId(at(answer, 'draftId') ?? at(answer, 'id'));
    if (draftId === null)
      throw new MailCalendarError('invalid_response', 'The draft was saved without an id.');
    this.#attempt(() => this.#filed(draft, 'draft'));
    return { draftId };
  }

  cancelScheduled(queuedId: string): void {
    const { outbox } = this.#context.store;
    const item = outbox.outboxItem(queuedId);
    if (!item) throw new MailCalendarError('not_found', 'This scheduled message is gone.');
    if (!outbox.deleteOutbox(queuedId, ['scheduled', 'failed']))
      throw new MailCalendarError('busy', 'This message is already being sent.');
    this.armOutbox();
    this.#context.emit('mail', item.accountId);
  }

  /** For a window that was not open when they failed. */
  failedSends(): MailOutboxNotice[] {
    return this.#context.store.outbox
      .failedOutbox(MAX_OUTBOX_NOTICES)
      .map(({ draft, failure }) => ({ subject: draft.subject, reason: failure ?? 'rejected' }));
  }

  armOutbox(minWaitMs = 0): void {
    const context = this.#context;
    this.#cancelTimer?.();
    const next = this.#started ? context.store.outbox.nextOutboxAt() : null;
    if (next === null) return;
    const waitMs = Math.min(Math.max(-context.ageMs(next), minWaitMs), OUTBOX_MAX_WAIT_MS);
    this.#cancelTimer = context.options.scheduler.schedule(waitMs, () => {
      void context.background(context.track('outbox', () => this.#dispatchOutbox()));
    });
  }

  /** Tries each due mail once. */
  async #dispatchOutbox(): Promise<void> {
    const context = this.#context;
    const { outbox } = context.store;
    const putOff: string[] = [];
    let minWaitMs = OUTBOX_RETRY_MS;
    try {
      for (let item; this.#started && (item = outbox.nextDue(context.now(), putOff));) {
        if (!(await this.#dispatch(item))) putOff.push(item.id);
      }
      outbox.pruneSentOutbox(timestamp(() => context.options.now() - KEEP_RECEIPT_MS));
      if (putOff.length === 0) minWaitMs = 0;
    } finally {
      this.armOutbox(minWaitMs);
    }
  }

  /** False when the mail stays scheduled. */
  async #dispatch(item: OutboxItem): Promise<boolean> {
    const context = this.#context;
    const { outbox } = context.store;
    const isLate = context.ageMs(item.sendAt) > LATE_MS;
    if (item.damage !== null) {
      context.report(item.damage);
      return this.#settle(item, isLate ? 'interrupted' : 'rejected');
    }
    const sender = await this.#checkSender(item);
    if (sender !== 'same') return sender !== 'later' && this.#settle(item, sender);
    if (isLate) {
      const found = await this.#findSent(item);
      if (found === 'later') return false;
      if (found !== 'unsent') return this.#settle(item, found);
    }
    if (!outbox.transitionOutbox(item.id, 'scheduled', 'sending', context.now())) return true;
    const failure = await this.#deliver(item.draft);
    if (!failure) {
      this.#attempt(() => outbox.transitionOutbox(item.id, 'sending', 'sent', context.now()));
      this.#attempt(() => this.#filed(item.draft, 'sent'));
      return true;
    }
    const { outcome, error } = failure;
    context.report(error);
    if (outcome === 'later') return !outbox.transitionOutbox(item.id, 'sending', 'scheduled', context.now());
    // While closing, nobody would see it; the next start finds it "sending" and tells the member.
    if (outcome === 'interrupted' && context.signal.aborted) return true;
    outbox.transitionOutbox(item.id, 'sending', 'failed', context.now(), outcome);
    this.#reportFailure(item, outcome);
    return true;
  }

  async #checkSender(item: OutboxItem): Promise<'same' | 'later' | 'not_connected'> {
    try {
      return (await isStillSender(this.#context, this.#lists, item)) ? 'same' : 'not_connected';
    } catch (error) {
      this.#context.report(error);
      return deliveryFailure(error, false) === 'later' ? 'later' : 'not_connected';
    }
  }

  /** Only a restored backup holds mail this late that has gone out. One that cannot be looked for may have, too. */
  async #findSent(item: OutboxItem): Promise<'sent' | 'unsent' | 'later' | 'interrupted'> {
    try {
      return (await isAmongSent(this.#context, this.#lists, item)) ? 'sent' : 'unsent';
    } catch (error) {
      const failure = deliveryFailure(error, false);
      // Sending fails for the same reason, and says so.
      if (failure === 'not_connected') return 'unsent';
      this.#context.report(error);
      return failure === 'later' ? failure : 'interrupted';
    }
  }

  /** For a mail that is not to be sent. */
  #settle(item: OutboxItem, outcome: 'sent' | MailOutboxFailure): true {
    const { outbox } = this.#context.store;
    const now = this.#context.now();
    // Taken by its owner meanwhile, it is nobody's concern any more.
    if (!outbox.transitionOutbox(item.id, 'scheduled', 'sending', now)) return true;
    if (outcome === 'sent') {
      outbox.transitionOutbox(item.id, 'sending', 'sent', now);
      this.#context.emit('mail', item.accountId);
    } else {
      outbox.transitionOutbox(item.id, 'sending', 'failed', now, outcome);
      this.#reportFailure(item, outcome);
    }
    return true;
  }

  /** Noted as being sent, so that the next start tells of a mail that the end of this one has cut off. */
  async #deliverNoted(draft: MailDraft) {
    const { signal, store } = this.#context;
    const now = this.#context.now();
    const id = randomUUID();
    // On a full disk, a mail can still go out.
    this.#attempt(() => store.outbox.enqueue({ id, draft, sendAt: now, createdAt: now }, 'sending'));
    const failure = await this.#deliver(draft);
    const isCutOff = failure?.outcome === 'interrupted' && signal.aborted;
    if (!isCutOff) this.#attempt(() => store.outbox.deleteOutbox(id, ['sending']));
    return failure;
  }

  /** Null when the mail went out. */
  async #deliver(draft: MailDraft) {
    let wasSubmitted = false;
    try {
      const composition = await this.#compose(draft);
      const submit = async (composed: Composition) => {
        const { tool, input } = sendCall(composed);
        await assertAttachable(tool, draft.attachmentPaths);
        return this.#context.call(composed.connection, 'write', tool, input, () => (wasSubmitted = true));
      };
      await submit(composition).catch((error: unknown) => {
        // What it answers was deleted, or filed at another computer, where Outlook gave it a new id. A forward needs it.
        if (!composition.source || draft.mode === 'forward' || !saysNotFound(error)) throw error;
        wasSubmitted = false;
        return submit({ ...composition, isSourceGone: true });
      });
      return null;
    } catch (error) {
      return { error, outcome: deliveryFailure(error, wasSubmitted) };
    }
  }

  /** Told as a failure of the mail, it would make the member send or save that again. */
  #attempt(record: () => unknown): void {
    try {
      record();
    } catch (error) {
      this.#context.report(error);
    }
  }

  /** The provider has put the mail into its folders, and an answer into its conversation. */
  #filed(draft: MailDraft, as: 'sent' | 'draft'): void {
    const { accountId, mode } = draft;
    const { accounts, mail } = this.#context.store;
    void this.#context.background(this.#forwarded.release(draft.attachmentPaths));
    const threadId = mode === 'forward' ? undefined : this.#sourceOf(draft)?.message.threadId;
    if (threadId !== undefined && as === 'draft') {
      accounts.setState(draftedKey(accountId, threadId), 'yes', this.#context.now());
    } else if (threadId !== undefined) {
      const stored = lettersOf(mail.messages(accountId, threadId)).length;
      accounts.setState(answeredKey(accountId, threadId), String(stored), this.#context.now());
    }
    this.#lists.changed(accountId, { expire: true });
  }

  async #compose(draft: MailDraft): Promise<Composition> {
    const connection = await this.#context.connection('mail', draft.accountId);
    const ownAddress = this.#context.address(connection);
    return { connection, draft, source: this.#sourceOf(draft), ownAddress };
  }

  #sourceOf({ accountId, sourceMessageId }: MailDraft): MailMessageEntry | null {
    return sourceMessageId === null ? null : this.#context.store.mail.message(accountId, sourceMessageId);
  }

  #reportFailure({ accountId, draft }: OutboxItem, reason: MailOutboxFailure): void {
    this.#context.options.onOutboxFailure({ subject: draft.subject, reason });
    this.#context.emit('mail', accountId);
  }
}
