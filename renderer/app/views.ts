import { House, Inbox, LayoutDashboard, ListChecks, Workflow, type LucideIcon } from 'lucide-react';
import { lazy, type ComponentType } from 'react';
import type { PlainTextKey } from '../i18n/texts.ts';
import type { ViewId } from './route.tsx';

export interface View {
  readonly id: ViewId;
  readonly icon: LucideIcon;
  readonly label: PlainTextKey;
  readonly component: ComponentType;
}

export interface ViewGroup {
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
    ],
  },
  {
    id: 'project',
    views: [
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
    ],
  },
];

export function findView(id: ViewId): View {
  const view = VIEW_GROUPS.flatMap(({ views }) => views).find((candidate) => candidate.id === id);
  if (!view) throw new Error(`There is no view "${id}".`);
  return view;
}
