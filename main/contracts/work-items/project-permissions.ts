import type { RoleRefusalAction } from '../product/role-refusal.ts';
import type { AccessRole } from './records.ts';

/** What a role in a project is refused. */
type ProjectAction = RoleRefusalAction;

const MANAGERS: readonly AccessRole[] = ['manager'];
const EDITORS: readonly AccessRole[] = ['manager', 'editor'];
const CONTRIBUTORS: readonly AccessRole[] = ['manager', 'editor', 'collaborator'];

const ALLOWED: Readonly<Record<ProjectAction, readonly AccessRole[]>> = {
  members: MANAGERS,
  settings: MANAGERS,
  archive: MANAGERS,
  move: MANAGERS,
  map: MANAGERS,
  templates: MANAGERS,
  automations: MANAGERS,
  automation_runner: MANAGERS,
  assign_others: EDITORS,
  others_items: EDITORS,
  edit_tasks: EDITORS,
  add_work: CONTRIBUTORS,
  chat_changes: CONTRIBUTORS,
};

export const PROJECT_ACTIONS = Object.keys(ALLOWED) as readonly ProjectAction[];

/** Whether a member of a shared project may do this. Somebody outside it, whose role is null, may do nothing. */
export function canPerformProjectAction(role: AccessRole | null, action: ProjectAction): boolean {
  return role !== null && ALLOWED[action].includes(role);
}
