/*
 * Renders one turn of the agent: its messages are flattened into parts, grouped into segments and
 * drawn in order as steps, text, resolved questions or a plain summary, followed by files and
 * sources. Whether the turn is live decides most of the rest: a live one shows a running time and
 * any retry, a settled one its ending and, if it has text, a copy button. Liveness comes from the
 * session and the outbox together, and only the last turn can have it.
 */
import { RefreshCw } from 'lucide-react';
import { Fragment, memo, useEffect, useRef, useState } from 'react';
import type { HarnessMessage } from '../../../../main/contracts/harness/messages.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useCellValue } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { classes } from '../../../parts/classes.ts';
import { CopyButton } from '../../../parts/copy-button.tsx';
import { formattedHtml } from '../../../parts/markdown/formatted.ts';
import { Markdown } from '../../../parts/markdown/markdown.tsx';
import { AgentMark } from '../../../parts/marks.tsx';
import { durationText } from '../../../rules/durations.ts';
import { BrowserCard } from '../../browser/entrances.tsx';
import { useChats } from '../state/context.tsx';
import { isBusy, isWaiting } from '../state/directory.ts';
import css from './conversation.module.css';
import { Ending } from './ending.tsx';
import { FileChips, Sources } from './files.tsx';
import { ResultCards } from './result-cards.tsx';
import { Steps } from './steps.tsx';
import { filesOf, partsOf, textOf, toSegments, type PartOf } from './turns.ts';

interface AnswerTurnProps {
  readonly session: HarnessSession;
  readonly messages: readonly HarnessMessage[];
  /** It answers the chat's first message. */
  readonly first: boolean;
  /** Nothing follows it, so the chat's state is this answer's. */
  readonly last: boolean;
}

/**
 * The messages are compared one by one, so a new array that holds the same objects does not render
 * the turn again. This relies on a changed message arriving as a new object; one altered in place
 * would go unnoticed here.
 */
export const AnswerTurn = memo(
  function AnswerTurn({ session, messages, first, last }: AnswerTurnProps) {
    const { t } = useTexts();
    // The copy button gets a function that reads this ref when called, not during render. Button
    // and body are rendered together, so the element exists by then.
    const body = useRef<HTMLDivElement>(null);
    const outbox = useChats().outbox(session.id);
    // The selector yields false for every turn but the last, so the start and end of sending do
    // not render the earlier answers again.
    const isSending = useCellValue(outbox.sending, ({ active }) => active && last);
    // The stored prompt and the first step may be here before the chat is known to be running.
    const isBeginning =
      isSending && (messages.length === 0 || outbox.record.get().ordinarySend !== undefined);
    // Sending alone is not enough. It counts while the turn has no messages or the outbox's record
    // still holds an `ordinarySend`; after that the session's own state decides.
    const live = last && (isBusy(session) || isBeginning);
    const parts = partsOf(messages);
    const newest = messages.at(-1);
    const retry = newest?.parts.at(-1);
    // The part that is still growing, which is the last one of a streaming message. It is compared
    // by identity below, so only that one text is rendered as streaming, and the writing style
    // applies only if it is text.
    const writing = live && newest?.state === 'streaming' ? newest.parts.at(-1) : undefined;
    // Only the first completed use counts, so the browser card appears once in a turn, after the
    // steps that contain it, however often the browser is used later.
    const firstBrowsing = parts.find(
      (part) =>
        part.kind === 'tool' &&
        part.source === 'local' &&
        part.displayName === 'Browser' &&
        // Not before the member has allowed it.
        part.state === 'completed',
    );
    // An empty turn has a place only at the end of the chat, where its header can show that work
    // is beginning. The hooks stand above this return because they must run on every render.
    if (messages.length === 0 && !last) return null;
    return (
      <article
        className={classes(css.answer, live && css.live, writing?.kind === 'text' && css.writing)}
        aria-label="Ostrel"
        aria-busy={live}
      >
        <header>
          <AgentMark size={24} />
          <strong>Ostrel</strong>
          <Duration
            session={session}
            since={messages[0]?.createdAt}
            until={newest?.completedAt}
            live={live}
          />
        </header>
        <div ref={body} className={css.body}>
          {toSegments(parts).map((segment) =>
            segment.kind === 'steps' ? (
              <Fragment key={segment.key}>
                <Steps steps={segment.steps} live={live} waiting={live && isWaiting(session)} />
                {segment.steps.some((step) => step === firstBrowsing) && (
                  <BrowserCard sessionId={session.id} />
                )}
                {segment.steps.map(
                  (step) =>
                    step.kind === 'tool' &&
                    step.state === 'completed' && <ResultCards key={step.id} session={session} part={step} />,
                )}
              </Fragment>
            ) : segment.part.kind === 'text' ? (
              <Markdown key={segment.key} text={segment.part.text} streaming={segment.part === writing} />
            ) : segment.part.kind === 'question' ? (
              <ResolvedQuestions key={segment.key} part={segment.part} />
            ) : (
              <p key={segment.key} className={css.state}>
                {segment.part.displaySummary}
              </p>
            ),
          )}
          <FileChips files={filesOf(parts)} />
          <Sources
            sources={parts.flatMap((part) =>
              part.kind === 'source' ? [part] : part.kind === 'tool' ? part.sources : [],
            )}
          />
          {live && (retry?.kind === 'retry' || session.state === 'retrying') && (
            <p className={css.state} role="status">
              <RefreshCw size={14} strokeWidth={1.75} aria-hidden="true" />
              {retry?.kind !== 'retry'
                ? t('chats.retrying')
                : retry.failure?.code === 'gateway_connection_failed'
                  ? t('chats.retryOffline')
                  : t('chats.retryAttempt', { attempt: retry.attempt })}
            </p>
          )}
          {!live && <Ending session={session} messages={messages} first={first} last={last} />}
        </div>
        <div className={css.actions}>
          {!live && parts.some(({ kind }) => kind === 'text') && (
            <CopyButton text={textOf(messages)} html={() => formattedHtml(body.current!)} />
          )}
        </div>
      </article>
    );
  },
  (before, after) =>
    before.session === after.session &&
    before.first === after.first &&
    before.last === after.last &&
    before.messages.length === after.messages.length &&
    before.messages.every((message, index) => message === after.messages[index]),
);

interface DurationProps {
  readonly session: HarnessSession;
  readonly since: string | undefined;
  readonly until: string | null | undefined;
  readonly live: boolean;
}

/**
 * Shows how long the turn has taken: up to now while it is live, up to the newest message's
 * completion afterwards. While the chat waits for the member, a fixed text takes the place of the
 * time.
 */
const Duration = memo(function Duration({ session, since, until, live }: DurationProps) {
  const { t, numbers } = useTexts();
  const waiting = live && isWaiting(session);
  const now = useSeconds(live && !waiting);
  if (waiting) return <span>{t('chats.waitingForYou')}</span>;
  // A missing time is parsed from an empty string and gives NaN, which makes `elapsed` NaN as
  // well.
  const end = live ? now : Date.parse(until ?? '');
  const elapsed = end - Date.parse(since ?? '');
  // Both checks are negated so that NaN takes the early return too, as every comparison with it is
  // false. A live turn at 400 ms says only that it is working, and from 1000 ms it names the time;
  // a settled one without a positive duration shows nothing.
  if (live && !(elapsed >= 1000)) return <span>{t('chats.working')}</span>;
  if (!(elapsed > 0)) return null;
  return (
    <span>
      {t(live ? 'chats.workingFor' : 'chats.workedFor', { duration: durationText(elapsed, numbers, t) })}
    </span>
  );
});

/**
 * Gives the current time, renewed each second while `ticking`. Otherwise no timer runs and the
 * last value stays, so settled answers cause no renders of their own.
 */
function useSeconds(ticking: boolean): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!ticking) return undefined;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [ticking]);
  return now;
}

/**
 * Several answers to one question are joined with commas. With none, or only empty ones, the
 * joined text is empty and the "not answered" text stands in.
 */
function ResolvedQuestions({ part }: { readonly part: PartOf<'question'> }) {
  const { t } = useTexts();
  return (
    <dl className={css.questions}>
      {part.questions.map(({ question, answers }, index) => (
        <div key={index}>
          <dt>{question}</dt>
          <dd>{answers.map(({ value }) => value).join(', ') || t('chats.question.notAnswered')}</dd>
        </div>
      ))}
    </dl>
  );
}
