/*
 * Holds the table of views that the window can show, in three groups, and the ways to search and
 * preload it. An entry ties an id to its icon, its text key and a `Loadable` around a dynamic
 * import, so this table can be read without running any view's code. Lookups flatten the groups
 * and compare ids; one throws for an unknown id, the other answers undefined. Preloading walks the
 * same flattened list in navigation order, so moving an entry also changes when its code is read.
 */
import {
  CalendarDays,
  Folder,
  Folders,
  GraduationCap,
  House,
  Inbox,
  LayoutDashboard,
  LayoutTemplate,
  LibraryBig,
  ListChecks,
  Mail,
  MessagesSquare,
  Mic,
  Repeat2,
  Route,
  Settings2,
  SquareCheck,
  Users,
  Workflow,
  type LucideIcon,
} from 'lucide-react';
import type { PlainTextKey } from '../i18n/texts.ts';
import { Loadable } from '../parts/loadable.tsx';
import type { ViewId } from './route.tsx';

/**
 * One entry of the navigation. Entries are created once with the module, so whoever looks up the
 * same id gets the same `component` object.
 */
export interface View {
  /**
   * Has to be unique across all groups, since a lookup stops at the first match. It need not
   * resemble the module's name: 'chat' loads `chats.tsx` and 'email' loads `mail.tsx`.
   */
  readonly id: ViewId;
  readonly icon: LucideIcon;
  /**
   * A key and not a text, because the table is built before a language is chosen.
   */
  readonly label: PlainTextKey;
  /**
   * Wraps a function that calls `import()`, so the module is requested on loading and not when the
   * table is built.
   */
  readonly component: Loadable;
}

/**
 * Groups shape the navigation only; a lookup ignores them, so a view can move to another group and
 * is still found by its id.
 */
interface ViewGroup {
  readonly id: 'own' | 'project' | 'organization';
  readonly views: readonly View[];
}

/** What the navigation offers, in its order. Each view is a module of its own, so that the first screen waits for no other. */
export const VIEW_GROUPS: readonly ViewGroup[] = [
  {
    id: 'own',
    views: [
      {
        id: 'home',
        icon: House,
        label: 'shell.home',
        component: new Loadable(() => import('../views/home/home.tsx')),
      },
      {
        id: 'pending',
        icon: Inbox,
        label: 'shell.pending',
        component: new Loadable(() => import('../views/pending/pending.tsx')),
      },
      {
        id: 'tasks',
        icon: ListChecks,
        label: 'shell.tasks',
        component: new Loadable(() => import('../views/tasks/tasks.tsx')),
      },
      {
        id: 'chat',
        icon: MessagesSquare,
        label: 'chats.title',
        component: new Loadable(() => import('../views/chats/chats.tsx')),
      },
      {
        id: 'email',
        icon: Mail,
        label: 'navigation.email',
        component: new Loadable(() => import('../views/mail/mail.tsx')),
      },
      {
        id: 'calendar',
        icon: CalendarDays,
        label: 'navigation.calendar',
        component: new Loadable(() => import('../views/calendar/calendar.tsx')),
      },
      {
        id: 'meetings',
        icon: Mic,
        label: 'meetings.title',
        component: new Loadable(() => import('../views/meetings/meetings.tsx')),
      },
    ],
  },
  {
    id: 'project',
    views: [
      {
        id: 'map',
        icon: Route,
        label: 'navigation.map',
        component: new Loadable(() => import('../views/projects/map.tsx')),
      },
      {
        id: 'monitor',
        icon: LayoutDashboard,
        label: 'navigation.monitor',
        component: new Loadable(() => import('../views/boards/monitor.tsx')),
      },
      {
        id: 'workflows',
        icon: Workflow,
        label: 'workflows.title',
        component: new Loadable(() => import('../views/workflows/workflows.tsx')),
      },
      {
        id: 'automations',
        icon: Repeat2,
        label: 'projects.part.automations',
        component: new Loadable(() => import('../views/automations/automations.tsx')),
      },
      {
        id: 'files',
        icon: Folder,
        label: 'files.title',
        component: new Loadable(() => import('../views/files/files.tsx')),
      },
      {
        id: 'collaborators',
        icon: Users,
        label: 'people.title',
        component: new Loadable(() => import('../views/people/collaborators.tsx')),
      },
      {
        id: 'project-settings',
        icon: Settings2,
        label: 'projects.settings.title',
        component: new Loadable(() => import('../views/projects/settings.tsx')),
      },
    ],
  },
  {
    id: 'organization',
    views: [
      {
        id: 'projects',
        icon: Folders,
        label: 'projects.title',
        component: new Loadable(() => import('../views/projects/projects.tsx')),
      },
      {
        id: 'library',
        icon: LibraryBig,
        label: 'library.title',
        component: new Loadable(() => import('../views/library/library.tsx')),
      },
      {
        id: 'templates',
        icon: SquareCheck,
        label: 'library.kinds.task_template',
        component: new Loadable(() => import('../views/library/task-templates.tsx')),
      },
      {
        id: 'workflow-templates',
        icon: LayoutTemplate,
        label: 'library.kinds.workflow_template',
        component: new Loadable(() => import('../views/library/workflow-templates.tsx')),
      },
      {
        id: 'learning',
        icon: GraduationCap,
        label: 'learning.title',
        component: new Loadable(() => import('../views/learning/learning.tsx')),
      },
    ],
  },
];

/**
 * For ids written in the code, where a missing entry is a mistake to hear of at once. `start`
 * relies on this for 'home'; a name of uncertain origin belongs in `viewNamed`.
 */
export function findView(id: ViewId): View {
  const view = viewNamed(id);
  if (!view) throw new Error(`There is no view "${id}".`);
  return view;
}

/** For a name that comes from elsewhere and may mean a view that this window lacks. */
export function viewNamed(name: string | null): View | undefined {
  // Compares plain strings, so 'files' gives its entry, while null or an unknown name matches
  // nothing and gives undefined.
  return VIEW_GROUPS.flatMap(({ views }) => views).find(({ id }) => id === name);
}

/** Reads the other views' code while the page has nothing else to do, so that each of them opens at once. */
export async function loadViewsWhenIdle(): Promise<void> {
  // One view after the other, from 'home' to 'learning', and not all at once: each waits until the
  // one before it has loaded or failed. A failure is swallowed, so it does not keep the rest from
  // loading.
  for (const { component } of VIEW_GROUPS.flatMap(({ views }) => views)) {
    // Asks for a new idle moment before each view, so that work which came up during the last load
    // goes first. No timeout is given, so a busy page can put this off for as long as it stays
    // busy.
    await new Promise((resolve) => requestIdleCallback(resolve));
    // Opening the view tries again, and says so if that fails too.
    await component.load().catch(() => undefined);
  }
}
