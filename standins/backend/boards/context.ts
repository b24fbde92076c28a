/*
 * Gathers the detail view of one item from its workflow, board and current tasks. A workflow or a
 * task can name the item; tasks are then indexed by their node, and nodes by their stage, to tell
 * who works in each column. It only reads.
 */
import type { WorkflowBoardRequest } from '../../../main/contracts/boards/requests.ts';
import type { Context } from '../procedures/procedure.ts';
import { findTask } from '../procedures/task-access.ts';
import { findWorkflow, leads, roleIn } from './items.ts';
import { currentTasks, definitionOf } from './progress.ts';

type Request = Extract<WorkflowBoardRequest, { action: 'context' }>;

/** All that the detail view of an item shows. Null for what stands on no board. */
export function itemContext(
  context: Context,
  organizationId: string,
  { workflowId, taskId }: Pick<Request, 'workflowId' | 'taskId'>,
) {
  const { store, caller } = context;
  // A task id takes precedence over the workflow id. A task without a workflow leads to a null
  // context.
  const id = taskId === null ? workflowId : findTask(context, taskId).workflow_id;
  const workflow = id === null ? undefined : findWorkflow(context, organizationId, id);
  const board = workflow && store.find('workflow_board_instances', workflow.id);
  if (!board) return { context: null };
  const definition = definitionOf(board);
  const role = roleIn(context, workflow);
  const tasks = currentTasks(store, workflow.id);
  // Pairs for the maps below, in which the later of two tasks with the same node would win.
  const byNode = tasks.map((task) => [task.workflow_node_id ?? '', task] as const);
  const columnOf = new Map(definition.nodes.map(({ id: node, stateId }) => [node, stateId]));
  // A completed item is no longer editable, but a manager can still manage it until it is
  // archived.
  return {
    context: {
      workflowId: workflow.id,
      branchId: board.branch_id,
      revision: board.revision,
      stateId: board.state_id,
      definition,
      data: board.entity_data,
      snapshot: board.initial_entity,
      selectedTasks: board.selected_tasks,
      nodeStates: board.node_states,
      taskIds: Object.fromEntries(byNode.map(([node, task]) => [node, task.id])),
      taskTitles: Object.fromEntries(byNode.map(([node, task]) => [node, task.title])),
      editable: workflow.archived_at === null && workflow.completed_at === null && leads(role),
      manage: workflow.archived_at === null && role === 'manager',
      currentUserId: caller.id,
      stateOwnerIds: Object.fromEntries(
        definition.states.map(({ id: stateId }) => {
          // Owners and reviewers are merged, without nulls or repeats: u2 owning two tasks, one
          // reviewed by u1, gives u1 and u2. A stage without tasks gives an empty list.
          const here = byNode.filter(([node]) => columnOf.get(node) === stateId);
          const people = here.flatMap(([, task]) => [task.owner_id, task.reviewer_id]);
          return [stateId, [...new Set(people.filter((person) => person !== null))].toSorted()];
        }),
      ),
    },
  };
}
