/*
 * Shows a chat as a virtual list of turns, with older messages offered above it and the unsent
 * prompt, compaction and read failures below. The stored history and the outbox record are merged
 * into `turns`: a prompt still on its way is taken out and drawn on its own, and an empty answer
 * is added where one is due. `useStickToEnd` governs the position at the end. Nearing the top
 * calls `readOlder`, and `useWasPrepended` tells the list when rows were added there so that the
 * reader's place is kept.
 */
import { ArrowDown } from 'lucide-react';
import { useEffect, useMemo, useState, type MouseEvent } from 'react';
import { Virtualizer } from 'virtua';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useCell, useCellValue } from '../../../data/cell.ts';
import { useDelayed } from '../../../data/delayed.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button, LinkButton } from '../../../parts/button.tsx';
import { MarkdownTargetsContext } from '../../../parts/markdown/links.tsx';
import { Failure, SkeletonRows } from '../../../parts/states.tsx';
import { useChats } from '../state/context.tsx';
import type { Conversation } from '../state/conversation.ts';
import { isBusy } from '../state/directory.ts';
import { failureKey } from '../state/failures.ts';
import { AnswerTurn } from './answer.tsx';
import css from './conversation.module.css';
import { CompactionState, OutgoingPrompt, PromptTurn, SummaryTurn } from './prompt.tsx';
import { useChatTargets } from './targets.ts';
import { answerKey, currentAnswer, toTurns, withoutVainSummary, type Turn } from './turns.ts';
import { useStickToEnd } from './use-stick-to-end.ts';

/** The room above the first message, in which older ones are offered. */
const HEAD_PX = 24;
/**
 * Older messages are requested this far from the top, ahead of the reader's arrival there.
 */
const READ_AHEAD_PX = 800;
/**
 * Keeps a brief read failure from flashing up.
 */
const FAILURE_DELAY_MS = 1000;

interface MessagesProps {
  readonly session: HarnessSession;
  readonly conversation: Conversation;
  /** A message of the member is back in the message box. */
  readonly onRestored: () => void;
}

export function Messages({ session, conversation, onRestored }: MessagesProps) {
  const { t } = useTexts();
  const targets = useChatTargets(session.id);
  const chats = useChats();
  const { messages, loaded, older, failure: readFailure } = useCell(conversation.history);
  // An engine that is being replaced has not failed: the messages are read again when it is ready.
  const isStarting = useCell(chats.engine) === 'starting';
  // Null while the failure is held back, which leaves the skeleton rows standing in an empty chat.
  const failure = useDelayed(readFailure !== null && !isStarting, FAILURE_DELAY_MS) ? readFailure : null;
  const compaction = useCellValue(conversation.progress, (progress) => progress.compaction);
  const outgoing = useCellValue(chats.outbox(session.id).record, ({ ordinarySend }) => ordinarySend);
  const { scroller, content, atEnd, jumpToEnd, release } = useStickToEnd();
  const busy = isBusy(session);
  // -1 if the outgoing message is not stored yet, and also if there is none.
  const place = messages.findIndex(({ id }) => id === outgoing?.messageId);
  // A stored prompt arrives piece by piece. Until the engine has taken it, the member's own copy stands in for it.
  const isArriving = outgoing?.deliveryState === 'pending' && place === messages.length - 1;
  // With five messages and a pending send at index 4, the member's copy is shown. Once it is no
  // longer pending, or another message follows it, the stored one takes over.
  const unsent = place < 0 || isArriving ? outgoing : undefined;

  const isWhole = older === 'none';
  const turns = useMemo(() => {
    // The stored pieces of the unsent prompt are left out, or it would appear twice.
    const whole = unsent ? messages.filter(({ id }) => id !== unsent.messageId) : messages;
    const all = toTurns(whole, session.revertedMessageId);
    const stored = isWhole ? withoutVainSummary(all) : all;
    // An empty answer is added only below a final prompt. A reverted chat gets none, nor does an
    // idle one whose next prompt is still unsent.
    if (stored.at(-1)?.kind !== 'prompt' || session.revertedMessageId || (unsent && !busy)) return stored;
    // If the current answer lies before the last turn, the engine is still working on that one and
    // the prompt at the end is waiting, so it gets no answer row yet.
    if (busy && currentAnswer(stored) < stored.length - 1) return stored;
    return [...stored, { kind: 'answer', key: answerKey(stored, ''), messages: [] } as const];
  }, [messages, session.revertedMessageId, unsent, busy, isWhole]);
  // In an idle chat this is the last turn. In a busy one it can be further up, and that turn then
  // gets `last`.
  const current = busy ? currentAnswer(turns) : turns.length - 1;
  const prepended = useWasPrepended(turns);
  const sentId = outgoing?.messageId;
  // Depends on the id alone, so a new message brings the end into view but a change in its
  // delivery state does not.
  useEffect(() => {
    if (sentId) jumpToEnd();
  }, [sentId, jumpToEnd]);
  // Where all that is known lies behind a revert, the messages that count are further up.
  const needsOlder = loaded && turns.length === 0 && older === 'more';
  // `needsOlder` is false while `older` is 'loading' and true again if the batch brought no turn,
  // so reading goes on until one appears or nothing older is left. After 'failed' it stops, and
  // the button at the top remains.
  useEffect(() => {
    if (needsOlder) void conversation.readOlder();
  }, [needsOlder, conversation]);

  const onScroll = (offset: number) => {
    // Only 'more' starts a read, so one under way is not doubled and a failed one waits for the
    // button. Without the `atEnd` test, a chat short enough to show its top and end together would
    // read on by itself.
    if (offset < READ_AHEAD_PX && older === 'more' && !atEnd) void conversation.readOlder();
  };
  // What the member unfolds stays where they clicked it.
  const onClick = ({ target }: MouseEvent) => {
    // Runs in the capture phase, before the control's own handler, so what is about to open still
    // reads `aria-expanded=false`. `closest` also finds it for a click on an icon inside the
    // button. While an answer is growing, the view keeps following it.
    if ((target as HTMLElement).closest('[aria-expanded=false]') && !busy) release();
  };
  // `HEAD_PX` is both the height of the head and the list's `startMargin`; if they differed, the
  // rows would be measured from the wrong place. Index 1 is the first prompt's answer only when
  // the whole chat is known.
  return (
    <div className={css.messages}>
      <div
        ref={scroller}
        role="region"
        aria-label={t('chats.conversation')}
        tabIndex={0}
        className={css.scroller}
        onClickCapture={onClick}
      >
        <div ref={content} className={css.column}>
          <div className={css.head} style={{ height: HEAD_PX }}>
            {older !== 'none' && (
              <LinkButton onClick={() => void conversation.readOlder()}>
                {t(
                  older === 'failed'
                    ? 'chats.olderFailed'
                    : older === 'loading'
                      ? 'common.loading'
                      : 'chats.older',
                )}
              </LinkButton>
            )}
          </div>
          <MarkdownTargetsContext value={targets}>
            <Virtualizer
              data={turns}
              scrollRef={scroller}
              startMargin={HEAD_PX}
              shift={prepended}
              onScroll={onScroll}
            >
              {(turn, index) =>
                turn.kind === 'prompt' ? (
                  <PromptTurn
                    key={turn.key}
                    session={session}
                    message={turn.message}
                    onRestored={onRestored}
                  />
                ) : turn.kind === 'summary' ? (
                  <SummaryTurn key={turn.key} message={turn.message} />
                ) : (
                  <AnswerTurn
                    key={turn.key}
                    session={session}
                    messages={turn.messages}
                    first={isWhole && index === 1}
                    last={index === current && !unsent && !session.revertedMessageId}
                  />
                )
              }
            </Virtualizer>
          </MarkdownTargetsContext>
          {unsent && <OutgoingPrompt sessionId={session.id} send={unsent} />}
          {(compaction === 'running' || (compaction === 'failed' && !messages.at(-1)?.summary)) && (
            <CompactionState state={compaction} />
          )}
          {!loaded && failure && (
            <Failure
              title={t('chats.loadFailed')}
              text={t(failureKey(failure))}
              onRetry={() => void conversation.reload()}
            />
          )}
          {!loaded && !failure && turns.length === 0 && !unsent && <SkeletonRows count={4} />}
        </div>
      </div>
      {!atEnd && (
        <Button small className={css.jump} onClick={jumpToEnd}>
          <ArrowDown size={14} strokeWidth={2} aria-hidden="true" />
          {t('chats.jumpToLatest')}
        </Button>
      )}
    </div>
  );
}

/** Whether the list last grew at its top, so that the reading position is to be kept from the end. */
function useWasPrepended(turns: readonly Turn[]): boolean {
  // Comparing the keys at both ends is enough to tell growth at the top from growth at the bottom.
  // Both are undefined for an empty list.
  const ends = { first: turns[0]?.key, last: turns.at(-1)?.key };
  const [seen, setSeen] = useState({ ...ends, prepended: false });
  // While neither end changes, as when an answer merely grows, the last verdict stands. This
  // return also ends the repeat render that `setSeen` below causes.
  if (seen.first === ends.first && seen.last === ends.last) return seen.prepended;
  // From c, d to a, b, c, d the last key is the same and the first is new: prepended. From c, d to
  // c, d, e the last key is new: not prepended.
  const prepended = seen.last === ends.last;
  // Set during the render rather than in an effect, so that the list gets the right `shift` in the
  // same pass as the new rows.
  setSeen({ ...ends, prepended });
  return prepended;
}
