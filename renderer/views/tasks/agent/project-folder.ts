import type { ProductMethods } from '../../../../bridge/desktop-api.ts';
import type { DependencyRow } from '../../../../main/contracts/work-items/received-dependencies.ts';
import { settle } from '../../../data/outcome.ts';

/**
 * A shared project's task runs in the project's folder. A dependency report names only what the task itself has saved,
 * so that folder is looked for here. Null when it is on this computer, or when there is none to have.
 */
export async function missingProjectFolder(
  product: ProductMethods,
  taskId: string,
): Promise<DependencyRow | null> {
  const [task, projects] = await Promise.all([
    settle(product['tasks.load']({ taskId })),
    settle(product['projects.list']({})),
  ]);
  if (!task.ok || !projects.ok) return null;
  const project = projects.value.find(({ id }) => id === task.value.projectId);
  if (project?.kind !== 'shared') return null;
  const listing = await settle(product['projects.files']({ projectId: project.id, path: [] }));
  if (!listing.ok || listing.value.available) return null;
  return {
    kind: 'workspace',
    id: project.id,
    label: project.name,
    status: 'missing',
    tasks: [task.value.title],
  };
}
