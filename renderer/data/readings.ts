import { LOCAL_COLLECTIONS } from '../../main/contracts/cloud/collections.ts';
import type { ProductOperationName } from '../../main/contracts/product-api/operations/index.ts';
import type { ProductPayload } from '../../main/contracts/product-api/requests.ts';
import type { MissingEntries } from '../../main/contracts/product/result.ts';
import type { ProductAnswer } from '../../bridge/product-client.ts';
import type { ProductMethods } from '../../bridge/desktop-api.ts';
import type { RuntimeHealth } from '../../main/contracts/product-api/system/runtime-health.ts';
import { Cell, type Observable } from './cell.ts';
import { mayShow, type Changes, type ReadingName } from './live.ts';
import { isStillCurrent } from './long-template.ts';
import { settle, type Fault } from './outcome.ts';

export type ValueOf<Name extends ProductOperationName> =
  Extract<ProductAnswer<Name>, { readonly ok: true }> extends { readonly value: infer Value } ? Value : never;

export interface Reading<Value> {
  /** What was last read; it stays while something newer is on its way and when the connection fails. */
  readonly value: Value | undefined;
  readonly fault: Fault | 'saved' | null;
  readonly loading: boolean;
}

/** How many entries what shows lacks. */
interface Missing {
  readonly unreadable: number;
  /** The member's own ones, whose lack hides only what waits for the member. */
  readonly automations: number;
  readonly cut: number;
}

interface Entry {
  readonly name: ReadingName;
  readonly payload: unknown;
  readonly listeners: Set<() => void>;
  state: Reading<unknown>;
  missing: MissingEntries;
  /** Counts the requests, so that an earlier answer never replaces a later one. */
  request: number;
}

/** Tells what waits for the member beside the lists that show the same automations. */
const OWN_AUTOMATIONS: ReadingName = 'tasks.recurrences';
const NOTHING_MISSING: MissingEntries = { unreadable: [], cut: 0 };
const NOTHING_READ: Reading<never> = Object.freeze({ value: undefined, fault: null, loading: true });
/** So much that was read and is not on the screen stays for the way back. */
const MAX_UNWATCHED = 100;

/** What the screens show, read once for all that show it, and again when the local copy changes under it. */
export class Readings {
  readonly #methods: ProductMethods;
  readonly #entries = new Map<string, Entry>();
  readonly #missing = new Cell<Missing>({ unreadable: 0, automations: 0, cut: 0 });
  #health: RuntimeHealth | undefined;

  constructor(methods: ProductMethods) {
    this.#methods = methods;
  }

  /** How many entries what shows lacks, and why. */
  get missing(): Observable<Missing> {
    return this.#missing;
  }

  get<Name extends ReadingName>(name: Name, payload: ProductPayload<Name>): Reading<ValueOf<Name>> {
    return (this.#entries.get(keyOf(name, payload))?.state ?? NOTHING_READ) as Reading<ValueOf<Name>>;
  }

  watch<Name extends ReadingName>(
    name: Name,
    payload: ProductPayload<Name>,
    listener: () => void,
  ): () => void {
    const key = keyOf(name, payload);
    let entry = this.#entries.get(key);
    if (!entry) {
      entry = {
        name,
        payload,
        listeners: new Set(),
        state: NOTHING_READ,
        missing: NOTHING_MISSING,
        request: 0,
      };
      this.#entries.set(key, entry);
      this.#dropUnwatched();
    }
    const watched = entry;
    const first = watched.listeners.size === 0;
    watched.listeners.add(listener);
    if (first) {
      // Why it failed when it last showed says nothing of now.
      watched.state = { ...watched.state, fault: null };
      void this.#read(watched);
    }
    this.#countMissing();
    return () => {
      watched.listeners.delete(listener);
      this.#countMissing();
    };
  }

  async reload<Name extends ReadingName>(name: Name, payload: ProductPayload<Name>): Promise<void> {
    const entry = this.#entries.get(keyOf(name, payload));
    if (entry) await this.#read(entry);
  }

  /** Reads everything of one operation that shows; it is there when the promise ends. */
  async reloadAll(name: ReadingName): Promise<void> {
    const shown = [...this.#entries.values()].filter(
      (entry) => entry.name === name && entry.listeners.size > 0,
    );
    await Promise.all(shown.map((entry) => this.#read(entry)));
  }

  /** Puts in what a command answered, before the local copy tells of it. */
  put<Name extends ReadingName>(name: Name, payload: ProductPayload<Name>, value: ValueOf<Name>): void {
    const entry = this.#entries.get(keyOf(name, payload));
    if (!entry) return;
    entry.request += 1;
    this.#show(entry, { value, fault: null, loading: false });
  }

  /** Reads again what has gone stale since the last report. Reports repeat their summary until there is a new one. */
  follow(health: RuntimeHealth): void {
    const { cacheChanges: summary, cacheCollectionRevisions: revisions } = health;
    const before = this.#health;
    this.#health = health;
    // During a sign-out the data go first and the screens after them.
    if (!isSignedIn(health)) return;
    if (before && !isSignedIn(before)) return this.refresh();
    const isRepeated = summary?.sequence !== undefined && summary.sequence === before?.cacheChanges?.sequence;
    const notices = LOCAL_COLLECTIONS.filter(
      (name) => revisions && (revisions[name] ?? 0) !== (before?.cacheCollectionRevisions?.[name] ?? 0),
    );
    this.refresh({
      ...(!isRepeated && summary?.collections),
      ...Object.fromEntries(notices.map((name) => [name, { complete: false, records: [] }])),
    });
  }

  /** Without changes everything that is watched is read again. */
  refresh(changes?: Changes): void {
    for (const entry of this.#entries.values()) {
      if (changes && !mayShow(changes, entry.name, entry.payload)) continue;
      if (entry.listeners.size > 0) void this.#read(entry);
    }
  }

  /** What the local copy could not answer before it may answer now. */
  retryFailed(isMeant = (fault: Reading<unknown>['fault']) => fault !== null): void {
    for (const entry of this.#entries.values()) {
      if (isMeant(entry.state.fault) && entry.listeners.size > 0) void this.#read(entry);
    }
  }

  /** Nothing of an account that was left may stay on the screen. The next one's screens read for themselves. */
  clear(): void {
    for (const [key, entry] of this.#entries) {
      entry.request += 1;
      if (entry.listeners.size === 0) this.#entries.delete(key);
      else this.#show(entry, NOTHING_READ);
    }
  }

  async #read(entry: Entry): Promise<void> {
    entry.request += 1;
    const { request } = entry;
    // The copy has moved on since, or is there by now, so that the next answer will be another one.
    const before = entry.state.fault === 'stale' ? { ...entry.state, fault: null } : entry.state;
    if (!before.loading) this.#show(entry, { ...before, loading: true });
    const current = before.fault === null && isStillCurrent(this.#methods, entry.name, before.value);
    if (current && (await current)) {
      if (request === entry.request) this.#show(entry, { ...before, loading: false });
      return;
    }
    if (request !== entry.request) return;
    const method = this.#methods[entry.name] as (payload: unknown) => Parameters<typeof settle>[0];
    let outcome = await settle(method(entry.payload));
    if (request !== entry.request) return;
    // The local copy moved on while a list was made of it, perhaps by a change that this list does not follow.
    if (!outcome.ok && outcome.fault === 'stale') outcome = await settle(method(entry.payload));
    if (request !== entry.request) return;
    if (outcome.ok) {
      entry.missing = outcome.missing ?? NOTHING_MISSING;
      this.#show(entry, { value: outcome.value, fault: null, loading: false });
      return;
    }
    // What is gone, or no longer for this member, does not stay on the screen.
    const { fault } = outcome;
    const gone = fault === 'not_found' || fault === 'forbidden';
    this.#show(entry, { value: gone ? undefined : entry.state.value, fault, loading: false });
  }

  #countMissing(): void {
    const shown = [...this.#entries.values()].filter(({ listeners }) => listeners.size > 0);
    // An entry can stand in several lists, while each list is cut for itself.
    const countUnreadable = (entries: readonly Entry[]) =>
      new Set(entries.flatMap(({ missing }) => missing.unreadable)).size;
    const unreadable = countUnreadable(shown.filter(({ name }) => name !== OWN_AUTOMATIONS));
    const automations = countUnreadable(shown.filter(({ name }) => name === OWN_AUTOMATIONS));
    const cut = Math.max(0, ...shown.map(({ missing }) => missing.cut));
    const before = this.#missing.get();
    const isSame =
      unreadable === before.unreadable && automations === before.automations && cut === before.cut;
    if (!isSame) this.#missing.set({ unreadable, automations, cut });
  }

  #show(entry: Entry, state: Reading<unknown>): void {
    entry.state = state;
    if (state === NOTHING_READ) entry.missing = NOTHING_MISSING;
    this.#countMissing();
    for (const listener of Array.from(entry.listeners)) listener();
  }

  #dropUnwatched(): void {
    const unwatched = [...this.#entries].filter(([, { listeners }]) => listeners.size === 0);
    for (const [key] of unwatched.slice(0, -MAX_UNWATCHED)) this.#entries.delete(key);
  }
}

function isSignedIn({ authentication = 'authenticated' }: RuntimeHealth): boolean {
  return authentication === 'authenticated';
}

function keyOf(name: string, payload: unknown): string {
  return `${name} ${JSON.stringify(payload)}`;
}
