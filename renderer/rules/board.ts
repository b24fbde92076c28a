import type { WorkflowBoardDefinition, WorkflowOutput } from '../../main/contracts/boards/definition.ts';
import type { WorkflowStageColor, WorkflowStageIcon } from '../../main/contracts/boards/elements.ts';

export interface StageLook {
  readonly icon: WorkflowStageIcon;
  readonly color: WorkflowStageColor;
}

type Stage = WorkflowBoardDefinition['states'][number];

/** The look of a stage, also of one that sets none of its own. */
export function stageLook(
  stage: Stage,
  { states, nodes }: { readonly states: readonly Stage[]; readonly nodes?: WorkflowBoardDefinition['nodes'] },
): StageLook {
  const usual = usualLook(stage, states, nodes ?? []);
  return { icon: stage.icon ?? usual.icon, color: stage.color ?? usual.color };
}

function usualLook(
  { id, final }: Stage,
  states: readonly Stage[],
  nodes: WorkflowBoardDefinition['nodes'],
): StageLook {
  if (states[0]?.id === id) return { icon: 'circle-dashed', color: 'neutral' };
  if (final) return { icon: 'badge-check', color: 'green' };
  const decides = nodes.some(
    (node) => node.kind === 'task' && node.stateId === id && node.decision !== 'none',
  );
  return decides ? { icon: 'split', color: 'blue' } : { icon: 'circle-progress', color: 'neutral' };
}

/**
 * The ways out of a decision task. Older boards name none: there every edge that leaves the task is one, named by where
 * it leads; null stands for a way without such a name.
 */
export function waysOut(
  { nodes, edges, states }: WorkflowBoardDefinition,
  nodeId: string,
): readonly (Pick<WorkflowOutput, 'id' | 'outcome'> & { readonly name: string | null })[] {
  const task = nodes.find(({ id }) => id === nodeId);
  if (task?.kind !== 'task' || task.decision === 'none') return [];
  if (task.outputs && task.outputs.length > 0) return task.outputs;
  const ways = new Map<string, string | null>();
  for (const { id, from, to, outputId = id } of edges) {
    if (from !== nodeId || ways.has(outputId)) continue;
    const target = nodes.find((node) => node.id === to);
    const stageId = target?.kind === 'change_state' ? target.targetStateId : null;
    ways.set(outputId, states.find((state) => state.id === stageId)?.name ?? null);
  }
  return [...ways].map(([id, name]) => ({ id, name, outcome: 'completed' }));
}
