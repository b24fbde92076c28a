/*
 * Translates a workflow template between the stored document and the parts that the editor uses.
 * In the document each task carries the connections that lead into it; in the editor all
 * connections stand in one flat list, each naming its target. Reading checks every level and
 * throws on the first fault, so a caller gets complete parts or none. Writing does no checks of
 * its own and relies on the parts being well formed. A document that was read and left alone is
 * written back with the same tasks and connections in the same order.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import {
  TASK_EXECUTIONS,
  TASK_PRIORITIES,
  type JsonObject,
} from '../../contracts/product-api/primitives/index.ts';
import {
  MAX_TEMPLATE_TASKS,
  type TemplateBranchPin,
  type WorkflowTemplateConnectionDraft,
  type WorkflowTemplateEditorView,
  type WorkflowTemplateNodeDraft,
} from '../../contracts/product-api/templates/editors.ts';
import {
  booleanValue,
  enumValue,
  jsonRecord,
  nullableString,
  requiredNumber,
  requiredString,
} from '../../local-data/records.ts';

// The backend keeps the steps of a workflow template as one document. The editor works on its parts.

const SCHEMA_VERSION = 1;
/**
 * Counts the connections of all tasks together. The list of a single task is bounded separately,
 * by boundedList.
 */
const MAX_CONNECTIONS = 400;

type WorkflowTemplateParts = Pick<WorkflowTemplateEditorView, 'settings' | 'nodes' | 'connections'>;

export function workflowTemplateEditorParts(definition: unknown): WorkflowTemplateParts {
  const document = jsonRecord(definition, 'workflow template definition');
  // The comparison is strict, so the text '1' is refused as well as any other number. It comes
  // before the other fields are read, because their shape is known for this version only.
  if (document['schema_version'] !== SCHEMA_VERSION) {
    // Has its own code, 'incompatible', so that a caller can tell an unsupported schema from
    // damaged data, which malformed reports as 'unavailable'.
    throw new ProductBoundaryError('incompatible', 'The workflow template schema is unsupported.');
  }
  const settings = jsonRecord(document['settings'], 'workflow template settings') as JsonObject;
  const connections: WorkflowTemplateConnectionDraft[] = [];
  // readTask adds to the connections list while the tasks are mapped, so the list is complete only
  // after this line and the total can be checked only then.
  const nodes = boundedList(document['tasks'], 'tasks').map((task) => readTask(task, connections));
  if (connections.length > MAX_CONNECTIONS) throw malformed('connections are');
  return { settings, nodes, connections };
}

/**
 * Returns the step and, as a side effect, appends its incoming connections to the caller's list.
 * The step itself holds no trace of them.
 */
function readTask(value: unknown, connections: WorkflowTemplateConnectionDraft[]): WorkflowTemplateNodeDraft {
  const label = 'workflow template task';
  const task = jsonRecord(value, label);
  const id = requiredString(task, 'node_id', label);
  const { x, y } = jsonRecord(task['canvas_position'], 'workflow template task position');
  // Number.isFinite converts nothing: the text '1', a missing coordinate, NaN and Infinity all
  // fail here. That is what makes the casts to number below hold.
  if (!Number.isFinite(x) || !Number.isFinite(y)) throw malformed('position is');
  for (const connection of boundedList(task['input_connections'], 'connections')) {
    connections.push(readConnection(connection, id));
  }
  const pin = jsonRecord(task['task_branch'], 'workflow template task branch');
  // The document says 'human' where the editor says 'user'. Writing turns it back, so the two
  // places must change together.
  const execution = task['execution_type'];
  return {
    id,
    title: requiredString(task, 'title', label),
    defaultOwnerId: nullableString(task, 'default_owner_id', 'workflow template default owner'),
    description: nullableString(task, 'description', label) ?? '',
    instructions: nullableString(task, 'instructions', label) ?? '',
    execution: enumValue(
      execution === 'human' ? 'user' : execution,
      TASK_EXECUTIONS,
      'workflow template execution',
    ),
    priority: enumValue(task['priority'], TASK_PRIORITIES, 'workflow template priority'),
    agentConfiguration: objectOrNull(task, 'agent_configuration', 'agent configuration'),
    guideStorageReference: objectOrNull(task, 'guide_storage_reference', 'guide storage reference'),
    taskBranch: readPin(pin),
    position: { x: x as number, y: y as number },
  };
}

/**
 * The stored connection names only its source. Its target is the task in whose list it was found,
 * so the caller passes that id in.
 */
function readConnection(value: unknown, toNodeId: string): WorkflowTemplateConnectionDraft {
  const label = 'workflow template connection';
  const connection = jsonRecord(value, label);
  return {
    id: requiredString(connection, 'id', label),
    fromNodeId: requiredString(connection, 'from_node_id', label),
    toNodeId,
    required: booleanValue(connection['required'], `${label} required`),
    outcomeKey: enumValue(connection['outcome_key'], ['completed', 'error'], `${label} outcome`),
  };
}

function readPin(pin: PlainRecord): TemplateBranchPin {
  const label = 'workflow template task branch';
  return {
    libraryBranchId: requiredString(pin, 'library_branch_id', label),
    lineageRootId: requiredString(pin, 'lineage_root_id', label),
    revision: requiredNumber(pin, 'revision', label),
    contentHash: requiredString(pin, 'content_hash', label),
  };
}

/**
 * A missing key counts as null, and is therefore written back as an explicit null. Anything else
 * must be a record.
 */
function objectOrNull(row: PlainRecord, key: string, label: string): JsonObject | null {
  const value = row[key] ?? null;
  return value === null ? null : (jsonRecord(value, label) as JsonObject);
}

/**
 * Both kinds of list share the limit of MAX_TEMPLATE_TASKS; a list of exactly that length passes.
 * The length is checked before any entry is read.
 */
function boundedList(value: unknown, what: 'tasks' | 'connections'): readonly unknown[] {
  if (Array.isArray(value) && value.length <= MAX_TEMPLATE_TASKS) return value;
  throw malformed(`${what} are`);
}

/**
 * The caller supplies subject and verb: 'position is' gives "Workflow template position is
 * malformed."
 */
function malformed(what: string): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', `Workflow template ${what} malformed.`);
}

/** A connection that leads to no step is left out. */
export function workflowTemplateDefinition({
  settings,
  nodes,
  connections,
}: WorkflowTemplateParts): JsonObject {
  // Grouping keeps the order of the flat list within each target, so every task gets its
  // connections back in the order in which they were read. A step that nothing leads to has no
  // group and receives an empty list.
  const inputs = Map.groupBy(connections, ({ toNodeId }) => toNodeId);
  return {
    schema_version: SCHEMA_VERSION,
    settings,
    tasks: nodes.map(({ id, taskBranch: pin, ...node }) => ({
      node_id: id,
      title: node.title,
      default_owner_id: node.defaultOwnerId,
      description: node.description,
      instructions: node.instructions,
      execution_type: node.execution === 'user' ? 'human' : node.execution,
      priority: node.priority,
      agent_configuration: node.agentConfiguration,
      guide_storage_reference: node.guideStorageReference,
      task_branch: pin && {
        library_branch_id: pin.libraryBranchId,
        lineage_root_id: pin.lineageRootId,
        revision: pin.revision,
        content_hash: pin.contentHash,
      },
      input_connections: (inputs.get(id) ?? []).map((connection) => ({
        id: connection.id,
        from_node_id: connection.fromNodeId,
        outcome_key: connection.outcomeKey,
        required: connection.required,
      })),
      canvas_position: { x: node.position.x, y: node.position.y },
    })),
  };
}
