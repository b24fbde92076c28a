import { useEffect, useState, useSyncExternalStore } from 'react';
import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import type { ProductPayload } from '../../main/contracts/product-api/requests.ts';
import { useReload, useRuntime } from './context.tsx';
import type { ReadingName } from './live.ts';
import { withoutCopy } from './missing-copy.ts';
import type { Fault } from './outcome.ts';
import type { Readings, ValueOf } from './readings.ts';

/** How lists of one kind are read page by page. A query is plain data. */
export interface PageSource<Name extends ReadingName, Query, Item> {
  readonly name: Name;
  readonly request: (query: Query, cursor: string | null) => ProductPayload<Name>;
  readonly read: (value: ValueOf<Name>) => {
    readonly items: readonly Item[];
    readonly nextCursor: string | null;
  };
  readonly idOf: (item: Item) => string;
}

export interface PagedState<Item> {
  readonly items: readonly Item[];
  readonly more: boolean;
  /** Nothing was read yet. */
  readonly first: boolean;
  readonly loading: boolean;
  readonly fault: Fault | 'saved' | null;
}

const UNREAD = { items: [], more: false, first: true, loading: true, fault: null } as const;

/** One long list. It reads only while somebody looks, and follows every change. */
export class PagedReading<Name extends ReadingName, Query, Item> {
  readonly #readings: Readings;
  readonly #listeners = new ListenerSet<null>();
  readonly #watched = new Map<string, () => void>();
  readonly #source: PageSource<Name, Query, Item>;
  #query: Query;
  #pages = 1;
  #state: PagedState<Item> = UNREAD;
  #updating = false;

  constructor(readings: Readings, source: PageSource<Name, Query, Item>, query: Query) {
    this.#readings = readings;
    this.#source = source;
    this.#query = query;
  }

  readonly get = (): PagedState<Item> => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    const end = this.#listeners.add(listener);
    this.#update();
    return () => {
      end();
      if (this.#listeners.size > 0) return;
      for (const stop of this.#watched.values()) stop();
      this.#watched.clear();
    };
  };

  /** What shows stays until the answer to the new question is there. */
  ask(query: Query): void {
    if (JSON.stringify(query) === JSON.stringify(this.#query)) return;
    this.#query = query;
    this.#pages = 1;
    this.#state = { ...this.#state, first: true };
    this.#update();
  }

  readonly readMore = (): void => {
    const { more, loading, fault } = this.#state;
    if (fault !== null) this.reload();
    else if (more && !loading) {
      this.#pages += 1;
      this.#update();
    }
  };

  readonly reload = (): void => {
    for (const key of this.#watched.keys()) {
      void this.#readings.reload(this.#source.name, JSON.parse(key) as ProductPayload<Name>);
    }
  };

  readonly #update = (): void => {
    // A page that begins to be watched may tell at once that it is being read.
    if (this.#updating || this.#listeners.size === 0) return;
    this.#updating = true;
    const wanted = new Set<string>();
    this.#state = this.#read(wanted);
    for (const [key, stop] of this.#watched) {
      if (wanted.has(key)) continue;
      stop();
      this.#watched.delete(key);
    }
    this.#updating = false;
    this.#listeners.notify(null);
  };

  #read(wanted: Set<string>): PagedState<Item> {
    const { name, request, read, idOf } = this.#source;
    const previous = this.#state;
    const items = new Map<string, Item>();
    let cursor: string | null = null;
    let loading = false;
    let fault: PagedState<Item>['fault'] = null;
    for (let page = 0; page < this.#pages; page += 1) {
      const payload = request(this.#query, cursor);
      const key = JSON.stringify(payload);
      wanted.add(key);
      if (!this.#watched.has(key)) {
        this.#watched.set(key, this.#readings.watch(name, payload, this.#update));
      }
      const reading = this.#readings.get(name, payload);
      loading ||= reading.loading;
      fault ??= reading.fault;
      if (!reading.value) {
        if (page === 0) return { ...previous, loading, fault };
        // The rest follows as it was, so that a change at the top leaves the place where somebody reads.
        for (const item of previous.items.slice(items.size)) {
          if (!items.has(idOf(item))) items.set(idOf(item), item);
        }
        return { items: [...items.values()], more: true, first: false, loading, fault };
      }
      const answer = read(reading.value);
      // An item that moved up since the earlier page was read is on both.
      for (const item of answer.items) items.set(idOf(item), item);
      cursor = answer.nextCursor;
      if (cursor === null) break;
    }
    return { items: [...items.values()], more: cursor !== null, first: false, loading, fault };
  }
}

/** The source is a constant; the list follows the query. */
export function usePages<Name extends ReadingName, Query, Item>(
  source: PageSource<Name, Query, Item>,
  query: Query,
) {
  const { readings, missingCopy } = useRuntime();
  const [list] = useState(() => new PagedReading(readings, source, query));
  const asked = JSON.stringify(query);
  useEffect(() => list.ask(JSON.parse(asked) as Query), [list, asked]);
  const state = useSyncExternalStore(list.subscribe, list.get);
  const reload = useReload(list.reload);
  return { ...withoutCopy(state, missingCopy), readMore: list.readMore, reload };
}

/** Reads on to the end, for a list that is searched or sorted as a whole. */
export function useAllPages<Name extends ReadingName, Query, Item>(
  source: PageSource<Name, Query, Item>,
  query: Query,
) {
  const list = usePages(source, query);
  const { more, loading, fault, readMore } = list;
  useEffect(() => {
    if (more && !loading && fault === null) readMore();
  }, [more, loading, fault, readMore]);
  return list;
}
