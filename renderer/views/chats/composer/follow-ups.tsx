/*
 * Lists the messages that wait in a chat's outbox, with one status line above them and buttons to
 * send, edit or remove each. It keeps no state of its own: it reads the outbox record, and each
 * button calls the outbox, whose changed record redraws the list.
 */
import { ArrowUp, CornerDownRight, Pencil, X } from 'lucide-react';
import { useCellValue } from '../../../data/cell.ts';
import { useIsCloudUnreachable } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { IconButton, LinkButton } from '../../../parts/button.tsx';
import { isUnsettled, type Outbox } from '../state/outbox.ts';
import css from './composer.module.css';

interface FollowUpsProps {
  readonly outbox: Outbox;
  /**
   * Changes only the label of the send button; the call behind it is the same.
   */
  readonly busy: boolean;
  /** The agent waits for the member, and so does everything behind it. */
  readonly answerFirst: boolean;
  /**
   * Called after the outbox has been told to edit the message, so the caller can react to that.
   */
  readonly onEdit: () => void;
}

/** The messages that wait their turn. */
export function FollowUps({ outbox, busy, answerFirst, onEdit }: FollowUpsProps) {
  const { t } = useTexts();
  const offline = useIsCloudUnreachable();
  const followUps = useCellValue(outbox.record, (entry) => entry.followUps);
  // A record without the field counts as not paused.
  const paused = useCellValue(outbox.record, (entry) => entry.queuePaused === true);
  // Stands after all the hooks, which must run in the same order on each render.
  if (followUps.length === 0) return null;
  // One message of unknown delivery is enough to change the status line for the whole list.
  const unconfirmed = followUps.some(({ deliveryState }) => deliveryState === 'unknown');
  // Only one state is shown, the first that holds: unconfirmed, paused, offline, answer first,
  // waiting. A queue that is both paused and offline therefore reads as paused and offers to
  // resume. The const assertion keeps the exact keys in the type instead of a plain string.
  const state = unconfirmed
    ? 'chats.unconfirmed'
    : (`chats.queue.${paused ? 'paused' : offline ? 'offline' : answerFirst ? 'answerFirst' : 'waiting'}` as const);
  return (
    <section className={css.queue} aria-label={t('chats.queue.label')}>
      <p role="status">
        {t(state)}
        {unconfirmed ? (
          <LinkButton onClick={() => void outbox.recover()}>{t('chats.checkAgain')}</LinkButton>
        ) : (
          paused && <LinkButton onClick={() => void outbox.resume()}>{t('chats.queue.resume')}</LinkButton>
        )}
      </p>
      <ol>
        {followUps.map((followUp) => {
          const { id, prompt, deliveryState } = followUp;
          // Turns off all three buttons of an unsettled message. Being offline turns off only
          // sending, so waiting messages can still be edited or removed.
          const off = isUnsettled(followUp);
          return (
            <li key={id}>
              <CornerDownRight size={14} strokeWidth={1.75} aria-hidden="true" />
              <span>{prompt.text}</span>
              {deliveryState === 'failed' && <em>{t('chats.queue.notSent')}</em>}
              <IconButton
                small
                label={t(busy ? 'chats.queue.steer' : 'chats.queue.sendNow')}
                off={off || offline}
                onClick={() => void outbox.sendFollowUp(id)}
              >
                <ArrowUp size={14} strokeWidth={1.75} aria-hidden="true" />
              </IconButton>
              <IconButton
                small
                label={t('chats.queue.edit')}
                off={off}
                onClick={() => {
                  outbox.editFollowUp(followUp);
                  onEdit();
                }}
              >
                <Pencil size={14} strokeWidth={1.75} aria-hidden="true" />
              </IconButton>
              <IconButton
                small
                label={t('chats.queue.remove')}
                off={off}
                onClick={() => outbox.removeFollowUp(id)}
              >
                <X size={14} strokeWidth={1.75} aria-hidden="true" />
              </IconButton>
            </li>
          );
        })}
      </ol>
    </section>
  );
}
