/*
 * Decides who may act on an organization's shared workspaces and which of them a member may learn
 * of. `keysOf` asserts membership before it returns statement parameters, and `assertHasFolder`
 * and `confirmedMembers` take theirs from it, so both begin with that check. The exported input
 * shapes extend one another, from organization to target to proof.
 */
import { z } from 'zod';
import { OpaqueIdSchema } from '../../../main/contracts/values/text-forms.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { refuse } from '../http/errors.ts';
import { assertMember, uuid, type Context } from '../procedures/procedure.ts';

export const organization = { target_organization_id: uuid };
export const target = { ...organization, target_workspace_id: OpaqueIdSchema };
/** The key lies in the folder's marker, so it proves that the caller has the folder. */
export const proof = {
  ...target,
  discovery_key: z.string().regex(/^[0-9a-f-]{36}$/),
  execution_device_id: uuid,
};

type Target = z.output<z.ZodObject<typeof target>>;

/**
 * A condition to be placed in a statement; the names it binds are those that `keysOf` returns.
 */
export const OF_WORKSPACE = 'organization_id = :organizationId AND workspace_id = :workspaceId';

/** The names that this folder's statements use. */
export function keysOf(context: Context, input: Target) {
  assertMember(context, input.target_organization_id);
  return {
    organizationId: input.target_organization_id,
    workspaceId: input.target_workspace_id,
    userId: context.caller.id,
  };
}

/**
 * Having the folder is shown by its key. The table holds a digest, so the given key is hashed
 * before the comparison. The parameters are returned so that the caller can query on without
 * checking again.
 */
export function assertHasFolder(context: Context, input: Target & { readonly discovery_key: string }) {
  const keys = keysOf(context, input);
  const workspace = context.store.database.get<{ key_digest: string }>(
    'SELECT key_digest FROM shared_workspaces WHERE organization_id = :organizationId AND id = :workspaceId',
    keys,
  );
  if (!workspace) throw refuse.notFound('workspace_not_found');
  if (workspace.key_digest !== sha256(input.discovery_key)) throw refuse.notAllowed('discovery_key_mismatch');
  return keys;
}

export function confirmedMembers(context: Context, input: Target): string[] {
  return context.store.database
    .all<{ user_id: string }>(
      `SELECT user_id FROM workspace_confirmations WHERE ${OF_WORKSPACE} ORDER BY rowid`,
      keysOf(context, input),
    )
    .map((row) => row.user_id);
}

/** The folders whose places a member may learn: by having one, an invitation, a project, a task or the company. */
export function visibleWorkspaces(context: Context, organizationId: string): ReadonlySet<unknown> {
  assertMember(context, organizationId);
  const { store, caller } = context;
  // Each part of the union is one ground for seeing a workspace. A pending or accepted invitation
  // counts, a declined one does not. For a task shared with the caller, `shared_id` is preferred
  // to the plain id.
  const rows = store.database.all<{ id: string | null }>(
    `SELECT workspace_id AS id FROM workspace_confirmations WHERE organization_id = :organizationId AND user_id = :userId
     UNION SELECT workspace_id FROM workspace_invitations
       WHERE organization_id = :organizationId AND recipient_id = :userId AND state <> 'declined'
     UNION SELECT id FROM shared_workspaces WHERE organization_id = :organizationId AND company_state = 'approved'
     UNION SELECT coalesce(payload ->> '$.agent_configuration.workspace.shared_id', payload ->> '$.agent_configuration.workspace.id')
       FROM records WHERE collection = 'tasks' AND organization_id = :organizationId
       AND payload ->> '$.sharing_recipient_id' = :userId`,
    { organizationId, userId: caller.id },
  );
  const projects = store.list('project_members', { organization_id: organizationId, user_id: caller.id });
  // A task or project without a workspace can put null or undefined into the set, so look ids up
  // in it rather than listing or counting its members.
  return new Set([
    ...rows.map(({ id }) => id),
    ...projects.map(({ project_id: id }) => store.find('projects', id)?.workspace?.['shared_id']),
  ]);
}
