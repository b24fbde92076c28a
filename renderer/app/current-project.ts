import { useEffect, useMemo } from 'react';
import type { ProjectView } from '../../main/contracts/product-api/projects/views.ts';
import { useReading } from '../data/context.tsx';
import { useKept } from '../data/kept.tsx';
import type { Reading } from '../data/readings.ts';
import { useTexts } from '../i18n/context.tsx';
import type { Translate } from '../i18n/texts.ts';
import { usePreferences } from './preferences.ts';

interface CurrentProject {
  readonly projects: readonly ProjectView[];
  readonly project: ProjectView | null;
  /** Neither projects nor a failure to read them are there yet. */
  readonly loading: boolean;
  readonly fault: Reading<unknown>['fault'];
  readonly reload: () => void;
  readonly choose: (projectId: string) => void;
}

const NONE: readonly ProjectView[] = [];

/** The Private project has the same name for everybody, so it is shown in the member's language. */
export const projectName = ({ kind, name }: ProjectView, t: Translate) =>
  kind === 'private' ? t('projects.private') : name;

/** The member's projects, each with the name to show. */
export function useProjects() {
  const { t } = useTexts();
  const { value, ...reading } = useReading('projects.list', {});
  const projects = useMemo(
    () => value?.map((project) => ({ ...project, name: projectName(project, t) })),
    [value, t],
  );
  return { ...reading, value: projects };
}

/** The project whose views the navigation offers: the member's last choice, or the shared one that changed last. */
export function useCurrentProject(): CurrentProject {
  const { value: projects = NONE, fault, loading, reload } = useProjects();
  const { preferences, prefer } = usePreferences();
  const chosen = projects.find(({ id }) => id === preferences?.currentProject);
  const listed = chosen ?? projects.find(({ kind }) => kind === 'shared') ?? projects[0] ?? null;
  const project = useWithEverybody(listed);
  // Another project must not take its place just because somebody changes it.
  const first = !chosen && preferences ? listed?.id : undefined;
  useEffect(() => {
    if (first !== undefined) prefer({ key: 'currentProject', value: first });
  }, [first, prefer]);
  return {
    projects,
    project,
    loading: !project && loading,
    fault: project ? null : fault,
    reload,
    choose: (value) => prefer({ key: 'currentProject', value }),
  };
}

/** A list names only some of the people in a large project; the views of one project need all of them. */
function useWithEverybody(listed: ProjectView | null): ProjectView | null {
  const isCut = listed?.memberCount !== undefined;
  // The list itself is there already, for a project that needs no reading of its own.
  const { value } = useReading(
    isCut ? 'projects.load' : 'projects.list',
    isCut ? { projectId: listed.id } : {},
  );
  const whole = value as ProjectView | readonly ProjectView[] | undefined;
  return isCut && whole && 'members' in whole ? { ...listed, members: whole.members } : listed;
}

/** The projects that the member left or archived here, which tells them so itself. */
export const useOwnDepartures = () => useKept('own-departures', () => new Set<string>());

/** Makes the project of an open item the current one, so that the lists beside it hold what is open. */
export function useOpenedProject(projectId: string | undefined): void {
  const { value: projects } = useProjects();
  const { prefer } = usePreferences();
  const known = projects?.some(({ id }) => id === projectId) ?? false;
  useEffect(() => {
    if (known && projectId !== undefined) prefer({ key: 'currentProject', value: projectId });
  }, [known, projectId, prefer]);
}
