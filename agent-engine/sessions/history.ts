// Going back in a chat: forks and reverts.
import type { EngineMessage, EngineSession } from '../../main/contracts/engine/parts.ts';
import { createId } from '../identifiers.ts';
import { ABORTED } from '../models/failures.ts';
import { endOpenPart, type Chat } from './chat.ts';

type RevertMark = NonNullable<EngineSession['revert']>;

/** Gives fresh copies of messages ids of their own in another session. */
export function rehome(messages: EngineMessage[], sessionID: string): EngineMessage[] {
  const ids = new Map(messages.map(({ info }) => [info.id, createId('msg')]));
  const now = Date.now();
  for (const { info, parts } of messages) {
    const messageID = ids.get(info.id) ?? info.id;
    // A prompt's parts are named after their message, and the runtime finds them by those names.
    const [oldStem, newStem] = [info.id, messageID].map((id) => id.replace(/^msg_/, 'prt_')) as [
      string,
      string,
    ];
    for (const part of parts) {
      const id = part.id.startsWith(oldStem) ? newStem + part.id.slice(oldStem.length) : createId('prt');
      Object.assign(part, { id, sessionID, messageID });
    }
    Object.assign(info, { id: messageID, sessionID });
    if (info.role === 'user') continue;
    info.parentID = ids.get(info.parentID) ?? info.parentID;
    if (info.time.completed !== undefined) continue;
    // The original is still being written; nobody will finish the copy.
    info.time.completed = now;
    info.error = ABORTED;
    for (const part of parts) endOpenPart(part, now);
  }
  return messages;
}

/** Deletes what a revert has hidden. */
export function dropReverted(chat: Chat, { messageID, partID }: RevertMark): void {
  const marked = chat.find(messageID);
  if (!marked) return;
  // Newest first: after a crash the mark still names a message, and the rest is dropped next time.
  for (const { info, parts } of chat.messages({ from: marked.info.time.created }).reverse()) {
    const kept = info.id === messageID ? parts.findIndex(({ id }) => id === partID) : -1;
    if (kept <= 0) chat.removeMessage(info.id);
    else for (const part of parts.slice(kept)) chat.removePart(part);
  }
}
