/*
 * Saves, lists and links the chats of the organization that is open, and keeps small side records
 * beside them. Chat writes go through `#save`, which parses the value, checks its organization,
 * merges it with the stored record and only then sets it. Single reads go through `#read` or
 * `#own`, and longer listings walk `list` page by page. Access is looked up anew instead of being
 * kept in a field, so a change of organization during an await is noticed by the next step.
 */
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { isInternalHarnessSession } from '../../contracts/harness/capabilities.ts';
import type { HarnessSessionId } from '../../contracts/harness/identifiers.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import type {
  DeviceAccess,
  DeviceData,
  OrganizationRecords,
  UnreadableRecordListener,
} from '../../local-data/device-records.ts';
import { timestamp } from '../../support/clock.ts';
import { activeAccess } from '../active-access.ts';
import { HarnessSessionBindingStoreError } from './error.ts';
import { isValidFilter, listBindings, MAX_PAGE_SIZE, type BindingFilter } from './listing.ts';
import { ancestors, isSameChat, mergeBinding } from './merge.ts';
import {
  bindingRecords,
  bindingStateKey,
  inlineUiMarks,
  memoryOffMarks,
  parseStoredBinding,
  retryVisibilities,
  taskOrigins,
  taskOriginStateKey,
  type RetryVisibility,
} from './records.ts';

/**
 * Counts the chat itself, so at most 7 ancestors are looked at besides it.
 */
const MAX_MEMORY_ANCESTRY = 8;
/**
 * At 100 chats a page, `listTopLevel` gives up after 1,000 listed chats, even if it has found
 * fewer than it was asked for.
 */
const MAX_TOP_LEVEL_PAGES = 10;
const EVERY_ACTIVE_CHAT = {
  scope: 'all',
  lifecycle: 'active',
  taskId: null,
  workspaceHandleId: null,
  query: '',
} as const;

type Narrowing = Pick<BindingFilter, 'organizationId'> & Partial<BindingFilter>;

interface BindingStoreOptions {
  readonly privateProjectId?: () => string | null;
  readonly onUnreadable?: UnreadableRecordListener | undefined;
}

const invalid = (options?: ErrorOptions) => new HarnessSessionBindingStoreError('invalid_binding', options);

/**
 * A view of the open organization's chats that holds nothing itself. No operation waits between reading
 * and writing a record, so concurrent saves of one chat never lose each other's fields.
 */
export class DeviceStateHarnessSessionBindingStore {
  readonly #localData: DeviceData;
  readonly #options: BindingStoreOptions;

  constructor(localData: DeviceData, options: BindingStoreOptions = {}) {
    this.#localData = localData;
    this.#options = options;
  }

  async get(sessionId: string): Promise<HarnessSessionBinding | null> {
    return this.#own(sessionId);
  }

  async list(filter: BindingFilter): Promise<readonly HarnessSessionBinding[]> {
    if (!isValidFilter(filter)) throw invalid();
    const access = this.#access(filter.organizationId);
    // The cursor chat has to exist in the open organization. A deleted one throws instead of
    // starting again from the first page.
    const before = filter.beforeSessionId === null ? null : this.#required(filter.beforeSessionId);
    const { privateProjectId, onUnreadable } = this.#options;
    const chats = listBindings(access, {
      filter,
      before,
      privateProjectId: filter.projectId === undefined ? null : (privateProjectId?.() ?? null),
      // An unreadable record goes to the listener and is skipped, where `#read` would throw, so
      // one bad row does not make the whole list fail.
      read: (key) => bindingRecords.find(access, key, onUnreadable),
    });
    // Runs before anything is returned: a chat of another organization makes the whole call fail
    // instead of being dropped silently.
    for (const chat of chats) this.#access(chat.organizationId);
    return Object.freeze(chats);
  }

  /** Every chat of the open organization in one lifecycle, the last used first. */
  async listAll(
    lifecycle: BindingFilter['lifecycle'],
    { internal = false } = {},
  ): Promise<readonly HarnessSessionBinding[]> {
    const chats: HarnessSessionBinding[] = [];
    for await (const page of this.#pages({ ...this.#access().scope, lifecycle, internal }))
      chats.push(...page);
    return chats;
  }

  /** Whether a chat, archived or not, works in the runtime's own folder of this id. */
  async usesGeneralWorkspace(id: string): Promise<boolean> {
    const chats = [...(await this.listAll('active')), ...(await this.listAll('archived'))];
    return chats.some(({ generalWorkspace }) => generalWorkspace?.id === id);
  }

  /** Active chats that a member started. Subagents can fill whole pages, so it reads on until it has enough. */
  async listTopLevel(
    filter: Narrowing,
    count: number,
    keep: (chat: HarnessSessionBinding) => boolean = () => true,
  ): Promise<readonly HarnessSessionBinding[]> {
    const chats: HarnessSessionBinding[] = [];
    for await (const page of this.#pages(filter, MAX_TOP_LEVEL_PAGES)) {
      // Forks have a parent too, so they drop out here together with the subagents. `keep` is
      // asked only about what is left.
      chats.push(...page.filter((chat) => chat.parentSessionId === null && !chat.isSubagent && keep(chat)));
      if (chats.length >= count) break;
    }
    return chats.slice(0, count);
  }

  async save(binding: HarnessSessionBinding): Promise<void> {
    this.#save(binding);
  }

  /** Saves a fork together with whatever `initialize` copies from its parent, or nothing at all. */
  saveNewFork(fork: HarnessSessionBinding, initialize: (parent: HarnessSessionBinding) => void): void {
    // `initialize` is not awaited, so its copying has to be finished when it returns; later writes
    // would fall outside the transaction.
    this.#access(fork.organizationId).deviceState.transaction(() => {
      const stored = this.#read(fork.sessionId);
      if (stored === null) {
        const [parent] = ancestors(fork, this.#read);
        // With no ancestor in reach `parent` is undefined and the folder comparison fails. A new
        // fork therefore needs a parent that exists, shares its folder and is no longer being
        // created.
        if (parent?.workspaceHandleId !== fork.workspaceHandleId || parent.creationPending) throw invalid();
        // Runs only for a fork that is not stored yet. Saving the same fork again skips it, so the
        // copy does not overwrite what the fork has changed since.
        initialize(parent);
      } else if (
        stored.parentSessionId !== fork.parentSessionId ||
        stored.workspaceHandleId !== fork.workspaceHandleId
      ) {
        throw invalid();
      }
      this.#save(fork);
    });
  }

  /** Task origins that name the chat stay, and read as none from then on. */
  async delete(sessionId: string): Promise<void> {
    const access = this.#access();
    for (const records of [bindingRecords, retryVisibilities, inlineUiMarks, memoryOffMarks]) {
      records.delete(access, bindingStateKey(sessionId));
    }
  }

  /** Makes a chat and its subagents those of a task. Forks stay what they are. */
  async linkTask(sessionId: string, taskId: string, updatedAt: string): Promise<void> {
    const isLinkable = (chat: HarnessSessionBinding) =>
      chat.lifecycle === 'active' && (chat.taskId ?? taskId) === taskId;
    if (!isLinkable(this.#required(sessionId))) throw invalid();
    const subagents = (await this.listAll('active')).filter((chat) => chat.isSubagent);
    // The chat may have changed during the await, so it is read and tested again. Nothing waits
    // from here to the end of the method.
    const root = this.#required(sessionId);
    if (!isLinkable(root)) throw invalid();
    // A map also yields what is added while it is walked.
    const linked = new Map([[root.sessionId, root]]);
    for (const chat of linked.values()) {
      this.#save({ ...chat, taskId, updatedAt });
      for (const listed of subagents.filter(({ parentSessionId }) => parentSessionId === chat.sessionId)) {
        // The listing dates from before this loop, so parent, lifecycle and task are checked on a
        // fresh record.
        const child = this.#read(listed.sessionId);
        if (child?.parentSessionId !== chat.sessionId || !isLinkable(child)) continue;
        // A subagent in another folder is left out, and with it those below it. Setting a key that
        // is already in the map does not bring a second visit, so a cycle of parents ends.
        if (child.workspaceHandleId === root.workspaceHandleId) linked.set(child.sessionId, child);
      }
    }
  }

  /** Files chats that have neither project nor task, and returns how many. */
  assignProject(sessionIds: readonly string[], projectId: string): number {
    if (!isUuidShaped(projectId)) throw invalid();
    // Asked for outside the loop as well, so that an empty list still fails when no organization
    // is open.
    this.#access();
    let assigned = 0;
    for (const sessionId of sessionIds) {
      const chat = this.#own(sessionId);
      // An id given twice counts once: the first pass stores the project, and the second finds it
      // there.
      if (chat === null || chat.projectId || chat.taskId !== null) continue;
      this.#save({ ...chat, projectId });
      assigned += 1;
    }
    return assigned;
  }

  /** Remembers whose agent created a task. A subagent's task belongs to the chat at the top. */
  recordTaskOrigin(taskId: string, sessionId: string): void {
    let origin = this.#own(sessionId);
    if (origin === null) return;
    for (const ancestor of ancestors(origin, this.#read)) {
      // For subagent C of subagent B of chat A, the origin moves from C to B to A. A fork ends the
      // climb although it has a parent.
      if (!origin.isSubagent) break;
      origin = ancestor;
    }
    if (isInternalHarnessSession(origin)) return;
    const value = { sessionId: origin.sessionId };
    taskOrigins.set(this.#access(), taskOriginStateKey(taskId), value, origin.updatedAt);
  }

  async taskOrigin(taskId: string): Promise<HarnessSessionId | null> {
    const access = this.#access();
    const origin = taskOrigins.find(access, taskOriginStateKey(taskId));
    const chat = origin && this.#read(origin.sessionId);
    return chat?.organizationId.toLowerCase() === access.scope.organizationId ? chat.sessionId : null;
  }

  taskRetryVisibility(scope: LocalDataScope, sessionId: string): RetryVisibility | null {
    return this.#sideRecord(retryVisibilities, scope, sessionId);
  }

  /**
   * Writes nothing, and throws nothing, when the given scope is not the open one. The marks
   * recorded without a scope throw instead.
   */
  recordTaskRetryVisibility(scope: LocalDataScope, sessionId: string, value: RetryVisibility): void {
    const access = this.#accessOf(scope);
    if (access) retryVisibilities.set(access, bindingStateKey(sessionId), value, timestamp());
  }

  /**
   * Only `true` is ever stored, so a missing record means false. A scope that is not open gives
   * false as well.
   */
  inlineUi(scope: LocalDataScope, sessionId: string): boolean {
    return this.#sideRecord(inlineUiMarks, scope, sessionId) ?? false;
  }

  recordInlineUi(sessionId: string): void {
    inlineUiMarks.set(this.#access(), bindingStateKey(sessionId), true, timestamp());
  }

  memoryOff(scope: LocalDataScope, sessionId: string): boolean {
    return this.#sideRecord(memoryOffMarks, scope, sessionId) ?? false;
  }

  recordMemoryOff(sessionId: string): void {
    memoryOffMarks.set(this.#access(), bindingStateKey(sessionId), true, timestamp());
  }

  /** A subagent follows the chat that started it. */
  async createdWithMemoryOff(scope: LocalDataScope, binding: HarnessSessionBinding): Promise<boolean> {
    if (this.memoryOff(scope, binding.sessionId)) return true;
    // The generator is read lazily, so `some` stops at the first marked ancestor and no parent
    // above it is loaded.
    return ancestors(binding, (id) => this.#own(id))
      .take(MAX_MEMORY_ANCESTRY - 1)
      .some(({ sessionId }) => this.memoryOff(scope, sessionId));
  }

  async *#pages(narrowing: Narrowing, maxPages = Infinity) {
    // The page size is set last, so a `limit` in the narrowing has no effect.
    const filter = { ...EVERY_ACTIVE_CHAT, ...narrowing, limit: MAX_PAGE_SIZE };
    let beforeSessionId: string | null = null;
    for (let pages = 0; pages < maxPages; pages += 1) {
      const page: readonly HarnessSessionBinding[] = await this.list({ ...filter, beforeSessionId });
      yield page;
      // Only a full page has an entry at index 99. With 250 chats the pages hold 100, 100 and 50,
      // and the third ends the walk; with exactly 200, an empty third page is yielded before it
      // ends.
      beforeSessionId = page[MAX_PAGE_SIZE - 1]?.sessionId ?? null;
      if (beforeSessionId === null) return;
    }
  }

  #save(value: unknown): void {
    let given: HarnessSessionBinding;
    try {
      given = parseStoredBinding(value);
    } catch (cause) {
      throw invalid({ cause });
    }
    const access = this.#access(given.organizationId);
    // For example, saving `lastUsedAt` 09:00 over a stored 10:00 keeps 10:00.
    const binding = mergeBinding(given, this.#read);
    const write = () =>
      bindingRecords.set(access, bindingStateKey(binding.sessionId), binding, binding.updatedAt);
    // The state of a chat changes with each step of its agent, and the next start asks for it anew: no need to wait for
    // the disk.
    if (isSameChat(this.#read(binding.sessionId), binding)) access.deviceState.withoutSync(write);
    else write();
  }

  /**
   * An arrow field, because it is handed to `ancestors` and `mergeBinding` as a plain function and
   * must keep its `this`. It does not check the organization of the chat it finds; `#own` adds
   * that.
   */
  readonly #read = (sessionId: string): HarnessSessionBinding | null =>
    bindingRecords.find(this.#access(), bindingStateKey(sessionId), (cause) => {
      throw invalid({ cause });
    });

  #own(sessionId: string): HarnessSessionBinding | null {
    const chat = this.#read(sessionId);
    if (chat) this.#access(chat.organizationId);
    return chat;
  }

  #required(sessionId: string): HarnessSessionBinding {
    const chat = this.#own(sessionId);
    if (chat === null) throw invalid();
    return chat;
  }

  #sideRecord<Value>(records: OrganizationRecords<Value>, scope: LocalDataScope, sessionId: string) {
    const access = this.#accessOf(scope);
    return access && records.find(access, bindingStateKey(sessionId));
  }

  /**
   * Gives null for a scope that is not open, where `#access` throws. This suits callers whose
   * scope may date from before a change of organization.
   */
  #accessOf(scope: LocalDataScope): DeviceAccess | null {
    const { access } = this.#localData;
    return access && scopesEqual(access.scope, scope) ? access : null;
  }

  #access(organizationId?: string): DeviceAccess {
    return activeAccess(this.#localData, HarnessSessionBindingStoreError, organizationId);
  }
}
