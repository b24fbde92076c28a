import { createContext, use, useCallback, useMemo, useState, type ReactNode } from 'react';
import { ReportsContext } from './reports.tsx';

/** The areas that the navigation leads to. */
export type ViewId =
  | 'home'
  | 'pending'
  | 'tasks'
  | 'chat'
  | 'email'
  | 'calendar'
  | 'meetings'
  | 'monitor'
  | 'workflows'
  | 'automations'
  | 'map'
  | 'files'
  | 'collaborators'
  | 'project-settings'
  | 'projects'
  | 'library'
  | 'templates'
  | 'workflow-templates'
  | 'learning';

export interface Route {
  readonly view: ViewId;
  /** The item whose panel is open beside the view. */
  readonly taskId?: string;
  readonly workflowId?: string;
  /** The automation whose row gets the focus. */
  readonly automationId?: string;
  /** The project that was opened from the list of all. */
  readonly projectId?: string;
  /** The template that the Library opens with. */
  readonly libraryItem?: {
    readonly id: string;
    readonly componentType: 'skill' | 'task_template' | 'workflow_template';
  };
  /** A narrow window shows the open chat in place of the list of chats. */
  readonly conversation?: boolean;
  /** The view with a chat of its own from which the open chat was reached. */
  readonly origin?: Route;
}

interface Navigation {
  readonly route: Route;
  readonly go: (route: Route) => void;
}

const NavigationContext = createContext<Navigation>({ route: { view: 'home' }, go: () => undefined });

export const useNavigation = () => use(NavigationContext);

export function NavigationProvider({ children }: { readonly children: ReactNode }) {
  const reports = use(ReportsContext);
  const [route, setRoute] = useState<Route>({ view: 'home' });
  const go = useCallback(
    (next: Route) =>
      setRoute((current) => {
        if (current.view !== next.view) reports?.navigation('requested', next.view);
        return next;
      }),
    [reports],
  );
  return (
    <NavigationContext value={useMemo(() => ({ route, go }), [route, go])}>{children}</NavigationContext>
  );
}
