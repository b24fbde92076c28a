/*
 * Shows the list of projects or, when the route has a projectId, that one project, and puts focus
 * back on its row on the way out.
 */
import { useOpenedProject } from '../../app/current-project.ts';
import { useNavigation } from '../../app/route.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { ProjectList } from './list.tsx';
import { OpenProject } from './project.tsx';

/** All projects, or one of them with its work. */
export default function Projects() {
  const { route, go } = useNavigation();
  const { projectId } = route;
  useOpenedProject(projectId);
  if (projectId === undefined) {
    return <ProjectList onOpen={(id) => go({ view: 'projects', projectId: id })} />;
  }
  // The key mounts a fresh component for each project, so an open new-task dialog does not pass
  // from one to the next.
  return (
    <OpenProject
      key={projectId}
      projectId={projectId}
      onBack={() => {
        // The row exists only in the list, so the route has to change before it is looked up.
        go({ view: 'projects' });
        focusSoon(() => document.querySelector<HTMLElement>(`[data-project="${projectId}"] [data-row]`));
      }}
    />
  );
}
