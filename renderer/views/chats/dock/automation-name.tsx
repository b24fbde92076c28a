import { useCurrentProject } from '../../../app/current-project.ts';
import { useReading } from '../../../data/context.tsx';

/** The title of an automation, or of its template. An id that this window cannot name is shown as it is. */
export function AutomationName({ id }: { readonly id: string }) {
  const { project } = useCurrentProject();
  const { value: own = [] } = useReading('tasks.recurrences', { taskId: null });
  const { value: templates = [] } = useReading('tasks.templates', {});
  const known =
    own.find((automation) => automation.id === id) ?? templates.find(({ branchId }) => branchId === id);
  return known?.title ?? (project ? <InProject id={id} projectId={project.id} /> : id);
}

function InProject({ id, projectId }: { readonly id: string; readonly projectId: string }) {
  const { value = [] } = useReading('projects.automations', { projectId });
  return value.find((automation) => automation.id === id)?.title ?? id;
}
