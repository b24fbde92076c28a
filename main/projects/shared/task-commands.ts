/*
 * Settles the folder question when a task changes hands: the owner's side before sending, the
 * recipient's before accepting. Each command first loads the task and checks its revision and the
 * member's role, and the recipient's decision is then stored in the member's state under the
 * task's key. An accept that needs a folder picker returns early and is to be called again with
 * the chosen path.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import { emptySharedWorkspaceResult as result } from '../../contracts/workspaces/shared-workspace-results.ts';
import { workspaceFileFailure } from '../markers/failures.ts';
import { discover } from './discovery.ts';
import { FolderNeeded } from './folder-needed.ts';
import type { Member } from './member.ts';
import type { Command, Result } from './results.ts';
import {
  ensureLocalMarker,
  identityOf,
  isOfThisDevice,
  linkSelection,
  localSelection,
} from './selections.ts';
import { agentSelection, choiceKey, resolveTaskFolder, type WorkspaceTask } from './task-folders.ts';

type TaskCommand = Command<'check_send' | 'check_accept' | 'fallback'>;

/** Shares a task's folder before the task is sent; asks first when the recipient does not have it yet. */
export async function checkSend(member: Member, command: Command<'check_send'>): Promise<Result> {
  const task = await loadTask(member, command);
  if (task.ownerId !== member.scope.accountId) {
    throw new ProductBoundaryError('forbidden', 'Only the owner can share this workspace.');
  }
  const saved = agentSelection(task);
  // A task without a folder, or with one that may not be shared, has nothing to hand over and can
  // be sent as it is.
  if (saved === null || !member.isShareable(saved.id)) return result();
  const members = await member.cloud.members(identityOf(saved));
  // Returns before any marker is touched, so an unconfirmed send changes nothing.
  if (!command.confirmed && !members.includes(command.recipientId)) {
    return { ...result('confirm_send'), label: saved.label };
  }
  const here = isOfThisDevice(member, saved) ? saved : await resolveTaskFolder(member, task);
  if (here) await ensureLocalMarker(member, here);
  return result();
}

/** The recipient decides where a task that awaits them will run. */
export async function checkAccept(
  member: Member,
  command: Command<'check_accept' | 'fallback'>,
  picked?: string,
): Promise<Result | FolderNeeded> {
  const task = await loadTask(member, command);
  if (task.sharingRecipientId !== member.scope.accountId || task.assignmentStatus !== 'pending') {
    throw new ProductBoundaryError('forbidden', 'This task is not awaiting your acceptance.');
  }
  const saved = agentSelection(task);
  if (saved === null) return result();
  const choose = (choice: WorkspaceSelection | null) => {
    member.state.setChoice(choiceKey(task), choice);
    return result();
  };
  if (command.kind === 'fallback') {
    // Null is stored as a decision to run without a folder, unlike a task with no entry, which is
    // undecided.
    if (command.workspaceId === null) return choose(null);
    return choose(await localSelection(member, await member.keepPicked(command.workspaceId)));
  }
  const notHere = (reason: Result['reason']) => ({
    ...result('choose_workspace'),
    label: saved.label,
    reason,
  });
  // On the second call everything above runs again, so a task that changed while the picker was
  // open is refused.
  if (command.chooseFolder && picked === undefined) return new FolderNeeded();
  const reason = command.chooseFolder ? null : await discover(member);
  const folder = picked ?? member.state.entry(identityOf(saved))?.directory;
  if (folder === undefined) return notHere(reason ?? 'missing');
  // The failure handler covers linking alone; an error while storing the choice is passed on.
  return member.wait(
    linkSelection(member, folder, saved).then(choose, (error) => notHere(workspaceFileFailure(error))),
  );
}

/**
 * A task that is gone, belongs elsewhere or has another revision gives the same conflict.
 */
async function loadTask(member: Member, { taskId, expectedRevision }: TaskCommand): Promise<WorkspaceTask> {
  const { organizationId } = member.scope;
  const task = await member.wait(member.options.cloud.loadTask(organizationId, taskId));
  if (task?.organizationId === organizationId && task.revision === expectedRevision) return task;
  throw new ProductBoundaryError('conflict', 'This task changed. Reload it.', true);
}
