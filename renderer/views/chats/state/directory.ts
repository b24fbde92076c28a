import { isItemChat } from '../../../../main/contracts/chat/item-chat.ts';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import type {
  HarnessSession,
  HarnessSessionLifecycle,
  ListHarnessSessionsRequest,
} from '../../../../main/contracts/harness/sessions.ts';
import type { TaskId } from '../../../../main/contracts/values/identifiers.ts';
import { compareCodeUnits, includesFolded } from '../../../../main/contracts/values/text.ts';
import { Cell } from '../../../data/cell.ts';
import { resultOf, type Relay, type Result } from './relay.ts';

const PAGE_SIZE = 100;
/** As far back as the runtime looks for the chat that it tells of an item's tasks. */
const MAX_ITEM_CHAT_PAGES = 10;

interface ChatFilter {
  readonly lifecycle: HarnessSessionLifecycle;
  readonly query: string;
}

export const ACTIVE_CHATS: ChatFilter = { lifecycle: 'active', query: '' };

export interface DirectoryState {
  /** Every chat seen so far, whatever the filter. */
  readonly sessions: ReadonlyMap<string, HarnessSession>;
  readonly filter: ChatFilter;
  /** Where the filter's next page begins; null after the last. */
  readonly cursor: HarnessSessionId | null;
  readonly status: 'loading' | 'ready' | 'failed';
}

export function isBusy(session: HarnessSession | undefined): boolean {
  return session !== undefined && session.state !== 'idle' && session.state !== 'failed';
}

/** For an answer or a permission of the member. */
export function isWaiting(session: HarnessSession | undefined): boolean {
  return session?.state === 'awaiting_approval' || session?.state === 'awaiting_question';
}

export function matchesFilter(session: HarnessSession, { lifecycle, query }: ChatFilter): boolean {
  return session.lifecycle === lifecycle && includesFolded(session.title, query);
}

export function newestFirst(left: HarnessSession, right: HarnessSession): number {
  const lastUse = ({ lastUsedAt, createdAt }: HarnessSession) => lastUsedAt ?? createdAt;
  return compareCodeUnits(lastUse(right), lastUse(left)) || compareCodeUnits(left.id, right.id);
}

/** The member's chat about a workflow item. A fork of it is only their copy. */
export function itemChatOf(
  { sessions }: Pick<DirectoryState, 'sessions'>,
  workflowRunId: string,
): HarnessSession | undefined {
  return [...sessions.values()].find(
    (chat) =>
      isItemChat(chat) &&
      chat.workflowRunId === workflowRunId &&
      chat.lifecycle === 'active' &&
      chat.hasMessages,
  );
}

/** The member's chats. They are read from this computer's index, which also answers while the engine is away. */
export class ChatDirectory {
  readonly state = new Cell<DirectoryState>({
    sessions: new Map(),
    filter: ACTIVE_CHATS,
    cursor: null,
    status: 'loading',
  });
  readonly #relay: Relay;
  /** For each read under way, the chats that changed meanwhile: the read's copy of them may be older. */
  readonly #changedDuringReads = new Set<Set<string>>();
  /** Made for a first message that is yet to be sent, so to the member they are no chats yet. */
  readonly #reserved = new Map<string, HarnessSession>();
  /** Undefined until the engine's state is known. */
  #engineReadyAt: string | null | undefined;

  constructor(relay: Relay) {
    this.#relay = relay;
  }

  get(sessionId: string): HarnessSession | undefined {
    return this.state.get().sessions.get(sessionId);
  }

  put(session: HarnessSession): void {
    if (!this.#withholds(session)) this.#change(session.id, (sessions) => sessions.set(session.id, session));
  }

  remove(sessionId: string): void {
    this.#reserved.delete(sessionId);
    this.#change(sessionId, (sessions) => sessions.delete(sessionId));
  }

  /** Keeps an empty chat out of the list until it is released or gets a message. */
  reserve(session: HarnessSession): void {
    this.remove(session.id);
    this.#reserved.set(session.id, session);
  }

  reserved(sessionId: string): HarnessSession | undefined {
    return this.#reserved.get(sessionId);
  }

  release(sessionId: string): void {
    const session = this.#reserved.get(sessionId);
    this.#reserved.delete(sessionId);
    if (session) this.put(session);
  }

  /**
   * Runs end with their engine, but are listed as running until the next one has looked at them. Null while no engine is
   * ready.
   */
  setEngineReadyAt(readyAt: string | null): void {
    if (readyAt === this.#engineReadyAt) return;
    this.#engineReadyAt = readyAt;
    for (const session of this.state.get().sessions.values()) {
      const shown = this.#shown(session);
      if (shown !== session) this.put(shown);
    }
  }

  show(filter: ChatFilter): Promise<boolean> {
    this.state.patch({ filter, cursor: null, status: 'loading' });
    return this.reload();
  }

  reload(): Promise<boolean> {
    return this.#readPage(this.state.get().filter, null);
  }

  async readMore(): Promise<boolean> {
    const { filter, cursor } = this.state.get();
    return cursor !== null && this.#readPage(filter, cursor);
  }

  /** Reads on until these chats are known or the list ends. */
  async find(sessionIds: readonly string[]): Promise<void> {
    while (sessionIds.some((id) => !this.get(id))) if (!(await this.readMore())) return;
  }

  /** A task's chats may be older than the pages read so far. */
  async readTask(taskId: string): Promise<void> {
    const { desktop, organizationId } = this.#relay;
    const ofTask = { scope: 'task', taskId: taskId as TaskId, workspaceHandleId: null } as const;
    const page = { beforeSessionId: null, limit: PAGE_SIZE };
    const result = await resultOf(
      desktop.localChats.listSessions({
        schemaVersion: 1,
        organizationId,
        ...ofTask,
        ...ACTIVE_CHATS,
        ...page,
      }),
    );
    if (!result.ok) return;
    for (const session of result.value)
      if (this.get(session.id)?.taskId !== taskId) this.put(this.#shown(session));
  }

  /** An item's chat may be older than the pages read so far, and another one must not be begun beside it. */
  async readItemChat(workflowRunId: string): Promise<void> {
    const { localChats } = this.#relay.desktop;
    const list = (request: ListHarnessSessionsRequest) => resultOf(localChats.listSessions(request));
    let cursor: HarnessSessionId | null = null;
    for (let pages = 0; pages < MAX_ITEM_CHAT_PAGES; pages += 1) {
      if (itemChatOf(this.state.get(), workflowRunId)) return;
      const page: Pick<DirectoryState, 'cursor'> | null = await this.#read(ACTIVE_CHATS, cursor, list);
      cursor = page?.cursor ?? null;
      if (cursor === null) return;
    }
  }

  /** Has the engine check the state of each chat: one that ran when the engine stopped runs no more. */
  async verify(): Promise<void> {
    await this.#read(ACTIVE_CHATS, null, (request) => this.#relay.call('sessions.list', request));
  }

  async #readPage(filter: ChatFilter, before: HarnessSessionId | null): Promise<boolean> {
    const { localChats } = this.#relay.desktop;
    const page = await this.#read(filter, before, (request) => resultOf(localChats.listSessions(request)));
    if (filter !== this.state.get().filter) return false;
    if (page) this.state.patch({ status: 'ready', cursor: page.cursor });
    else this.state.patch({ status: 'failed' });
    return page !== null;
  }

  async #read(
    filter: ChatFilter,
    beforeSessionId: HarnessSessionId | null,
    list: (request: ListHarnessSessionsRequest) => Promise<Result<readonly HarnessSession[]>>,
  ): Promise<Pick<DirectoryState, 'cursor'> | null> {
    const changed = new Set<string>();
    this.#changedDuringReads.add(changed);
    const read = (limit: number) =>
      list({
        schemaVersion: 1,
        organizationId: this.#relay.organizationId,
        scope: 'all',
        taskId: null,
        workspaceHandleId: null,
        ...filter,
        beforeSessionId,
        limit,
      });
    let limit = PAGE_SIZE;
    let result = await read(limit);
    // Chats that often waited for the member have long records; a page that is too large for them is refused.
    while (!result.ok && result.code === 'invalid-response' && limit > 1) {
      limit = Math.floor(limit / 2);
      result = await read(limit);
    }
    this.#changedDuringReads.delete(changed);
    if (!result.ok) return null;

    const last = result.value[limit - 1];
    const sessions = new Map(this.state.get().sessions);
    if (beforeSessionId === null && filter.query === '') {
      // A chat that belongs on this page and is not on it was deleted while nobody listened.
      for (const known of sessions.values()) {
        const onPage = matchesFilter(known, filter) && (!last || newestFirst(known, last) < 0);
        if (onPage && !known.isSubagent && !changed.has(known.id)) sessions.delete(known.id);
      }
    }
    for (const session of result.value) {
      if (!changed.has(session.id) && !this.#withholds(session))
        sessions.set(session.id, this.#shown(session));
    }
    this.state.patch({ sessions });
    return { cursor: last?.id ?? null };
  }

  #withholds(session: HarnessSession): boolean {
    if (session.hasMessages !== false) this.#reserved.delete(session.id);
    if (!this.#reserved.has(session.id)) return false;
    this.#reserved.set(session.id, session);
    return true;
  }

  /** An open question outlives the engine. */
  #shown(session: HarnessSession): HarnessSession {
    const readyAt = this.#engineReadyAt;
    const predatesEngine = readyAt === null || (readyAt !== undefined && session.updatedAt < readyAt);
    const isCutOff = predatesEngine && isBusy(session) && session.state !== 'awaiting_question';
    return isCutOff ? { ...session, state: 'failed' } : session;
  }

  #change(sessionId: string, edit: (sessions: Map<string, HarnessSession>) => unknown): void {
    for (const changed of this.#changedDuringReads) changed.add(sessionId);
    const sessions = new Map(this.state.get().sessions);
    edit(sessions);
    this.state.patch({ sessions });
  }
}
