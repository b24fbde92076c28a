import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { ProjectIcon } from '../../parts/project-icon.tsx';
import css from './place.module.css';

/** Says beside the title of a view to which project it belongs. */
export function ProjectPlace({ project }: { readonly project: ProjectView }) {
  return (
    <span className={css.place} title={project.name}>
      <ProjectIcon project={project} size={14} />
      <span>{project.name}</span>
    </span>
  );
}
