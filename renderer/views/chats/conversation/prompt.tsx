/*
 * Draws what stands between the answers of a chat: prompts, prompts not yet confirmed, summaries
 * and the state of a compaction. `PromptTurn` first picks out the prompts that the member did not
 * type, by id prefix or by text, and shows them as a divider, a relayed message or a folded text.
 * What is left gets a bubble with copy, revert and fork. `OutgoingPrompt` stands in for a message
 * until it is confirmed, and its foot follows the delivery state.
 */
import { CloudUpload, GitFork, Undo2 } from 'lucide-react';
import { memo, useState, type ReactNode } from 'react';
import { parseChatMessagePrompt } from '../../../../main/contracts/chat/chat-message.ts';
import { ITEM_CHAT_NOTE_ID_PREFIX } from '../../../../main/contracts/chat/item-chat.ts';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import { CHAT_MESSAGE_ID_PREFIX } from '../../../../main/contracts/harness/internal-agents.ts';
import type { HarnessMessage } from '../../../../main/contracts/harness/messages.ts';
import { QUOTA_RECOVERY_TEXT } from '../../../../main/contracts/harness/prompt-text.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import type { HarnessSessionUiEntry } from '../../../../main/contracts/harness/ui-state.ts';
import { isMeetingSummaryPrompt } from '../../../../main/contracts/meetings/summary-prompt.ts';
import { parseTaskPrompt } from '../../../../main/contracts/work-items/launch-prompt.ts';
import { useLasting } from '../../../data/delayed.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { IconButton, LinkButton } from '../../../parts/button.tsx';
import { CopyButton } from '../../../parts/copy-button.tsx';
import { Confirmation } from '../../../parts/dialog.tsx';
import { Markdown } from '../../../parts/markdown/markdown.tsx';
import { Spinner } from '../../../parts/spinner.tsx';
import { useChatCommands } from '../commands.ts';
import { useChats } from '../state/context.tsx';
import { isBusy } from '../state/directory.ts';
import css from './conversation.module.css';
import { FileChips, NamedFiles } from './files.tsx';
import { RelayedMessage } from './relayed.tsx';
import { hasBrokenOff, textOf } from './turns.ts';

/**
 * A send that takes no longer than this says nothing about itself.
 */
const SLOW_MS = 2000;

interface PromptTurnProps {
  readonly session: HarnessSession;
  readonly message: HarnessMessage;
  readonly onRestored: () => void;
}

/**
 * Memoized, so a growing answer does not render the prompts again as long as their props stay the
 * same objects.
 */
export const PromptTurn = memo(function PromptTurn({ session, message, onRestored }: PromptTurnProps) {
  const { t, date } = useTexts();
  const commands = useChatCommands(session);
  const [isAsking, setAsking] = useState(false);
  const [isForking, setForking] = useState(false);
  // The hooks all stand above this line: the returns below leave early for some messages, and
  // React needs the same hooks in each render.
  const text = textOf([message]);
  // The engine stores this prompt with the record of the interrupted work in it, which is meant for the model.
  if (text === QUOTA_RECOVERY_TEXT || text.endsWith('</quota-recovery-records>')) {
    return <p className={css.divider}>{t('chats.limit.continued')}</p>;
  }
  if (message.id.startsWith(ITEM_CHAT_NOTE_ID_PREFIX))
    return <p className={css.divider}>{t('receipts.taskUpdate')}</p>;
  // Needs both the id prefix and a text that parses. A message typed in the same form is therefore
  // not taken for a relayed one, and one that does not parse falls through to the ordinary
  // display.
  const relayed = message.id.startsWith(CHAT_MESSAGE_ID_PREFIX) && parseChatMessagePrompt(text);
  if (relayed) return <RelayedMessage message={relayed} />;
  if (isMeetingSummaryPrompt(text)) {
    return (
      <FoldedText label={t('meetings.summaryOrigin')} action={t('taskAgent.briefing')}>
        <p className={css.plain}>{text}</p>
      </FoldedText>
    );
  }
  // Tried only in the chat of a task, and against that task's id; null leaves the text as it is.
  const taskPrompt = session.taskId === null ? null : parseTaskPrompt(text, session.taskId);
  const briefing = taskPrompt && (
    <FoldedText label={t(`taskAgent.prompts.${taskPrompt.kind}`)} action={t('taskAgent.briefing')}>
      <Markdown text={taskPrompt.briefing} />
    </FoldedText>
  );
  // With no instructions added, the folded briefing is all there is: no bubble, and nothing to
  // copy, revert or fork.
  if (taskPrompt?.instructions === '') return briefing;
  // A task prompt with the instructions "Use blue" shows its briefing folded and "Use blue" in the
  // bubble, which is also all that the copy button takes. Any other prompt is shown in full.
  const shown = taskPrompt?.instructions ?? text;
  // Neither revert nor fork is offered during an answer or in an archived chat; copying is.
  const locked = isBusy(session) || session.lifecycle === 'archived';
  // Only a revert that went through reports the text as restored.
  const revert = async () => {
    // After the closing dialog has given the focus back.
    if (await commands.revert(message)) requestAnimationFrame(onRestored);
    return null;
  };
  const fork = async () => {
    // Keeps the button off until the copy is made, so a second click does not fork twice.
    setForking(true);
    await commands.fork(message);
    setForking(false);
  };
  // A prompt of files alone has no bubble. The question before a revert has its own wording for a
  // chat that works in a folder.
  return (
    <>
      {briefing}
      <article className={css.prompt} aria-label={t('chats.you')}>
        <FileChips files={message.parts.filter((part) => part.kind === 'attachment')} />
        {shown !== '' && <p className={css.bubble}>{shown}</p>}
        <div className={css.actions}>
          <time dateTime={message.createdAt}>{date(new Date(message.createdAt), 'time')}</time>
          <CopyButton text={shown} />
          <IconButton small label={t('chats.revert')} off={locked} onClick={() => setAsking(true)}>
            <Undo2 size={14} strokeWidth={1.75} aria-hidden="true" />
          </IconButton>
          <IconButton small label={t('chats.forkHere')} off={locked || isForking} onClick={() => void fork()}>
            <GitFork size={14} strokeWidth={1.75} aria-hidden="true" />
          </IconButton>
        </div>
      </article>
      {isAsking && (
        <Confirmation
          title={t('chats.revertQuestion.title')}
          text={t(`chats.revertQuestion.${session.workspaceHandleId === null ? 'text' : 'folderText'}`)}
          action={t('chats.revertQuestion.action')}
          onConfirm={revert}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  );
});

interface OutgoingPromptProps {
  readonly sessionId: HarnessSessionId;
  readonly send: NonNullable<HarnessSessionUiEntry['ordinarySend']>;
}

/** A message that the engine has not confirmed yet. */
export function OutgoingPrompt({ sessionId, send }: OutgoingPromptProps) {
  const { t } = useTexts();
  const chats = useChats();
  // The outbox is settled first and the history read afterwards, so that a message that did get
  // through is found there and replaces this copy.
  const check = async () => {
    await chats.outbox(sessionId).recover();
    await chats.conversation(sessionId).reload();
  };
  // A network that has just gone silent is noticed only after a while.
  const isSlow = useLasting(send.deliveryState === 'pending', SLOW_MS);
  const { text, attachmentHandleIds, workspaceReferenceIds } = send.prompt;
  // Both kinds of handle are looked up in the same table of names. One without a name there is
  // skipped, not shown as a raw handle.
  const files = [...attachmentHandleIds, ...workspaceReferenceIds];
  // Three feet are possible: an 'unknown' delivery offers another check, a slow pending one says
  // that it is being sent, and otherwise an empty row stands where a stored prompt has its
  // actions.
  return (
    <article className={css.prompt} aria-label={t('chats.you')} aria-busy={send.deliveryState === 'pending'}>
      <NamedFiles names={files.flatMap((handle) => chats.fileNames.get(handle) ?? [])} />
      <p className={css.bubble}>{text}</p>
      {send.deliveryState === 'unknown' ? (
        <p className={css.state} role="status">
          <CloudUpload size={14} strokeWidth={1.75} aria-hidden="true" />
          {t('chats.unconfirmed')}
          <LinkButton onClick={() => void check()}>{t('chats.checkAgain')}</LinkButton>
        </p>
      ) : isSlow ? (
        <p className={css.state} role="status">
          {t('tasks.sending')}
        </p>
      ) : (
        <div className={css.actions} />
      )}
    </article>
  );
}

/** From here on the agent knows the earlier messages only by this summary. */
export const SummaryTurn = memo(function SummaryTurn({ message }: { readonly message: HarnessMessage }) {
  const { t } = useTexts();
  // Tested before the state: a summary that broke off may be incomplete too, and the next line
  // would hide it without a word.
  if (hasBrokenOff(message)) return <p className={css.divider}>{t('chats.compactionFailed')}</p>;
  // One still being written shows nothing here; `CompactionState` speaks for it below the list.
  if (message.state !== 'complete') return null;
  const text = textOf([message]);
  // Without text there is nothing to unfold, so the divider comes without a button.
  if (text === '') return <p className={css.divider}>{t('chats.compacted')}</p>;
  return (
    <FoldedText label={t('chats.compacted')} action={t('chats.summary')}>
      <Markdown text={text} />
    </FoldedText>
  );
});

interface FoldedTextProps {
  readonly label: string;
  readonly action: string;
  readonly children: ReactNode;
}

/** A text that was written for the model, behind a line that says what happened. */
function FoldedText({ label, action, children }: FoldedTextProps) {
  // Closed at first, and the content is rendered only while open, so a long briefing costs nothing
  // until someone asks for it.
  const [open, setOpen] = useState(false);
  // `aria-expanded` does more than inform assistive technology: the click handler in `Messages`
  // looks for it to keep the view in place while this opens.
  return (
    <div>
      <p className={css.divider}>
        {label}
        <LinkButton aria-expanded={open} onClick={() => setOpen(!open)}>
          {action}
        </LinkButton>
      </p>
      {open && <div className={css.summary}>{children}</div>}
    </div>
  );
}

export function CompactionState({ state }: { readonly state: 'running' | 'failed' }) {
  const { t } = useTexts();
  return (
    <p className={css.divider} role="status">
      {state === 'running' && <Spinner />}
      {t(state === 'running' ? 'chats.compacting' : 'chats.compactionFailed')}
    </p>
  );
}
