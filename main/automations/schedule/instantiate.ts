// The rows that a run creates, worked out as the cloud will, so that the member sees them while it is out of reach.
import { templateDueDate, templateLaunchAt } from '../../contracts/automations/dates.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';
import type { Occurrence } from '../../local-data/automations.ts';
import { automationInstanceId, stableId } from '../../support/occurrence-ids.ts';

/**
 * `nominalAt` is the time the schedule names and settles the ids and the due date; `createdAt` is
 * when the run is made and settles the stamps and the launch time.
 */
interface Run {
  readonly definition: TaskRecurrence;
  readonly organizationId: string;
  readonly nominalAt: string;
  readonly createdAt: string;
}

type Row = readonly [collection: string, payload: PlainRecord];

/**
 * Laid over the template's fields, so that a new task starts without any result or review they may
 * hold.
 */
const NO_RESULT = {
  result_text: null,
  output_hash: null,
  outcome_key: null,
  review_score: null,
  review_comment: null,
  reviewed_by: null,
  reviewed_at: null,
  reviewed_output_hash: null,
  execution_error: null,
};

export function instantiateAutomation(run: Run): Occurrence {
  const { definition, organizationId, nominalAt, createdAt } = run;
  // Runs that are due have been filtered for a snapshot already; this guards other callers.
  if (!definition.templateSnapshot) throw new Error('Automation template unavailable');
  const { branch, content } = definition.templateSnapshot;
  // Derived from the automation and the nominal time alone, because the outbox refuses an
  // admission whose id differs from this one.
  const instanceId = automationInstanceId(definition.id, nominalAt);
  const family = branch['lineage_root_id'];
  const lineage = typeof family === 'string' ? { source_lineage_root_id: family } : {};
  // A single task takes the instance id as its own and belongs to no workflow. In a workflow, that
  // id goes to the workflow row and the tasks get ids derived from it.
  const rows: readonly Row[] =
    definition.templateKind === 'task_template'
      ? [['tasks', { ...taskRow(run, content, instanceId, null, []), ...lineage }]]
      : workflowRows(run, instanceId, branch, content);
  const stamps = {
    organization_id: organizationId,
    revision: 1,
    created_at: createdAt,
    updated_at: createdAt,
  };
  // The stamps are spread last, so they replace a revision or date that came with the template.
  const records = rows.map(([collection, payload]) => ({
    organizationId,
    collection,
    id: String(payload['id']),
    revision: 1,
    updatedAt: createdAt,
    payload: { ...payload, ...stamps } as JsonValue,
    optimistic: null,
  }));
  return { definition, nominalAt, createdAt, instanceId, synced: false, records };
}

function workflowRows(run: Run, id: string, branch: PlainRecord, content: PlainRecord): readonly Row[] {
  const { ownerId } = run.definition;
  const graph = fieldsOf(content['definition']);
  // Used for the nodes and for the inputs that point at them, so both ends of a connection get the
  // same id.
  const taskId = (node: unknown) => stableId(`${id}:${String(node)}`);
  const tasks = records(graph['tasks']).map((node) => {
    const inputs = records(node['input_connections']).map((input) => ({
      ...input,
      from_task_id: taskId(input['from_node_id']),
    }));
    return taskRow(run, node, taskId(node['node_id']), id, inputs);
  });
  // One role for each person, and the strongest stays. Someone who reviews the first task and owns
  // the second goes from viewer to editor; in the reverse order they stay editor. The automation's
  // owner remains manager throughout.
  const roles = new Map([[ownerId, 'manager']]);
  for (const { owner_id: owner, reviewer_id: reviewer } of tasks) {
    if (owner !== ownerId) roles.set(owner, 'editor');
    if (reviewer !== null && !roles.has(reviewer)) roles.set(reviewer, 'viewer');
  }
  const workflow = {
    ...projectOf(run),
    id,
    title: content['title'],
    description: content['description'] ?? '',
    settings: graph['settings'],
    graph_revision: 1,
    archived_at: null,
    created_by: ownerId,
    source_library_branch_id: branch['id'],
    source_lineage_root_id: branch['lineage_root_id'],
    source_revision: branch['revision'],
    source_content_hash: branch['content_hash'],
  };
  return [
    ['workflows', workflow],
    ...tasks.map((task): Row => ['tasks', task]),
    ...[...roles].map(([user, role]): Row => [
      'workflow_members',
      { id: `${id}:${user}`, workflow_id: id, user_id: user, role },
    ]),
  ];
}

function taskRow(
  run: Run,
  source: PlainRecord,
  id: string,
  workflowId: string | null,
  inputs: readonly PlainRecord[],
) {
  const { definition, nominalAt, createdAt } = run;
  // Null falls through to the next candidate, but a value of another type is taken and then
  // refused below.
  const owner = source['default_owner_id'] ?? source['owner_id'] ?? definition.ownerId;
  if (typeof owner !== 'string') throw new Error('Invalid automation task owner');
  const configuration = fieldsOf(source['agent_configuration']);
  const isBlocked = inputs.some((input) => input['required']);
  // A task without an execution type counts as an agent's.
  const isAgent = source['execution_type'] !== 'human';
  const isReviewed = source['execution_type'] === 'agent_review';
  const isAlone = workflowId === null;
  const reviewer = typeof source['reviewer_id'] === 'string' ? source['reviewer_id'] : owner;
  const launchAt = isAgent ? templateLaunchAt(Date.parse(createdAt), configuration) : null;
  // Later spreads and fields win over the template's. A lone agent task without a launch time gets
  // `createdAt` in both launch fields. Within a workflow `scheduled_for` is null, and
  // `intended_launch_at` holds only a configured time, or null while a required input blocks the
  // task.
  return {
    ...source,
    ...projectOf(run),
    ...NO_RESULT,
    id,
    workflow_id: workflowId,
    owner_id: owner,
    reviewer_id: isReviewed ? reviewer : null,
    status: isBlocked ? 'blocked' : 'not_started',
    input_connections: inputs,
    canvas_position: source['canvas_position'] ?? { x: 0, y: 0 },
    scheduled_for: isAgent && isAlone ? (launchAt ?? createdAt) : null,
    intended_launch_at: isAgent && !isBlocked ? (launchAt ?? (isAlone ? null : createdAt)) : null,
    due_on: templateDueDate(configuration, Date.parse(nominalAt), definition.timeZone),
    feedback_required: isReviewed && configuration['feedback_required'] === true,
  };
}

/**
 * An undefined project leaves the key out, whereas null is written as null.
 */
function projectOf({ definition: { projectId } }: Run) {
  return projectId === undefined ? {} : { project_id: projectId };
}

/**
 * A missing list throws as well, so a node without `input_connections` fails the whole run. That
 * happens before anything is stored, so no partial workflow is left behind.
 */
function records(value: unknown): readonly PlainRecord[] {
  if (!Array.isArray(value)) throw new TypeError('Invalid automation workflow graph');
  return value.map(fieldsOf);
}
