/*
 * Shows one conversation: its actions, subject, labels and messages, and below them either the way
 * back into a draft or the answer field. The thread is read by id, while the row from the list
 * fills in the heading until it arrives. Effects then mark the thread as read, report the newest
 * message to the parent, set focus and scroll position, and tell the parent when a draft or
 * scheduled mail has left the list. The parent keys the component by account and thread, so refs
 * and effects start anew for another conversation.
 */
import { CalendarDays, Tag } from 'lucide-react';
import { useEffect, useEffectEvent, useRef } from 'react';
import type { MailMessage, MailThreadSummary } from '../../../../main/contracts/mail/mail-records.ts';
import { useNavigation } from '../../../app/route.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { focusView } from '../../../parts/focus.ts';
import { Failure, SkeletonRows } from '../../../parts/states.tsx';
import { Pill } from '../../../parts/status.tsx';
import { isSameAddress } from '../../mail-calendar/addresses.ts';
import { failureText, useCall, useServiceReading } from '../../mail-calendar/calls.ts';
import { ThreadActions, type ThreadContext } from '../actions.tsx';
import { Answer } from '../writing/answer.tsx';
import { letterFromDraft, letterFromLink } from '../writing/letter.ts';
import { useLetterDetails } from '../writing/letter-details.ts';
import type { OpenLetter } from '../writing/new-mail.tsx';
import { Message } from './message.tsx';
import css from './reading.module.css';
import { ScheduledBar } from './scheduled.tsx';

interface ConversationProps extends ThreadContext {
  readonly threadId: string;
  /** Its row in the list, if it has one. */
  readonly listed: MailThreadSummary | undefined;
  /** Where it replaces the list. */
  readonly takesFocus: boolean;
  readonly onWrite: OpenLetter;
  /**
   * An effect depends on this function, so it should keep its identity between renders; a new one
   * would report the same message again.
   */
  readonly onRead: (newest: MailMessage) => void;
}

export function Conversation({
  threadId,
  listed,
  takesFocus,
  onWrite,
  onRead,
  ...context
}: ConversationProps) {
  const { account, folder } = context;
  const { t } = useTexts();
  const { go } = useNavigation();
  const call = useCall();
  const heading = useRef<HTMLHeadingElement>(null);
  const {
    value: thread,
    failure,
    reload,
  } = useServiceReading('mail', 'readThread', { accountId: account.id, threadId });
  // The row comes first here, so subject and labels are there before the thread is read. For the
  // invitation below the order is reversed, and the row counts only until the thread has its own
  // summary.
  const summary = listed ?? thread?.summary;
  const isInvitation = Boolean((thread?.summary ?? listed)?.invitation);
  const newest = thread?.messages.at(-1);
  const newestId = newest?.id;
  const isQueued = folder?.role === 'scheduled';
  const isDraft = folder?.role === 'drafts';

  // Does nothing unless the row or the thread says unread, and for providers other than Gmail. As
  // an effect event it sees the current row and thread without making the effect below run again.
  const markRead = useEffectEvent(() => {
    // The list may not know yet of a message that has just come.
    if (!(listed?.unread || thread?.summary.unread) || account.provider !== 'gmail') return;
    // Offline, it simply stays unread.
    void call('applyThreadAction', {
      accountId: account.id,
      threadIds: [threadId],
      action: { kind: 'mark_read', read: true },
    });
  });
  // Depends on the id alone, so a reload with the same newest message does not mark it again, but
  // a new arrival does.
  useEffect(() => {
    if (newestId === undefined) return;
    if (document.hasFocus()) return markRead();
    // Nobody has seen it yet.
    const onFocus = () => markRead();
    // With the window in the background, marking waits for the next focus. The cleanup removes the
    // listener if a newer message arrives or the conversation is closed first.
    window.addEventListener('focus', onFocus, { once: true });
    return () => window.removeEventListener('focus', onFocus);
  }, [newestId]);
  // Depends on the message object, so a reload that brings a new object reports it again even if
  // the id is the same.
  useEffect(() => {
    if (newest) onRead(newest);
  }, [newest, onRead]);
  useEffect(() => {
    if (takesFocus) heading.current?.focus();
  }, [takesFocus]);
  const messages = useRef<HTMLDivElement>(null);
  // Turns true once, when the thread arrives, so later reloads do not pull the member away from
  // where they are reading. A single message is not scrolled to, which keeps the subject in sight.
  const isRead = thread !== undefined;
  useEffect(() => {
    // The newest message is the only one that is unfolded.
    if (isRead && (messages.current?.childElementCount ?? 0) > 1)
      messages.current?.lastElementChild?.scrollIntoView({ block: 'start' });
  }, [isRead]);
  const leave = useEffectEvent(context.onLeft);
  // Drafts and scheduled mails vanish from their list once they are sent or deleted, so a missing
  // row closes the conversation. In other folders a thread without a row stays open.
  const hasGone = (isQueued || isDraft) && !listed;
  useEffect(() => {
    if (hasGone) leave();
  }, [hasGone]);

  // A message without a sender's address counts as the member's own.
  const isOwn = ({ from }: MailMessage) => !from.address || isSameAddress(from.address, account.address);
  // The last marked draft wins, in whatever folder the thread is open. The guess by sender is
  // confined to the drafts folder, since elsewhere the last own message may simply be one that was
  // sent.
  const draft =
    thread?.messages.findLast((message) => message.draft) ??
    // A copy from before drafts were marked.
    (isDraft ? thread?.messages.findLast(isOwn) : undefined);
  const details = useLetterDetails('saved');
  const resume = async () => {
    if (!thread || !draft) return;
    // Details are stored by the id of the draft. They may name the thread and message that the
    // draft answers, which can lie outside the thread shown here.
    const saved = details.find(draft.id);
    const source =
      saved?.sourceThreadId &&
      (await call('readThread', { accountId: account.id, threadId: saved.sourceThreadId }));
    // If that thread cannot be read, the list is empty and source becomes undefined. The draft
    // still opens, just without the message it answers.
    const answered = source && source.ok ? source.value.messages : [];
    const known = saved && {
      ...saved,
      source: answered.find(({ id }) => id === saved.sourceMessageId),
    };
    onWrite(letterFromDraft(thread, draft, known));
  };
  return (
    <>
      {isQueued ? (
        thread && <ScheduledBar thread={thread} onWrite={onWrite} />
      ) : (
        <ThreadActions {...context} threads={summary ? [summary] : []} />
      )}
      <div className={css.messages}>
        <h2 ref={heading} tabIndex={-1} dir="auto" className={css.subject}>
          {summary?.subject.trim() || t('mail.noSubject')}
        </h2>
        {summary && (summary.labels.length > 0 || isInvitation) && (
          <p className={css.labels}>
            {summary.labels.map((label) => (
              <Pill key={label} icon={Tag}>
                {label}
              </Pill>
            ))}
            {isInvitation && (
              <Button
                small
                onClick={() => {
                  // The view changes first, then the focus is asked to follow, because the button
                  // that had it goes away with the mail view.
                  go({ view: 'calendar' });
                  focusView();
                }}
              >
                <CalendarDays size={14} strokeWidth={1.75} aria-hidden="true" />
                {t('mail.invitation')}
              </Button>
            )}
          </p>
        )}
        <div ref={messages}>
          {thread?.messages.map((message) => (
            <Message
              key={message.id}
              account={account}
              message={message}
              isNewest={message === newest}
              isQueued={isQueued}
              onMailTo={(address) => onWrite(letterFromLink(account.id, address))}
            />
          ))}
        </div>
        {!thread &&
          (failure ? (
            <Failure title={t('mail.readFailed')} text={failureText(failure, t)} onRetry={reload} />
          ) : (
            <SkeletonRows count={4} />
          ))}
      </div>
      {draft && (
        <div className={css.foot}>
          <Button onClick={() => void resume()}>{t('mail.continue')}</Button>
          <p>{t(draft.attachments.length === 0 ? 'mail.draftReplaced' : 'mail.draftStays')}</p>
        </div>
      )}
      {thread && !isQueued && !isDraft && <Answer account={account} thread={thread} />}
    </>
  );
}
