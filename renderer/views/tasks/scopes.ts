/*
 * Turns a scope and a narrowing into the queries to read, and the states that come back into
 * groups to show. Both directions walk the same table of sections, and a section's id ties its
 * query to its state. Done tasks among the open ones are special: while they are folded their
 * query is left out, yet their group stays so that it can be unfolded.
 */
import type { TaskListFilters } from '../../../main/contracts/product-api/tasks/queries.ts';
import type { StatusGroup } from '../../parts/status.tsx';
import type { TaskGroup } from './list-items.ts';
import type { SectionQuery, SectionState } from './sections.ts';
import { statusGroup, type Task } from './task.ts';

/**
 * Scope is derived from these literals, and SECTIONS must have an entry for each of them.
 */
export const SCOPES = ['open', 'scheduled', 'shared', 'completed', 'archived'] as const;
export type Scope = (typeof SCOPES)[number];

export interface Narrowing {
  readonly search: string;
  readonly mine: boolean;
  readonly priority: Task['priority'] | null;
  /**
   * 'today' stays a word until the queries are built, so it moves on with the day, while `on`
   * holds a fixed date.
   */
  readonly due: 'any' | 'today' | 'none' | { readonly on: string };
  /** Part of a workflow's title; null while that filter is off. */
  readonly workflow: string | null;
  readonly template: { readonly familyId: string; readonly title: string } | null;
}

/**
 * Also stands in for the member's narrowing in a scope that cannot be narrowed.
 */
export const EVERYTHING: Narrowing = {
  search: '',
  mine: false,
  priority: null,
  due: 'any',
  workflow: null,
  template: null,
};

/**
 * No status leads to 'received' or 'sent'. Their sections have a single group each, which takes
 * its tasks without comparing.
 */
type GroupId = StatusGroup | 'received' | 'sent';

interface Section {
  readonly id: string;
  readonly query: Pick<SectionQuery['query'], 'status'> & { readonly taskStatus?: Task['status'] };
  /** The groups that its tasks fall in, in their order; none for a list without groups. */
  readonly groups: readonly GroupId[];
}

/** Each group of the open tasks is a list of its own, so that it is whole however many tasks there are. */
const SECTIONS: Readonly<Record<Scope, readonly Section[]>> = {
  open: [
    openTasks('needs_attention', ['needs_someone']),
    openTasks('in_progress', ['agent_working', 'in_progress']),
    openTasks('not_started', ['not_started']),
    openTasks('waiting', ['waiting']),
    openTasks('blocked', ['blocked']),
    openTasks('error', ['failed']),
    { id: 'completed', query: { status: 'completed' }, groups: ['done'] },
  ],
  scheduled: [{ id: 'scheduled', query: { status: 'scheduled' }, groups: [] }],
  shared: [
    { id: 'received', query: { status: 'shared_received' }, groups: ['received'] },
    { id: 'sent', query: { status: 'shared_sent' }, groups: ['sent'] },
  ],
  completed: [{ id: 'completed', query: { status: 'completed' }, groups: [] }],
  archived: [{ id: 'archived', query: { status: 'cancelled_or_archived' }, groups: [] }],
};

/**
 * Length of a section's first page; TaskSections asks for longer ones after it.
 */
const PAGE = 50;

/**
 * Has to stay a function declaration: SECTIONS calls it while the module loads, before this line
 * is reached.
 */
function openTasks(taskStatus: Task['status'], groups: readonly GroupId[]): Section {
  return { id: taskStatus, query: { status: 'open', taskStatus }, groups };
}

/** Shared tasks are neither searched nor filtered. */
export function canNarrow(scope: Scope): boolean {
  return scope !== 'shared';
}

/**
 * A search of nothing but spaces counts as none.
 */
export function isNarrowed({ search, mine, priority, due, workflow, template }: Narrowing): boolean {
  return (
    search.trim() !== '' ||
    mine ||
    priority !== null ||
    due !== 'any' ||
    workflow !== null ||
    template !== null
  );
}

/**
 * Gives one query for each section that is to be read. The open scope has seven sections, so it
 * yields six queries while the done tasks are folded and seven otherwise.
 */
export function sectionQueries(
  scope: Scope,
  narrowing: Narrowing,
  today: string,
  doneFolded: boolean,
): readonly SectionQuery[] {
  // What is left in `asked` is priority and due, the two that taskFilters translates.
  const { search, mine, workflow, template, ...asked } = canNarrow(scope) ? narrowing : EVERYTHING;
  return SECTIONS[scope]
    .filter(({ groups }) => !(doneFolded && groups.includes('done')))
    .map(({ id, query: { status, taskStatus = null } }) => {
      // The later keys replace the placeholders that taskFilters puts in for the workflow and the
      // status.
      const filters = { ...taskFilters(asked, today), taskStatus, workflowSearch: workflow ?? '' };
      // These two go only with status 'open'. The completed section beside it is asked without
      // them, which is why ScopeList drops the done group while a template is chosen.
      const openOnly = status === 'open' && {
        ...(mine && { mine }),
        ...(template && { templateFamilyIds: [template.familyId] }),
      };
      return { id, query: { status, search, filters, limit: PAGE, ...openOnly } };
    });
}

/**
 * With today as '2026-10-14', 'today' becomes { kind: 'on', date: '2026-10-14' }, and 'none'
 * becomes { kind: 'none' }.
 */
function taskFilters({ priority, due }: Pick<Narrowing, 'priority' | 'due'>, today: string): TaskListFilters {
  return {
    workflowSearch: '',
    priority,
    taskStatus: null,
    due:
      due === 'any' || due === 'none'
        ? { kind: due }
        : { kind: 'on', date: due === 'today' ? today : due.on },
  };
}

interface GroupTools {
  readonly label: (group: GroupId) => string;
  readonly onMore: (sectionId: string, failed: boolean) => void;
  readonly doneFolded: boolean;
  readonly onFoldDone: () => void;
}

/** The groups that have something to show, in the order of what needs the member most. */
export function taskGroups(
  scope: Scope,
  states: readonly SectionState[],
  { label, onMore, doneFolded, onFoldDone }: GroupTools,
): readonly TaskGroup[] {
  // Going through the table instead of the states keeps the groups in its order, however the
  // states are sorted.
  return SECTIONS[scope].flatMap((section): readonly TaskGroup[] => {
    const state = states.find(({ id }) => id === section.id);
    const foldable = section.groups.includes('done');
    // A section that was not asked for has no state and counts as empty, with no further pages.
    const { tasks = [], more = false, fault = null } = state ?? {};
    // When there is no further page this is false, and spreading it adds nothing.
    const rest = more && {
      more: fault ? ('failed' as const) : ('waiting' as const),
      onMore: () => onMore(section.id, fault !== null),
    };
    // A list without groups comes back even when empty, and without a label.
    if (section.groups.length === 0) return [{ id: section.id, tasks, ...rest }];
    return section.groups.flatMap((id, index): readonly TaskGroup[] => {
      const isLast = index === section.groups.length - 1;
      // A section with several groups is split by status, as 'in_progress' is into agent and
      // manual work.
      const own =
        section.groups.length === 1 ? tasks : tasks.filter((task) => groupWithin(section, task) === id);
      // An empty last group stays while there are further pages, since it carries the way to them:
      // if the first 50 tasks in progress are all with agents, the group for manual work is still
      // shown. The done group stays for its fold.
      if (own.length === 0 && !(isLast && more) && !foldable) return [];
      const fold = foldable && { folded: doneFolded, onFold: onFoldDone };
      return [{ id, label: label(id), tasks: own, ...(isLast && rest), ...fold }];
    });
  });
}

/**
 * A task whose status group is not in the section falls into the last one, so that it does not
 * disappear. One in progress whose agent is just starting counts as 'not_started', and is listed
 * under 'in_progress' if that section holds it.
 */
function groupWithin({ groups }: Section, task: Task): GroupId | undefined {
  const group = statusGroup(task);
  return groups.includes(group) ? group : groups.at(-1);
}
