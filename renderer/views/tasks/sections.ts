import { useEffect, useState, useSyncExternalStore } from 'react';
import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import type { TaskListQuery } from '../../../main/ipc/product-contract/tasks/queries.ts';
import { useRuntime } from '../../data/context.tsx';
import type { Fault } from '../../data/outcome.ts';
import type { Readings } from '../../data/readings.ts';
import type { Task } from './task.ts';

/** Whoever reads on wants to see much; the first page is there to answer at once. */
const LATER_PAGE = 100;

/** One part of a list, read page by page. */
export interface SectionQuery {
  readonly id: string;
  readonly query: Omit<TaskListQuery, 'cursor'>;
}

export interface SectionState {
  readonly id: string;
  /** What was read stays until all that replaces it has arrived, so that nothing jumps. */
  readonly tasks: readonly Task[];
  readonly more: boolean;
  readonly loading: boolean;
  readonly fault: Fault | 'saved' | null;
}

/** The tasks of several queries side by side. It reads only while somebody looks, and follows every change. */
export class TaskSections {
  readonly #readings: Readings;
  readonly #listeners = new ListenerSet<null>();
  readonly #watched = new Map<string, () => void>();
  readonly #pages = new Map<string, number>();
  #queries: readonly SectionQuery[];
  #states: readonly SectionState[];
  #updating = false;

  constructor(readings: Readings, queries: readonly SectionQuery[]) {
    this.#readings = readings;
    this.#queries = queries;
    this.#states = queries.map(({ id }) => unread(id));
  }

  readonly get = (): readonly SectionState[] => this.#states;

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

  ask(queries: readonly SectionQuery[]): void {
    if (JSON.stringify(queries) === JSON.stringify(this.#queries)) return;
    this.#queries = queries;
    this.#pages.clear();
    this.#update();
  }

  readMore(id: string): void {
    const state = this.#states.find((candidate) => candidate.id === id);
    if (!state?.more || state.loading) return;
    this.#pages.set(id, this.#pagesOf(id) + 1);
    this.#update();
  }

  readonly reload = (): void => {
    for (const key of this.#watched.keys()) {
      void this.#readings.reload('tasks.list', { query: JSON.parse(key) as TaskListQuery });
    }
  };

  #pagesOf(id: string): number {
    return this.#pages.get(id) ?? 1;
  }

  readonly #update = (): void => {
    // A page that begins to be watched may tell at once that it is being read.
    if (this.#updating || this.#listeners.size === 0) return;
    this.#updating = true;
    const wanted = new Set<string>();
    this.#states = this.#queries.map((section) => this.#readSection(section, wanted));
    for (const [key, stop] of this.#watched) {
      if (wanted.has(key)) continue;
      stop();
      this.#watched.delete(key);
    }
    this.#updating = false;
    this.#listeners.notify(null);
  };

  #readSection({ id, query }: SectionQuery, wanted: Set<string>): SectionState {
    const tasks = new Map<string, Task>();
    const previous = this.#states.find((state) => state.id === id) ?? unread(id);
    let cursor: string | null = null;
    let loading = false;
    let fault: SectionState['fault'] = null;
    for (let page = 0; page < this.#pagesOf(id); page += 1) {
      const request: TaskListQuery = { ...query, cursor, limit: page === 0 ? query.limit : LATER_PAGE };
      const key = JSON.stringify(request);
      wanted.add(key);
      if (!this.#watched.has(key)) {
        this.#watched.set(key, this.#readings.watch('tasks.list', { query: request }, this.#update));
      }
      const reading = this.#readings.get('tasks.list', { query: request });
      loading ||= reading.loading;
      fault ??= reading.fault;
      if (!reading.value) return { ...previous, loading, fault };
      // A task that moved up since the earlier page was read is on both.
      for (const task of reading.value.items) tasks.set(task.id, task);
      cursor = reading.value.nextCursor;
      if (cursor === null) break;
    }
    return { id, tasks: [...tasks.values()], more: cursor !== null, loading, fault };
  }
}

function unread(id: string): SectionState {
  return { id, tasks: [], more: false, loading: true, fault: null };
}

/** Follows the queries; what shows stays until the answer to new ones is there. */
export function useTaskSections(queries: readonly SectionQuery[]) {
  const { readings } = useRuntime();
  const [sections] = useState(() => new TaskSections(readings, queries));
  const asked = JSON.stringify(queries);
  useEffect(() => sections.ask(JSON.parse(asked) as readonly SectionQuery[]), [sections, asked]);
  const states = useSyncExternalStore(sections.subscribe, sections.get);
  return { sections, states };
}
