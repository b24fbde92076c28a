/*
 * Creates, lists, changes and removes session records through the store, and publishes each change
 * to the session's folder. Other calls go through `get`, which refuses an unknown id, so `update`
 * and `family` need no check of their own. Records are read from the store each time and not kept
 * here.
 */
import {
  decodeCursor,
  encodeCursor,
  EngineRefusal,
  type EngineAnswer,
  type EngineInput,
} from '../../main/contracts/engine/calls.ts';
import type { EngineEvent } from '../../main/contracts/engine/events.ts';
import type { EngineMessage, EngineSession } from '../../main/contracts/engine/parts.ts';
import { createId } from '../identifiers.ts';
import { defaultTitle } from './default-title.ts';
import type { Store } from './store.ts';

export type Publish = (directory: string, event: EngineEvent) => void;

type NewSession = EngineInput<'session.create'> & { readonly id?: string };

/**
 * A title equal to the default counts as one, whoever set it.
 */
export function hasDefaultTitle({ title, time, parentID }: EngineSession): boolean {
  return title === defaultTitle(time.created, parentID);
}

/** The sessions' records. Every change is stored, then published. */
export class Sessions {
  readonly #store: Store;
  readonly #publish: Publish;

  constructor(store: Store, publish: Publish) {
    this.#store = store;
    this.#publish = publish;
  }

  get(id: string): EngineSession {
    const session = this.#store.session(id);
    if (!session) throw new EngineRefusal('NotFoundError', 'The session does not exist.');
    return session;
  }

  list({ order, limit, cursor }: EngineInput<'session.list'>): EngineAnswer<'session.list'> {
    // One more than asked for shows whether another page follows. With a limit of 2 and 3 found,
    // the first two are returned and the cursor names the second; with 2 found, `next` is null.
    const found = this.#store.sessionPage(
      order,
      limit + 1,
      cursor === undefined ? undefined : decodeCursor(cursor),
    );
    const last = found.length > limit ? found[limit - 1] : undefined;
    return {
      sessions: found.slice(0, limit),
      next: last ? encodeCursor({ id: last.id, time: last.time.created }) : null,
    };
  }

  create(
    directory: string,
    fields: NewSession,
    messages: (id: string) => EngineMessage[] = () => [],
  ): EngineSession {
    const { id = createId('ses'), parentID, title, permission } = fields;
    // Throws for an unknown parent before anything is stored.
    if (parentID !== undefined) this.get(parentID);
    const now = Date.now();
    const session: EngineSession = {
      id,
      directory,
      parentID,
      title: title ?? defaultTitle(now, parentID),
      time: { created: now, updated: now },
      permission,
    };
    // The session and its first messages are stored together or not at all. Only the session is
    // announced, not these messages.
    this.#store.transaction(() => {
      this.#store.saveSession(session);
      for (const { info, parts } of messages(id)) {
        this.#store.saveMessage(info);
        for (const part of parts) this.#store.savePart(part);
      }
    });
    this.#publish(directory, { type: 'session.created', properties: { info: session } });
    return session;
  }

  createWithId(id: string, directory: string): EngineSession {
    const session = this.#store.session(id) ?? this.create(directory, { id });
    // Matters only for a session that already existed; a new one has this folder.
    if (session.directory !== directory)
      throw new EngineRefusal('ConflictError', 'The id belongs to another folder.');
    return session;
  }

  update(id: string, change: (session: EngineSession) => void = () => undefined): EngineSession {
    const session = this.get(id);
    change(session);
    // The time does not go backwards, even when the clock does.
    session.time.updated = Math.max(Date.now(), session.time.updated);
    this.#store.saveSession(session);
    this.#publish(session.directory, { type: 'session.updated', properties: { info: session } });
    return session;
  }

  /** The session and everything that it started, children first. */
  family(id: string): EngineSession[] {
    // Recurses through the children, so a session must never be its own ancestor.
    return [...this.#store.children(id).flatMap((child) => this.family(child.id)), this.get(id)];
  }

  remove(session: EngineSession): void {
    this.#store.deleteSession(session.id);
    this.#publish(session.directory, { type: 'session.deleted', properties: { info: session } });
  }
}
