import type { ReactNode } from 'react';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useReading } from '../../data/context.tsx';
import { FolderNotHere } from '../files/not-here.tsx';
import { useTaskProject } from '../tasks/use-project.ts';

interface MissingTaskFileProps {
  readonly taskId: string;
  /** Reads the file again. */
  readonly onChanged: () => void;
  /** Shown when the folder is here, and only the file is not. */
  readonly children: ReactNode;
}

/** A colleague's task can name files of a project whose folder was never linked on this computer. */
export function MissingTaskFile({ taskId, ...props }: MissingTaskFileProps) {
  const project = useTaskProject(useReading('tasks.load', { taskId }).value);
  return project ? <MissingProjectFile project={project} {...props} /> : props.children;
}

function MissingProjectFile({
  project,
  onChanged,
  children,
}: Omit<MissingTaskFileProps, 'taskId'> & { readonly project: ProjectView }) {
  const { value: listing, reload } = useReading('projects.files', { projectId: project.id, path: [] });
  if (listing?.available !== false) return children;
  const changed = () => {
    reload();
    onChanged();
  };
  return <FolderNotHere project={project} listing={listing} onChanged={changed} />;
}
