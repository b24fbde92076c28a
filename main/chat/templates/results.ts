// The backend's answer as the agent reads it.
import { WorkflowBoardDefinitionSchema } from '../../contracts/boards/definition.ts';
import { RETIRED_TEMPLATE_FOLDER_FIELDS } from '../../contracts/templates/folder-setting.ts';
import {
  TemplateResultSchema,
  TemplateWorkflowGraphSnapshotSchema,
  type TemplateIssue,
  type TemplateResult,
  type TemplateWorkflowGraphSnapshot,
} from '../../contracts/templates/results.ts';
import type { TemplateToolName } from '../../contracts/templates/tools.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';

const MAX_WARNINGS = 10;
const BATCH_ORDER_HINT =
  'Operations in one call apply in order: write this before value as it is after the earlier operations in this call (for example, include a state added earlier when you reorder states).';
/**
 * Matches from the second operation on: index 0 fails and 1 or 10 passes, since the first
 * operation has none before it.
 */
const LATER_OPERATION = /\/(?:board|task)_operations\/[1-9]\d*(?:\/|$)/;

/** The new warnings always fit; the oldest are kept beside them. */
export function withWarnings(result: TemplateResult, added: readonly string[]): TemplateResult {
  if (!result.ok || added.length === 0) return result;
  return {
    ...result,
    warnings: [...(result.warnings ?? []).slice(0, MAX_WARNINGS - added.length), ...added],
  };
}

/** Tells how the tasks of a workflow without a board hang together, since their order says nothing. */
export function summarizeTemplateGraph(result: TemplateResult): TemplateResult {
  if (!result.ok || !isPlainRecord(result.data)) return result;
  // A workflow with a valid board is returned as it is, without a summary.
  if (WorkflowBoardDefinitionSchema.safeParse(result.data['workflow_board']).success) return result;
  // Data of another shape has no snapshot, so results that aren't workflow graphs pass through
  // unchanged.
  const snapshot = TemplateWorkflowGraphSnapshotSchema.safeParse(result.data).data;
  if (!snapshot) return result;
  const summary = graphSummary(snapshot);
  const summarized = { ...result, data: { ...(result.data as object), graph_summary: summary } };
  // An empty workflow has zero groups and a single task has one, so neither is warned about.
  if (summary.connected_group_count <= 1) return summarized;
  return withWarnings(summarized, [
    summary.dependency_count === 0
      ? `This workflow snapshot has ${summary.node_count} tasks and zero dependencies. Tasks are independent; node array order does not create sequencing. If sequencing was intended, add explicit dependencies in one workflow update.`
      : `This workflow snapshot has ${summary.connected_group_count} disconnected groups of tasks. Groups can proceed independently. Check that this matches the intended workflow before using it.`,
  ]);
}

/**
 * Counts groups by joining the two ends of each dependency under one root. For tasks A, B and C
 * where B depends on A, B gets the parent A; the roots are A, A and C, which makes two groups with
 * C isolated.
 */
function graphSummary({ nodes }: TemplateWorkflowGraphSnapshot) {
  const links = nodes.flatMap((node) =>
    node.dependencies.map(({ from_node_id }) => [node.node_id, from_node_id] as const),
  );
  const parents = new Map<string, string>();
  const root = (id: string): string => {
    const parent = parents.get(id);
    return parent === undefined ? id : root(parent);
  };
  // The check for equal roots keeps a root from becoming its own ancestor, which would make `root`
  // recurse without end on circular or repeated dependencies.
  for (const [from, to] of links) if (root(from) !== root(to)) parents.set(root(from), root(to));
  const ids = nodes.map(({ node_id }) => node_id);
  const linked = new Set(links.flat());
  return {
    node_count: ids.length,
    dependency_count: links.length,
    connected_group_count: new Set(ids.map(root)).size,
    isolated_node_ids: ids.filter((id) => !linked.has(id)),
  };
}

export function mentionsRetryLimit(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  // The key counts whatever its value, even null, and at any depth, as `Object.values` also walks
  // arrays. The value must not contain itself, or the search would not end.
  return Object.hasOwn(value, 'retry_limit') || Object.values(value).some(mentionsRetryLimit);
}

/** A UUID under that key is no limit: it is the id of something that the agent gave the ref "retry_limit". */
export function redactRetryLimits(result: TemplateResult): TemplateResult {
  // Returning undefined makes `JSON.stringify` leave the key out, at any depth. The result is a
  // copy, so the original keeps its limits.
  const keep = (key: string, value: unknown) =>
    key === 'retry_limit' && !isUuidShaped(value) ? undefined : value;
  return JSON.parse(JSON.stringify(result, keep)) as TemplateResult;
}

export function agentTemplateResult(
  tool: TemplateToolName,
  result: TemplateResult,
  { batchOrderHint }: { readonly batchOrderHint: boolean },
): TemplateResult {
  if (result.ok) return TemplateResultSchema.parse({ ...result, data: withoutFolderFields(result.data) });
  const issues = result.error.issues.map((issue) => {
    // The path is translated first, because `LATER_OPERATION` looks for the agent's
    // "task_operations" and would miss the backend's "/operations/1".
    const path = cutWhole(agentPath(tool, issue.path), 500);
    const isLaterConflict = batchOrderHint && issue.code.includes('conflict') && LATER_OPERATION.test(path);
    const hint = isLaterConflict ? cutWhole(`${issue.hint} ${BATCH_ORDER_HINT}`, 1000) : issue.hint;
    // The translated path and hint come last so that they replace those of the issue.
    return { ...issue, ...comparedValues(issue), path, hint };
  });
  return TemplateResultSchema.parse({ ...result, error: { ...result.error, issues } });
}

function agentPath(tool: TemplateToolName, path: string): string {
  // The lookahead accepts only a whole segment: "/before/id" becomes "/source_version/id", while
  // "/before_id" stays.
  if (tool === 'ostrel_templates_fork') return path.replace(/^\/before(?=\/|$)/, '/source_version');
  // Outside a validation the optional group is empty, so "/operations/2" becomes
  // "/task_operations/2".
  return path.replace(/^(\/proposal\/arguments)?\/operations(?=\/|$)/, '$1/task_operations');
}

function comparedValues(issue: TemplateIssue) {
  // Absent keys stay absent, so a missing value isn't shown as one that was compared; a null is
  // kept.
  const present = (['before', 'current', 'after'] as const).filter((key) => key in issue);
  return Object.fromEntries(present.map((key) => [key, withoutFolderFields(issue[key])]));
}

function withoutFolderFields(value: unknown): unknown {
  if (!isPlainRecord(value)) return value;
  // Works on a shallow copy so that the backend's result isn't changed. It descends only into
  // `node`, `settings` and `nodes`; fields of the same name elsewhere remain.
  const kept = { ...value };
  for (const field of RETIRED_TEMPLATE_FOLDER_FIELDS) delete kept[field];
  for (const key of ['node', 'settings']) if (key in kept) kept[key] = withoutFolderFields(kept[key]);
  if (Array.isArray(kept['nodes'])) kept['nodes'] = kept['nodes'].map(withoutFolderFields);
  return kept;
}
