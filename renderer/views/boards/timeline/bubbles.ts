/*
 * Shortens the messages of a chat to a few bubbles and lines. Messages are first grouped into
 * turns; a prompt is then sorted by who wrote it, while the answers of a turn shrink to their last
 * words. Texts that end up in a bubble are cut to an excerpt, and blank ones vanish.
 */
import { parseChatMessagePrompt } from '../../../../main/contracts/chat/chat-message.ts';
import { excerpt, ITEM_CHAT_NOTE_ID_PREFIX } from '../../../../main/contracts/chat/item-chat.ts';
import { CHAT_MESSAGE_ID_PREFIX } from '../../../../main/contracts/harness/internal-agents.ts';
import type { HarnessMessage } from '../../../../main/contracts/harness/messages.ts';
import { QUOTA_RECOVERY_TEXT } from '../../../../main/contracts/harness/prompt-text.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { parseTaskPrompt } from '../../../../main/contracts/work-items/launch-prompt.ts';
import type { PlainTextKey } from '../../../i18n/texts.ts';
import { textOf, toTurns } from '../../chats/conversation/turns.ts';

const MAX_BUBBLE_LENGTH = 400;

type Content =
  | { readonly kind: 'in' | 'out'; readonly text: string }
  | { readonly kind: 'line'; readonly label: PlainTextKey };

/** A chat in short. Prompts that the app wrote become lines, so that they never pass for the member's words. */
export function toBubbles(
  messages: readonly HarnessMessage[],
  { taskId, revertedMessageId }: Pick<HarnessSession, 'taskId' | 'revertedMessageId'>,
): readonly (Content & { readonly key: string })[] {
  return toTurns(messages, revertedMessageId).flatMap((turn) => {
    if (turn.kind === 'summary') return [];
    const contents =
      turn.kind === 'prompt'
        ? promptContents(turn.message, taskId)
        : bubble('in', turn.messages.map((message) => textOf([message])).findLast(Boolean) ?? '');
    // A turn yields at most one line and one bubble, so its key together with the kind stays
    // unique.
    return contents.map((content) => ({ ...content, key: `${turn.key}:${content.kind}` }));
  });
}

/**
 * The checks run from the app's own texts to the member's: whatever none of them recognises is
 * shown as the member's words.
 */
function promptContents(message: HarnessMessage, taskId: string | null): Content[] {
  const text = textOf([message]);
  if (text === QUOTA_RECOVERY_TEXT || text.endsWith('</quota-recovery-records>')) {
    return [{ kind: 'line', label: 'chats.limit.continued' }];
  }
  if (message.id.startsWith(ITEM_CHAT_NOTE_ID_PREFIX))
    return [{ kind: 'line', label: 'receipts.taskUpdate' }];
  // Without the prefix nothing is parsed, so a member who types such a text keeps it as their own.
  const relayed = message.id.startsWith(CHAT_MESSAGE_ID_PREFIX) && parseChatMessagePrompt(text);
  if (relayed) return [{ kind: 'line', label: 'receipts.fromChat' }, ...bubble('in', relayed.text)];
  // A chat without a task has no launch prompt to look for.
  const launch = taskId === null ? null : parseTaskPrompt(text, taskId);
  if (!launch) return bubble('out', text);
  return [{ kind: 'line', label: `taskAgent.prompts.${launch.kind}` }, ...bubble('out', launch.instructions)];
}

/**
 * A blank text gives no bubble, so a launch without instructions leaves just its line.
 */
function bubble(kind: 'in' | 'out', text: string): Content[] {
  return text === '' ? [] : [{ kind, text: excerpt(text, MAX_BUBBLE_LENGTH) }];
}
