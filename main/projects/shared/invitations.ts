/*
 * Lists possible recipients, sends invitations and handles those the member has received. An
 * invitation is fetched from the cloud for each command that concerns it, and its revision guards
 * the answer. Accepting depends on a probe that looks for the folder here and checks its marker;
 * if that fails, the cloud gets the finding instead of the acceptance. The folder is added after
 * the cloud has accepted, so a failure in between is made good by sending the same answer again.
 */
import { z } from 'zod';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { emptySharedWorkspaceResult as result } from '../../contracts/workspaces/shared-workspace-results.ts';
import type { WorkspaceInvitation } from '../../repositories/collaboration.ts';
import { isLocalWorkspaceFailure, WorkspaceFileError, workspaceFileFailure } from '../markers/failures.ts';
import { discover } from './discovery.ts';
import { FolderNeeded } from './folder-needed.ts';
import { addFolder, verify } from './linking.ts';
import type { Member } from './member.ts';
import type { Command, Result } from './results.ts';
import { ensureLocalMarker, localSelection } from './selections.ts';

const RECIPIENT_PAGE_SIZE = 50;
const RecipientsSchema = z.array(z.object({ id: z.string(), label: z.string() }));

export async function listRecipients(
  member: Member,
  { cursor, search }: Command<'recipients'>,
): Promise<Result> {
  const request = member.options.cloud.workspaceInvitationRecipients(
    member.scope.organizationId,
    cursor,
    search,
  );
  const rows = RecipientsSchema.parse(await member.wait(request));
  const recipients = rows.slice(0, RECIPIENT_PAGE_SIZE);
  // A further page exists when the cloud sends more rows than are shown: 51 rows show 50 and give
  // the id of the 50th as cursor, while 50 rows or none give null.
  const nextCursor = rows.length > recipients.length ? (recipients.at(-1)?.id ?? null) : null;
  return { ...result('listed'), recipients, nextCursor };
}

export async function invite(member: Member, command: Command<'invite'>): Promise<Result> {
  const { workspaceId: handle, recipientIds, requestKey } = command;
  const selection = await localSelection(member, handle);
  const { displayName } = await member.describe(handle);
  // The marker must exist before the invitation is sent, because the invitation names the
  // workspace by the marker's identity and not by the local handle.
  const { marker } = await ensureLocalMarker(member, selection);
  const { organizationId } = member.scope;
  await member.wait(
    member.options.cloud.inviteWorkspace(
      organizationId,
      marker.workspaceId,
      displayName,
      recipientIds,
      requestKey,
    ),
  );
  return result();
}

/** Shows an invitation together with whether its folder is on this computer. */
export async function showInvitation(
  member: Member,
  command: Command<'invitation'>,
  folder?: string,
): Promise<Result | FolderNeeded> {
  const invitation = await loadInvitation(member, command.invitationId);
  // A settled invitation is shown as it is, with no folder picker, no discovery and no report to
  // the sender.
  if (invitation.state !== 'pending') return invitationResult(invitation, null);
  if (command.chooseFolder && folder === undefined) return new FolderNeeded();
  return reportProbe(member, invitation, await probe(member, invitation, folder));
}

export async function resolveInvitation(
  member: Member,
  command: Command<'resolve_invitation'>,
): Promise<Result> {
  const { decision, expectedRevision } = command;
  const invitation = await loadInvitation(member, command.invitationId);
  const { id, revision, state } = invitation;
  // Accepting raises the revision by one. If the folder could not be added afterwards, the client
  // still sends the old number: 4 expected, 5 found and accepted means its own answer went
  // through. This must come before the revision check, which would refuse it.
  const isRetry = decision === 'accept' && state === 'accepted' && revision === expectedRevision + 1;
  if (isRetry) return addInvited(member, invitation);
  if (revision !== expectedRevision) {
    throw new ProductBoundaryError('conflict', 'This invitation changed. Open it again.', true);
  }
  if (state !== 'pending') return invitationResult(invitation, null);
  // Declining needs no folder, so it skips the probe and is sent straight away.
  const reason = decision === 'accept' ? await probe(member, invitation) : null;
  if (reason !== null) return reportProbe(member, invitation, reason);
  await member.wait(member.options.cloud.resolveWorkspaceInvitation(id, revision, decision));
  // The invitation object still holds the values from before the acceptance, which is fine because
  // addInvited reads just its workspace id.
  return decision === 'accept' ? addInvited(member, invitation) : result();
}

async function loadInvitation(member: Member, id: string): Promise<WorkspaceInvitation> {
  const { accountId, organizationId } = member.scope;
  const all = await member.wait(member.options.cloud.listWorkspaceInvitations(organizationId));
  // An invitation addressed to somebody else gives the same error as an unknown id.
  const invitation = all.find((one) => one.id === id && one.recipient_id === accountId);
  if (!invitation) throw new ProductBoundaryError('forbidden', 'Workspace invitation is unavailable.');
  return invitation;
}

/** Why the invited folder cannot be used here; null when it can. */
async function probe(
  member: Member,
  invitation: WorkspaceInvitation,
  chosen?: string,
): Promise<Result['reason']> {
  const sharedId = invitation.workspace_id;
  // A folder the member has chosen makes discovery unnecessary. Otherwise discovery runs before
  // the entry is read, since it may be what puts the entry there.
  const reason = chosen ? null : await discover(member);
  const folder = chosen ?? member.state.entry(sharedId)?.directory;
  // What discovery reports explains more than a bare "missing", so it takes precedence.
  if (folder === undefined) return reason ?? 'missing';
  // With inUse set, verify writes the member into the marker and has the cloud confirm it, so a
  // folder that cannot be written to fails here, before acceptance. On success it also stores the
  // entry that addInvited looks up later.
  try {
    // A linked folder moves only together with its place in the catalogue, which is recovery's job.
    await verify(member, folder, sharedId, {
      inUse: true,
      rebind: chosen !== undefined && !member.state.link(sharedId),
    });
    return null;
  } catch (error) {
    // Trouble with the folder or its marker becomes a reason to show. Other errors say nothing
    // about the folder and go on to the caller.
    if (isLocalWorkspaceFailure(error)) return workspaceFileFailure(error);
    throw error;
  }
}

/** The sender sees whether the recipient's computer found the folder. */
async function reportProbe(member: Member, invitation: WorkspaceInvitation, reason: Result['reason']) {
  const { id, revision } = invitation;
  const discovery = reason === null ? 'found' : 'not_found';
  // An unchanged finding is not sent again, so opening the same invitation repeatedly does not
  // raise its revision.
  if (invitation.discovery === discovery && invitation.failure_reason === reason) {
    return invitationResult(invitation, reason);
  }
  await member.wait(member.options.cloud.resolveWorkspaceInvitation(id, revision, discovery, reason));
  // Mirrors the revision that the report has just produced, 3 becoming 4, so that the member's
  // next answer carries the current number.
  return invitationResult({ ...invitation, discovery, revision: revision + 1 }, reason);
}

async function addInvited(member: Member, invitation: WorkspaceInvitation): Promise<Result> {
  try {
    const entry = member.state.entry(invitation.workspace_id);
    // No discovery runs here. The entry has to be in the state already, also on a retry.
    if (!entry) throw new WorkspaceFileError('missing');
    await addFolder(member, entry);
    return result();
  } catch (error) {
    // The acceptance stands by this point, so a local failure gets a message that says so and
    // tells the member what to do.
    if (!isLocalWorkspaceFailure(error)) throw error;
    throw new ProductBoundaryError(
      'unavailable',
      'The invitation was accepted, but the folder could not be added. Reconnect it and try again.',
      true,
    );
  }
}

function invitationResult(invitation: WorkspaceInvitation, reason: Result['reason']): Result {
  const { id, revision, label, sender_name: senderName, state, discovery } = invitation;
  return {
    ...result('listed'),
    reason,
    label,
    invitation: { id, revision, label, senderName, state, discovery },
  };
}
