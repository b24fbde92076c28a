/*
 * Lets members load the skills their policy permits and publish new ones in steps. A reservation
 * fixes what will be sent and where; the archive is then stored and validated elsewhere, which
 * moves the upload to "ready", and publishing turns the reserved description into a skill. The
 * upload row carries the state between these calls, and targetOf guards both ends.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import {
  type Branch,
  addItem,
  assertMayEdit,
  contentHash,
  contentOf,
  findBranch,
} from '../library/branches.ts';
import { policyRecord } from '../policy/grants.ts';
import { type Context, assertMember, command, procedure, uuid } from '../procedures/procedure.ts';
import { permittedSkills } from './grants.ts';
import { findUpload, objectPathOf, RESERVATION, type Reservation, setUploadState } from './uploads.ts';

/**
 * 86,400,000 ms, added to the clock for the expiry told to the caller.
 */
const RESERVATION_LIFETIME = 24 * 60 * 60 * 1000;

/** The skill that an upload is to replace, as long as it is still the version that the upload was based on. */
function targetOf(context: Context, upload: Reservation): Branch | null {
  assertMember(context, upload.target_organization_id);
  // Without a target the upload makes a new skill, and membership is all that is checked.
  if (upload.target_library_branch_id === null) return null;
  const branch = findBranch(context, upload.target_library_branch_id);
  if (branch.component_type !== 'skill' || branch.organization_id !== upload.target_organization_id) {
    throw refuse.argument('not_a_skill_of_this_organization');
  }
  assertMayEdit(context, branch);
  // Revision and hash must both match, so an edit made since the member last looked is not
  // overwritten.
  const isSeen =
    branch.revision === upload.expected_branch_revision &&
    branch.content_hash === upload.expected_branch_content_hash;
  if (!isSeen) throw refuse.stale();
  return branch;
}

export const SKILL_PROCEDURES = {
  load_governed_skills: procedure(
    { target_library_branch_ids: z.array(uuid).max(500), target_organization_id: uuid },
    (context, { target_library_branch_ids: ids, target_organization_id: organizationId }) => {
      assertMember(context, organizationId);
      const record = policyRecord(context.store, organizationId, context.caller.id);
      // Without a policy record nothing is permitted, rather than everything.
      const permitted = record ? permittedSkills(context, record) : [];
      // Ids that are not permitted drop out silently, so the answer can be shorter than the
      // request.
      return permitted
        .filter(({ id }) => ids.includes(id))
        .map((branch) => {
          // These four are taken out so that the rest can be spread; the revision returned is that
          // of the branch.
          const {
            created_at: _created,
            updated_at: _updated,
            revision: _revision,
            status: _status,
            ...skill
          } = contentOf(context.store, branch.id, 'skill');
          return {
            ...skill,
            lineage_root_id: branch.lineage_root_id,
            branch_revision: branch.revision,
            branch_content_hash: branch.content_hash,
          };
        });
    },
  ),

  reserve_skill_package_upload: command('command_key', RESERVATION, (context, input) => {
    // Called only for its checks: a stale or forbidden target fails before any archive is sent.
    targetOf(context, input);
    const id = randomUUID();
    const path = objectPathOf(input.target_organization_id, input.skill_archive_sha256);
    context.store.database.run(
      `INSERT INTO skill_uploads VALUES (:id, :member, :path, 'reserved', :reservation)`,
      { id, member: context.caller.id, path, reservation: JSON.stringify(input) },
    );
    return {
      intent_id: id,
      object_path: path,
      archive_sha256: input.skill_archive_sha256,
      expires_at: timestamp(context.clock.now() + RESERVATION_LIFETIME),
    };
  }),

  publish_skill_package: command(
    'command_key',
    { command_key: RESERVATION.command_key, target_intent_id: uuid },
    (context, { target_intent_id: intentId }) => {
      const { store, caller } = context;
      const upload = findUpload(store.database, caller.id, 'id', intentId);
      if (!upload) throw refuse.notFound('skill_upload_not_found');
      // A published upload is no longer "ready", so one intent cannot be published twice.
      if (upload.state !== 'ready') throw refuse.state('skill_upload_not_ready');
      const { reservation } = upload;
      // Checked again, because the branch may have changed since the reservation.
      const target = targetOf(context, reservation);
      const skill = {
        display_name: reservation.skill_display_name,
        slug: reservation.skill_slug,
        description: reservation.skill_description,
        status: 'ready',
        compatibility: reservation.skill_compatibility,
        package_hash: reservation.skill_package_hash,
        package_manifest: reservation.skill_package_manifest,
        storage_object_path: upload.path,
      };
      setUploadState(store.database, intentId, 'published');
      // A new skill belongs to the caller. With a target, its branch stays and only the content is
      // replaced.
      if (!target) {
        const origin = { organizationId: reservation.target_organization_id, ownerId: caller.id };
        return contentOf(store, addItem(store, 'skill', skill, origin).id, 'skill');
      }
      // The hash covers the same object that is saved next, and later uploads are compared against
      // it.
      store.save('library_branches', { id: target.id, content_hash: contentHash(skill) });
      return store.save('skills', { ...skill, library_branch_id: target.id });
    },
  ),
};
