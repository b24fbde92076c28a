/**
 * Holds the achievement catalogue, the order in which keys may be unlocked, and the choice of one
 * key when an action could earn several. ACHIEVEMENT_PREREQUISITES does two jobs: its values gate
 * each unlock, and its property order becomes the ranking that selectAchievement and
 * presentationPosition read. Unlocks are not stored here, so callers pass in the keys already
 * unlocked. Targets and caps are the constants for keys that depend on a quantity.
 */
export const ACHIEVEMENT_CATALOGUE_VERSION = 2;
export const ACHIEVEMENT_RULE_VERSION = 1;

/**
 * The literal types feed AchievementKey, so a key added here breaks the build until
 * ACHIEVEMENT_PREREQUISITES has an entry for it.
 */
export const PRODUCT_ACHIEVEMENT_KEYS = [
  'first_task_complete',
  'human_in_loop',
  'workspace_ready',
  'reusable_by_design',
  'flow_architect',
  'skill_builder',
  'workflow_launched',
  'task_created',
  'task_planned',
  'task_delegated',
  'task_documented',
  'task_agent_prepared',
  'task_template_created',
  'workflow_created',
  'workflow_teammate',
  'workflow_dependency',
  'workflow_parallel',
  'workflow_join',
  'template_customized',
  'library_shared',
  'task_finisher',
  'task_champion',
  'workflow_operator',
  'template_system',
] as const;
export type ProductAchievementKey = (typeof PRODUCT_ACHIEVEMENT_KEYS)[number];

export const RUN_ACHIEVEMENT_KEYS = [
  'first_run',
  'first_tool',
  'first_permission',
  'first_file_read',
  'first_file_write',
  'first_shell_command',
  'first_web_search',
  'first_upload_used',
  'first_model_change',
  'first_connector',
  'first_skill',
  'tool_chain',
  'file_transformation',
  'research_report',
  'skill_connector_run',
  'cross_connector_run',
  'full_agent_stack',
  'runs_practitioner',
] as const;
export type RunAchievementKey = (typeof RUN_ACHIEVEMENT_KEYS)[number];
export type AchievementKey = ProductAchievementKey | RunAchievementKey;

/** Earned only by counting, never by an action that names them. */
export const COUNTER_KEYS: ReadonlySet<string> = new Set([
  'task_finisher',
  'task_champion',
  'workflow_operator',
]);

/** In presentation order, which also decides the one key that an action earns. */
export const ACHIEVEMENT_PREREQUISITES: Readonly<Record<AchievementKey, readonly AchievementKey[]>> = {
  first_task_complete: [],
  task_created: [],
  task_documented: [],
  workflow_created: [],
  first_run: [],
  first_tool: ['first_run'],
  first_permission: ['first_run'],
  first_file_read: ['first_tool'],
  first_file_write: ['first_tool'],
  first_shell_command: ['first_tool'],
  first_web_search: ['first_tool'],
  first_upload_used: ['first_run'],
  first_model_change: ['first_run'],
  workspace_ready: [],
  task_planned: ['task_created'],
  task_delegated: ['task_created'],
  reusable_by_design: [],
  workflow_teammate: ['workflow_created'],
  first_connector: ['first_tool'],
  first_skill: ['first_run'],
  tool_chain: ['first_tool'],
  task_agent_prepared: ['task_created'],
  task_template_created: ['task_created'],
  human_in_loop: [],
  flow_architect: [],
  workflow_dependency: ['flow_architect'],
  template_customized: [],
  skill_builder: [],
  workflow_launched: [],
  library_shared: [],
  file_transformation: ['first_file_read', 'first_file_write'],
  research_report: ['first_web_search', 'first_file_write'],
  task_finisher: ['first_task_complete'],
  workflow_operator: ['workflow_launched'],
  workflow_parallel: ['workflow_dependency'],
  workflow_join: ['workflow_dependency'],
  skill_connector_run: ['first_skill', 'first_connector'],
  cross_connector_run: ['first_connector'],
  runs_practitioner: ['first_run'],
  task_champion: ['task_finisher'],
  template_system: ['workflow_dependency'],
  full_agent_stack: ['file_transformation', 'skill_connector_run', 'tool_chain'],
};

/**
 * Object.keys returns such text keys in the order they were written, so moving an entry above
 * changes which achievement wins, not just how the list looks.
 */
export const ACHIEVEMENT_PRESENTATION_ORDER = Object.keys(
  ACHIEVEMENT_PREREQUISITES,
) as readonly AchievementKey[];

/**
 * tool_chain and cross_connector_run count distinct ids within one run, and mergeFacts also cuts
 * its lists to these two numbers.
 */
export const PROGRESS_TARGETS = {
  tool_chain: 3,
  cross_connector_run: 2,
  task_finisher: 10,
  task_champion: 50,
  workflow_operator: 5,
  runs_practitioner: 10,
} as const;
export type ProgressKey = keyof typeof PROGRESS_TARGETS;

/**
 * The caps 50, 5 and 10 equal the targets of task_champion, workflow_operator and
 * runs_practitioner, so check them together when a target changes.
 */
export const COUNTER_CAPS = { task_completed: 50, workflow_materialized: 5, successful_runs: 10 } as const;
export type CounterKind = keyof typeof COUNTER_CAPS;
export type ProductCounterKind = Exclude<CounterKind, 'successful_runs'>;

/**
 * The lookahead limits the length to 120, and the rest allows single separators only between
 * letters or digits: "a_b" passes, "a__b" and "_a" do not.
 */
export const ACHIEVEMENT_KEY_PATTERN = /^(?=.{1,120}$)[a-z0-9]+(?:[._-][a-z0-9]+)*$/;

/**
 * Checks the form only; a well-formed key that the catalogue lacks passes.
 */
export function assertKey(key: string): void {
  if (!ACHIEVEMENT_KEY_PATTERN.test(key))
    throw new TypeError('Achievement key must be a bounded machine key.');
}

/** Keys of a newer catalogue come last. */
export function presentationPosition(key: string): number {
  const position = ACHIEVEMENT_PRESENTATION_ORDER.indexOf(key as AchievementKey);
  // 999 lies beyond the last index of the catalogue, and unknown keys tie with each other.
  return position === -1 ? 999 : position;
}

/** One action earns one achievement at most. Prerequisites count only when they were unlocked before it. */
export function selectAchievement(
  candidates: readonly string[],
  alreadyUnlocked: ReadonlySet<string>,
): AchievementKey | undefined {
  // With first_run and first_tool as candidates and nothing unlocked, first_run wins; first_tool
  // has to wait for a later action, because its prerequisite is looked up in alreadyUnlocked and
  // not among the candidates.
  return ACHIEVEMENT_PRESENTATION_ORDER.find(
    (key) =>
      candidates.includes(key) &&
      !alreadyUnlocked.has(key) &&
      ACHIEVEMENT_PREREQUISITES[key].every((needed) => alreadyUnlocked.has(needed)),
  );
}

export function assertAcyclicAchievementPrerequisites(
  graph: Readonly<Record<string, readonly string[]>> = ACHIEVEMENT_PREREQUISITES,
): void {
  const visits = new Map<string, 'open' | 'done'>();
  const visit = (key: string): void => {
    if (visits.get(key) === 'done') return;
    // A key that was visited but is not done is still open on the current path, so reaching it
    // again closes a loop. Shared prerequisites such as first_tool are done by then and return
    // above.
    if (visits.has(key)) throw new Error('Achievement prerequisites contain a cycle.');
    const prerequisites = graph[key];
    if (!prerequisites) throw new Error('Achievement prerequisite does not exist.');
    visits.set(key, 'open');
    prerequisites.forEach(visit);
    visits.set(key, 'done');
  };
  Object.keys(graph).forEach(visit);
}
