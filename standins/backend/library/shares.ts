/*
 * Lets a member offer a library item to colleagues and lets each recipient answer for themselves.
 * The handlers that work on an existing share load it through `findShare`, which ties it to the
 * caller's side, and a new answer must also pass `assertOpen`. Accepting ends in `accept`, which
 * records the recipient's own branch, or null when they use the shared one. For workflow
 * templates, the preview supplies the revisions and hashes that `resolve_workflow_share` expects
 * back, so that a decision holds only for what the member saw.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { SHA256_HEX_PATTERN } from '../../../main/contracts/values/text-forms.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Context, command, procedure, uuid } from '../procedures/procedure.ts';
import { assertColleague, moment } from '../procedures/task-definition.ts';
import type { RowOf } from '../store/collections.ts';
import { isVisible } from '../tables/sight.ts';
import { type Branch, announce, assertMayEdit, contentOf, findBranch, editTemplate } from './branches.ts';
import { type WorkflowDefinition, copyItem, removeOtherSteps, settleSteps } from './steps.ts';

type Share = RowOf<'library_shares'>;

const revision = z.int().min(1);
const hash = z.string().regex(SHA256_HEX_PATTERN);

/**
 * `side` picks the column that must name the caller, so a sender cannot answer a share and a
 * recipient cannot revoke it. Hidden, missing and somebody else's shares all get the same refusal.
 */
function findShare({ store, caller, sight }: Context, id: string, side: 'recipient' | 'shared_by'): Share {
  const share = isVisible(store.database, sight, 'library_shares', id)
    ? store.find('library_shares', id)
    : undefined;
  if (!share || share[`${side}_user_id`] !== caller.id) throw refuse.notFound('share_not_found');
  return share;
}

/**
 * A null end never runs out, and an end equal to the current time is already over: with an end of
 * 12:00:00.000, an answer at 11:59:59.999 passes and one at 12:00:00.000 is refused.
 */
function assertOpen({ clock }: Context, { status, expires_at: end }: Share): void {
  if (status !== 'pending' || (end !== null && Date.parse(end) <= clock.now())) {
    throw refuse.state('This share is no longer open.');
  }
}

function accept(context: Context, share: Share, copiedBranchId: string | null): Share {
  const { store, clock } = context;
  const accepted = store.save('library_shares', {
    id: share.id,
    status: 'accepted',
    accepted_at: timestamp(clock.now()),
    copied_branch_id: copiedBranchId,
  });
  // With a copy, the recipient goes on with a branch of their own, so the shared one is announced
  // only when they take it up directly.
  if (copiedBranchId === null) announce(store, share.branch_id);
  return accepted;
}

/** The item as its owner has it now: the recipient does not see it before they have accepted. */
function sharedBranch({ store }: Context, share: Share): Branch {
  const branch = store.find('library_branches', share.branch_id);
  if (!branch || branch.deleted_at !== null) throw refuse.notFound('shared_item_gone');
  return branch;
}

/** A share of the caller's whose item they may look into. */
export function openOrAcceptedShare(context: Context, id: string): { share: Share; branch: Branch } {
  const share = findShare(context, id, 'recipient');
  // An accepted share skips the check, so its item stays open to the recipient after the end date.
  // Ignored and revoked shares fail it, as they are not pending.
  if (share.status !== 'accepted') assertOpen(context, share);
  return { share, branch: sharedBranch(context, share) };
}

const copyFor = ({ store, caller }: Context, branch: Branch): string =>
  copyItem(store, branch, { organizationId: branch.organization_id, ownerId: caller.id }).id;

/** The member's own versions of the same family. */
const versionsOf = ({ store, caller }: Context, { lineage_root_id: family }: Branch): Branch[] =>
  store
    .list('library_branches', { lineage_root_id: family, owner_user_id: caller.id })
    .filter(({ deleted_at: deleted }) => deleted === null);

/**
 * Puts the source's content into the target, which keeps its own id. Steps are matched by node id:
 * if the source has nodes a and b and the target has b and c, then a is added, b is saved if its
 * content differs, and c is archived.
 */
function replace(context: Context, target: Branch, source: Branch): void {
  const { store } = context;
  assertMayEdit(context, target);
  const { title, description, definition } = contentOf(store, source.id, 'workflow_template');
  const settled = settleSteps(store, target, context.caller.id, definition as WorkflowDefinition);
  removeOtherSteps(context, target.id, settled);
  // The settled definition is stored, not the source's, because its pins name the steps inside the
  // target. The source's pins would tie the target to steps of another workflow.
  const content = { title, description, definition: settled };
  editTemplate(context, 'workflow_template', contentOf(store, target.id, 'workflow_template'), content);
}

/**
 * The target fields are optional because `keep_both` has no target. For the other decisions,
 * leaving them out ends in a refusal: no version matches a missing id.
 */
const resolution = {
  share: { target_share_id: uuid, expected_share_revision: revision },
  source: { expected_source_revision: revision, expected_source_content_hash: hash },
  target: {
    target_branch_id: uuid.exactOptional(),
    expected_target_revision: revision.exactOptional(),
    expected_target_content_hash: hash.exactOptional(),
  },
};

export const SHARE_PROCEDURES = {
  share_library_branch: command(
    'command_key',
    {
      command_key: uuid,
      recipient_user_ids: z.array(uuid).min(1).max(50),
      share_expires_at: moment,
      target_branch_id: uuid,
    },
    (context, input) => {
      const { store, caller } = context;
      const branch = findBranch(context, input.target_branch_id);
      assertMayEdit(context, branch);
      // Each share row takes its own title from this content, using `display_name` where there is
      // one and `title` otherwise.
      const content = contentOf(store, branch.id, branch.component_type);
      // Every recipient gets a separate row, so one can accept while another ignores.
      return input.recipient_user_ids.map((recipient) => {
        if (recipient === caller.id) throw refuse.argument('An item is shared with somebody else.');
        assertColleague(context, branch.organization_id, recipient);
        return store.save('library_shares', {
          id: randomUUID(),
          organization_id: branch.organization_id,
          branch_id: branch.id,
          shared_by_user_id: caller.id,
          recipient_user_id: recipient,
          shared_title: 'display_name' in content ? content.display_name : content.title,
          shared_component_type: branch.component_type,
          expires_at: input.share_expires_at,
        });
      });
    },
  ),

  /** It has no key: the same answer twice is one answer. */
  respond_to_library_share: procedure(
    { accept: z.boolean(), target_share_id: uuid },
    (context, { accept: accepts, target_share_id: id }) => {
      const { store, clock } = context;
      const share = findShare(context, id, 'recipient');
      // Must come before `assertOpen`, which would refuse the repeated answer because the share is
      // no longer pending. Switching from accepted to ignored, or back, does not match here and is
      // refused below.
      if (share.status === (accepts ? 'accepted' : 'ignored')) return share;
      assertOpen(context, share);
      if (!accepts) {
        const ignored_at = timestamp(clock.now());
        return store.save('library_shares', { id, status: 'ignored', ignored_at });
      }
      // Looked up only for an acceptance, so a share can still be ignored after its item is gone.
      const branch = sharedBranch(context, share);
      // A workflow is made to be changed, so each member gets their own.
      return accept(
        context,
        share,
        branch.component_type === 'workflow_template' ? copyFor(context, branch) : null,
      );
    },
  ),

  revoke_library_share: procedure(
    { expected_share_revision: revision, target_share_id: uuid },
    (context, input) => {
      const { store, clock } = context;
      const share = findShare(context, input.target_share_id, 'shared_by');
      // Comes before the revision check, since a repeated call may still carry the revision from
      // before the first one. Without an `assertOpen`, accepted and expired shares can be revoked
      // too.
      if (share.status === 'revoked') return share;
      if (share.revision !== input.expected_share_revision) throw refuse.stale();
      const revoked_at = timestamp(clock.now());
      const revoked = store.save('library_shares', { id: share.id, status: 'revoked', revoked_at });
      announce(store, share.branch_id);
      return revoked;
    },
  ),

  preview_workflow_shares: procedure({ target_share_ids: z.array(uuid).max(200) }, (context, input) =>
    input.target_share_ids.flatMap((id) => {
      const { store } = context;
      const share = findShare(context, id, 'recipient');
      const source = store.find('library_branches', share.branch_id);
      // `flatMap` turns the empty list into no entry, so shares of other item types and of deleted
      // items are left out of the preview.
      if (source?.component_type !== 'workflow_template' || source.deleted_at !== null) return [];
      // Used for the source and for each match. A match is `identical` when the hashes are equal,
      // which is how a fresh copy starts out, because `copyItem` hands on the source's hash.
      const titleOf = ({ id: branchId }: Branch) => contentOf(store, branchId, 'workflow_template').title;
      return [
        {
          shareId: id,
          sourceTitle: titleOf(source),
          sourceRevision: source.revision,
          sourceContentHash: source.content_hash,
          lineageRootId: source.lineage_root_id,
          matches: versionsOf(context, source).map((branch) => ({
            branchId: branch.id,
            title: titleOf(branch),
            revision: branch.revision,
            contentHash: branch.content_hash,
            updatedAt: branch.updated_at,
            identical: branch.content_hash === source.content_hash,
          })),
        },
      ];
    }),
  ),

  resolve_workflow_share: procedure(
    {
      decision: z.enum(['replace', 'keep_both', 'use_existing']),
      ...resolution.share,
      ...resolution.source,
      ...resolution.target,
    },
    (context, input) => {
      const share = findShare(context, input.target_share_id, 'recipient');
      // Lets a repeated call succeed. A share seen at revision 3 stands at 4 once accepted, and
      // the repeat still sends 3, so 3 + 1 matches and the share is returned without a second
      // copy.
      if (share.status === 'accepted' && share.revision === input.expected_share_revision + 1) return share;
      assertOpen(context, share);
      const source = sharedBranch(context, share);
      const isSeen =
        share.revision === input.expected_share_revision &&
        source.revision === input.expected_source_revision &&
        source.content_hash === input.expected_source_content_hash;
      if (!isSeen) throw refuse.stale('The shared workflow changed. Look at it again.');
      // Decided before the target lookup, because a new copy needs none.
      if (input.decision === 'keep_both') return accept(context, share, copyFor(context, source));
      // The search covers only the caller's own undeleted versions of this family, so any other
      // branch id is answered as not found.
      const target = versionsOf(context, source).find(({ id }) => id === input.target_branch_id);
      if (!target) throw refuse.notFound('library_item_not_found');
      const isTargetSeen =
        target.revision === input.expected_target_revision &&
        target.content_hash === input.expected_target_content_hash;
      if (!isTargetSeen) throw refuse.stale('Your version changed. Look at it again.');
      if (input.decision === 'replace') replace(context, target, source);
      // For `use_existing` this is the only write: the target stays as it is and is recorded as
      // the member's copy. For `replace` its content has been rewritten just before.
      return accept(context, share, target.id);
    },
  ),
};
