import type { PromptNote } from '../../../../main/contracts/chat/prompt-note.ts';
import type {
  HarnessSessionId,
  OpaqueWorkspaceHandleId,
} from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { Cell } from '../../../data/cell.ts';
import type { ChatDirectory } from './directory.ts';
import type { Outbox } from './outbox.ts';
import {
  cleared,
  createChatRecord,
  isBlank,
  withPromptRestored,
  type ChatRecord,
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
  readonly #relay: Relay;
  readonly #directory: ChatDirectory;
  readonly #outboxOf: (sessionId: HarnessSessionId) => Outbox;
  readonly #item: NewChatPlace['item'];
  #note: PromptNote | null = null;
  #created: Promise<Result<HarnessSession>> | null = null;

  constructor(
    relay: Relay,
    directory: ChatDirectory,
    outboxOf: (sessionId: HarnessSessionId) => Outbox,
    place: NewChatPlace = { draftId: DRAFT_ID },
  ) {
    this.#relay = relay;
    this.#directory = directory;
    this.#outboxOf = outboxOf;
    this.#item = place.item;
    this.record = createChatRecord(relay, place.draftId as HarnessSessionId);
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

  /** Creates the chat and hands it the prompt; whatever becomes of the send shows there. */
  async begin(prompt: ReadyPrompt): Promise<Result<HarnessSession>> {
    const created = await this.#create();
    if (!created.ok) return created;
    this.#created = null;
    const outbox = this.#outboxOf(created.value.id);
    await outbox.record.load();
    outbox.attachNote(this.#note);
    this.#note = null;
    void outbox.submit(prompt);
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
    this.record.change((entry) => ({ ...entry, draft: withPromptRestored(entry.draft, draft) }));
    record.change((entry) => ({ ...entry, draft: cleared(draft) }));
    return true;
  }

  /** Deletes the chats that were created and never got a message or a draft. */
  async removeAbandoned(): Promise<void> {
    const reserved = await this.#created;
    for (const session of this.#directory.state.get().sessions.values()) {
      const old = Date.now() - Date.parse(session.createdAt) > ABANDONED_AFTER_MS;
      if (!old || !isEmptyChat(session) || (reserved?.ok && reserved.value.id === session.id)) continue;
      const { record } = this.#outboxOf(session.id);
      if (!(await record.load())) continue;
      const { draft, followUps, ordinarySend } = record.get();
      if (!isBlank(draft) || followUps.length > 0 || ordinarySend) continue;
      const request = { schemaVersion: 1, sessionId: session.id, onlyIfEmpty: true } as const;
      if ((await this.#relay.call('sessions.delete', request)).ok) this.#directory.remove(session.id);
    }
  }

  async #create(): Promise<Result<HarnessSession>> {
    const earlier = await this.#created;
    // The member may have found that chat in the list and used or deleted it.
    const unused = earlier?.ok && this.#directory.get(earlier.value.id);
    if (unused && (this.#item ? unused.hasMessages === false : isEmptyChat(unused)))
      return { ok: true, value: unused };

    this.#created = this.#createIn();
    return this.#created;
  }

  /** An engine restart may cut the call before or after the chat exists, so the list decides whether to try again. */
  async #createIn(): Promise<Result<HarnessSession>> {
    const workspaceHandleId = this.workspace.get();
    // For a folder the runtime finds the project, and refuses one that the folder does not belong to.
    const projectId = this.project.get()?.id as HarnessSession['projectId'];
    const create = () =>
      this.#relay.call('sessions.create', {
        schemaVersion: 1,
        organizationId: this.#relay.organizationId,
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
      await this.#directory.reload();
      const made = [...this.#directory.state.get().sessions.values()].find(
        (session) => Date.parse(session.createdAt) >= start && isEmptyChat(session),
      );
      created = made ? { ok: true, value: made } : await create();
    }
    if (created.ok) this.#directory.put(created.value);
    const isFolderGone = !created.ok && created.code === 'not-found' && workspaceHandleId !== null;
    return isFolderGone ? { ok: false, code: 'folder-gone' } : created;
  }
}

function isEmptyChat(session: HarnessSession): boolean {
  const { hasMessages, taskId, workflowRunId, lifecycle } = session;
  return hasMessages === false && !taskId && !workflowRunId && lifecycle === 'active' && isUntitled(session);
}
