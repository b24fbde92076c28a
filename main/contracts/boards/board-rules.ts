// Without schemas, so that the page can follow the same rules.
import type { WorkflowBoardDefinition, WorkflowOutput, WorkflowState } from './definition.ts';
import type { WorkflowStageColor, WorkflowStageIcon } from './elements.ts';
import type { WorkflowBoardContext } from './responses.ts';

export interface StageLook {
  readonly icon: WorkflowStageIcon;
  readonly color: WorkflowStageColor;
}

/** The stages of a board; where its flow is not known, no stage counts as deciding. */
type Stages = Pick<WorkflowBoardDefinition, 'states'> & Partial<Pick<WorkflowBoardDefinition, 'nodes'>>;

/** The look of a stage that sets none of its own. */
export function defaultStageLook({ states, nodes = [] }: Stages, stateId: string): StageLook {
  if (states[0]?.id === stateId) return { icon: 'circle-dashed', color: 'neutral' };
  if (states.some(({ id, final }) => id === stateId && final)) return { icon: 'badge-check', color: 'green' };
  const decides = nodes.some(
    (node) => node.kind === 'task' && node.stateId === stateId && node.decision !== 'none',
  );
  return decides ? { icon: 'split', color: 'blue' } : { icon: 'circle-progress', color: 'neutral' };
}

export function stageLook({ id, icon, color }: WorkflowState, stages: Stages): StageLook {
  const usual = defaultStageLook(stages, id);
  return { icon: icon ?? usual.icon, color: color ?? usual.color };
}

const PLAIN_NAMES = { finish: 'Finish', path: (number: number) => `Outcome ${number}` };

/**
 * The ways out of a decision task, each with an id by which finishing the task can name it. Older boards saved no
 * outputs: there every edge that leaves the task is one, named by where it leads.
 */
export function workflowOutputPorts(
  definition: WorkflowBoardDefinition,
  taskNodeId: string,
  names: typeof PLAIN_NAMES = PLAIN_NAMES,
): WorkflowOutput[] {
  const task = definition.nodes.find(({ id }) => id === taskNodeId);
  if (task?.kind !== 'task' || task.decision === 'none') return [];
  if (task.outputs !== undefined && task.outputs.length > 0) return task.outputs;
  const stateNames = new Map(definition.states.map(({ id, name }) => [id, name]));
  const ports = new Map<string, WorkflowOutput>();
  for (const edge of definition.edges) {
    if (edge.from !== taskNodeId) continue;
    const target = definition.nodes.find(({ id }) => id === edge.to);
    const stateName = target?.kind === 'change_state' ? stateNames.get(target.targetStateId) : undefined;
    const name = stateName ?? (target?.kind === 'end' ? names.finish : names.path(ports.size + 1));
    const id = edge.outputId ?? edge.id;
    if (!ports.has(id)) ports.set(id, { id, name, outcome: 'completed' });
  }
  return [...ports.values()];
}

export interface RunOn {
  /** Where the item comes to rest. */
  readonly stateId: string;
  readonly finishes: boolean;
}

/** How far an item goes by itself once it enters a stage: through those without tasks, and on to the end. */
export function runOn(
  { nodes, edges }: Pick<WorkflowBoardDefinition, 'nodes' | 'edges'>,
  stateId: string,
): RunOn {
  const passed = new Set<string>();
  let current = stateId;
  while (!passed.has(current)) {
    passed.add(current);
    const entry = nodes.find((node) => node.kind === 'state_start' && node.stateId === current)?.id;
    // A point with further ways in waits for the tasks on them.
    const next = nodes.filter(({ id }) => {
      const arriving = edges.filter(({ to }) => to === id);
      return arriving.length > 0 && arriving.every(({ from }) => from === entry);
    });
    if (next.some(({ kind }) => kind === 'end')) return { stateId: current, finishes: true };
    const move = next.find((node) => node.kind === 'change_state');
    if (!move) break;
    current = move.targetStateId;
  }
  return { stateId: current, finishes: false };
}

/**
 * Whether an item is finished for good with one of its tasks. `outputId` is the way out that a decision takes. While
 * somebody is at work on another task, the item waits for that.
 */
export function finishesItem(
  { definition, nodeStates, stateId }: Pick<WorkflowBoardContext, 'definition' | 'nodeStates' | 'stateId'>,
  taskNodeId: string,
  outputId?: string,
): boolean {
  const { nodes, edges } = definition;
  const others = nodes.filter(({ id }) => id !== taskNodeId);
  if (others.some(({ id, kind }) => kind === 'task' && nodeStates[id] === 'ready')) return false;
  if (others.some(({ id, kind }) => kind === 'end' && nodeStates[id] === 'done')) return true;
  const waits = (id: string) => others.some((other) => other.id === id) && nodeStates[id] === 'pending';
  const next = others.filter((node) => {
    if (node.stateId !== stateId || nodeStates[node.id] !== 'pending') return false;
    const arriving = edges.filter(({ to }) => to === node.id);
    // A decision closes its other ways.
    return outputId === undefined
      ? arriving.some(({ from }) => from === taskNodeId) && !arriving.some(({ from }) => waits(from))
      : arriving.some((edge) => edge.from === taskNodeId && (edge.outputId ?? edge.id) === outputId);
  });
  const move = next.find((node) => node.kind === 'change_state');
  return (
    next.some(({ kind }) => kind === 'end') || (!!move && runOn(definition, move.targetStateId).finishes)
  );
}
