import { EngineRefusal, type EngineInput } from '../../main/contracts/engine/calls.ts';
import type { EngineMessage, EngineSession, EngineUserMessage } from '../../main/contracts/engine/parts.ts';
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

/** A prompt that is being answered, and the files before that. */
export interface TrackedPrompt {
  readonly prompt: EngineUserMessage;
  readonly before: string;
}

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

  /**
   * Keeps with the prompt what this chat, and those that it started, have done to the files since the snapshot. Returns
   * the files as they are now.
   */
  async saveStep(chat: Chat, { prompt, before }: TrackedPrompt): Promise<string | undefined> {
    const messages = this.#sessions
      .family(chat.id)
      .flatMap((session) => this.#store.messages(session.id, { from: prompt.time.created }));
    const calls = messages.flatMap(({ parts }) => parts.filter((part) => part.type === 'tool'));
    const step = await this.#snapshots
      .step(chat.directory, before, calls)
      .catch((error: unknown) => logFailure('snapshot', error));
    if (!step) return undefined;
    const { info } = chat.message(prompt.id);
    const earlier = info.role === 'user' ? info.steps : undefined;
    chat.saveSnapshots(prompt.id, { steps: [...(earlier ?? []), step] });
    return step.after;
  }

  /** Makes up for the end of a turn that was cut off with the engine. */
  async recoverStep(chat: Chat, promptID: string): Promise<void> {
    const prompt = chat.find(promptID)?.info;
    if (prompt?.role === 'user' && prompt.snapshot && !prompt.steps)
      await this.saveStep(chat, { prompt, before: prompt.snapshot });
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
