import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';

export interface Ordering {
  readonly pinnedProjects: readonly string[];
  readonly projectOrder: readonly string[];
}

type Ordered = Pick<ProjectView, 'id'>;

/** Pinned projects first, each part in the member's order; a project without a place follows as it came. */
export function orderProjects<Project extends Ordered>(
  projects: readonly Project[],
  { pinnedProjects, projectOrder }: Ordering,
): readonly Project[] {
  const places = new Map(projectOrder.map((id, place) => [id, place]));
  const rank = ({ id }: Project) => places.get(id) ?? Infinity;
  const pinned = new Set(pinnedProjects);
  return projects.toSorted(
    (left, right) =>
      Number(pinned.has(right.id)) - Number(pinned.has(left.id)) || compare(rank(left), rank(right)),
  );
}

/** The whole order after one project went a place up or down; null where its part of the list ends. */
export function moveProject(
  ordered: readonly Ordered[],
  { pinnedProjects }: Ordering,
  id: string,
  by: 1 | -1,
): readonly string[] | null {
  const ids = ordered.map((project) => project.id);
  const from = ids.indexOf(id);
  const other = ids[from + by];
  if (from < 0 || other === undefined) return null;
  if (pinnedProjects.includes(id) !== pinnedProjects.includes(other)) return null;
  return ids.with(from, other).with(from + by, id);
}

/** Two without a place keep theirs; a difference of infinities would be no number. */
function compare(left: number, right: number): number {
  return left === right ? 0 : left - right;
}
