/*
 * Holds the member's selection for a project move as plain data and derives further data from it
 * without side effects. stillOffered trims a selection to what the preview lists now. movedOwners
 * finds whose templates and automations go along, and newMembers builds on it to give the people
 * and their roles.
 */
import type { NativeWorkspaceSelection } from '../../../../main/contracts/ipc/workspace-selection.ts';
import type { ProjectMovePreview } from '../../../../main/contracts/product-api/projects/moves.ts';
import type { ProjectRole } from '../../../../main/contracts/product-api/projects/values.ts';
import type { ProjectView } from '../../../../main/contracts/product-api/projects/views.ts';

/** What the member takes into the new project. */
export interface MoveChoice {
  readonly name: string;
  readonly folder: NativeWorkspaceSelection | null;
  readonly entries: readonly string[];
  readonly templates: readonly string[];
  readonly automations: readonly string[];
  readonly withPeople: boolean;
}

export const NOTHING_CHOSEN: MoveChoice = {
  name: '',
  folder: null,
  entries: [],
  templates: [],
  automations: [],
  withPeople: false,
};

/** Without what has left the project since it was chosen. */
export function stillOffered(choice: MoveChoice, preview: ProjectMovePreview): MoveChoice {
  // The result takes the order of the offer: b, a chosen from a, b, c gives a, b.
  const among = (chosen: readonly string[], offered: readonly string[]) =>
    offered.filter((key) => chosen.includes(key));
  const ids = (items: readonly { readonly id: string }[]) => items.map(({ id }) => id);
  return {
    ...choice,
    entries: among(choice.entries, preview.entries?.map(({ name }) => name) ?? []),
    templates: among(choice.templates, ids(preview.templates)),
    automations: among(choice.automations, ids(preview.automations)),
  };
}

/** The other people whose template or automation moves; it can only go where they may edit it. */
export function movedOwners(choice: MoveChoice, preview: ProjectMovePreview, userId: string) {
  const moved = [...choice.templates, ...choice.automations];
  const owners = [...preview.templates, ...preview.automations]
    .filter(({ id, owner }) => moved.includes(id) && owner.id !== userId)
    .map(({ owner }) => [owner.id, owner] as const);
  // The Map holds one record per owner id, so a person with two moved items appears once.
  return [...new Map(owners).values()];
}

/** The new project's people besides the member, who manages it. */
export function newMembers(
  choice: MoveChoice,
  preview: ProjectMovePreview,
  project: ProjectView,
  userId: string,
) {
  const roles = new Map<string, ProjectRole>(
    choice.withPeople ? project.members.map(({ id, role }) => [id, role]) : [],
  );
  // Must follow the copying of roles: it lifts a viewer or collaborator to editor and leaves a
  // manager alone.
  for (const { id } of movedOwners(choice, preview, userId))
    if (roles.get(id) !== 'manager') roles.set(id, 'editor');
  // With withPeople, the copied list may include the member.
  roles.delete(userId);
  return [...roles].map(([id, role]) => ({ userId: id, role }));
}
