/*
 * Holds what the page knows of the chats and routes the engine's events to the parts that keep it:
 * the directory, the waits, the conversations and the outboxes. One relay serves them all, and
 * conversations and outboxes are made on first use and found again by session id. Events pass
 * through one dispatcher, while each report of the engine's status may start a catch-up that
 * rereads what no event told and lets the queues recover. Prompts go out only between start and
 * the call of the function it returns, because an outbox counts as offline outside that time.
 */
import type { HarnessEvent } from '../../../../main/contracts/harness/events.ts';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import type { HarnessSessionUiValue } from '../../../../main/contracts/harness/ui-state.ts';
import type { HarnessRuntimeSnapshot } from '../../../../main/contracts/ipc/harness-runtime.ts';
import type { SoundCategory } from '../../../../main/contracts/product-api/settings/sounds.ts';
import type { UsageQuotaSnapshot } from '../../../../main/contracts/usage/quota.ts';
import { ListenerSet } from '../../../../main/contracts/values/listeners.ts';
import { RecentMap } from '../../../../main/contracts/values/recent-map.ts';
import { Cell } from '../../../data/cell.ts';
import type { CloudLink } from '../../../data/cloud-link.ts';
import { Conversation } from './conversation.ts';
import { ChatDirectory, isBusy, isWaiting } from './directory.ts';
import { NewChat } from './new-chat.ts';
import { Outbox } from './outbox.ts';
import type { ChatRecord } from './prompts.ts';
import { Relay, resultOf, type ChatDesktop } from './relay.ts';
import { SavedRecord } from './saved-record.ts';
import { Waits } from './waits.ts';
import { Workspaces } from './workspaces.ts';

/** Conversations kept for the way back, besides those on the screen. */
const MAX_IDLE_CONVERSATIONS = 12;
const MAX_FILE_NAMES = 1000;
/** A chat turns idle just before its run reports how it ended, and a queue must receive that first. */
const IDLE_GRACE_MS = 500;

type Cloud = Pick<CloudLink, 'unreachable' | 'refresh'>;

export type EngineState = 'starting' | 'ready' | 'unavailable';

/** All that the page knows of one member's chats in one organization, kept current by the engine's events. */
export class ChatClient {
  readonly relay: Relay;
  readonly directory: ChatDirectory;
  readonly workspaces: Workspaces;
  readonly waits: Waits;
  readonly newChat: NewChat;
  readonly navigation: SavedRecord<HarnessSessionUiValue>;
  readonly engine = new Cell<EngineState>('starting');
  readonly quota = new Cell<UsageQuotaSnapshot | undefined>(undefined);
  /** Moments that deserve a sound. */
  readonly cues = new ListenerSet<SoundCategory>();
  /** The names of the files that drafts hold by their handles. A handle without one is from before this page. */
  readonly fileNames = new RecentMap<string>(MAX_FILE_NAMES);
  /** The message boxes in the views of each project, for the chats that have not begun yet. */
  readonly boxesByProject = new Map<string, Set<ChatRecord>>();
  readonly #cloud: Cloud;
  readonly #conversations = new Map<HarnessSessionId, Conversation>();
  readonly #outboxes = new Map<HarnessSessionId, Outbox>();
  #viewed: HarnessSessionId | null = null;
  #online = true;
  #running = false;
  /**
   * The highest status sequence taken so far. It starts below 0, so that a first status numbered 0
   * counts as a change.
   */
  #engineSequence = -1;

  constructor(desktop: ChatDesktop, cloud: Cloud, organizationId: string) {
    this.#cloud = cloud;
    this.relay = new Relay(desktop, organizationId);
    this.directory = new ChatDirectory(this.relay);
    this.workspaces = new Workspaces(this.relay);
    this.waits = new Waits(this.relay);
    // Receives this client before it is complete: the parts assigned above exist, navigation does
    // not yet.
    this.newChat = new NewChat(this);
    this.navigation = new SavedRecord(this.relay, null, { read: (value) => value, write: (value) => value });
  }

  /** Returns the function that stops it. */
  start(): () => void {
    const { engine } = this.relay.desktop;
    this.#running = true;
    const ends = [
      engine.onEvent((event) => this.#apply(event)),
      engine.onStatusChanged((status) => this.#setEngine(status)),
      this.#cloud.unreachable.subscribe(() => this.#drainAll()),
    ];
    void this.readLocal();
    // The listeners are in place before this question is asked, so a change in the meantime is
    // heard. If the answer is then the older of the two, its lower sequence makes #setEngine drop
    // it.
    void resultOf(engine.getStatus()).then((status) => status.ok && this.#setEngine(status.value));
    return () => {
      this.#running = false;
      for (const end of ends) end();
      this.flush();
    };
  }

  /** Saves what was typed in the last moments. */
  flush(): void {
    for (const { record } of [this.newChat, ...this.#outboxes.values()]) void record.flush();
  }

  /** Reads what this computer keeps; it needs no engine. */
  async readLocal(): Promise<void> {
    await Promise.all([this.navigation.load(), this.directory.reload(), this.workspaces.reload()]);
    const { pinnedSessionIds, selectedSessionId } = this.navigation.get();
    // Looked up by id once navigation has named them, so the pinned chats and the open one are
    // known even if the reload did not bring them.
    await this.directory.find([...pinnedSessionIds, ...(selectedSessionId ? [selectedSessionId] : [])]);
  }

  /** Offline, prompts wait in their chat's queue. */
  setOnline(online: boolean): void {
    // Set before the drain, since the outboxes ask for it again when they decide whether to send.
    this.#online = online;
    this.#drainAll();
  }

  async recoverEngine(): Promise<void> {
    const status = await resultOf(this.relay.desktop.engine.recover());
    if (status.ok) this.#setEngine(status.value);
  }

  /** Null opens a new chat. */
  select(selectedSessionId: HarnessSessionId | null): void {
    this.navigation.change((value) => ({ ...value, selectedSessionId }));
  }

  /** Shows a new chat where this one was open. */
  leave(sessionId: HarnessSessionId): void {
    if (this.navigation.get().selectedSessionId === sessionId) this.select(null);
  }

  /** The member looks at this chat until the returned function is called. */
  view(sessionId: HarnessSessionId): () => void {
    this.#viewed = sessionId;
    this.#setUnread(sessionId, false);
    void this.conversation(sessionId).reload();
    // A page that has just loaded asks only for what the newest chats wait for.
    if (isWaiting(this.directory.get(sessionId))) void this.waits.reload(sessionId);
    return () => {
      // Another chat may have come into view before this one is closed, and its mark must not be
      // cleared.
      if (this.#viewed === sessionId) this.#viewed = null;
      void this.outbox(sessionId).record.flush();
    };
  }

  conversation(sessionId: HarnessSessionId): Conversation {
    const known = this.#conversations.get(sessionId);
    if (known) return known;
    // Only conversations that nobody watches may be dropped, the first made going first, as a Map
    // keeps the order of insertion. Up to 12 idle ones the slice is empty; with 14 it holds the
    // first 2.
    const idle = [...this.#conversations].filter(([, { history }]) => !history.watched);
    for (const [id] of idle.slice(0, -MAX_IDLE_CONVERSATIONS)) this.#conversations.delete(id);
    const conversation = new Conversation(this.relay, sessionId, (usage) =>
      this.quota.set(usage.quotaSnapshot),
    );
    this.#conversations.set(sessionId, conversation);
    return conversation;
  }

  outbox(sessionId: HarnessSessionId): Outbox {
    const known = this.#outboxes.get(sessionId);
    if (known) return known;
    const outbox = new Outbox({
      relay: this.relay,
      directory: this.directory,
      sessionId,
      // A function and not a value, so that each use sees the present state of the network, the
      // page and the cloud.
      isOnline: () => this.#online && this.#running && !this.#cloud.unreachable.get(),
      onAdmitted: (prompt) => this.conversation(sessionId).admit(prompt),
      onSteered: () => void this.waits.dismissQuestions(sessionId),
      explainRefusal: async () => {
        void this.conversation(sessionId).readUsage(true);
        // Asked before the verdict, so that an outage nobody had noticed yet turns the refusal
        // into "offline" and the prompt can wait in the queue. On a stopped page the verdict is
        // "refused".
        await this.#cloud.refresh();
        return this.#running && this.#cloud.unreachable.get() ? 'offline' : 'refused';
      },
    });
    // Kept before its record is loaded, so a second request during the load gets the same outbox
    // and not a rival for the same record.
    this.#outboxes.set(sessionId, outbox);
    void outbox.record.load();
    return outbox;
  }

  /** The chat in which the member meets what a subagent of it asks. */
  rootOf(sessionId: HarnessSessionId): HarnessSessionId {
    const session = this.directory.get(sessionId);
    // Climbs from parent to parent, so a subagent of a subagent also leads to the chat at the top.
    // An unknown session, or a subagent without a parent id, is its own root.
    return session?.isSubagent && session.parentSessionId ? this.rootOf(session.parentSessionId) : sessionId;
  }

  forget(sessionId: HarnessSessionId): void {
    this.directory.remove(sessionId);
    this.#conversations.delete(sessionId);
    // Has to come before the deletion below, which takes away the way to reach this outbox.
    this.#outboxes.get(sessionId)?.discard();
    this.#outboxes.delete(sessionId);
    this.leave(sessionId);
    this.navigation.change((value) => ({
      ...value,
      pinnedSessionIds: value.pinnedSessionIds.filter((id) => id !== sessionId),
    }));
  }

  #drainAll(): void {
    for (const outbox of this.#outboxes.values()) void outbox.drain();
  }

  #apply(event: HarnessEvent): void {
    if (event.kind === 'approval.requested' || event.kind === 'question.requested') {
      const id = 'approval' in event ? event.approval.approvalId : event.question.questionId;
      // Asked before the waits take in the event; afterwards the id would be known and no sound
      // would play. A repeated request stays silent for the same reason.
      if (!this.waits.has(id)) this.cues.notify('permissions');
    }
    this.waits.apply(event);
    switch (event.kind) {
      case 'session.upserted':
        return this.#sessionChanged(event.session);
      case 'session.deleted':
        return this.forget(event.sessionId);
      case 'session.invalidated':
        void this.directory.reload();
        void this.waits.reload(event.sessionId);
        if (event.sessionId === this.#viewed) void this.conversation(event.sessionId).reload();
        return;
      case 'message.upserted':
        // Makes the conversation if there is none yet, whereas the events passed on below are
        // dropped for a chat whose conversation is not held.
        return this.conversation(event.message.sessionId).apply(event);
      case 'todo.updated':
        return this.#conversations.get(event.todo.sessionId)?.apply(event);
      case 'context.updated':
        return this.#conversations.get(event.usage.sessionId)?.apply(event);
      case 'execution.finished':
        this.#conversations.get(event.sessionId)?.apply(event);
        return this.#runFinished(event);
      default:
        if ('sessionId' in event) this.#conversations.get(event.sessionId)?.apply(event);
    }
  }

  #sessionChanged(session: HarnessSession): void {
    // Events name no account: one of the organization that was just left may still arrive.
    if (session.organizationId.toLowerCase() !== this.relay.organizationId.toLowerCase()) return;
    // Read before put replaces it, since the steps below compare the old state with the new one.
    const before = this.directory.get(session.id);
    this.directory.put(session);
    const { workspaceHandleId } = session;
    if (
      !before &&
      workspaceHandleId &&
      !this.workspaces.state.get().some(({ id }) => id === workspaceHandleId)
    ) {
      void this.workspaces.reload();
    }
    // Past this line the chat was busy until now and has just stopped.
    if (!isBusy(before) || isBusy(session)) return;
    // No event changes the step of a helper that ends in the background.
    if (session.isSubagent && session.parentSessionId === this.#viewed && this.#viewed)
      void this.conversation(this.#viewed).reload();
    if (this.waits.state.get().some(({ sessionId }) => sessionId === session.id))
      void this.waits.reload(session.id);
    // The outbox is looked up when the timer fires, so a chat that was forgotten in the meantime
    // is skipped.
    setTimeout(() => void this.#outboxes.get(session.id)?.drain(), IDLE_GRACE_MS);
  }

  #runFinished(event: Extract<HarnessEvent, { kind: 'execution.finished' }>): void {
    const session = this.directory.get(event.sessionId);
    if (!session || session.isSubagent) return;
    // The outbox hears of a cancelled run too, because its queue has to pause. The sound and the
    // unread mark come after the return below and are left out for such a run.
    this.outbox(session.id).runFinished(event);
    if (event.status === 'cancelled') return;
    this.cues.notify(event.status === 'failed' ? 'errors' : 'agent');
    if (session.id !== this.#viewed) this.#setUnread(session.id, true);
  }

  #setUnread(sessionId: HarnessSessionId, unread: boolean): void {
    const { record } = this.outbox(sessionId);
    // Waits for the saved record, so the comparison uses its real value and an unchanged mark is
    // not written again.
    void record.load().then(() => {
      if (record.get().unread !== unread) record.change((entry) => ({ ...entry, unread }));
    });
  }

  #setEngine({ phase, executionPhase, sequence, enteredAt }: HarnessRuntimeSnapshot): void {
    if (sequence < this.#engineSequence) return;
    // An equal sequence is let through, as the event and the query may bring the same status. If 5
    // arrives twice as ready, only the first starts a catch-up; a later 6 starts another even if
    // the engine was ready all along.
    const changed = sequence > this.#engineSequence;
    this.#engineSequence = sequence;
    const before = this.engine.get();
    // Ready is not the last word: an executionPhase, where given, decides, so the engine may still
    // count as starting.
    if (phase === 'ready') this.engine.set(executionPhase ?? 'ready');
    else this.engine.set(phase === 'starting' || phase === 'unconfigured' ? 'starting' : 'unavailable');
    const isReady = this.engine.get() === 'ready';
    this.directory.setEngineReadyAt(isReady ? enteredAt : null);
    if (isReady && (changed || before !== 'ready')) void this.#catchUp();
  }

  /** No event tells what happened while the engine or this page was away. */
  async #catchUp(): Promise<void> {
    for (const conversation of this.#conversations.values()) conversation.endCompaction();
    if (this.#viewed) void this.conversation(this.#viewed).reload();
    await this.readLocal();
    await this.directory.verify();
    const awaiting = [...this.directory.state.get().sessions.values()].filter(isWaiting);
    // Joins the chats whose state says that they wait with those that still show a card, so
    // missing cards are fetched and settled ones can go. The Set keeps a chat found in both from
    // being read twice.
    const waiting = new Set([
      ...awaiting.map(({ id }) => id),
      ...this.waits.state.get().map((w) => w.sessionId),
    ]);
    for (const sessionId of waiting) void this.waits.reload(sessionId);
    // Making the outbox is enough, for the next line recovers all that are in the map.
    for (const sessionId of await this.#queuedChats()) this.outbox(sessionId);
    await Promise.all([...this.#outboxes.values()].map((outbox) => outbox.recover()));
    // Comes after the recovery, which may have sent a waiting prompt into a chat that was empty
    // until then.
    await this.newChat.removeAbandoned();
  }

  async #queuedChats(queueCursor: string | null = null): Promise<readonly HarnessSessionId[]> {
    const { desktop, organizationId } = this.relay;
    const page = await resultOf(
      desktop.localChats.loadUiState({ schemaVersion: 1, organizationId, sessionId: null, queueCursor }),
    );
    if (!page.ok) return [];
    const { queuedSessionIds = [], queueCursor: next } = page.value;
    await this.directory.find(queuedSessionIds);
    // Follows the cursor page by page, so a page with two ids and a next page with one give three
    // in order. If a page fails, the list ends there and keeps the ids of the pages before it.
    return next ? [...queuedSessionIds, ...(await this.#queuedChats(next))] : queuedSessionIds;
  }
}
