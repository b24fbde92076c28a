/*
 * Defines the form of a workflow template and keeps each of its steps as a task template inside
 * it. A step's content stands in the definition and in its own template; `settleSteps` brings the
 * second in line with the first and writes a pin to the resulting version back into the
 * definition. A new workflow therefore needs a fixed order: the branch first, as its steps need a
 * container, then the steps, then the content with their pins. Copying goes the same way, so a
 * copy shares no steps with its source.
 */
import { z } from 'zod';
import { DATABASE_EXECUTION_TYPES, TASK_PRIORITIES } from '../../../main/contracts/work-items/records.ts';
import { uuid, type Context } from '../procedures/procedure.ts';
import { refuse } from '../http/errors.ts';
import type { RowStore } from '../store/rows.ts';
import {
  type Branch,
  type Origin,
  addBranch,
  addContent,
  addItem,
  contentHash,
  contentOf,
  saveTemplate,
  setArchived,
  stepContents,
  stepsOf,
} from './branches.ts';

const jsonObject = z.record(z.string(), z.json());
const pin = z.object({
  library_branch_id: uuid,
  lineage_root_id: uuid,
  revision: z.int(),
  content_hash: z.string(),
});

/**
 * Strict objects refuse unknown keys, whereas `pin` is a plain object and drops them.
 */
const step = z.strictObject({
  node_id: z.string().min(1).max(128),
  title: z.string().trim().min(1).max(240),
  default_owner_id: uuid.nullish(),
  description: z.string().max(32_768).nullish(),
  instructions: z.string().max(131_072).nullish(),
  execution_type: z.enum(DATABASE_EXECUTION_TYPES),
  priority: z.enum(TASK_PRIORITIES),
  agent_configuration: jsonObject.nullish(),
  guide_storage_reference: jsonObject.nullish(),
  task_branch: pin.nullable(),
  input_connections: z
    .array(
      z.strictObject({
        id: z.string().min(1).max(128),
        from_node_id: z.string(),
        outcome_key: z.enum(['completed', 'error']),
        required: z.boolean(),
      }),
    )
    .max(200),
  canvas_position: z.strictObject({ x: z.number(), y: z.number() }),
});
export type Step = z.output<typeof step>;

export const workflowDefinition = z.strictObject({
  schema_version: z.literal(1),
  settings: jsonObject,
  tasks: z.array(step).max(200),
});
export type WorkflowDefinition = z.output<typeof workflowDefinition>;

export function assertGraph({ tasks }: WorkflowDefinition): void {
  // A set drops repeated ids, so nodes a, b, a give a size of 2 against 3 tasks and are refused. A
  // connection must come from another step of the same definition.
  const ids = new Set(tasks.map(({ node_id: id }) => id));
  const leadsNowhere = tasks.some((task) =>
    task.input_connections.some(({ from_node_id: from }) => from === task.node_id || !ids.has(from)),
  );
  if (ids.size < tasks.length || leadsNowhere) {
    throw refuse.argument('The steps of this template do not fit together.');
  }
}

/**
 * Fields left out become null, so that an absent description and a stored null compare as equal in
 * `settleSteps`.
 */
const contentOfStep = (task: Step) => ({
  title: task.title,
  description: task.description ?? null,
  instructions: task.instructions ?? null,
  execution_type: task.execution_type,
  priority: task.priority,
  agent_configuration: task.agent_configuration ?? null,
  guide_storage_reference: task.guide_storage_reference ?? null,
});

/** Gives each step its own task template inside the workflow template, and pins it to that one's version. */
export function settleSteps(
  store: RowStore,
  container: Pick<Branch, 'id' | 'organization_id'>,
  ownerId: string,
  definition: WorkflowDefinition,
): WorkflowDefinition {
  // The node id links a step to its template across saves. A step whose node id changes counts as
  // new, and its former template is left for `removeOtherSteps`.
  const known = new Map(stepsOf(store, container.id).map((branch) => [branch.container_node_id, branch]));
  const contents = stepContents(store, container.id);
  const tasks = definition.tasks.map((task) => {
    const content = contentOfStep(task);
    const branch = known.get(task.node_id);
    const template = branch && contents.get(branch.id);
    if (!template) {
      // In a copied workflow the incoming pin still names the source's step, which becomes the
      // parent of the new one. A step without a pin, or with one from another organization, starts
      // without a parent.
      const parent = task.task_branch && store.find('library_branches', task.task_branch.library_branch_id);
      const isFork = parent?.organization_id === container.organization_id;
      const added = addItem(store, 'task_template', content, {
        organizationId: container.organization_id,
        ownerId,
        kind: 'workflow_scoped',
        container: { branchId: container.id, nodeId: task.node_id },
        ...(isFork && { parent }),
      });
      return { ...task, task_branch: pinOf(added) };
    }
    // Compared as JSON text, because the configuration fields are objects and `===` would tell
    // apart equal ones. An unchanged step is not saved, so its pin stays the same.
    const isSame = Object.entries(content).every(
      ([key, value]) => JSON.stringify(value) === JSON.stringify(template[key as keyof typeof template]),
    );
    if (!isSame) saveTemplate(store, 'task_template', template, content);
    // Read again because `branch` was loaded before the save, and a pin made from it could name
    // the earlier version.
    return { ...task, task_branch: pinOf(store.find('library_branches', branch.id) ?? branch) };
  });
  return { ...definition, tasks };
}

/** What the member took out of a template goes with its step. */
export function removeOtherSteps(context: Context, containerId: string, { tasks }: WorkflowDefinition): void {
  const kept = new Set(tasks.map(({ node_id: id }) => id));
  for (const branch of stepsOf(context.store, containerId)) {
    // Steps are archived here, not deleted.
    if (!kept.has(branch.container_node_id ?? '')) setArchived(context, branch, true);
  }
}

/** A new workflow template with its steps; `hash` is that of what it copies. */
export function addWorkflowTemplate(
  store: RowStore,
  content: {
    readonly title: string;
    readonly description: string | null;
    readonly definition: WorkflowDefinition;
  },
  origin: Origin,
  hash: string = contentHash(content),
): Branch {
  // The hash is fixed before the steps exist, so it stands for the content as handed in, without
  // the new pins. A copy passes the source's hash and thus counts as identical to it.
  const branch = addBranch(store, 'workflow_template', hash, origin);
  const definition = settleSteps(store, branch, origin.ownerId, content.definition);
  addContent(store, branch, { ...content, definition }, origin.ownerId);
  return branch;
}

/** Another item of the same content. */
export function copyItem(store: RowStore, source: Branch, place: Omit<Origin, 'parent'>): Branch {
  const type = source.component_type;
  const origin = { ...place, parent: source };
  // A workflow cannot be copied as it stands, since its definition pins the source's steps.
  if (type === 'workflow_template') {
    const { title, description, definition } = contentOf(store, source.id, type);
    const content = { title, description, definition: definition as WorkflowDefinition };
    return addWorkflowTemplate(store, content, origin, source.content_hash);
  }
  // Timestamps and revision belong to the source's row and are left out of the copy's content.
  const {
    created_at: _created,
    updated_at: _updated,
    revision: _revision,
    ...content
  } = contentOf(store, source.id, type);
  return addItem(store, type, content, origin, source.content_hash);
}

const pinOf = (branch: Branch) => ({
  library_branch_id: branch.id,
  lineage_root_id: branch.lineage_root_id,
  revision: branch.revision,
  content_hash: branch.content_hash,
});
