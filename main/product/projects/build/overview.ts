/*
 * Composes the process map of one project from cached templates, its automations and the member's
 * checks. It first confirms that the member belongs to the project, then picks one version to show
 * per workflow family and loads all tasks that automations or links refer to. The task families
 * that automations start decide two things: which unsaved workflows join the saved ones, and which
 * linked tasks count as manual. The result has to pass the overview schema before it is returned.
 */
import { withAutomationCheck, type AutomationCheckState } from '../../../contracts/automations/check.ts';
import {
  BUILD_LIST_MAX,
  BuildOverviewSchema,
  type BuildLink,
  type BuildOverview,
  type BuildTask,
  type BuildWorkflow,
} from '../../../contracts/boards/build-overview.ts';
import { MAX_PROJECT_AUTOMATIONS } from '../../../contracts/product-api/projects/values.ts';
import type { CacheRecordView } from '../../../local-data/cache.ts';
import { readMirrorProjects } from '../../../local-data/records.ts';
import type { ProjectAutomation } from '../../../repositories/projects.ts';
import { projectGone } from '../refusals.ts';
import { buildAutomation } from './automation.ts';
import { cachedTasks, canonical, shownVersion, workflowFamilies, type WorkflowVersion } from './library.ts';
import { buildWorkflow, type BuildPlace } from './workflow.ts';

const MANUAL_TASKS_MAX = 200;
/**
 * The cut takes from the end of the list, so workflows that are only fed by automations go before
 * saved ones.
 */
const MAX_WORKFLOWS = 2 * BUILD_LIST_MAX;

interface BuildInput extends BuildPlace {
  /** All workflow templates that this computer has. */
  readonly templates: readonly CacheRecordView[];
  readonly automations: readonly ProjectAutomation[];
  /** The member's own, with their state. */
  readonly checks: readonly AutomationCheckState[];
}

interface Family {
  readonly id: string;
  readonly versions: readonly WorkflowVersion[];
  /**
   * The version whose title, links and states stand for the family; versions still holds the
   * others, hidden ones included.
   */
  readonly shown: WorkflowVersion;
}

/** The process map of a project: its workflows with their items, and the automations and tasks that feed them. */
export function composeBuildOverview(input: BuildInput): BuildOverview {
  const { access, projectId, userId } = input;
  const { projects, members } = readMirrorProjects(access, [projectId]);
  const [project] = projects;
  const isMember = members.get(projectId)?.some((member) => canonical(member.userId) === canonical(userId));
  // An unknown project and one the member does not belong to get the same refusal.
  if (!project || isMember !== true) throw projectGone();

  const families = new Map<string, Family>();
  for (const [id, versions] of workflowFamilies(access, input.templates)) {
    const shown = shownVersion(versions, projectId);
    // A family with no visible version is left out here, and if it was saved it is counted as
    // unavailable further down.
    if (shown) families.set(id, { id, versions, shown });
  }
  // Filtering comes before the cut, so automations of other kinds do not use up places.
  const automations = input.automations
    .filter(({ templateKind }) => templateKind === 'task_template')
    .slice(0, MAX_PROJECT_AUTOMATIONS);
  const linked = [...families.values()].flatMap(({ shown }) => shown.links);
  // Tasks of automations and links are loaded together. Duplicate branch ids are harmless, because
  // cachedTasks merges them.
  const tasks = cachedTasks(access, [
    ...automations.map(({ templateBranchId }) => templateBranchId),
    ...linked.map(({ taskBranchId }) => taskBranchId),
  ]);
  const taskOf = (branchId: string) => tasks.get(canonical(branchId)) ?? null;
  // An automation whose task cannot be shown adds undefined to the set. That matches nothing,
  // since lookups use strings.
  const started = new Set(automations.map(({ templateBranchId }) => taskOf(templateBranchId)?.familyId));

  const saved = project.buildWorkflowFamilies;
  const listed = listedFamilies(families, saved, started);
  const links: BuildLink[] = [];
  const manualTasks = new Map<string, BuildTask>();
  for (const { shown } of listed) {
    for (const { taskBranchId, role, stateIds } of shown.links) {
      const task = taskOf(taskBranchId);
      // One state missing from the shown version drops the whole link. A link without states
      // passes, because every is true for an empty list.
      const isWhole = stateIds.every((id) => shown.definition.states.some((state) => state.id === id));
      if (!task || !isWhole) continue;
      const { familyId } = task;
      links.push({ workflowFamilyId: shown.branch.familyId, taskFamilyId: familyId, role, stateIds });
      // The first task seen for a family stands for it, even if another link names a different
      // branch of the same family.
      if (!started.has(familyId) && !manualTasks.has(familyId)) manualTasks.set(familyId, task);
    }
  }

  // Keyed by canonical id, so that each automation below finds its state whatever the case of the
  // ids.
  const checks = new Map(input.checks.map((state) => [canonical(state.automationId), state]));
  return BuildOverviewSchema.parse({
    projectId,
    projectRevision: project.revision,
    workflows: listed.map(({ id, versions, shown }): BuildWorkflow =>
      buildWorkflow(input, versions, shown, saved.includes(id)),
    ),
    automations: automations.map((automation) =>
      buildAutomation(
        withAutomationCheck(automation, checks.get(canonical(automation.id))),
        taskOf(automation.templateBranchId),
        userId,
      ),
    ),
    manualTasks: [...manualTasks.values()].slice(0, MANUAL_TASKS_MAX),
    links,
    unavailable: saved.filter((id) => !families.has(id)).length,
    savedFamilyIds: saved,
  });
}

/** The saved workflows in their order, then those that an automation of the project feeds, by title. */
function listedFamilies(
  families: ReadonlyMap<string, Family>,
  saved: readonly string[],
  started: ReadonlySet<string | undefined>,
): readonly Family[] {
  // Ids without a family give an empty list and vanish, while the saved order is kept.
  const chosen = saved.flatMap((id) => families.get(id) ?? []);
  // The comparison is by task family, so a workflow linked to one version of a task is also fed by
  // an automation that uses another version. Equal titles are ordered by family id.
  const fed = [...families.values()]
    .filter(({ id }) => !saved.includes(id))
    .filter(({ shown }) => shown.links.some(({ taskFamilyId }) => started.has(canonical(taskFamilyId))))
    .toSorted(
      (left, right) => left.shown.title.localeCompare(right.shown.title) || left.id.localeCompare(right.id),
    );
  return [...chosen, ...fed].slice(0, MAX_WORKFLOWS);
}
