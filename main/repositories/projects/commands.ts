/*
 * Builds, sends and checks the commands that change a project, its members, its folder and its
 * Build list. Each command first checks its arguments and forms the procedure's input, so a bad
 * argument throws before anything is sent. The answer then passes through a common sender that
 * parses it for the organization and, for commands on an existing project, compares the project
 * id. What is left to the single command is its own expectation, such as a shared project after
 * creation or none after leaving. A refused answer does not undo the command.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { BUILD_LIST_MAX } from '../../contracts/boards/build-overview.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { OPAQUE_ID_PATTERN } from '../../contracts/values/text-forms.ts';
import {
  taskExecutionPreferences,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import { ACCESS_ROLES, type AccessRole } from '../../contracts/work-items/records.ts';
import {
  MAX_PROJECT_HANDOVER_ASSIGNMENTS,
  parseProjectIcon,
} from '../../contracts/product-api/projects/values.ts';
import { checkedId, checkedRevision } from '../shared/argument-checks.ts';
import { checkedReply, invalidArgument } from '../shared/replies.ts';
import { invalidRow } from '../shared/row-values.ts';
import { parseProjectView, type ProjectView } from './project-data.ts';

const MAX_FIRST_MEMBERS = 200;
/**
 * Applies to templates and automations separately, so one move can carry 500 of each.
 */
const MAX_MOVED_ITEMS = 500;

export interface ProjectCommand {
  readonly organizationId: string;
  readonly projectId: string;
  readonly expectedRevision: number;
  readonly idempotencyKey: string;
}

interface ProjectSettings {
  readonly name: string;
  readonly icon: string;
  readonly memoryEnabled: boolean;
  readonly brief: string;
}

export interface NewProject extends ProjectSettings {
  readonly organizationId: string;
  readonly idempotencyKey: string;
  /**
   * Unknown on purpose of the type: `checkedSharedWorkspace` establishes the shape before it is
   * sent.
   */
  readonly workspace: unknown;
  readonly members: readonly { readonly userId: string; readonly role: AccessRole }[];
}

export interface ProjectMove extends NewProject {
  /** The project that the work leaves. */
  readonly projectId: string;
  /**
   * The revision of the project that the work leaves, not of the new one.
   */
  readonly expectedRevision: number;
  readonly templates: readonly string[];
  readonly automations: readonly string[];
}

export type ProjectUpdate = ProjectCommand & ProjectSettings;

/** Who takes over what a leaving member owns. */
export interface ProjectHandover {
  /**
   * Null means that no default recipient is named.
   */
  readonly defaultRecipientId: string | null;
  readonly assignments: readonly {
    readonly kind: 'task' | 'automation';
    readonly id: string;
    readonly recipientId: string;
  }[];
}

export interface ProjectMemberChange extends ProjectCommand {
  readonly userId: string;
  /** Null removes the member. */
  readonly role: AccessRole | null;
  readonly handover: ProjectHandover | null;
}

/**
 * Sharing carries no expected revision, while linking a folder does.
 */
export type FolderSharing = Omit<ProjectCommand, 'expectedRevision'> & { readonly sharedId: string };
export type FolderLink = ProjectCommand & { readonly sharedId: string };
export type BuildListChange = ProjectCommand & { readonly workflowFamilies: readonly string[] };
export type ProjectLeave = ProjectCommand & { readonly handover: ProjectHandover | null };
/** `templates` says what becomes of the project's workflow templates. */
export type ProjectArchiving = ProjectCommand & { readonly templates: 'move' | 'delete' | null };

/**
 * Strict, so an unexpected key fails the reply. The project stays unknown until `send` parses it
 * for the organization.
 */
const commandResultSchema = z.strictObject({
  project: z.unknown(),
  replayed: z.boolean(),
  auditEventId: UuidSchema.nullable(),
});

export interface ProjectCommandResult {
  readonly project: ProjectView | null;
  /** True when this is the saved answer to an earlier command of the same key. */
  readonly replayed: boolean;
  readonly auditEventId: string | null;
}

/**
 * Does not repeat a failed call; an error from the transport reaches the caller as it is.
 */
async function send(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  organizationId: string,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  const reply = await transport.rpc(procedure, input, signal);
  const { project, ...result } = checkedReply(
    commandResultSchema,
    reply,
    'Project command result is malformed.',
  );
  // A null project is kept as null, and each command decides whether that is acceptable. The
  // organization is handed to the parser, which refuses a project of another one.
  return { ...result, project: project === null ? null : parseProjectView(project, organizationId) };
}

/**
 * For commands on a project that is already known. Creating and moving use `send` directly,
 * because the id of the new project is not known beforehand.
 */
async function sendTo(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  target: Pick<ProjectCommand, 'organizationId' | 'projectId'>,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  const result = await send(transport, procedure, input, target.organizationId, signal);
  // A null project passes, since leaving and archiving expect one. `invalidRow` throws by itself,
  // so execution does not go on to the return.
  if (result.project && result.project.id !== target.projectId) {
    invalidRow('Project command result crossed its project scope.');
  }
  return result;
}

export async function createProject(
  transport: CloudTransport,
  input: NewProject,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  const { organizationId } = input;
  const project = {
    target_organization_id: checkedId(organizationId, 'Organization'),
    ...newProject(input),
  };
  const result = await send(transport, 'create_project_command', project, organizationId, signal);
  // Optional chaining makes a null project fail here too, along with a private one.
  if (result.project?.kind === 'shared') return result;
  return invalidRow('Project creation did not return the shared project.');
}

export async function moveToNewProject(
  transport: CloudTransport,
  input: ProjectMove,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  const { organizationId, projectId } = input;
  // Called only for its check: the organization is not part of this input, but the answer is
  // compared with it.
  checkedId(organizationId, 'Organization');
  // The source project is passed as a function, so its id and revision are checked after the
  // members and the workspace, inside `newProject`.
  const project = {
    ...newProject(input, () => revised(input)),
    moved_templates: checkedItems(input.templates, 'templates'),
    moved_automations: checkedItems(input.automations, 'automations'),
  };
  const result = await send(transport, 'move_to_new_project_command', project, organizationId, signal);
  // The answer must be a shared project with another id than the source. Getting the source back
  // would mean that nothing new was returned.
  if (result.project?.kind === 'shared' && result.project.id !== projectId) return result;
  return invalidRow('Moving to a new project did not return the new project.');
}

export async function updateProject(
  transport: CloudTransport,
  input: ProjectUpdate,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  // All four settings go out each time, so a caller that changes one must supply the others as
  // they are.
  const update = { ...command(input), ...settings(input) };
  return sendTo(transport, 'update_project_command', update, input, signal);
}

export async function setProjectMember(
  transport: CloudTransport,
  input: ProjectMemberChange,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  // A null role skips the role check and is sent as null, which removes the member. The hand-over
  // is checked in either case.
  const member = {
    member_role: input.role === null ? null : checkedRole(input.role),
    ...command(input),
    member_user_id: checkedId(input.userId, 'Project member'),
    handover: checkedHandover(input.handover),
  };
  return sendTo(transport, 'set_project_member_command', member, input, signal);
}

export async function shareProjectFolder(
  transport: CloudTransport,
  input: FolderSharing,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  // Neither the organization nor a revision is sent. The organization still serves to check the
  // answer.
  const folder = {
    shared_folder_id: checkedFolderId(input.sharedId),
    target_project_id: checkedId(input.projectId, 'Project'),
    command_key: input.idempotencyKey,
  };
  const result = await sendTo(transport, 'share_project_folder_command', folder, input, signal);
  // A result without a project or without a folder yields undefined here and is refused like one
  // with another folder.
  if (result.project?.workspace?.shared_id === input.sharedId) return result;
  return invalidRow('Sharing the project folder returned another folder.');
}

export async function linkProjectFolder(
  transport: CloudTransport,
  input: FolderLink,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  // Linking adds the expected revision through `command`, which sharing does not send.
  const folder = { shared_folder_id: checkedFolderId(input.sharedId), ...command(input) };
  const result = await sendTo(transport, 'link_project_folder_command', folder, input, signal);
  if (result.project?.workspace?.shared_id === input.sharedId) return result;
  return invalidRow('Linking the project folder returned another folder.');
}

export async function setBuildList(
  transport: CloudTransport,
  input: BuildListChange,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  // The limit is checked before the single ids. An empty list is allowed, and the order of the
  // caller is kept.
  if (input.workflowFamilies.length > BUILD_LIST_MAX) {
    throw invalidArgument(`A project shows at most ${BUILD_LIST_MAX} workflows in Build.`);
  }
  const list = {
    workflow_families: input.workflowFamilies.map((family) => checkedId(family, 'Workflow family')),
    ...command(input),
  };
  return sendTo(transport, 'set_project_build_list_command', list, input, signal);
}

export async function leaveProject(
  transport: CloudTransport,
  input: ProjectLeave,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  const leave = { ...command(input), handover: checkedHandover(input.handover) };
  const result = await sendTo(transport, 'leave_project_command', leave, input, signal);
  // After leaving, the answer must have no project; one that does is refused.
  return result.project ? invalidRow('Leaving a project returned its membership.') : result;
}

export async function archiveProject(
  transport: CloudTransport,
  input: ProjectArchiving,
  signal?: AbortSignal,
): Promise<ProjectCommandResult> {
  // Null leaves the `templates` key out, so the procedure gets either a choice or no key at all.
  const archiving = { ...command(input), ...(input.templates !== null && { templates: input.templates }) };
  const result = await sendTo(transport, 'archive_project_command', archiving, input, signal);
  // As with leaving, success is an answer without a project.
  return result.project ? invalidRow('Archiving a project returned the project.') : result;
}

/**
 * Kept apart from `command` because a move needs the project and revision without a second
 * `command_key`; `newProject` adds that itself.
 */
function revised({ projectId, expectedRevision }: Pick<ProjectCommand, 'projectId' | 'expectedRevision'>) {
  return {
    target_project_id: checkedId(projectId, 'Project'),
    expected_revision: checkedRevision(expectedRevision, 'Project revision'),
  };
}

function command(input: ProjectCommand) {
  return { ...revised(input), command_key: input.idempotencyKey };
}

/**
 * Shared by creating and moving. `source` contributes nothing by default; a move uses it to add
 * the project that is left. Properties are evaluated in order, so with several bad arguments the
 * members are reported first, then the workspace, the source and the settings.
 */
function newProject(input: NewProject, source = () => ({})) {
  return {
    project_members: checkedNewMembers(input.members),
    project_workspace: checkedSharedWorkspace(input.workspace),
    ...source(),
    command_key: input.idempotencyKey,
    ...settings(input),
  };
}

function settings({ name, icon, memoryEnabled, brief }: ProjectSettings) {
  // The length is measured after trimming, so a name of spaces counts as 0 and fails, and 120
  // characters with spaces around them pass. The brief is measured and sent untrimmed.
  const trimmed = name.trim();
  if (trimmed.length < 1 || trimmed.length > 120) throw invalidArgument('Project name is invalid.');
  if (brief.length > 4000) throw invalidArgument('Project brief is invalid.');
  return {
    project_name: trimmed,
    project_brief: brief,
    project_icon: checkedIcon(icon),
    project_memory: memoryEnabled,
  };
}

function checkedIcon(icon: string): string {
  try {
    // The parser throws for an unknown icon; the error is turned into an argument error that keeps
    // it as the cause.
    return parseProjectIcon(icon);
  } catch (cause) {
    throw invalidArgument('Project icon is invalid.', cause);
  }
}

function checkedRole(role: AccessRole): AccessRole {
  // The type promises a valid role but does not exist at run time, so the value is tested as well.
  if (ACCESS_ROLES.includes(role)) return role;
  throw invalidArgument('Project member role is invalid.');
}

function checkedNewMembers(members: NewProject['members']): NewProject['members'] {
  if (members.length > MAX_FIRST_MEMBERS) {
    throw invalidArgument(`A project starts with at most ${MAX_FIRST_MEMBERS} members.`);
  }
  // Each member is rebuilt from two fields, so further properties on the caller's objects are not
  // sent.
  const checked = members.map(({ role, userId }) => ({
    role: checkedRole(role),
    userId: checkedId(userId, 'Project member'),
  }));
  // Someone listed twice is refused even with the same role, rather than merged.
  if (hasDuplicates(checked.map(({ userId }) => userId))) {
    throw invalidArgument('Project members are duplicated.');
  }
  return checked;
}

function checkedSharedWorkspace(value: unknown): WorkspaceSelection {
  let workspace: WorkspaceSelection | null;
  try {
    // The parentheses are needed: without them the opening brace would start a block instead of an
    // assignment to the variable declared above.
    ({ workspace } = taskExecutionPreferences({ workspace: value }));
  } catch (cause) {
    throw invalidArgument('Project workspace is invalid.', cause);
  }
  // A workspace that is null and one that has no `shared_id` both fail here, with a different
  // message from a malformed one.
  if (workspace?.shared_id !== undefined) return workspace;
  throw invalidArgument('Project workspace must be shared.');
}

function checkedFolderId(sharedId: string): string {
  // Folder ids follow their own pattern and need not be UUIDs.
  if (OPAQUE_ID_PATTERN.test(sharedId)) return sharedId;
  throw invalidArgument('Shared folder id is invalid.');
}

function checkedItems(ids: readonly string[], label: string): readonly string[] {
  if (ids.length > MAX_MOVED_ITEMS) {
    throw invalidArgument(`At most ${MAX_MOVED_ITEMS} ${label} move at once.`);
  }
  // Lower-casing comes before the comparison, so one id written in two letter cases counts as a
  // repeat. The lower-case form is also what is sent.
  const items = ids.map((id) => checkedId(id, label).toLowerCase());
  if (hasDuplicates(items)) throw invalidArgument(`The ${label} repeat an item.`);
  return items;
}

function checkedHandover(handover: ProjectHandover | null): ProjectHandover | null {
  if (handover === null) return null;
  if (handover.assignments.length > MAX_PROJECT_HANDOVER_ASSIGNMENTS) {
    throw invalidArgument('Project handover is too large.');
  }
  // Remembers each item as its kind followed by its id. `task X` and `automation X` are two items,
  // while a second `task X` throws, even with another recipient, so no item can go to two members.
  const handed = new Set<string>();
  const assignments = handover.assignments.map(({ kind, id, recipientId }) => {
    if (kind !== 'task' && kind !== 'automation') throw invalidArgument('Project handover is invalid.');
    const item = `${kind} ${checkedId(id, 'Handover item')}`;
    if (handed.has(item)) throw invalidArgument('Project handover repeats an item.');
    handed.add(item);
    return { kind, id, recipientId: checkedId(recipientId, 'Handover recipient') };
  });
  const { defaultRecipientId } = handover;
  // The default recipient is checked only when there is one; null is passed on.
  return {
    defaultRecipientId:
      defaultRecipientId === null ? null : checkedId(defaultRecipientId, 'Handover recipient'),
    assignments,
  };
}
