import type { ProjectView } from '../../main/contracts/product-api/projects/views.ts';
import { useReading } from '../data/context.tsx';
import { usePreferences } from './preferences.ts';

interface CurrentProject {
  readonly projects: readonly ProjectView[];
  readonly project: ProjectView | null;
  /** Neither projects nor a failure to read them are there yet. */
  readonly loading: boolean;
  readonly failed: boolean;
  readonly reload: () => void;
  readonly choose: (projectId: string) => void;
}

const NONE: readonly ProjectView[] = [];

/** The project whose views the navigation offers: the member's last choice, or the shared one that changed last. */
export function useCurrentProject(): CurrentProject {
  const { value: projects = NONE, fault, loading, reload } = useReading('projects.list', {});
  const { preferences, prefer } = usePreferences();
  const chosen = projects.find(({ id }) => id === preferences?.currentProject);
  const project = chosen ?? projects.find(({ kind }) => kind === 'shared') ?? projects[0] ?? null;
  return {
    projects,
    project,
    loading: !project && loading,
    failed: !project && fault !== null,
    reload,
    choose: (value) => prefer({ key: 'currentProject', value }),
  };
}
