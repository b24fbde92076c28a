/*
 * Serves the process map and the automations of a project, and changes its workflow list and the
 * runners of its automations. For the map, cloud replies come through a shared BuildReadCache, are
 * adapted to the member's rights and are then joined with local data. When the cloud is out of
 * reach, the member's own automations on this device stand in for the list. Both changes go to the
 * cloud first and refresh the local data afterwards, before their new revision is returned.
 */
import { isCloudTransportUnavailable } from '../../../cloud/errors.ts';
import type { AutomationCheckState } from '../../../contracts/automations/check.ts';
import type { BuildOverview } from '../../../contracts/boards/build-overview.ts';
import { canPerformProjectAction } from '../../../contracts/work-items/project-permissions.ts';
import { mirrorProjectEntry } from '../../../local-data/records.ts';
import type { CollaborationRepository } from '../../../repositories/collaboration.ts';
import type { AutomationRunner, ProjectAutomation } from '../../../repositories/projects.ts';
import type { ActiveMember } from '../../context/context.ts';
import type { ProjectAccess } from '../access.ts';
import { AUTOMATION_RUNNER_MESSAGES, BUILD_LIST_MESSAGES, explained, projectGone } from '../refusals.ts';
import { assertOwnProject } from '../views.ts';
import { BuildReadCache } from './kept-reads.ts';
import { canonical } from './library.ts';
import { composeBuildOverview } from './overview.ts';

interface ProjectBuildOptions {
  readonly access: ProjectAccess;
  readonly checks: Pick<CollaborationRepository, 'listAutomationChecks'>;
  /** Changes with the automations of this desktop. */
  readonly automationRevision: () => number;
  readonly onAutomationsChanged: () => void;
}

type RunnerChoice = Pick<AutomationRunner, 'automationId' | 'expectedRevision' | 'runMode' | 'runnerId'>;

/** What runs in a project: its process map and its automations. */
export class ProjectBuild {
  readonly #access: ProjectAccess;
  readonly #options: ProjectBuildOptions;
  /**
   * Lives as long as this object, so repeated overviews share its answers. The automations method
   * bypasses it.
   */
  readonly #kept: BuildReadCache;

  /**
   * The revision is passed as a function, not a value, because the cache has to read it anew on
   * each request.
   */
  constructor(options: ProjectBuildOptions) {
    const { access, automationRevision } = options;
    this.#access = access;
    this.#options = options;
    this.#kept = new BuildReadCache(automationRevision, access.context.clock);
  }

  async overview(projectId: string, fresh: boolean): Promise<BuildOverview> {
    const { context } = this.#access;
    const active = await context.active();
    const { userId, organizationId } = active;
    const project = mirrorProjectEntry(context.readableLocalAccess(), projectId);
    // Checked before any cloud read, so a project outside the active organization causes no
    // request.
    if (project?.organizationId !== organizationId) throw projectGone();
    // User and organization are part of both keys, so one member's answers do not serve another
    // after a switch.
    const scope = [userId, organizationId];
    // The two reads run side by side. Checks cover the whole organization and so leave the project
    // out of their key, which lets several projects share one answer.
    const [listed, checks] = await Promise.all([
      this.#kept.keep(['automations', ...scope, projectId], fresh, () => this.#listed(projectId)),
      this.#kept.keep(['checks', ...scope], fresh, () => this.#checks(organizationId)),
    ]);
    // Applied after the cache, not before it, so a changed role takes effect even while the list
    // itself is still kept.
    const automations = this.#forMember(listed, projectId, active);
    // Local data is opened again after the waiting, so the map is not built on the access taken
    // before the cloud replied.
    const access = context.readableLocalAccess();
    const templates = context.pages.cacheLibraryContent('workflow_templates', null);
    return composeBuildOverview({
      access,
      templates,
      projectId,
      userId,
      automations,
      checks: checks ?? [],
    });
  }

  async automations(projectId: string): Promise<ProjectAutomation[]> {
    const active = await this.#access.inOrganization(projectId);
    const listed = await this.#listed(projectId);
    return this.#forMember(listed, projectId, active);
  }

  async setList(
    projectId: string,
    expectedRevision: number,
    workflowFamilies: readonly string[],
  ): Promise<number> {
    const { organizationId } = await this.#access.inOrganization(projectId);
    const { cloud, context } = this.#access;
    const idempotencyKey = context.idempotencyKey();
    const change = { organizationId, projectId, expectedRevision, idempotencyKey, workflowFamilies };
    // A refused change throws here, with BUILD_LIST_MESSAGES supplying the wording, so nothing
    // below runs for it.
    const { project } = await explained(cloud.setBuildList(change), BUILD_LIST_MESSAGES);
    // A reply without a project means it can no longer be shown. The local data is refreshed
    // first, so that it catches up before the refusal.
    if (!project) {
      await context.refreshAfterMutation({ resource: 'project', id: projectId });
      throw projectGone();
    }
    // Must come before the refresh, so that a reply for another organization does not reach it.
    assertOwnProject(project, organizationId);
    const { id, revision } = project;
    await context.refreshAfterMutation({ resource: 'project', id, revision }, undefined, {
      awaitStore: true,
    });
    return revision;
  }

  async setRunner(projectId: string, choice: RunnerChoice): Promise<number> {
    await this.#access.inOrganization(projectId);
    const { cloud, context } = this.#access;
    // Made once for each call, so a second call by the user counts as a new request.
    const idempotencyKey = context.idempotencyKey();
    const { revision } = await explained(
      cloud.setAutomationRunner({ projectId, ...choice, idempotencyKey }),
      AUTOMATION_RUNNER_MESSAGES,
    );
    // Runs only once the cloud has accepted the choice, since a failure has already thrown.
    this.#options.onAutomationsChanged();
    await context.refreshAfterMutation({ resource: 'project', id: projectId });
    // This is the revision from the runner change, not that of the project refreshed above.
    return revision;
  }

  /** Null while the cloud is out of reach. */
  async #listed(projectId: string): Promise<readonly ProjectAutomation[] | null> {
    try {
      // The await is needed: without it a rejection would pass by the catch below.
      return await explained(this.#access.cloud.listAutomations(projectId));
    } catch (error) {
      // Only lost contact becomes null; a refusal by the cloud still reaches the caller. As null
      // is not kept in the cache, the next read tries the cloud again.
      if (isCloudTransportUnavailable(error)) return null;
      throw error;
    }
  }

  /** The map does without them. */
  #checks(organizationId: string): Promise<readonly AutomationCheckState[] | null> {
    // Any failure counts, not just lost contact. overview turns the null into an empty list, so
    // automations then show the check they came with.
    return this.#options.checks.listAutomationChecks(organizationId).catch(() => null);
  }

  #forMember(
    listed: readonly ProjectAutomation[] | null,
    projectId: string,
    active: ActiveMember,
  ): ProjectAutomation[] {
    const { context } = this.#access;
    // A project that is not in the local data gives a null role, and the permission check decides
    // on that.
    const role = mirrorProjectEntry(context.readableLocalAccess(), projectId)?.role ?? null;
    const mayEdit = canPerformProjectAction(role, 'automations');
    // An empty list from the cloud is a real answer and stands. Only null falls back to the
    // device.
    const automations = listed ?? this.#ownOnDevice(projectId, active);
    // Rights can only be narrowed here: both the automation and the role must allow editing.
    // Copies are returned because the list may be the one held in the cache.
    return automations.map((automation) => ({ ...automation, editable: automation.editable && mayEdit }));
  }

  /** This device keeps only the member's own. */
  #ownOnDevice(projectId: string, { userId, userName }: ActiveMember): readonly ProjectAutomation[] {
    const { automationStore, scope } = this.#access.context.readableLocalAccess();
    // The store lists automations across projects, so project and owner are both matched, in
    // canonical form.
    return automationStore
      .list(scope)
      .filter(
        (automation) =>
          canonical(automation.projectId) === canonical(projectId) &&
          canonical(automation.ownerId) === canonical(userId),
      )
      .map((automation) => ({
        ...automation,
        projectId,
        ownerName: userName,
        editable: false,
        runMode: 'one_person',
        ownCopy: null,
      }));
  }
}
