/*
 * Decides in which folder of this device a task runs. resolveTask wraps resolveTaskFolder, which
 * tries the remembered choice, a link for the chosen or saved folder, the saved folder itself if
 * it belongs to this device, and last what discovery has turned up. Outcomes are kept in
 * member.state under choiceKey, where undefined means undecided and null means decided to run
 * without a folder. acceptanceChoice records nothing itself, so a choice must be in that state
 * before a task can be accepted.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import {
  taskExecutionPreferences,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import { sha256 } from '../../support/digest.ts';
import { discover } from './discovery.ts';
import type { Member } from './member.ts';
import { identityOf, isOfThisDevice, linkedSelection, linkSelection, validated } from './selections.ts';

/** A task, as far as the choice of its folder depends on it. */
export interface WorkspaceTask {
  readonly id: string;
  readonly organizationId: string;
  readonly ownerId: string | null;
  readonly revision: number;
  readonly executionType: string;
  readonly sharingSenderId?: string | null | undefined;
  readonly sharingRecipientId?: string | null | undefined;
  readonly assignmentStatus?: string | null | undefined;
  readonly agentConfiguration: unknown;
}

interface Resolution {
  /** A received task whose folder is not here may then run without one. */
  readonly fallback?: boolean;
  /**
   * On unless set to false; then only the entries that member.state already holds are searched.
   */
  readonly discovery?: boolean;
}

export const savedSelection = (task: WorkspaceTask) =>
  taskExecutionPreferences(task.agentConfiguration).workspace;

/** Null for a task that a person does: it needs no folder, whatever it has saved. */
export const agentSelection = (task: WorkspaceTask) =>
  task.executionType === 'user' ? null : savedSelection(task);

export const isOwnTask = ({ scope }: Member, task: WorkspaceTask) =>
  task.organizationId === scope.organizationId && task.ownerId === scope.accountId;

/**
 * Nothing but a literal true counts, so a missing or oddly typed value leaves the folder optional.
 */
const isWorkspaceRequired = (task: WorkspaceTask) =>
  fieldsOf(task.agentConfiguration)['workspace_required'] === true;

/** A task whose sender or saved folder changes starts undecided again. */
export function choiceKey(task: WorkspaceTask): string {
  // The revision stays out of the key, so an edit that leaves sender and saved folder alone keeps
  // the recorded choice. An absent sender and a null one give the same key.
  return sha256(JSON.stringify([task.id, task.sharingSenderId ?? null, savedSelection(task)]));
}

export function withWorkspace(task: WorkspaceTask, workspace: WorkspaceSelection | null) {
  return { ...fieldsOf(task.agentConfiguration), workspace: workspace && { ...workspace } };
}

/** The folder of this device in which the task runs; null for none. */
export async function resolveTask(member: Member, task: WorkspaceTask, fallback: boolean) {
  try {
    return await resolveTaskFolder(member, task, { fallback });
  } catch (error) {
    const issue = error instanceof ProductBoundaryError ? error.issue : null;
    // Sign-in and permission errors pass through as they are, because choosing another folder
    // would not cure them. For a task that must have its folder, everything else, even a plain
    // Error, becomes workspace_unavailable.
    if (!isWorkspaceRequired(task) || issue === 'auth_expired' || issue === 'forbidden') throw error;
    throw new ProductBoundaryError(
      'workspace_unavailable',
      'The unified workspace is unavailable on this desktop. Restore access or choose another workspace.',
      true,
    );
  }
}

export async function resolveTaskFolder(
  member: Member,
  task: WorkspaceTask,
  { fallback = false, discovery = true }: Resolution = {},
): Promise<WorkspaceSelection | null> {
  if (!isOwnTask(member, task)) throw new ProductBoundaryError('forbidden', 'Task workspace scope changed.');
  const saved = savedSelection(task);
  if (saved === null) return null;
  const key = choiceKey(task);
  const record = (choice: WorkspaceSelection | null) => {
    member.state.setChoice(key, choice);
    return choice;
  };
  const chosen = member.state.choice(key);
  // Null is a finished decision and ends here; undefined goes on to look for a folder.
  if (chosen === null) return null;
  // A link wins over the bare selection, and recording it again keeps the stored choice in step
  // with the link.
  const linked = await linkedSelection(member, chosen ?? saved);
  if (linked) return record(linked);
  if (chosen) return validated(member, chosen);

  const { accountId } = member.scope;
  const sender = task.sharingSenderId ?? null;
  const mayFallBack = fallback && sender !== null && !isWorkspaceRequired(task);
  if (isOfThisDevice(member, saved)) {
    if (sender === null || sender === accountId) return validated(member, saved);
    // With fallback allowed, a failed validation becomes null and is recorded, so the next call
    // returns null at once. Without it the failure reaches the caller and nothing is recorded.
    const here = validated(member, saved);
    return record(await (mayFallBack ? here.catch(() => null) : here));
  }

  if (discovery) await discover(member);
  const entry = member.state.entry(identityOf(saved));
  // A link that fails counts as not found, which leaves the decision to the two lines below.
  const found = entry && (await member.wait(linkSelection(member, entry.directory, saved).catch(() => null)));
  if (found) return record(found);
  // A folder that the account itself owns is never given up silently: it ends in the error below.
  if (mayFallBack && saved.owner_id !== accountId) return record(null);
  throw new ProductBoundaryError(
    'unavailable',
    sender === null
      ? "This task's shared folder isn't linked on this desktop. Link it (for a shared project, Link folder on its Files page) and try again."
      : 'Locate the shared workspace or choose a fallback before accepting.',
    true,
  );
}

/** What the recipient has chosen for a task that they accept; null when the task needs no folder. */
export async function acceptanceChoice(member: Member, task: WorkspaceTask) {
  if (agentSelection(task) === null) return null;
  const workspace = member.state.choice(choiceKey(task));
  if (workspace === undefined) {
    throw new ProductBoundaryError('unavailable', 'Resolve the workspace before accepting this task.', true);
  }
  // A recorded null passes as { workspace: null }, while a folder is validated once more, since it
  // may have changed after it was chosen.
  return { workspace: workspace && (await validated(member, workspace)) };
}
