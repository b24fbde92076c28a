import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import type { HarnessSession, HarnessSessionLifecycle } from '../../contracts/harness/sessions.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { TaskAgentRecoveryPending } from '../access/errors.ts';

export const PAGE_BUDGET = 20;
export const SESSION_LIMIT = 100;
const MESSAGE_LIMIT = 200;
const MAX_FAILURES = 3;

type Cursor = string | null;

function compareMessages(left: HarnessMessage, right: HarnessMessage): number {
  return compareCodeUnits(left.createdAt, right.createdAt) || compareCodeUnits(left.id, right.id);
}

/** A place in a paged listing. */
class Position {
  cursor: Cursor = null;
  failures = 0;
  readonly #seen = new Set<string>();

  /** False when the listing does not advance. */
  advance(cursor: string | undefined): boolean {
    if (cursor === undefined || cursor === this.cursor || this.#seen.has(cursor)) return false;
    this.#seen.add(cursor);
    this.cursor = cursor;
    return true;
  }

  /** A cursor that keeps failing must not stick. */
  async read<Item>(page: Promise<readonly Item[]>, startOver: () => void): Promise<readonly Item[]> {
    try {
      const items = await page;
      this.failures = 0;
      return items;
    } catch (error) {
      this.failures += 1;
      if (this.failures >= MAX_FAILURES) startOver();
      throw error;
    }
  }
}

const newChatScan = (lifecycle: HarnessSessionLifecycle = 'active') => ({
  lifecycle,
  position: new Position(),
  found: false,
});

interface MessageScan {
  position: Position;
  readonly collected: Map<string, HarnessMessage>;
  started: boolean;
  refreshing: boolean;
  /** The oldest message whose later changes the read must catch. */
  boundary?: HarnessMessage | undefined;
  refreshHead?: HarnessMessage | undefined;
}

const newMessageScan = (): MessageScan => ({
  position: new Position(),
  collected: new Map(),
  started: false,
  refreshing: false,
});

/** Reads long listings in slices. A call that runs out of pages fails as pending, and the next goes on from there. */
export class TaskAgentRecoveryScan {
  #chats = newChatScan();
  #history = newMessageScan();

  async session(
    sessionId: string,
    read: (lifecycle: HarnessSessionLifecycle, cursor: Cursor, limit: number) => Promise<HarnessSession[]>,
  ): Promise<HarnessSession | null> {
    const startOver = () => void (this.#chats = newChatScan());
    for (let pages = 0; pages < PAGE_BUDGET; pages += 1) {
      const scan = this.#chats;
      const { lifecycle, position } = scan;
      const page = await position.read(read(lifecycle, position.cursor, SESSION_LIMIT), startOver);
      const chat = page.find(({ id }) => id === sessionId);
      if (chat) {
        scan.found = true;
        return chat;
      }
      if (scan.found) startOver();
      else if (page.length < SESSION_LIMIT) {
        this.#chats = newChatScan(lifecycle === 'active' ? 'archived' : 'active');
        if (lifecycle === 'archived') return null;
      } else if (!position.advance(page.at(-1)?.id)) {
        startOver();
        break;
      }
    }
    throw new TaskAgentRecoveryPending();
  }

  /** The history back to the prompt, oldest first. */
  async messages(
    promptId: string,
    read: (cursor: Cursor, limit: number) => Promise<HarnessMessage[]>,
  ): Promise<HarnessMessage[]> {
    const scan = this.#history;
    const startOver = () => void (this.#history = newMessageScan());
    // What earlier calls read of the newest messages may have changed since.
    let needsRefresh = scan.started;
    scan.started = true;
    for (let pages = 0; pages < PAGE_BUDGET; pages += 1) {
      const { position } = scan;
      const unsorted = await position.read(read(position.cursor, MESSAGE_LIMIT), startOver);
      const page = unsorted.toSorted(compareMessages);
      collect(scan, page);
      const last = scan.refreshing ? scan.boundary?.id : promptId;
      if (page.length === MESSAGE_LIMIT && !page.some(({ id }) => id === last)) {
        if (position.advance(page[0]?.id)) continue;
        startOver();
        break;
      }
      const boundary = scan.refreshing ? scan.refreshHead : scan.boundary;
      if (!needsRefresh || !boundary) {
        startOver();
        return [...scan.collected.values()].toSorted(compareMessages);
      }
      needsRefresh = false;
      beginRefresh(scan, boundary);
    }
    throw new TaskAgentRecoveryPending();
  }
}

function collect(scan: MessageScan, page: readonly HarnessMessage[]): void {
  scan.boundary ??= page[0];
  if (scan.refreshing && scan.position.cursor === null) scan.refreshHead = page[0];
  for (const message of page) {
    scan.collected.set(message.id, message);
    const isOpen =
      message.role === 'assistant' && (message.state === 'streaming' || message.completedAt === null);
    if (isOpen && !scan.refreshing && scan.boundary && compareMessages(message, scan.boundary) < 0) {
      scan.boundary = message;
    }
  }
}

function beginRefresh(scan: MessageScan, boundary: HarnessMessage): void {
  for (const [id, message] of scan.collected) {
    if (compareMessages(message, boundary) >= 0) scan.collected.delete(id);
  }
  Object.assign(scan, { boundary, refreshing: true, position: new Position() });
}
