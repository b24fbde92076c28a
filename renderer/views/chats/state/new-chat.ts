import type { PromptNote } from '../../../../main/contracts/chat/prompt-note.ts';
import type {
  HarnessSessionId,
  OpaqueWorkspaceHandleId,
} from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { Cell } from '../../../data/cell.ts';
import type { ChatDirectory } from './directory.ts';
import type { ChatFault } from './failures.ts';
import type { Outbox } from './outbox.ts';
import {
  cleared,
  createChatRecord,
  isBlank,
  withPromptRestored,
  type ChatRecord,
  type Prompt,
  type ReadyPrompt,
} from './prompts.ts';
import type { Relay, Result } from './relay.ts';

/** The draft of a chat that does not exist yet is saved under this id. */
const DRAFT_ID = 'new-chat';
/** The engine names a chat after its first message. */
const PLACEHOLDER_TITLE = 'New chat';
/** The runtime refuses to delete an empty chat that is younger. */
const ABANDONED_AFTER_MS = 30 * 60_000;

export function isUntitled({ title }: HarnessSession): boolean {
  return title === PLACEHOLDER_TITLE || /^(?:New|Child) session - \d{4}-/.test(title);
}

interface Chats {
  readonly relay: Relay;
  readonly directory: ChatDirectory;
  outbox(sessionId: HarnessSessionId): Outbox;
  /** Shows a new chat where this one is open. */
  leave(sessionId: HarnessSessionId): void;
}

/** For a chat that begins inside another view. */
interface NewChatPlace {
  readonly draftId: string;
  /** The item that the chat looks after. */
  readonly item?: Pick<HarnessSession, 'title' | 'workflowRunId'>;
}

/** The chat that the member is about to begin. */
export class NewChat {
  readonly record: ChatRecord;
  /** Null for the member's Private folder. */
  readonly workspace = new Cell<OpaqueWorkspaceHandleId | null>(null);
  /** A shared project, whose folder the runtime finds by itself. */
  readonly project = new Cell<{ readonly id: string; readonly name: string } | null>(null);
  /** Why the last try did not begin a chat. */
  readonly failure = new Cell<{ readonly code: ChatFault; readonly prompt: ReadyPrompt } | null>(null);
  readonly #chats: Chats;
  readonly #item: NewChatPlace['item'];
  #note: PromptNote | null = null;
  /** The chat that the next message goes to. The directory keeps it out of the list until then. */
  #created: Promise<Result<HarnessSession>> | null = null;

  constructor(chats: Chats, place: NewChatPlace = { draftId: DRAFT_ID }) {
    this.#chats = chats;
    this.#item = place.item;
    this.record = createChatRecord(chats.relay, place.draftId as HarnessSessionId);
  }

  attachNote(note: PromptNote): void {
    this.#note = note;
  }

  placeIn(
    workspace: OpaqueWorkspaceHandleId | null,
    project: ReturnType<NewChat['project']['get']> = null,
  ): void {
    if (workspace === this.workspace.get() && project?.id === this.project.get()?.id) return;
    this.workspace.set(workspace);
    this.project.set(project);
    this.#created = null;
    this.failure.set(null);
    // They name files of the other folder.
    this.record.change((entry) => ({ ...entry, draft: { ...entry.draft, workspaceReferenceIds: [] } }));
  }

  /** The Private folder's handle is known only to a chat in it, so asking for it creates the chat. */
  async resolveWorkspace(): Promise<OpaqueWorkspaceHandleId | null> {
    const chosen = this.workspace.get();
    if (chosen) return chosen;
    const created = await this.#create();
    return created.ok ? created.value.workspaceHandleId : null;
  }

  /** Creates the chat and hands it the prompt. */
  async begin(prompt: ReadyPrompt): Promise<Result<HarnessSession>> {
    const created = await this.#create();
    this.failure.set(created.ok ? null : { code: created.code, prompt });
    if (!created.ok) return created;
    this.#created = null;
    const { id } = created.value;
    const outbox = this.#chats.outbox(id);
    await outbox.record.load();
    outbox.attachNote(this.#note);
    this.#note = null;
    this.#chats.directory.release(id);
    const [workspace, project] = [this.workspace.get(), this.project.get()];
    void outbox.submit(prompt).then(() => {
      if (!this.#takeBack(id, prompt)) return;
      this.workspace.set(workspace);
      this.project.set(project);
    });
    // What was typed while the chat was being created goes along into its message box.
    const typed = this.record.get().draft.text.trimStart();
    if (typed.startsWith(prompt.text) && typed.trim() !== prompt.text) {
      outbox.restore({ ...cleared(prompt), text: typed.slice(prompt.text.length).trimStart() });
    }
    this.record.change((entry) => ({ ...entry, draft: cleared(prompt) }));
    this.workspace.set(null);
    this.project.set(null);
    return created;
  }

  /** Moves here what was typed in a message box that the member can no longer reach. False if there was nothing. */
  takeOver(record: ChatRecord): boolean {
    // References name files of the folder that the other chat was to work in.
    const draft = { ...record.get().draft, workspaceReferenceIds: [] };
    if (isBlank(draft)) return false;
    this.#move(record, draft);
    return true;
  }

  /** Deletes the chats that were created and never got a message or a draft. */
  async removeAbandoned(): Promise<void> {
    for (const session of this.#chats.directory.state.get().sessions.values()) {
      if (!isEmptyChat(session)) continue;
      const { record } = this.#chats.outbox(session.id);
      if (!(await record.load())) continue;
      const { draft, followUps, ordinarySend } = record.get();
      if (!isBlank(draft) || followUps.length > 0 || ordinarySend) continue;
      this.#hide(session);
      const isOld = Date.now() - Date.parse(session.createdAt) > ABANDONED_AFTER_MS;
      const request = { schemaVersion: 1, sessionId: session.id, onlyIfEmpty: true } as const;
      if (isOld) await this.#chats.relay.call('sessions.delete', request);
    }
  }

  /**
   * A refused first message returns to this box, and the next one goes to the same chat: otherwise each try would leave an
   * untitled one behind. It stays in its chat if the member has gone on here or there.
   */
  #takeBack(id: HarnessSessionId, prompt: ReadyPrompt): boolean {
    const session = this.#chats.directory.get(id);
    const { record, sending } = this.#chats.outbox(id);
    const { draft, followUps } = record.get();
    const { failure } = sending.get();
    const hasGoneOn = followUps.length > 0 || this.#created !== null || !isBlank(this.record.get().draft);
    if (failure === null || hasGoneOn || session?.hasMessages !== false) return false;
    this.#move(record, draft);
    this.#created = Promise.resolve({ ok: true, value: session });
    this.failure.set({ code: failure, prompt });
    this.#hide(session);
    return true;
  }

  #move(record: ChatRecord, draft: Prompt): void {
    this.record.change((entry) => ({ ...entry, draft: withPromptRestored(entry.draft, draft) }));
    record.change((entry) => ({ ...entry, draft: cleared(draft) }));
  }

  #hide(session: HarnessSession): void {
    this.#chats.directory.reserve(session);
    this.#chats.leave(session.id);
  }

  async #create(): Promise<Result<HarnessSession>> {
    const earlier = await this.#created;
    const unused = earlier?.ok && this.#chats.directory.reserved(earlier.value.id);
    if (unused) return { ok: true, value: unused };
    this.#created = this.#createIn();
    return this.#created;
  }

  /** An engine restart may cut the call before or after the chat exists, so the list decides whether to try again. */
  async #createIn(): Promise<Result<HarnessSession>> {
    const workspaceHandleId = this.workspace.get();
    // For a folder the runtime finds the project, and refuses one that the folder does not belong to.
    const projectId = this.project.get()?.id as HarnessSession['projectId'];
    const create = () =>
      this.#chats.relay.call('sessions.create', {
        schemaVersion: 1,
        organizationId: this.#chats.relay.organizationId,
        taskId: null,
        parentSessionId: null,
        workspaceHandleId,
        ...(projectId && { projectId }),
        title: PLACEHOLDER_TITLE,
        ...this.#item,
      });
    const start = Date.now();
    let created = await create();
    if (!created.ok && created.code === 'runtime-rotated' && !this.#item) {
      await this.#chats.directory.reload();
      const made = [...this.#chats.directory.state.get().sessions.values()].find(
        (session) => Date.parse(session.createdAt) >= start && isEmptyChat(session),
      );
      created = made ? { ok: true, value: made } : await create();
    }
    if (created.ok) this.#chats.directory.reserve(created.value);
    const isFolderGone = !created.ok && created.code === 'not-found' && workspaceHandleId !== null;
    return isFolderGone ? { ok: false, code: 'folder-gone' } : created;
  }
}

function isEmptyChat(session: HarnessSession): boolean {
  const { hasMessages, taskId, workflowRunId, lifecycle } = session;
  return hasMessages === false && !taskId && !workflowRunId && lifecycle === 'active' && isUntitled(session);
}
