/*
 * Renders a conversation about the open article: a log of turns above a message box. The turns,
 * the draft and the running state live in a GuideClient; the component reads them from the
 * client's state cell and changes them by calling its methods. Typing goes out through write and
 * comes back as draft, so the box shows what the client holds. A question is sent together with
 * the title of the open article, and Reply draws the answer while it arrives and afterwards.
 */
import { ArrowUp, RotateCcw, Square } from 'lucide-react';
import { useLayoutEffect, type KeyboardEvent } from 'react';
import { MAX_LEARNING_GUIDE_QUESTION_LENGTH } from '../../../main/contracts/ipc/learning-guide.ts';
import { containsCredentialLikeValue } from '../../../main/contracts/safety/credentials.ts';
import { useAccount } from '../../app/account.tsx';
import { useDraftStore } from '../../app/drafts.tsx';
import { useCell } from '../../data/cell.ts';
import { useIsCloudUnreachable, useIsOffline, useRuntime } from '../../data/context.tsx';
import { useKept } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { FaultLine } from '../../parts/fault-line.tsx';
import { Markdown } from '../../parts/markdown/markdown.tsx';
import { AgentMark } from '../../parts/marks.tsx';
import box from '../chats/composer/composer.module.css';
import turns from '../chats/conversation/conversation.module.css';
import { useStickToEnd } from '../chats/conversation/use-stick-to-end.ts';
import { returnFocusToBox } from '../chats/focus.ts';
import { GuideClient } from './guide-client.ts';
import css from './learning.module.css';

interface GuideProps {
  /** Of the article that is open. */
  readonly topicTitle: string;
  /**
   * Learning sets this when the guide takes up the whole view, so that typing can start at once.
   * Beside an article it is false, and focus stays where the reader has it.
   */
  readonly autoFocus: boolean;
}

export function Guide({ topicTitle, autoFocus }: GuideProps) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const { organizationId } = useAccount();
  const offline = useIsOffline();
  const isUnreachable = useIsCloudUnreachable();
  const drafts = useDraftStore<string>('learning-guide');
  // The key does not contain the topic. Moving to another article keeps the same conversation, and
  // only the title sent with the next question changes.
  const client = useKept('learning-guide', () => new GuideClient(desktop.learning, organizationId, drafts));
  const { messages, running, draft, failure } = useCell(client.state);
  const { scroller, content, atEnd, jumpToEnd } = useStickToEnd();
  const last = messages.at(-1);
  // Follows new messages only while the log is already at its end, so a reader who has scrolled up
  // is not pulled down. A layout effect runs before the browser paints, so the log is not first
  // seen at its old position.
  useLayoutEffect(() => {
    if (atEnd && last) jumpToEnd();
  }, [atEnd, last, jumpToEnd]);

  const hasSecret = containsCredentialLikeValue(draft);
  const isHeld = offline || hasSecret;
  // Enter and the send button both end here. The check is needed although the button is off while
  // held, because Enter does not go through the button. Jumping to the end first makes the effect
  // above follow the new turn, even if the member had scrolled up.
  const ask = () => {
    if (isHeld) return;
    jumpToEnd();
    void client.ask(topicTitle);
  };
  // Shift+Enter is left to the textarea and makes a new line. While an input method is composing,
  // Enter confirms the characters and must not send them. Without preventDefault the Enter that
  // sends would also add a line break.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    ask();
  };
  // One fault at a time, the most pressing first: a draft with a secret shows the offline text
  // while offline, and the secret text once the connection is back.
  const fault = offline
    ? t('learning.unreachable')
    : hasSecret
      ? t('chats.composer.secret')
      : failure && t(`learning.${isUnreachable ? 'unreachable' : failure}`);
  // An agent turn without text is drawn only if it is the last one and the guide is running. While
  // the last turn is still the member's, an empty live Reply holds the place. The two cases
  // exclude each other, so there is one waiting reply and not two.
  return (
    <section aria-label={t('learning.guide')} className={css.guide} onFocus={returnFocusToBox}>
      <header>
        <h2>{t('learning.guide')}</h2>
        {messages.length > 0 && (
          <IconButton small label={t('learning.restart')} onClick={() => client.startOver()}>
            <RotateCcw size={14} strokeWidth={1.75} aria-hidden="true" />
          </IconButton>
        )}
      </header>
      <div ref={scroller} role="log" aria-label={t('chats.conversation')} tabIndex={0} className={css.log}>
        <div ref={content}>
          {messages.length === 0 && <p className={css.empty}>{t('learning.empty')}</p>}
          {messages.map(({ id, role, text, state }) =>
            role === 'user' ? (
              <article key={id} aria-label={t('chats.you')} className={turns.prompt}>
                <p className={turns.bubble}>{text}</p>
              </article>
            ) : (
              (text !== '' || (running && id === last?.id)) && (
                <Reply key={id} text={text} live={running && (state === 'streaming' || id === last?.id)} />
              )
            ),
          )}
          {running && last?.role === 'user' && <Reply text="" live />}
        </div>
      </div>
      <div role="group" aria-label={t('chats.composer.label')} className={classes(box.composer, css.box)}>
        <textarea
          rows={1}
          data-message-box
          aria-label={t('learning.ask')}
          placeholder={t('learning.ask')}
          autoFocus={autoFocus}
          maxLength={MAX_LEARNING_GUIDE_QUESTION_LENGTH}
          value={draft}
          className={box.input}
          onChange={({ currentTarget }) => client.write(currentTarget.value)}
          onKeyDown={onKeyDown}
        />
        <div className={box.end}>
          {running ? (
            <IconButton
              key="stop"
              label={t('chats.composer.stop')}
              look="filled"
              className={box.send}
              onClick={() => void client.stop()}
            >
              <Square size={12} fill="currentColor" aria-hidden="true" />
            </IconButton>
          ) : (
            <IconButton
              label={t('chats.composer.send')}
              look="filled"
              off={isHeld || draft.trim() === ''}
              className={classes(box.send, !isHeld && box.idle)}
              onClick={ask}
            >
              <ArrowUp size={16} strokeWidth={2} aria-hidden="true" />
            </IconButton>
          )}
        </div>
        {fault && <FaultLine>{fault}</FaultLine>}
      </div>
    </section>
  );
}

/**
 * Empty text is a normal input: the reply then shows its header and the working label alone. The
 * live flag switches the label, aria-busy, the styling and the streaming mode of Markdown
 * together.
 */
function Reply({ text, live }: { readonly text: string; readonly live: boolean }) {
  const { t } = useTexts();
  return (
    <article aria-label="Ostrel" aria-busy={live} className={classes(turns.answer, live && turns.live)}>
      <header>
        <AgentMark size={24} />
        <strong>Ostrel</strong>
        {live && t('chats.working')}
      </header>
      <div className={turns.body}>
        <Markdown text={text} streaming={live} />
      </div>
    </article>
  );
}
