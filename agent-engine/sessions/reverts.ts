import { EngineRefusal, type EngineInput } from '../../main/contracts/engine/calls.ts';
import type { EngineMessage, EngineSession } from '../../main/contracts/engine/parts.ts';
import type { RestoreRange, SnapshotStep } from '../../main/support/snapshots/restore-files.ts';
import type { WorkTreeSnapshots } from '../../main/support/snapshots/snapshots.ts';
import { logFailure } from '../log.ts';
import type { Chat } from './chat.ts';
import type { Sessions } from './sessions.ts';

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
    const earlier = this.#revertSteps(chat);
    const steps = [...turnSteps(chat, message), ...earlier];
    const current = steps.length > 0 ? await this.snapshot(chat) : undefined;
    // Saved before any file changes, so that a crash cannot take away the way back.
    const reverted = this.#sessions.update(chat.id, (session) => {
      const snapshot = session.revert?.snapshot ?? current;
      session.revert = { messageID, partID, snapshot, ...(earlier.length > 0 && { steps: earlier }) };
    });
    const after = current && (await this.#restore(chat, { current, steps }));
    if (!after) return reverted;
    return this.#sessions.update(chat.id, ({ revert }) => {
      if (revert) revert.steps = [...earlier, { before: current, after }];
    });
  }

  async unrevert(chat: Chat): Promise<EngineSession> {
    const steps = this.#revertSteps(chat);
    const current = steps.length > 0 ? await this.snapshot(chat) : undefined;
    if (current) await this.#restore(chat, { current, steps });
    return this.#sessions.update(chat.id, (session) => delete session.revert);
  }

  /** What the reverts that stand did to the files. */
  #revertSteps(chat: Chat): SnapshotStep[] {
    const { revert } = this.#sessions.get(chat.id);
    if (!revert?.snapshot) return [];
    if (revert.steps) return revert.steps;
    // It was cut short, and may have reached any of the files.
    const info = chat.find(revert.messageID)?.info;
    const after = info?.role === 'user' ? info.snapshot : undefined;
    return after ? [{ before: revert.snapshot, after }] : [];
  }

  async #restore({ directory }: Chat, range: RestoreRange): Promise<string | null> {
    try {
      return await this.#snapshots.restore(directory, range);
    } catch (error) {
      logFailure('restore', error);
      return null;
    }
  }
}

/** What the chat's turns did to the files, from this message on. */
function turnSteps(chat: Chat, { info }: EngineMessage): SnapshotStep[] {
  return chat
    .messages({ from: info.time.created })
    .flatMap(({ info: later }) => (later.role === 'user' ? (later.steps ?? []) : []));
}
