/*
 * Adapts the desktop's project operations to the port that the agent's product tools call. Each
 * `ProductResult` goes through `valueOf`, which either unwraps it or throws an application error
 * with a code, the argument to blame and what is known about the commit. Project views are then
 * cut down to summaries, and a change also returns the project's revision. `addMember` reads the
 * project list first, since it needs the current members and the revision that its change is based
 * on.
 */
import { isAbsolute } from 'node:path';
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import type { ProjectCommand } from '../../contracts/product-api/projects/commands.ts';
import type { ProjectView } from '../../contracts/product-api/projects/views.ts';
import type { ProductIssue, ProductResult } from '../../contracts/product/result.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import {
  invalidField,
  ProductMcpApplicationError,
  type CommitState,
  type ProductMcpErrorCode,
} from '../../product-tools/errors.ts';
import type { ProjectsPort } from '../../product-tools/ports.ts';

const MAX_MESSAGE_LENGTH = 1000;

/**
 * The second entry tells the agent whether a change was saved: after `unknown` it may have been,
 * after `saved` it was, although both count as `unavailable`. An issue that is not in the table
 * becomes `unavailable` without a commit state.
 */
const FAILURES: Partial<Record<ProductIssue, readonly [ProductMcpErrorCode, CommitState?]>> = {
  invalid_argument: ['invalid_argument'],
  workspace_unavailable: ['invalid_argument'],
  forbidden: ['permission_denied'],
  not_found: ['not_found'],
  conflict: ['stale_revision'],
  stale: ['stale_revision'],
  failed_precondition: ['failed_precondition'],
  unknown: ['unavailable', 'unknown'],
  saved: ['unavailable', 'committed'],
};

interface PeoplePage {
  readonly organizationId: string;
  readonly items: readonly { readonly id: string; readonly name: string; readonly email?: string | null }[];
}

interface ProjectsPortOptions {
  readonly organizationId: string;
  readonly listProjects: () => Promise<ProductResult<readonly ProjectView[]>>;
  readonly executeProject: (
    command: ProjectCommand & { readonly idempotencyKey: string },
  ) => Promise<ProductResult<ProjectView | null>>;
  readonly searchPeople: (
    query: Readonly<{ purpose: 'member_assignment'; contextId: null; search: string; cursor: null }>,
    signal: AbortSignal,
  ) => Promise<ProductResult<PeoplePage>>;
  readonly registerFolder: (folder: string) => Promise<OpaqueWorkspaceHandleId>;
  readonly currentProject: (sessionId: string) => Promise<string | null>;
  /** Null when the project has none on this computer. */
  readonly folderOf: (projectId: string) => Promise<string | null>;
}

export function createDesktopProjectsPort(options: ProjectsPortOptions): ProjectsPort {
  // Listing writes nothing, so `not_committed` overrides the table here: even an `unknown` issue,
  // met while `addMember` looks up its project, cannot have left a change behind.
  const listProjects = async () => valueOf(await options.listProjects(), 'project_id', 'not_committed');
  return {
    async list(signal, { sessionId }) {
      const [projects, currentProjectId] = await Promise.all([
        listProjects(),
        options.currentProject(sessionId),
      ]);
      signal.throwIfAborted();
      // `Promise.all` keeps the order of its input, so the folder at an index belongs to the
      // project at the same index.
      const folders = await Promise.all(projects.map(({ id }) => options.folderOf(id)));
      return {
        currentProjectId,
        projects: projects.map((project, index) => ({ ...summary(project), folder: folders[index] ?? null })),
      };
    },

    async create({ folder, members, ...input }, signal) {
      // Checked before `registerFolder`, so that a relative path never gets there.
      if (!isAbsolute(folder)) throw invalidField('folder', "Give the folder's full path on this computer.");
      // Whatever the reason for the rejection, the agent gets one message that it can act on.
      const workspaceHandleId = await options.registerFolder(folder).catch(() => {
        throw invalidField(
          'folder',
          "That folder can't be used: it doesn't exist on this computer or Ostrel can't open it. Ask the user for an existing folder.",
        );
      });
      // The last point where a cancelled call stops: `executeProject` takes no signal, so the
      // creation runs on once it has begun.
      signal.throwIfAborted();
      const result = await options.executeProject({
        kind: 'create',
        ...input,
        icon: 'folder',
        memoryEnabled: true,
        workspace: { kind: 'existing_folder', workspaceHandleId },
        members: [...members],
      });
      const project = valueOf(result, 'folder');
      // A successful result may still hold null, and then there is no project to report.
      if (!project) throw new ProductMcpApplicationError('unavailable');
      return { project: summary(project), revision: project.revision };
    },

    async addMember(input, signal) {
      const userId = input.userId.toLowerCase();
      const project = sharedProject(await listProjects(), input.projectId);
      const known = project.members.find(({ id }) => id === userId);
      // Adding someone who already has the role succeeds without a write, so repeating the call
      // does no harm.
      if (known?.role === input.role) return withMember(project, userId);
      // A different role is refused and not changed: adding a present editor as viewer, for
      // instance, ends here with the current role in the message.
      if (known) {
        const message = `${known.name} is already in this project as ${known.role}. Roles are changed in the app.`;
        throw new ProductMcpApplicationError('failed_precondition', {
          issues: [{ field: 'user_id', message }],
        });
      }
      signal.throwIfAborted();
      // The revision is the one from the list read above. If the project has changed since and the
      // reply is `conflict` or `stale`, the agent sees `stale_revision`.
      const result = await options.executeProject({
        kind: 'set_member',
        ...input,
        userId,
        projectId: project.id,
        expectedRevision: project.revision,
        handover: null,
      });
      return withMember(valueOf(result, 'user_id'), userId);
    },

    async searchPeople(search, maximum, signal) {
      const query = { purpose: 'member_assignment', contextId: null, search, cursor: null } as const;
      const { organizationId, items } = valueOf(await options.searchPeople(query, signal), 'query');
      // People from another organization than the port's own are not passed on. The comparison
      // ignores case.
      if (organizationId.toLowerCase() !== options.organizationId.toLowerCase()) {
        throw new ProductMcpApplicationError('unavailable');
      }
      // The limit is applied to the one page that was fetched, and a missing email becomes null.
      return items.slice(0, maximum).map(({ id, name, email = null }) => ({ userId: id, name, email }));
    },
  };
}

/** `field` is the argument that a failure is blamed on. */
function valueOf<Value>(result: ProductResult<Value>, field: string, knownState?: CommitState): Value {
  // `knownState` wins over the table's state, for callers that know more about the commit than the
  // issue tells.
  if (result.ok) return result.value;
  const [code, commitState] = FAILURES[result.issue] ?? ['unavailable'];
  throw new ProductMcpApplicationError(code, {
    issues: [{ field, message: cutWhole(result.message, MAX_MESSAGE_LENGTH) }],
    commitState: knownState ?? commitState,
  });
}

function summary({ id, name, kind, role, members }: ProjectView) {
  return { id, name, kind, role, memberCount: members.length };
}

/**
 * Finds a project that can have members. An unknown id and the Private project are both blamed on
 * `project_id`, but with different messages, because only the first is mended by copying the id
 * again.
 */
function sharedProject(projects: readonly ProjectView[], projectId: string): ProjectView {
  const project = projects.find(({ id }) => id === projectId.toLowerCase());
  if (project?.kind === 'shared') return project;
  throw invalidField(
    'project_id',
    project
      ? 'The Private project has no other members.'
      : "This is not one of the user's projects. Copy project_id from projects.list.",
  );
}

/**
 * The member must be in the project as returned; a null project or an absent member gives
 * `unavailable` instead of a made-up name.
 */
function withMember(project: ProjectView | null, userId: string) {
  const member = project?.members.find(({ id }) => id === userId);
  if (!project || !member) throw new ProductMcpApplicationError('unavailable');
  return { project: summary(project), revision: project.revision, member: { userId, name: member.name } };
}
