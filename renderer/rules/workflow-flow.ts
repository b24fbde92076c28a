import type { WorkflowBoardDefinition, WorkflowFlowNode } from '../../main/contracts/boards/definition.ts';
import type { PlainTextKey, Translate } from '../i18n/texts.ts';

type PlainNode = Exclude<WorkflowFlowNode['kind'], 'task' | 'change_state'>;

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
