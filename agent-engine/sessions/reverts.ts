import { EngineRefusal, type EngineInput } from '../../main/contracts/engine/calls.ts';
import type { EngineMessage, EngineSession } from '../../main/contracts/engine/parts.ts';
import type { RestoreRange } from '../../main/support/snapshots/restore-files.ts';
import type { WorkTreeSnapshots } from '../../main/support/snapshots/snapshots.ts';
import { logFailure } from '../log.ts';
import type { Chat } from './chat.ts';
import type { Sessions } from './sessions.ts';

const snapshotOf = (message: EngineMessage | undefined) =>
  message?.info.role === 'user' ? message.info.snapshot : undefined;

/** Takes a chat back to a message, and in a Git work tree its files too. When Git fails, only the chat moves. */
export class Reverts {
  readonly #sessions: Sessions;
  readonly #snapshots: WorkTreeSnapshots;

  constructor(sessions: Sessions, snapshots: WorkTreeSnapshots) {
    this.#sessions = sessions;
    this.#snapshots = snapshots;
  }

  async snapshot({ directory }: Chat): Promise<string | undefined> {
    const id = await this.#snapshots
      .track(directory)
      .catch((error: unknown) => logFailure('snapshot', error));
    return id ?? undefined;
  }

  async revert(chat: Chat, { messageID, partID }: EngineInput<'session.revert'>): Promise<EngineSession> {
    const message = chat.message(messageID);
    if (partID !== undefined && !message.parts.some(({ id }) => id === partID))
      throw new EngineRefusal('NotFoundError', 'The part does not exist.');
    const target = snapshotOf(message);
    const current = target && (await this.snapshot(chat));
    // The way back leads to before the first revert, so edits made since then could not be brought back.
    const keepEditsSince = this.#revertStates(chat);
    // Saved before any file changes, so that a crash cannot take away the way back.
    const reverted = this.#sessions.update(chat.id, (session) => {
      session.revert = { messageID, partID, snapshot: session.revert?.snapshot ?? current };
    });
    if (target && current) await this.#restore(chat, { target, current, keepEditsSince });
    return reverted;
  }

  async unrevert(chat: Chat): Promise<EngineSession> {
    const { revert } = this.#sessions.get(chat.id);
    const target = revert?.snapshot;
    const current = target && (await this.snapshot(chat));
    if (target && current)
      await this.#restore(chat, { target, current, keepEditsSince: this.#revertStates(chat) });
    return this.#sessions.update(chat.id, (session) => delete session.revert);
  }

  /** The files before and after the revert that stands. A file that equals neither was edited since. */
  #revertStates(chat: Chat): string[] {
    const { revert } = this.#sessions.get(chat.id);
    const reverted = revert && snapshotOf(chat.find(revert.messageID));
    return reverted && revert.snapshot ? [reverted, revert.snapshot] : [];
  }

  async #restore({ directory }: Chat, range: RestoreRange): Promise<void> {
    await this.#snapshots.restore(directory, range).catch((error: unknown) => logFailure('restore', error));
  }
}
