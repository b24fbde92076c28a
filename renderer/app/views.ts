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
import { lazy, type ComponentType } from 'react';
import type { PlainTextKey } from '../i18n/texts.ts';
import type { ViewId } from './route.tsx';

export interface View {
  readonly id: ViewId;
  readonly icon: LucideIcon;
  readonly label: PlainTextKey;
  readonly component: ComponentType;
}

interface ViewGroup {
  readonly id: 'own' | 'project' | 'organization';
  readonly views: readonly View[];
}

/** What the navigation offers, in its order. Each view is a module of its own, read when it is first opened. */
export const VIEW_GROUPS: readonly ViewGroup[] = [
  {
    id: 'own',
    views: [
      {
        id: 'home',
        icon: House,
        label: 'shell.home',
        component: lazy(() => import('../views/home/home.tsx')),
      },
      {
        id: 'pending',
        icon: Inbox,
        label: 'shell.pending',
        component: lazy(() => import('../views/pending/pending.tsx')),
      },
      {
        id: 'tasks',
        icon: ListChecks,
        label: 'shell.tasks',
        component: lazy(() => import('../views/tasks/tasks.tsx')),
      },
      {
        id: 'chat',
        icon: MessagesSquare,
        label: 'chats.title',
        component: lazy(() => import('../views/chats/chats.tsx')),
      },
      {
        id: 'email',
        icon: Mail,
        label: 'navigation.email',
        component: lazy(() => import('../views/mail/mail.tsx')),
      },
      {
        id: 'calendar',
        icon: CalendarDays,
        label: 'navigation.calendar',
        component: lazy(() => import('../views/calendar/calendar.tsx')),
      },
      {
        id: 'meetings',
        icon: Mic,
        label: 'meetings.title',
        component: lazy(() => import('../views/meetings/meetings.tsx')),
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
        component: lazy(() => import('../views/projects/map.tsx')),
      },
      {
        id: 'monitor',
        icon: LayoutDashboard,
        label: 'navigation.monitor',
        component: lazy(() => import('../views/boards/monitor.tsx')),
      },
      {
        id: 'workflows',
        icon: Workflow,
        label: 'workflows.title',
        component: lazy(() => import('../views/workflows/workflows.tsx')),
      },
      {
        id: 'automations',
        icon: Repeat2,
        label: 'projects.part.automations',
        component: lazy(() => import('../views/automations/automations.tsx')),
      },
      {
        id: 'files',
        icon: Folder,
        label: 'files.title',
        component: lazy(() => import('../views/files/files.tsx')),
      },
      {
        id: 'collaborators',
        icon: Users,
        label: 'people.title',
        component: lazy(() => import('../views/people/collaborators.tsx')),
      },
      {
        id: 'project-settings',
        icon: Settings2,
        label: 'projects.settings.title',
        component: lazy(() => import('../views/projects/settings.tsx')),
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
        component: lazy(() => import('../views/projects/projects.tsx')),
      },
      {
        id: 'library',
        icon: LibraryBig,
        label: 'library.title',
        component: lazy(() => import('../views/library/library.tsx')),
      },
      {
        id: 'templates',
        icon: SquareCheck,
        label: 'library.kinds.task_template',
        component: lazy(() => import('../views/library/task-templates.tsx')),
      },
      {
        id: 'workflow-templates',
        icon: LayoutTemplate,
        label: 'library.kinds.workflow_template',
        component: lazy(() => import('../views/library/workflow-templates.tsx')),
      },
      {
        id: 'learning',
        icon: GraduationCap,
        label: 'learning.title',
        component: lazy(() => import('../views/learning/learning.tsx')),
      },
    ],
  },
];

export function findView(id: ViewId): View {
  const view = viewNamed(id);
  if (!view) throw new Error(`There is no view "${id}".`);
  return view;
}

/** For a name that comes from elsewhere and may mean a view that this window lacks. */
export function viewNamed(name: string | null): View | undefined {
  return VIEW_GROUPS.flatMap(({ views }) => views).find(({ id }) => id === name);
}
