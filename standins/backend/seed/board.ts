/*
 * Fills the store with sample workflow boards and the items that move over them. makeBoard turns a
 * list of stages into a graph of states, nodes and edges with random ids. addBoardTemplate stores
 * that graph as a Library template with its task templates, and returns it. addBoardItem needs
 * that return value, since its tasks, field values and node states refer to the same ids, so the
 * template has to be added before its items.
 */
import { randomUUID } from 'node:crypto';
import { sha256 } from '../../../main/support/digest.ts';
import { rewriteCard } from '../boards/progress.ts';
import { readyToStart } from '../runs/starts.ts';
import type { ExecutionType, NodeState, TaskStatus } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';
import { addWorkflowTemplate } from './workflow-template.ts';

interface Stage {
  readonly name: string;
  readonly icon: string;
  readonly color: string;
  /**
   * A stage without a task is a final one: its state is marked final and its exit is an end node.
   */
  readonly task?: {
    readonly title: string;
    readonly instructions: string;
    readonly execution: ExecutionType;
  };
}

export interface SeededBoard {
  readonly title: string;
  readonly description: string;
  readonly entity: { readonly name: string; readonly icon: string };
  readonly fields: readonly { readonly name: string; readonly type: 'text' | 'number' }[];
  readonly stages: readonly Stage[];
  /** The title of a task template in the Library that creates the board's items. */
  readonly fedBy?: string;
}

/** One task in each stage, and the way to the next. */
function makeBoard(seeded: SeededBoard) {
  const states = seeded.stages.map(({ name, icon, color, task }) => ({
    id: randomUUID(),
    name,
    final: task === undefined,
    icon,
    color,
  }));
  const fields = seeded.fields.map(({ name, type }) => ({
    id: randomUUID(),
    name,
    type,
    required: true,
    visible: true,
  }));
  // Three nodes for a stage with a task, two for a final one. A change_state exit leads to the
  // next stage in the list; in a last stage that has a task it points back to its own state.
  const stages = states.map(({ id: stateId, final }, index) => ({
    entry: { id: randomUUID(), kind: 'state_start', stateId },
    task: final ? null : { id: randomUUID(), kind: 'task', stateId, decision: 'none', background: false },
    exit: final
      ? { id: randomUUID(), kind: 'end', stateId }
      : { id: randomUUID(), kind: 'change_state', stateId, targetStateId: states[index + 1]?.id ?? stateId },
  }));
  const start = { id: randomUUID(), kind: 'start', stateId: states[0]?.id ?? '' };
  const edge = (from: string, to: string) => ({ id: randomUUID(), from, to });
  // Edges join nodes within a stage, and the step to the next stage lies in the exit's
  // targetStateId. Two stages with tasks and a final one give 1 + 3 + 3 + 2 = 9 nodes and 1 + 2 +
  // 2 + 1 = 6 edges.
  return {
    fields,
    stages,
    definition: {
      version: 2,
      entity: { ...seeded.entity, fields },
      states,
      nodes: [start, ...stages.flatMap(({ entry, task, exit }) => [entry, ...(task ? [task] : []), exit])],
      edges: [
        edge(start.id, stages[0]?.entry.id ?? ''),
        ...stages.flatMap(({ entry, task, exit }) =>
          task ? [edge(entry.id, task.id), edge(task.id, exit.id)] : [edge(entry.id, exit.id)],
        ),
      ],
    },
  };
}

interface Place {
  readonly organizationId: string;
  readonly projectId: string;
  readonly ownerId: string;
}

interface BoardPlace extends Place {
  readonly memberIds: readonly string[];
}

/** Puts the workflow template into the Library, with a task template for each of its steps, and opens its board. */
export function addBoardTemplate(
  store: RowStore,
  { organizationId, ownerId, memberIds }: BoardPlace,
  seeded: SeededBoard,
) {
  const board = makeBoard(seeded);
  const branchId = randomUUID();
  const shared = { organization_id: organizationId, owner_organization_id: organizationId };
  // Board stages and seeded stages have the same order, so the index pairs a node with its text.
  // Final stages yield an empty list and drop out.
  const tasks = board.stages.flatMap(({ task: node }, index) => {
    const task = seeded.stages[index]?.task;
    if (!node || !task) return [];
    // This id is the branch and also the root of its lineage. The task template gets an id of its
    // own and points here through library_branch_id.
    const id = randomUUID();
    const content = {
      title: task.title,
      instructions: task.instructions,
      execution_type: task.execution,
      priority: 'medium' as const,
    };
    // Covers the four content fields in this key order, so reordering them changes the hash. The
    // branch, the template and the pin below carry the same value and have to agree.
    const hash = sha256(JSON.stringify(content));
    store.save('library_branches', {
      ...shared,
      id,
      component_type: 'task_template',
      branch_kind: 'workflow_scoped',
      lineage_root_id: id,
      container_branch_id: branchId,
      container_node_id: node.id,
      content_hash: hash,
    });
    store.save('task_templates', {
      ...content,
      id: randomUUID(),
      organization_id: organizationId,
      library_branch_id: id,
      owner_id: ownerId,
      content_hash: hash,
    });
    const pin = { library_branch_id: id, lineage_root_id: id, revision: 1, content_hash: hash };
    // Steps stand in a row from left to right: the third stage lies at x = 640.
    const position = { canvas_position: { x: index * 320, y: 0 } };
    return [{ node_id: node.id, ...content, ...position, input_connections: [], task_branch: pin }];
  });
  // The feeding task template has to be in the store already. If none is named or found, this is
  // undefined and the settings get no template_links.
  const feederId =
    seeded.fedBy && store.list('task_templates', { title: seeded.fedBy })[0]?.library_branch_id;
  const link = feederId && { taskFamilyId: feederId, taskBranchId: feederId, role: 'create', stateIds: [] };
  const settings = { workflow_board: board.definition, ...(link && { template_links: [link] }) };
  const definition = { schema_version: 1, settings, tasks };
  const { title, description } = seeded;
  const contentHash = addWorkflowTemplate(store, {
    branchId,
    organizationId,
    ownerId,
    title,
    description,
    definition,
  });
  store.save('workflow_boards', {
    branch_id: branchId,
    organization_id: organizationId,
    members: Object.fromEntries(memberIds.map((id) => [id, id === ownerId ? 'manager' : 'editor'])),
  });
  return { ...board, seeded, branchId, contentHash };
}

export interface BoardItem {
  readonly name: string;
  /** In the order of the board's fields. */
  readonly values: readonly (string | number)[];
  /** The stage it stands in, and how its task there is doing. */
  readonly stage: number;
  readonly status: TaskStatus;
  readonly owners: readonly string[];
}

/** An item on its way over the board: earlier tasks are done, later ones wait. */
export function addBoardItem(
  store: RowStore,
  template: ReturnType<typeof addBoardTemplate>,
  place: BoardPlace & { readonly dueOn: string | null },
  item: BoardItem,
): void {
  // Writes the workflow, its members, a task for each stage that has one, the board instance and
  // the card. For an item in stage 1 of three, the task of stage 0 is completed, that of stage 1
  // has the item's status, and one in stage 2 is blocked.
  const { organizationId, projectId, ownerId } = place;
  const workflowId = randomUUID();
  const scope = { organization_id: organizationId, workflow_id: workflowId };
  // Values are matched to fields by position, so their order has to be that of the seeded fields.
  const data = Object.fromEntries(template.fields.map(({ id }, index) => [id, item.values[index]]));
  const source = {
    source_library_branch_id: template.branchId,
    source_lineage_root_id: template.branchId,
    source_revision: 1,
    source_content_hash: template.contentHash,
  };
  // The description is read back from the stored template, and is empty when there is none for
  // this branch.
  store.save('workflows', {
    ...source,
    id: workflowId,
    organization_id: organizationId,
    project_id: projectId,
    title: item.name,
    description:
      store.list('workflow_templates', { library_branch_id: template.branchId }).at(0)?.description ?? '',
    settings: { workflow_board: template.definition },
  });
  for (const userId of place.memberIds) {
    store.save('workflow_members', {
      ...scope,
      user_id: userId,
      role: userId === ownerId ? 'manager' : 'editor',
    });
  }
  // makeBoard puts the start node first, and an item on the board has passed it.
  const states: Record<string, NodeState> = { [template.definition.nodes[0]?.id ?? '']: 'done' };
  template.stages.forEach(({ entry, task: node, exit }, index) => {
    const passed = index < item.stage;
    const here = index === item.stage;
    // Entering a stage completes its entry node, while the exit stays pending until the item has
    // moved on. An item in a final stage therefore still has a pending end node.
    states[entry.id] = passed || here ? 'done' : 'pending';
    states[exit.id] = passed ? 'done' : 'pending';
    const task = template.seeded.stages[index]?.task;
    if (!node || !task) return;
    // The node of the current stage is 'ready' whatever the item's status says; that status goes
    // to the task row alone.
    states[node.id] = passed ? 'done' : here ? 'ready' : 'pending';
    // A current task that is 'not_started' also gets its due time from readyToStart below: now for
    // an agent with instructions, null for a human. Blocked tasks get none.
    const status = passed ? 'completed' : here ? item.status : 'blocked';
    // Work under review needs a result to look at. Its hash is taken from the same sentence, so
    // the two texts have to be changed together.
    const reviewed = status === 'needs_review';
    // Owners take turns by stage: with two of them, stages 0, 1 and 2 go to the first, the second
    // and the first. With an empty list the index is NaN, nothing is found and the board's owner
    // steps in.
    store.save('tasks', {
      ...scope,
      id: randomUUID(),
      project_id: projectId,
      workflow_node_id: node.id,
      title: `${task.title}: ${item.name}`,
      instructions: task.instructions,
      execution_type: task.execution,
      status,
      ...(status === 'not_started' && readyToStart(store, { execution_type: task.execution, ...task })),
      outcome_key: status === 'completed' ? 'completed' : null,
      owner_id: item.owners[index % item.owners.length] ?? ownerId,
      reviewer_id: task.execution === 'agent_review' ? ownerId : null,
      created_by: ownerId,
      due_on: here ? place.dueOn : null,
      ...(reviewed && {
        result_text: 'All three certificates are valid. The organic one runs out in four months.',
        output_hash: sha256('All three certificates are valid. The organic one runs out in four months.'),
      }),
    });
  });
  // The current and the initial data start out the same, as the item's fields have not been edited
  // yet.
  store.save('workflow_board_instances', {
    ...scope,
    branch_id: template.branchId,
    state_id: template.definition.states[item.stage]?.id ?? '',
    definition: template.definition,
    entity_data: data,
    initial_entity: data,
    node_states: states,
  });
  store.save('workflow_cards', {
    workflow_id: workflowId,
    organization_id: organizationId,
    owner_ids: [ownerId],
  });
  // Comes last, when the workflow, its tasks, the board instance and the card row are all stored.
  rewriteCard(store, workflowId);
}
