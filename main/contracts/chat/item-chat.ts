import { firstCodePoints } from '../values/text.ts';
import type { PromptNote } from './prompt-note.ts';

/** Message ids of the notes that the app writes into item chats; 32 characters made from the ended turn follow. */
export const ITEM_CHAT_NOTE_ID_PREFIX = 'msg_itemnote_';
/** Counted in code points, as `excerpt` does. */
export const ITEM_CHAT_REPLY_EXCERPT_LENGTH = 1500;
export const TURN_ENDED_LABEL = 'Task update';

const MAX_TITLE_LENGTH = 120;

const INSTRUCTION =
  "The app sent this note; the user didn't write it. Tell the user in one sentence what the task needs from them, and link the task. If what the user has already said answers it, pass that on to the task's chat with the chat_message tool instead.";

/** A title that can stand inside the text of a link. */
export function cleanTitle(title: string): string {
  const plain = title
    .replaceAll(/[[\]\p{Cc}]+/gu, ' ')
    .replaceAll(/\s+/g, ' ')
    .trim();
  return firstCodePoints(plain, MAX_TITLE_LENGTH) || 'Untitled task';
}

/** At most `limit` code points of the text, cut at a word where that keeps more than half of them. */
export function excerpt(text: string, limit: number): string {
  const whole = text.trim();
  const cut = firstCodePoints(whole, limit);
  if (cut.length === whole.length) return whole;
  const lastSpace = /\s\S*$/.exec(cut)?.index ?? 0;
  return `${(lastSpace > limit / 2 ? cut.slice(0, lastSpace) : cut).trimEnd()}…`;
}

/** Tells an item chat that a task it started ended its turn and is still open. */
export function itemChatTurnEndedPrompt(
  taskId: string,
  title: string,
  taskChatId: string,
  lastReply: string | null,
): { text: string; note: PromptNote } {
  const reply = lastReply?.trim()
    ? `Its last reply:\n${excerpt(lastReply, ITEM_CHAT_REPLY_EXCERPT_LENGTH)}`
    : 'It left no reply.';
  const text = [
    `The task [${cleanTitle(title)}](ostrel:task/${taskId}) ended its turn without completing (its chat id is ${taskChatId}).`,
    reply,
    '',
    INSTRUCTION,
  ].join('\n');
  return { text: TURN_ENDED_LABEL, note: { label: TURN_ENDED_LABEL, text } };
}

interface ChatPlace {
  readonly parentSessionId: string | null;
  readonly isSubagent?: boolean;
  readonly taskId: string | null;
  readonly workflowRunId?: string;
}

/** The chat that looks after one workflow run: a top-level chat that names the run and no task. */
export function isItemChat<Chat extends ChatPlace>(
  chat: Chat,
): chat is Chat & { readonly workflowRunId: string } {
  const { parentSessionId, isSubagent, taskId, workflowRunId } = chat;
  return parentSessionId === null && !isSubagent && taskId === null && workflowRunId !== undefined;
}
