/*
 * Serves the remote procedures for folders that members of an organization share. Procedures that
 * write take the proof fields and call assertHasFolder for the caller's keys before they save,
 * except that register first inserts the workspace row. Hints and cloud locations carry a
 * revision: the caller sends the one it last saw, and nextRevision refuses the save when the
 * stored one differs. The two lists of hints and locations go through listVisible, which narrows
 * an organization's rows to the workspaces this caller may see. Company workspaces are no table of
 * their own, but a name and a state on the shared_workspaces row.
 */
import { z } from 'zod';
import { validCloudFolderLocation } from '../../../main/contracts/links/cloud-folder.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { leadsOrganization } from '../library/branches.ts';
import { assertMember, procedure, type Context } from '../procedures/procedure.ts';
import {
  assertHasFolder,
  confirmedMembers,
  keysOf,
  OF_WORKSPACE,
  organization,
  proof,
  visibleWorkspaces,
} from './access.ts';
import { WORKSPACE_INVITATION_PROCEDURES } from './invitations.ts';

/**
 * Caps each list. Where rows are filtered in code the cap comes after the filter; the company list
 * needs no filter and puts it in the SQL.
 */
const MAX_LISTED = 1000;

/**
 * Zero is allowed because it is what a caller sends for the first save, when no row exists yet.
 */
const expectedRevision = z.int().min(0);
/**
 * Trimming comes before the length check, so a name of spaces alone is refused.
 */
const name = z.string().trim().min(1).max(120);

/**
 * Guards against lost updates. A missing row counts as revision 0, so a first save sends 0 and
 * stores 1. With 3 stored, a save that expects 3 stores 4, and one that expects 2 is refused as
 * stale.
 */
function nextRevision(current: { readonly revision: number } | undefined, expected: number): number {
  if ((current?.revision ?? 0) !== expected) throw refuse.stale();
  return expected + 1;
}

/**
 * The select text must have no WHERE of its own and must alias the column to workspaceId, since
 * the filter reads that name. Cutting to the limit before filtering could drop visible rows in
 * favour of hidden ones.
 */
function listVisible<Row extends { readonly workspaceId: string }>(
  context: Context,
  organizationId: string,
  select: string,
) {
  const visible = visibleWorkspaces(context, organizationId);
  return context.store.database
    .all<Row>(`${select} WHERE organization_id = :organizationId`, { organizationId })
    .filter(({ workspaceId }) => visible.has(workspaceId))
    .slice(0, MAX_LISTED);
}

/**
 * Records that the caller has the folder, then links the caller to the projects that use it. Both
 * inserts ignore a row that exists, so confirming again does no harm.
 */
function confirm({ store, clock }: Context, keys: ReturnType<typeof keysOf>): void {
  const { organizationId, workspaceId, userId } = keys;
  store.database.run(
    'INSERT OR IGNORE INTO workspace_confirmations VALUES (:organizationId, :workspaceId, :userId)',
    keys,
  );
  for (const { project_id: projectId } of store.list('project_members', {
    organization_id: organizationId,
    user_id: userId,
  })) {
    // Only the caller's projects that are tied to this very workspace get a link. A project that
    // is not found, or has no workspace, compares as undefined and is skipped.
    if (store.find('projects', projectId)?.workspace?.['shared_id'] !== workspaceId) continue;
    const link = { projectId, userId, at: timestamp(clock.now()) };
    store.database.run('INSERT OR IGNORE INTO project_folder_links VALUES (:projectId, :userId, :at)', link);
  }
}

export const SHARED_WORKSPACE_PROCEDURES = {
  ...WORKSPACE_INVITATION_PROCEDURES,

  shared_workspace_command: procedure(
    {
      ...proof,
      discovery_key: proof.discovery_key.nullable(),
      operation: z.enum(['register', 'confirm', 'inspect']),
    },
    (context, { operation, discovery_key: key, ...input }) => {
      if (operation === 'inspect') return confirmedMembers(context, input);
      // The key is nullable in the schema only for "inspect", which has returned by now. The other
      // two operations cannot go on without it.
      if (key === null) throw refuse.argument('discovery_key_required');
      if (operation === 'register') {
        // Only a digest of the key is stored. The first registration wins: for a workspace id that
        // exists in the organization the insert is ignored, so another key does not replace the
        // stored digest.
        context.store.database.run(
          'INSERT OR IGNORE INTO shared_workspaces (organization_id, id, key_digest) VALUES (:organizationId, :workspaceId, :digest)',
          { ...keysOf(context, input), digest: sha256(key) },
        );
      }
      // Both "register" and "confirm" pass through here. It stands after the insert, so the
      // workspace row exists by the time the folder is checked.
      const keys = assertHasFolder(context, { ...input, discovery_key: key });
      if (operation === 'confirm') confirm(context, keys);
      return confirmedMembers(context, input);
    },
  ),

  list_shared_workspace_discovery_hints: procedure(organization, (context, input) =>
    listVisible(
      context,
      input.target_organization_id,
      'SELECT workspace_id AS workspaceId, platform, directory, label, revision FROM workspace_hints',
    ),
  ),

  save_shared_workspace_discovery_hint: procedure(
    {
      ...proof,
      target_platform: z.enum(['darwin', 'win32', 'linux']),
      target_directory: z
        .string()
        .min(1)
        .max(32_768)
        .refine((directory) => !directory.includes('\0')),
      target_label: name,
      expected_revision: expectedRevision,
    },
    (context, input) => {
      const { database } = context.store;
      const { target_platform: platform, target_directory: directory, target_label: label } = input;
      // The keys come from assertHasFolder, so nothing is read or written before that check has
      // passed.
      const hint = { ...assertHasFolder(context, input), platform, directory, label };
      // A hint belongs to the workspace and platform, not to a user. Members on the same platform
      // therefore share one row and one revision, and the later of two competing saves is refused.
      const revision = nextRevision(
        database.get(
          `SELECT revision FROM workspace_hints WHERE ${OF_WORKSPACE} AND platform = :platform`,
          hint,
        ),
        input.expected_revision,
      );
      // The values are given by position, so their order must follow the columns of
      // workspace_hints. REPLACE works as insert and update because the primary key is
      // organization, workspace and platform.
      database.run(
        'REPLACE INTO workspace_hints VALUES (:organizationId, :workspaceId, :platform, :directory, :label, :revision)',
        { ...hint, revision },
      );
      return revision;
    },
  ),

  list_shared_workspace_cloud_locations: procedure(organization, (context, input) =>
    listVisible<{ workspaceId: string; userId: string; location: string; revision: number }>(
      context,
      input.target_organization_id,
      'SELECT workspace_id AS workspaceId, user_id AS userId, location, revision FROM workspace_cloud_locations',
    ).map(({ workspaceId, userId, location, revision }) => ({
      workspaceId,
      location: JSON.parse(location) as unknown,
      revision,
      mine: userId === context.caller.id,
    })),
  ),

  save_shared_workspace_cloud_location: procedure(
    {
      ...proof,
      target_location: z.unknown().refine(validCloudFolderLocation),
      expected_revision: expectedRevision,
    },
    (context, input) => {
      const { database } = context.store;
      const keys = assertHasFolder(context, input);
      // Unlike a hint, a location is kept for each user, so members do not make each other's
      // revisions stale.
      const revision = nextRevision(
        database.get(
          `SELECT revision FROM workspace_cloud_locations WHERE ${OF_WORKSPACE} AND user_id = :userId`,
          keys,
        ),
        input.expected_revision,
      );
      // The location is stored as JSON text, which the list procedure parses again. The unique key
      // over organization, workspace and user makes REPLACE overwrite the caller's own row only.
      database.run(
        'REPLACE INTO workspace_cloud_locations VALUES (:organizationId, :workspaceId, :userId, :location, :revision)',
        { ...keys, location: JSON.stringify(input.target_location), revision },
      );
      return revision;
    },
  ),

  /** Administrators review proposals on the web, which this backend lacks; so their own count as approved. */
  propose_company_workspace: procedure({ ...proof, target_name: name }, (context, input) => {
    const keys = assertHasFolder(context, input);
    // Someone who leads the organization approves by proposing; a proposal from another member
    // waits as pending.
    const state = leadsOrganization(context, keys.organizationId) ? 'approved' : 'pending';
    // The first name stays and an approval is never taken back. If a member proposes "Atlas", the
    // row becomes "Atlas", pending. If a leader then proposes "Maps", the name remains "Atlas" and
    // the state becomes approved; a later proposal by a member leaves both as they are.
    return context.store.database.get(
      `UPDATE shared_workspaces SET company_name = coalesce(company_name, :name),
         company_state = iif(company_state = 'approved', 'approved', :state)
       WHERE organization_id = :organizationId AND id = :workspaceId RETURNING id AS workspaceId, company_state AS state`,
      { ...keys, state, name: input.target_name },
    );
  }),

  list_company_workspaces: procedure({ ...organization, administration: z.boolean() }, (context, input) => {
    const organizationId = input.target_organization_id;
    assertMember(context, organizationId);
    // The flag adds a stricter check but does not change the result: administrators and members
    // get the same approved rows.
    if (input.administration && !leadsOrganization(context, organizationId))
      throw refuse.notAllowed('administrator_required');
    // An approved row has a name, because the proposal sets both in one statement. The remaining
    // fields are constants, as the table has no columns for them.
    return context.store.database
      .all<{ id: string; name: string }>(
        `SELECT id, company_name AS name FROM shared_workspaces
         WHERE organization_id = :organizationId AND company_state = 'approved' LIMIT ${MAX_LISTED}`,
        { organizationId },
      )
      .map((row) => ({
        ...row,
        description: '',
        storageGuidance: '',
        revision: 1,
        assignments: [],
        sources: [],
      }));
  }),
};
