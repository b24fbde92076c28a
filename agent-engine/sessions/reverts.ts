import { EngineRefusal, type EngineInput } from '../../main/contracts/engine/calls.ts';
import type { EngineMessage, EngineSession } from '../../main/contracts/engine/parts.ts';
import type { SnapshotStep } from '../../main/support/snapshots/restore-files.ts';
import {
  bringBackFiles,
  rewindFiles,
  rewindSteps,
  type ChatFiles,
} from '../../main/support/snapshots/rewind.ts';
import type { WorkTreeSnapshots } from '../../main/support/snapshots/snapshots.ts';
import { logFailure } from '../log.ts';
import type { Chat } from './chat.ts';
import type { Sessions } from './sessions.ts';
import type { Store } from './store.ts';

const logRestoring = (error: unknown) => logFailure('restore', error);

/** Takes a chat back to a message, and in a Git work tree its files too. When Git fails, only the chat moves. */
export class Reverts {
  readonly #sessions: Sessions;
  readonly #snapshots: WorkTreeSnapshots;
  readonly #store: Pick<Store, 'messages'>;

  constructor(sessions: Sessions, snapshots: WorkTreeSnapshots, store: Pick<Store, 'messages'>) {
    this.#sessions = sessions;
    this.#snapshots = snapshots;
    this.#store = store;
  }

  async snapshot({ directory }: Chat): Promise<string | undefined> {
    const id = await this.#snapshots
      .track(directory)
      .catch((error: unknown) => logFailure('snapshot', error));
    return id ?? undefined;
  }

  /** What this chat, and those that it started, have done to the files since the snapshot. */
  async step({ id, directory }: Chat, before: string, since: number): Promise<SnapshotStep | undefined> {
    const messages = this.#sessions
      .family(id)
      .flatMap((session) => this.#store.messages(session.id, { from: since }));
    const calls = messages.flatMap(({ parts }) => parts.filter((part) => part.type === 'tool'));
    const step = await this.#snapshots
      .step(directory, before, calls)
      .catch((error: unknown) => logFailure('snapshot', error));
    return step ?? undefined;
  }

  async revert(chat: Chat, { messageID, partID }: EngineInput<'session.revert'>): Promise<EngineSession> {
    const message = chat.message(messageID);
    if (partID !== undefined && !message.parts.some(({ id }) => id === partID))
      throw new EngineRefusal('NotFoundError', 'The part does not exist.');
    const { revert } = this.#sessions.get(chat.id);
    await rewindFiles(
      this.#filesOf(chat),
      turnSteps(chat, message),
      { snapshot: revert?.snapshot, steps: this.#revertSteps(chat) },
      ({ snapshot, steps }) =>
        this.#sessions.update(chat.id, (session) => {
          session.revert = { messageID, partID, snapshot: snapshot ?? undefined, steps: steps && [...steps] };
        }),
      logRestoring,
    );
    return this.#sessions.get(chat.id);
  }

  async unrevert(chat: Chat): Promise<EngineSession> {
    await bringBackFiles(this.#filesOf(chat), this.#revertSteps(chat)).catch((error: unknown) => {
      logRestoring(error);
      throw new EngineRefusal('ConflictError', 'The files could not be put back. Try again.');
    });
    return this.#sessions.update(chat.id, (session) => delete session.revert);
  }

  #revertSteps(chat: Chat): readonly SnapshotStep[] {
    const { revert } = this.#sessions.get(chat.id);
    const info = revert && chat.find(revert.messageID)?.info;
    return revert ? rewindSteps(revert, info?.role === 'user' ? info.snapshot : undefined) : [];
  }

  #filesOf({ directory }: Chat): ChatFiles {
    return {
      track: () => this.#snapshots.track(directory),
      restore: (range) => this.#snapshots.restore(directory, range),
    };
  }
}

/** What the chat's turns did to the files, from this message on. */
function turnSteps(chat: Chat, { info }: EngineMessage): SnapshotStep[] {
  return chat
    .messages({ from: info.time.created })
    .flatMap(({ info: later }) => (later.role === 'user' ? (later.steps ?? []) : []));
}
