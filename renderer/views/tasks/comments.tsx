/*
 * Shows the comments of a task and the field in which new ones are written. The list and the field
 * are separate components that meet in an outbox kept under the task's id, so a comment sent from
 * the field appears at once at the end of the list. The outbox delivers one comment after the
 * other, has the first page read again and only then drops the sent one, so it does not vanish in
 * between. Earlier pages are read on demand into the list's own state and merged with the first
 * page.
 */
import { SendHorizontal } from 'lucide-react';
import { useEffect, useRef, useState, useSyncExternalStore, type KeyboardEvent } from 'react';
import type { TaskCommentView } from '../../../main/contracts/product-api/tasks/comments.ts';
import { useMe } from '../../app/account.tsx';
import { useDraftStore } from '../../app/drafts.tsx';
import { useCell } from '../../data/cell.ts';
import { useIsOffline, useReading, useRuntime } from '../../data/context.tsx';
import { useKept } from '../../data/kept.tsx';
import { useNow } from '../../data/now.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton, LinkButton } from '../../parts/button.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { AgentMark, PersonMark } from '../../parts/marks.tsx';
import { SkeletonRows } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { localDay, momentText } from '../../rules/days.ts';
import { AgentReply, isAgentReply } from './agent/last-words.tsx';
import { AttachButton, ChosenFileList, CommentFiles, useChosenFiles, useKeptFiles } from './attachments.tsx';
import {
  CommentOutbox,
  FIRST_COMMENTS,
  hasLostFiles,
  waitsForCloud,
  type OutgoingComment,
  type StoredOutbox,
} from './comment-outbox.ts';
import type { ChosenFiles } from './chosen-files.ts';
import { faultText } from './faults.ts';
import css from './comments.module.css';
import { may, type Task } from './task.ts';

/**
 * The textarea counts this in UTF-16 code units, not in bytes.
 */
const MAX_COMMENT_LENGTH = 131_072;

/**
 * Both the list and the field call this with the same id; the key given to useKept has to depend
 * on the task, or the drafts of two tasks would mix.
 */
function useOutbox(taskId: string) {
  const { desktop, readings, cloud } = useRuntime();
  const chosen = useKeptFiles(taskId);
  const store = useDraftStore<StoredOutbox>(`comments:${taskId}`);
  const outbox = useKept(
    `comments:${taskId}`,
    () =>
      new CommentOutbox(taskId, desktop.product, store, cloud.reachable, ({ files }) => {
        // Reached only once a comment counts as sent, which includes the fault 'saved'. After any
        // other fault the files are not released here, because a retry sends them again.
        chosen.release(files);
        return readings.reload('tasks.comments', { taskId, page: FIRST_COMMENTS });
      }),
  );
  // The outbox replaces its state object on each change and returns the same one in between, as
  // useSyncExternalStore requires. Its get and subscribe are arrow functions, so they can be
  // passed on without binding.
  return {
    outbox,
    chosen,
    stored: useCell(store.stored),
    ...useSyncExternalStore(outbox.subscribe, outbox.get),
  };
}

interface CommentsProps {
  readonly taskId: string;
  /** The task's title, where the comments of several tasks are listed. */
  readonly heading?: string;
  /**
   * Leaves out the whole section, heading included, while there is nothing to list. That also
   * covers the first load and a first load that failed, since neither has any items.
   */
  readonly hideEmpty?: boolean;
}

/** Oldest first, so that the newest stands beside the field. */
export function Comments({ taskId, heading, hideEmpty }: CommentsProps) {
  const { t, numbers } = useTexts();
  const { desktop } = useRuntime();
  const toast = useToast();
  const { value, fault, reload } = useReading('tasks.comments', { taskId, page: FIRST_COMMENTS });
  const { outbox, chosen, outgoing } = useOutbox(taskId);
  // Stays null until earlier comments are asked for. From then on it holds all that was shown at
  // that moment plus the page read, and the cursor for the page after that.
  const [earlier, setEarlier] = useState<{
    readonly items: readonly TaskCommentView[];
    readonly cursor: string | null;
  } | null>(null);
  // A null cursor inside earlier means that the end is reached. It must not fall back to the
  // cursor of the first page, which would offer pages already read.
  const cursor = earlier ? earlier.cursor : (value?.nextCursor ?? null);
  const newest = value?.items ?? [];
  // Both lists run from new to old and may overlap; the Map leaves one entry for each id, at its
  // first place. With c4, c3 in the first page and c3, c2 in earlier, the result is c4, c3, c2,
  // which the list below turns round.
  const shown = [...new Map([...newest, ...(earlier?.items ?? [])].map((item) => [item.id, item])).values()];

  // A failure changes neither the comments shown nor the cursor, so the same link can be clicked
  // again for the same page.
  const readEarlier = async () => {
    const outcome = await settle(
      desktop.product['tasks.comments']({ taskId, page: { ...FIRST_COMMENTS, cursor } }),
    );
    if (outcome.ok) {
      const { items, nextCursor } = outcome.value;
      // With what shows now: newer comments push the last of those off the first page.
      setEarlier({ items: [...shown, ...items], cursor: nextCursor });
    } else toast({ tone: 'critical', text: t('tasks.commentsFailed') });
  };

  if (hideEmpty && shown.length + outgoing.length === 0) return null;
  const Heading = heading === undefined ? 'h3' : 'h4';
  return (
    <section className={css.comments}>
      <Heading>
        {heading ?? t('tasks.comments')}
        {shown.length > 0 && (
          <span>
            {numbers.format(shown.length)}
            {cursor !== null && '+'}
          </span>
        )}
      </Heading>
      {fault && !value && (
        <p className={css.quiet}>
          {t('tasks.commentsFailed')} <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
        </p>
      )}
      {!value && !fault && <SkeletonRows count={2} />}
      {cursor !== null && (
        <LinkButton onClick={() => void readEarlier()}>{t('tasks.earlierComments')}</LinkButton>
      )}
      <ol>
        {shown.toReversed().map((comment) => (
          <Comment key={comment.id} taskId={taskId} comment={comment} />
        ))}
        {outgoing.map((comment) => (
          <Outgoing key={comment.id} comment={comment} outbox={outbox} chosen={chosen} />
        ))}
      </ol>
    </section>
  );
}

function Comment({ taskId, comment }: { readonly taskId: string; readonly comment: TaskCommentView }) {
  const texts = useTexts();
  const { t, date } = texts;
  const now = useNow();
  const { kind, body, attachments, createdAt, sessionName } = comment;
  const isReply = isAgentReply(comment);
  // A reply of the agent counts as having no author, whatever its record says; without an author
  // the agent's mark and name are shown.
  const author = isReply ? null : comment.author;
  const written = new Date(createdAt);
  // Compares calendar days in local time, not hours passed: at 00:10, a comment from 23:50 is no
  // longer from today and gets the longer form.
  const isToday = localDay(written) === localDay(now);
  const when = isToday ? date(written, 'time') : momentText(written, now, texts);
  return (
    <li className={css.comment}>
      {author ? <PersonMark person={author} size={24} /> : <AgentMark size={24} />}
      <div>
        <p className={css.head}>
          <strong>{author?.name ?? 'Ostrel'}</strong>
          <span>
            {kind === 'automated' && sessionName
              ? t('tasks.fromChat', { chat: sessionName, time: when })
              : when}
          </span>
        </p>
        {isReply ? (
          <div className={css.reply}>
            <AgentReply taskId={taskId} text={body} />
          </div>
        ) : (
          <p className={css.body}>{body}</p>
        )}
        <CommentFiles taskId={taskId} commentId={comment.id} attachments={attachments} />
      </div>
    </li>
  );
}

/**
 * Without a fault the comment is being sent. With one it either waits to go out by itself, and can
 * only be changed, or it needs the member. An offline comment stops waiting after five automatic
 * attempts and then offers a retry, which sets that count back to 0. If its files were lost there
 * is no retry, only the way back into the field.
 */
function Outgoing({
  comment,
  outbox,
  chosen,
}: {
  readonly comment: OutgoingComment;
  readonly outbox: CommentOutbox;
  readonly chosen: ChosenFiles;
}) {
  const { t } = useTexts();
  const me = useMe();
  const { id, body, files, fault } = comment;
  // The same fault on a comment without files gets the general text, as no file can be the cause.
  const isFileFault = fault === 'invalid_argument' && files.length > 0;
  const isIncomplete = hasLostFiles(comment);
  const waits = waitsForCloud(comment);
  // takeBack removes the comment from the outbox and puts its words before whatever the field
  // holds by now. It returns the files, which have to go back among the chosen ones or they would
  // be missing from the next send.
  const change = (
    <LinkButton onClick={() => chosen.putBack(outbox.takeBack(id))}>{t('tasks.change')}</LinkButton>
  );
  const place = useRef<HTMLLIElement>(null);
  // What one has just written, and what became of it, must not end below the field.
  useEffect(() => {
    // 'nearest' scrolls nothing if the comment is already in full view.
    place.current?.scrollIntoView({ block: 'nearest' });
  }, [fault]);
  return (
    <li ref={place} className={css.comment}>
      <PersonMark person={me} size={24} />
      <div>
        <p className={css.head}>
          <strong>{me.name}</strong>
          {!fault && <span>{t('tasks.sending')}</span>}
        </p>
        <p className={css.body}>{body}</p>
        <ChosenFileList files={files} />
        {waits ? (
          <p role="status" className={css.waits}>
            {t('tasks.sentLater')} {change}
          </p>
        ) : (
          fault && (
            <FaultLine>
              {isIncomplete
                ? t('tasks.filesNotKept')
                : isFileFault
                  ? t('attachments.changed')
                  : faultText(t, fault)}
              {!isIncomplete && <LinkButton onClick={() => outbox.retry(id)}>{t('common.retry')}</LinkButton>}
              {change}
            </FaultLine>
          )
        )}
      </div>
    </li>
  );
}

/** At the lower edge of the panel. What is typed stays there, also while another task is open. */
export function CommentField({ task }: { readonly task: Task }) {
  const { t } = useTexts();
  const offline = useIsOffline();
  const { outbox, text, outgoing, stored } = useOutbox(task.id);
  const { chosen, files, add, target, isAdding } = useChosenFiles(task.id);
  const field = useRef<HTMLTextAreaElement>(null);
  const label = t('tasks.writeComment');
  // Spaces alone count as nothing, just as in the outbox, which trims before it sends. Files
  // without words are enough.
  const empty = text.trim() === '' && files.length === 0;
  const send = () => {
    // While a file is still being added nothing goes out, or the comment would leave without it.
    // Only the files are passed, since the outbox already holds the text from each change of the
    // field.
    if (!isAdding) outbox.send(chosen.take());
  };
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // Shift and Enter starts a new line. During composition Enter confirms the input method's
    // suggestion and must not send half a word.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    send();
  };
  // Whoever may no longer comment can still see and copy what they were writing.
  if (!may(task, 'comment') && empty) return null;
  // A comment without a fault is still under way and gives no reason for a notice.
  const unsent = outgoing.filter(({ fault }) => fault !== null);
  // A comment restored after a restart has an empty file list and does not count here; its own
  // entry in the list tells of the lost files.
  const hasFiles = files.length > 0 || unsent.some((comment) => comment.files.length > 0);
  // Being offline matters only once something is written or chosen, whereas a comment that did not
  // arrive keeps the notice up even when online with an empty field.
  const isHeld = (offline && !empty) || unsent.length > 0;
  return (
    <div className={css.write} data-dock {...target}>
      {(isHeld || !stored) && (
        <p role="status" className={css.kept}>
          {t(stored ? 'tasks.draftKept' : 'common.notKept')} {hasFiles && t('tasks.filesNotKept')}
        </p>
      )}
      <ChosenFileList files={files} onRemove={(key) => chosen.remove(key)} />
      <AttachButton
        add={(added) => {
          // Or the next space would open the choice again.
          field.current?.focus();
          return add(added);
        }}
        off={offline}
      />
      <textarea
        ref={field}
        rows={1}
        aria-label={label}
        placeholder={label}
        maxLength={MAX_COMMENT_LENGTH}
        value={text}
        onChange={(event) => outbox.write(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      {!empty && (
        <IconButton small icon={SendHorizontal} off={isAdding} label={t('tasks.send')} onClick={send} />
      )}
    </div>
  );
}
