/*
 * Reads a folder page by page and shows its conversations as a list for mouse and keyboard.
 * useThreads holds the pages fetched so far, asks for those still wanted and joins them, keeping
 * the first of the conversations that share an id. ThreadList takes that result as its list prop,
 * turns clicks and keys into an ordered selection of ids, and asks for a further page through
 * readOn. The order of the ids matters to the caller: the first one is the anchor from which the
 * next range is drawn.
 */
import { CircleAlert, Inbox, Paperclip, Star } from 'lucide-react';
import { useRef, useState, type KeyboardEvent } from 'react';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../../main/contracts/mail/fields.ts';
import type { MailListPage, MailThreadSummary } from '../../../main/contracts/mail/mail-records.ts';
import type { MailListQuery } from '../../../main/contracts/mail/mail-requests.ts';
import { useCell } from '../../data/cell.ts';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { ReadOn } from '../../parts/read-on.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { dayText, localDay, momentText } from '../../rules/days.ts';
import { isSameAddress, nameOf } from '../mail-calendar/addresses.ts';
import { failureText, useCall, useLoaded, useRevision } from '../mail-calendar/calls.ts';
import css from './mail.module.css';

/**
 * How far each key moves from the current row. The infinite steps of Home and End are cut to the
 * first and last row by the clamp in onKeyDown.
 */
const STEPS: Readonly<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1, Home: -Infinity, End: Infinity };

/** The pages of a folder that the member has scrolled through. */
export function useThreads(query: Omit<MailListQuery, 'cursor'>) {
  const call = useCall();
  // The query as text, so that an equal query in a new object counts as the same one.
  const key = JSON.stringify(query);
  const revision = useCell(useRevision('mail'));
  // A further page does not fetch the earlier ones again; a change does.
  const fetched = useRef({ key, revision, pages: [] as MailListPage[] });
  // The key is kept with the count, so that a count reached in one folder does not apply to the
  // next: after three pages of one query, another one starts with a single page and no effect is
  // needed to reset it.
  const [wanted, setWanted] = useState({ key, count: 1 });
  const count = wanted.key === key ? wanted.count : 1;
  const list = useLoaded('mail', key, async () => {
    // Pages belong to one query at one revision, as cursors of another query would not fit. If
    // either differs, the collection starts from empty.
    if (fetched.current.key !== key || fetched.current.revision !== revision)
      fetched.current = { key, revision, pages: [] };
    // This run keeps hold of its own array across the awaits. A reset puts a new array in the ref,
    // so a slow answer to an earlier query cannot land among the pages of a later one.
    const { pages } = fetched.current;
    let isCutShort = false;
    // Starts at the first page not yet held. With two pages held and a count of 3, just index 2 is
    // fetched. At index 0 there is no page before it, so the cursor is undefined, which differs
    // from null and lets the loop begin; null means the folder has ended.
    for (let index = pages.length; index < count && pages[index - 1]?.nextCursor !== null; index += 1) {
      const page = await call('listThreads', { ...query, cursor: pages[index - 1]?.nextCursor ?? null });
      // Without a first page there is nothing to show, so its failure becomes that of the list. A
      // failure further on ends the loop and is passed along as isCutShort.
      if (!page.ok && index === 0) return page;
      isCutShort = !page.ok;
      if (!page.ok) break;
      pages[index] = page.value;
    }
    // Providers page by message, so a conversation may come again.
    const threads = [
      ...Map.groupBy(
        pages.flatMap((page) => page.threads),
        ({ id }) => id,
      ).values(),
    ].flatMap((same) => same.slice(0, 1));
    const hasMore = pages.at(-1)?.nextCursor !== null;
    return { ok: true, value: { threads, pageCount: pages.length, hasMore, isCutShort } };
  });
  const readOn = () => {
    // Asks for one page more than were loaded, not more than were wanted. With one page loaded and
    // a count of 1, the count becomes 2; a second call before that page arrives finds 2 wanted
    // already and returns. After a cut the same count is let through, so that the missing page is
    // tried again.
    const next = (list.value?.pageCount ?? 0) + 1;
    if (next === count && !list.value?.isCutShort) return;
    setWanted({ key, count: next });
    // A larger count leaves the key as it is, so the load has to be asked for.
    list.reload();
  };
  return { ...list, readOn };
}

interface ThreadListProps {
  readonly list: ReturnType<typeof useThreads>;
  /** The first one is where a range begins. */
  readonly selection: readonly string[];
  /**
   * If true, moving with the keys also selects the row; if false, it moves the focus alone, and
   * Enter or the space bar selects.
   */
  readonly opensOnMove: boolean;
  /** In the drafts, a row that names the member's own address does not know yet whom it is for. */
  readonly ownDrafts: string | null;
  readonly emptyText: string;
  readonly onSelect: (ids: readonly string[]) => void;
}

/**
 * Rows win over a failure: the failure screen appears when there are no conversations to show. An
 * empty list that has more pages shows the control for reading on and not the empty text.
 */
export function ThreadList(props: ThreadListProps) {
  const { list, selection, opensOnMove, ownDrafts, emptyText, onSelect } = props;
  const { t } = useTexts();
  const { value, failure } = list;
  const threads = value?.threads ?? [];
  // Is -1 if nothing is selected or the selected conversation is not in the list. A range then
  // shrinks to the row itself, and the first row takes the tab stop.
  const anchor = threads.findIndex(({ id }) => id === selection[0]);
  const select = (index: number, extend: boolean) => {
    // A scheduled mail is selected by itself, even with Shift held.
    const from = extend && anchor >= 0 && !threads[index]?.scheduled ? anchor : index;
    // Runs upward as well as downward. With the anchor at 5 and a click on 2, the slice gives rows
    // 2 to 5 and is then reversed to 5, 4, 3, 2. The anchor so stays first, and the limit cuts off
    // the far end.
    const range = threads.slice(Math.min(from, index), Math.max(from, index) + 1).map(({ id }) => id);
    onSelect((index < from ? range.reverse() : range).slice(0, LIMITS.threadIdsPerAction));
  };
  const onKeyDown = (event: KeyboardEvent, index: number) => {
    const step = STEPS[event.key];
    // For a key without a step this is the row itself, which is what Enter and the space bar
    // select below.
    const next = Math.max(0, Math.min(threads.length - 1, index + (step ?? 0)));
    if (step !== undefined) document.getElementById(`thread-${threads[next]?.id}`)?.focus();
    else if (event.key !== 'Enter' && event.key !== ' ') return;
    // Reached by the handled keys alone. Without it the arrows and the space bar would scroll the
    // list as well.
    event.preventDefault();
    if (opensOnMove || step === undefined) select(next, event.shiftKey);
  };
  return (
    <div id="mail-threads" className={css.threads} tabIndex={-1}>
      {threads.length > 0 ? (
        <div role="listbox" aria-label={t('mail.conversations')} aria-multiselectable>
          {threads.map((thread, index) => (
            <div
              key={thread.id}
              id={`thread-${thread.id}`}
              role="option"
              aria-selected={selection.includes(thread.id)}
              tabIndex={index === Math.max(anchor, 0) ? 0 : -1}
              className={classes(css.thread, thread.unread && css.unread)}
              onClick={(event) => select(index, event.shiftKey)}
              onKeyDown={(event) => onKeyDown(event, index)}
            >
              <ThreadLines
                thread={thread}
                isUnaddressed={ownDrafts !== null && isSameAddress(thread.from.address, ownDrafts)}
              />
            </div>
          ))}
        </div>
      ) : failure ? (
        <Failure title={t('mail.failed')} text={failureText(failure, t)} onRetry={list.reload} />
      ) : value ? (
        !value.hasMore && <Empty small icon={Inbox} title={emptyText} />
      ) : (
        <SkeletonRows count={8} />
      )}
      {value?.hasMore && (
        <ReadOn failed={value.isCutShort} text={t('mail.moreFailed')} onMore={list.readOn} />
      )}
    </div>
  );
}

/**
 * The texts of one row. If isUnaddressed is set, the word for a draft replaces the name, which
 * would be the member's own.
 */
function ThreadLines({
  thread,
  isUnaddressed,
}: {
  readonly thread: MailThreadSummary;
  readonly isUnaddressed: boolean;
}) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const at = new Date(thread.receivedAt);
  // Today's mails show the clock and others the day, both by the computer's local calendar. A
  // scheduled mail does not use this and shows its full moment.
  const time = localDay(at) === localDay(now) ? texts.date(at, 'time') : dayText(localDay(at), now, texts);
  return (
    <>
      <p className={css.sender}>
        {thread.unread && <span className="visually-hidden">{t('mail.filters.unread')}</span>}
        <bdi className={css.cut}>
          {isUnaddressed ? t('mail.draft') : nameOf(thread.from) || t('mail.noSender')}
        </bdi>
        {thread.messageCount > 1 && <span>{texts.numbers.format(thread.messageCount)}</span>}
        <span className={css.facts}>
          {thread.scheduled?.failure && (
            <CircleAlert size={12} color="var(--critical)" role="img" aria-label={t('mail.outbox.failed')} />
          )}
          {thread.starred && (
            <Star size={12} fill="currentColor" role="img" aria-label={t('mail.folders.starred')} />
          )}
          {thread.hasAttachments && (
            <Paperclip size={12} role="img" aria-label={t('mail.filters.attachments')} />
          )}
          {thread.scheduled ? momentText(at, now, texts) : time}
        </span>
      </p>
      <p className={classes(css.cut, css.subject)} title={thread.subject}>
        {thread.subject.trim() || t('mail.noSubject')}
      </p>
      <p className={classes(css.cut, css.snippet)}>{thread.snippet}</p>
    </>
  );
}
