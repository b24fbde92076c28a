import { useCurrentProject } from '../../app/current-project.ts';
import { useNavigation } from '../../app/route.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { ProjectList } from './list.tsx';
import { OpenProject } from './project.tsx';

/** All projects, or one of them with its work. */
export default function Projects() {
  const { route, go } = useNavigation();
  const { choose } = useCurrentProject();
  const { projectId } = route;
  const open = (id: string) => {
    choose(id);
    go({ view: 'projects', projectId: id });
  };
  if (projectId === undefined) return <ProjectList onOpen={open} />;
  return (
    <OpenProject
      key={projectId}
      projectId={projectId}
      onBack={() => {
        go({ view: 'projects' });
        focusSoon(() => document.querySelector<HTMLElement>(`[data-project="${projectId}"] [data-row]`));
      }}
    />
  );
}
