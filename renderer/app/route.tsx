import { createContext, use, useCallback, useMemo, useState, type ReactNode } from 'react';

/** The areas that the navigation leads to. Later ones join here and in `views.ts`. */
export type ViewId = 'home' | 'pending' | 'tasks' | 'monitor' | 'workflows';

export interface Route {
  readonly view: ViewId;
  /** The item whose panel is open beside the view. */
  readonly taskId?: string;
  readonly workflowId?: string;
}

interface Navigation {
  readonly route: Route;
  readonly go: (route: Route) => void;
}

const NavigationContext = createContext<Navigation>({ route: { view: 'home' }, go: () => undefined });

export const useNavigation = () => use(NavigationContext);

export function NavigationProvider({ children }: { readonly children: ReactNode }) {
  const [route, setRoute] = useState<Route>({ view: 'home' });
  const go = useCallback((next: Route) => setRoute(next), []);
  return (
    <NavigationContext value={useMemo(() => ({ route, go }), [route, go])}>{children}</NavigationContext>
  );
}
