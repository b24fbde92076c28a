import { useEffect, useState, useSyncExternalStore } from 'react';
import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import type { TaskListQuery } from '../../../main/contracts/product-api/tasks/queries.ts';
import { useReload, useRuntime } from '../../data/context.tsx';
import { useLasting } from '../../data/delayed.ts';
import { withoutCopy } from '../../data/missing-copy.ts';
import { PagedReading, type PagedState, type PageSource } from '../../data/pages.ts';
import type { Readings } from '../../data/readings.ts';
import type { Task } from './task.ts';

type Query = Omit<TaskListQuery, 'cursor'>;
type TaskPages = PagedReading<'tasks.list', Query, Task>;

/** A list that nothing is left out of. */
export const UNFILTERED: Pick<Query, 'search' | 'filters'> = {
  search: '',
  filters: { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } },
};

/** One part of a list, read page by page. */
export interface SectionQuery {
  readonly id: string;
  readonly query: Query;
}

export interface SectionState extends Pick<PagedState<Task>, 'more' | 'loading' | 'fault'> {
  readonly id: string;
  readonly tasks: readonly Task[];
}

interface ReadSection extends SectionState, Pick<PagedState<Task>, 'first'> {}

/** So long the tasks of the last query stay, since most answers come at once. */
const PATIENCE_MS = 300;

/** Whoever reads on wants to see much; the first page is there to answer at once. */
const LATER_PAGE = 100;

const TASKS: PageSource<'tasks.list', Query, Task> = {
  name: 'tasks.list',
  request: (query, cursor) => ({
    query: { ...query, cursor, limit: cursor === null ? query.limit : LATER_PAGE },
  }),
  read: (page) => page,
  idOf: ({ id }) => id,
};

/** The tasks of several queries side by side. */
export class TaskSections {
  readonly #readings: Readings;
  readonly #listeners = new ListenerSet<null>();
  readonly #followed = new Map<TaskPages, () => void>();
  #lists: ReadonlyMap<string, TaskPages> = new Map();
  #states: readonly ReadSection[] = [];

  constructor(readings: Readings, queries: readonly SectionQuery[]) {
    this.#readings = readings;
    this.ask(queries);
  }

  readonly get = (): readonly ReadSection[] => this.#states;

  readonly subscribe = (listener: () => void): (() => void) => {
    const end = this.#listeners.add(listener);
    this.#follow();
    return () => {
      end();
      this.#follow();
    };
  };

  ask(queries: readonly SectionQuery[]): void {
    const known = this.#lists;
    this.#lists = new Map(
      queries.map(({ id, query }) => {
        const list = known.get(id) ?? new PagedReading(this.#readings, TASKS, query);
        list.ask(query);
        return [id, list];
      }),
    );
    this.#follow();
  }

  readMore(id: string): void {
    this.#lists.get(id)?.readMore();
  }

  readonly reload = (): void => {
    for (const list of this.#lists.values()) list.reload();
  };

  /** Reads what is asked for, and only while somebody looks. */
  #follow(): void {
    const wanted = new Set(this.#listeners.size > 0 ? this.#lists.values() : []);
    for (const [list, end] of this.#followed) {
      if (wanted.has(list)) continue;
      end();
      this.#followed.delete(list);
    }
    for (const list of wanted) {
      if (!this.#followed.has(list)) this.#followed.set(list, list.subscribe(this.#update));
    }
    this.#update();
  }

  readonly #update = (): void => {
    this.#states = [...this.#lists].map(([id, list]) => {
      const { items: tasks, ...state } = list.get();
      return { id, tasks, ...state };
    });
    this.#listeners.notify(null);
  };
}

/** Follows the queries; what shows stays until the answer to new ones is there, unless that is late or fails. */
export function useTaskSections(queries: readonly SectionQuery[]) {
  const { readings, missingCopy } = useRuntime();
  const [sections] = useState(() => new TaskSections(readings, queries));
  const asked = JSON.stringify(queries);
  useEffect(() => sections.ask(JSON.parse(asked) as readonly SectionQuery[]), [sections, asked]);
  const read = useSyncExternalStore(sections.subscribe, sections.get);
  const isLate = useLasting(
    read.some(({ first }) => first),
    PATIENCE_MS,
  );
  const states = read.map((section): SectionState => {
    const state = withoutCopy(section, missingCopy);
    return state.first && (isLate || state.fault !== null) ? { ...state, tasks: [], more: false } : state;
  });
  const reload = useReload(sections.reload);
  return { sections, states, reload };
}
