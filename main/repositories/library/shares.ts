/*
 * Lists library shares and sends the commands that create, answer, revoke and resolve them.
 * Listing reads a page of the library_shares table, while each command is one remote procedure
 * call whose reply is mapped to a LibraryShare. Commands on existing versions carry the revision,
 * and in places the content hash, that the caller expects. A workflow share can be previewed
 * first: the source revision and hash in the preview are the values a later resolution has to
 * name. Replies that do not go through the row mapper are checked against zod schemas before use.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { ContentHashSchema } from '../../contracts/values/text-forms.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { mapLibraryShare, type LibraryShare } from '../mappers/library.ts';
import { SHARE_COLUMNS } from '../shared/columns.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { asRow, asRows, checkedReply, invalidArgument } from '../shared/replies.ts';
import { positiveRevision } from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';
import { equals } from '../shared/reads.ts';

/**
 * Bounds one email lookup. A caller with more people has to split them into several calls.
 */
const MAX_PEERS = 200;

export function listShares(
  transport: CloudTransport,
  organizationId: string,
  userId: string,
  direction: 'received' | 'sent',
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<LibraryShare>> {
  // The direction decides which side of the share must be the user. 'received' matches userId
  // against recipient_user_id and 'sent' against shared_by_user_id; the organization filter
  // applies to both.
  const person = direction === 'received' ? 'recipient_user_id' : 'shared_by_user_id';
  return readPage(
    transport,
    {
      table: 'library_shares',
      columns: SHARE_COLUMNS,
      filters: [equals('organization_id', organizationId), equals(person, userId)],
      orderColumn: 'created_at',
      map: mapLibraryShare,
    },
    page,
    signal,
  );
}

export interface BranchSharing {
  readonly branchId: string;
  readonly recipientUserIds: readonly string[];
  /**
   * Null is sent on as share_expires_at and not left out, so the procedure receives the key either
   * way.
   */
  readonly expiresAt: string | null;
  /**
   * Sent as command_key. A retry of the same command has to reuse it, because a fresh key makes
   * the retry look like a new command.
   */
  readonly idempotencyKey: string;
}

export async function shareBranch(
  transport: CloudTransport,
  input: BranchSharing,
  signal?: AbortSignal,
): Promise<readonly LibraryShare[]> {
  const command = {
    command_key: input.idempotencyKey,
    recipient_user_ids: input.recipientUserIds,
    share_expires_at: input.expiresAt,
    target_branch_id: input.branchId,
  };
  // One command can name several recipients, so the reply is read as a list of rows and not as a
  // single one.
  return asRows(await transport.rpc('share_library_branch', command, signal)).map(mapLibraryShare);
}

export async function respondToShare(
  transport: CloudTransport,
  shareId: string,
  accept: boolean,
  signal?: AbortSignal,
): Promise<LibraryShare> {
  const answer = { accept, target_share_id: shareId };
  return mapLibraryShare(asRow(await transport.rpc('respond_to_library_share', answer, signal)));
}

/**
 * The expected revision is that of the share itself, not that of the branch it shares.
 */
export async function revokeShare(
  transport: CloudTransport,
  shareId: string,
  expectedRevision: number,
  signal?: AbortSignal,
): Promise<LibraryShare> {
  const command = { expected_share_revision: expectedRevision, target_share_id: shareId };
  return mapLibraryShare(asRow(await transport.rpc('revoke_library_share', command, signal)));
}

/**
 * Keys that are not listed are dropped, while a missing or ill-formed listed field fails the whole
 * reply, not just its own entry.
 */
const SharePreviewsSchema = z
  .array(
    z.object({
      shareId: UuidSchema,
      sourceTitle: z.string().max(512),
      sourceRevision: positiveRevision,
      sourceContentHash: ContentHashSchema,
      lineageRootId: UuidSchema,
      matches: z
        .array(
          z.object({
            branchId: UuidSchema,
            title: z.string().max(512),
            revision: positiveRevision,
            contentHash: ContentHashSchema,
            updatedAt: OffsetDateTimeSchema,
            identical: z.boolean(),
          }),
        )
        .max(2000),
    }),
  )
  .max(200);
export type WorkflowSharePreview = z.infer<typeof SharePreviewsSchema>[number];

/** What the member already has of each shared workflow. */
export async function previewWorkflowShares(
  transport: CloudTransport,
  shareIds: readonly string[],
): Promise<readonly WorkflowSharePreview[]> {
  // Find a preview by its shareId and not by its position: nothing here ties the order or length
  // of the reply to shareIds. A reply that does not fit throws zod's own error.
  const reply = await transport.rpc('preview_workflow_shares', { target_share_ids: shareIds });
  return SharePreviewsSchema.parse(reply);
}

export interface WorkflowShareResolution {
  readonly shareId: string;
  /**
   * The type does not link the decision to target, so the caller has to supply a target when the
   * decision needs one.
   */
  readonly decision: 'replace' | 'keep_both' | 'use_existing';
  readonly expectedShareRevision: number;
  readonly expectedSourceRevision: number;
  readonly expectedSourceContentHash: string;
  /** The branch that is replaced or used. */
  readonly target?:
    | { readonly branchId: string; readonly revision: number; readonly contentHash: string }
    | undefined;
}

export async function resolveWorkflowShare(
  transport: CloudTransport,
  input: WorkflowShareResolution,
): Promise<LibraryShare> {
  const { target } = input;
  // Spreading an undefined target adds nothing, so its three keys are then absent and not null.
  // When there is a target, its branch id, revision and hash go together.
  const command = {
    target_share_id: input.shareId,
    decision: input.decision,
    expected_share_revision: input.expectedShareRevision,
    expected_source_revision: input.expectedSourceRevision,
    expected_source_content_hash: input.expectedSourceContentHash,
    ...(target && {
      target_branch_id: target.branchId,
      expected_target_revision: target.revision,
      expected_target_content_hash: target.contentHash,
    }),
  };
  return mapLibraryShare(asRow(await transport.rpc('resolve_workflow_share', command)));
}

const PeersSchema = z.array(z.strictObject({ user_id: UuidSchema, email: z.string().min(1).max(320) }));

export interface PeerEmail {
  readonly userId: string;
  readonly email: string;
}

export async function loadShareRecipientEmails(
  transport: CloudTransport,
  organizationId: string,
  userIds: readonly string[],
): Promise<readonly PeerEmail[]> {
  // An empty list is refused as well, so a caller with nobody to look up must skip the call.
  if (userIds.length < 1 || userIds.length > MAX_PEERS || hasDuplicates(userIds)) {
    throw invalidArgument('Invalid peer email set.');
  }
  const input = { target_organization_id: organizationId, target_user_ids: userIds };
  const reply = await transport.rpc('load_organization_peer_emails', input);
  const malformed = 'Peer directory is malformed.';
  const peers = checkedReply(PeersSchema, reply, malformed).map((peer) => ({
    userId: peer.user_id,
    email: peer.email,
  }));
  const answered = peers.map(({ userId }) => userId);
  // The answer may cover fewer people than were asked for, but may not repeat anyone or add a
  // stranger. For ids A and B, a reply of only A passes, while A twice, or A with C, is rejected
  // as malformed.
  const asked = new Set(userIds);
  return hasDuplicates(answered) || !answered.every((id) => asked.has(id)) ? invalidRow(malformed) : peers;
}
