/*
 * Reads a workflow's flow in two independent ways: one gives a node a translated label, the other
 * searches backwards for the tasks that lead to it.
 */
import type { WorkflowBoardDefinition, WorkflowFlowNode } from '../../main/contracts/boards/definition.ts';
import type { PlainTextKey, Translate } from '../i18n/texts.ts';

type PlainNode = Exclude<WorkflowFlowNode['kind'], 'task' | 'change_state'>;

/**
 * The key type covers the remaining kinds, so a new kind of node does not compile until it has a
 * label here.
 */
const BASE_LABELS: Readonly<Record<PlainNode, PlainTextKey>> = {
  start: 'workflowFlow.start',
  state_start: 'workflowFlow.stateStart',
  end: 'workflowFlow.end',
};

/** Names a node of a workflow's flow where a list or a menu stands for the drawing. */
export function workflowNodeLabel(
  node: WorkflowFlowNode,
  { states }: Pick<WorkflowBoardDefinition, 'states'>,
  taskNames: ReadonlyMap<string, string>,
  t: Translate,
): string {
  const stateName = (stateId: string) => states.find(({ id }) => id === stateId)?.name;
  if (node.kind === 'task') return taskNames.get(node.id)?.trim() || t('workflowFlow.untitledTask');
  if (node.kind === 'change_state') {
    const target = stateName(node.targetStateId);
    return target ? t('workflowFlow.moveTo', { state: target }) : t('workflowFlow.move');
  }
  const label = t(BASE_LABELS[node.kind]);
  const state = stateName(node.stateId);
  return state && states.length > 1 ? t('workflowFlow.nodeInState', { node: label, state }) : label;
}

/** The task nodes that an item can have come from, also out of other stages. */
export function taskNodesBefore(
  { nodes, edges }: Pick<WorkflowBoardDefinition, 'nodes' | 'edges'>,
  nodeId: string,
): ReadonlySet<string> {
  // The search passes through other nodes but stops at a task, so it finds the nearest task on
  // each path, not earlier ones.
  const tasks = new Set<string>();
  const passed = new Set<string>();
  const open = [nodeId];
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    // Flows may loop; without this check the search would not end.
    if (passed.has(id)) continue;
    passed.add(id);
    const node = nodes.find((other) => other.id === id);
    // No edge leads from a change_state node into the state it targets, so entries into a state's
    // start are looked up by target.
    const moves =
      node?.kind === 'state_start'
        ? nodes.filter((other) => other.kind === 'change_state' && other.targetStateId === node.stateId)
        : [];
    for (const before of [
      ...edges.filter(({ to }) => to === id).map(({ from }) => from),
      ...moves.map((move) => move.id),
    ]) {
      // The starting node is itself added if a loop leads back to it and it is a task.
      if (nodes.some((other) => other.id === before && other.kind === 'task')) tasks.add(before);
      else open.push(before);
    }
  }
  return tasks;
}
