import type { WorkflowBoardContext } from '../../../main/contracts/boards/responses.ts';
import type { Flow, FlowEdge, FlowNode } from './layout.ts';
import type { Step, Workflow } from './steps.ts';

/** What a node of the drawing stands for. */
export type Drawn = FlowNode &
  (
    | { readonly kind: 'entry' | 'end' }
    | { readonly kind: 'task'; readonly step: Step }
    | { readonly kind: 'move'; readonly stageName: string; readonly back: boolean }
  );

export interface DrawnFlow extends Flow {
  readonly nodes: readonly Drawn[];
}

const TASK = { width: 188, height: 58 };
const ENTRY = { width: 14, height: 14 };
const PILL_HEIGHT = 26;
const PILL_MOST = 188;

/** Wide enough for its words; longer ones are cut. */
const pill = (text: string) => ({ width: Math.min(PILL_MOST, 44 + text.length * 7.5), height: PILL_HEIGHT });

/** The tasks of an item in the stages of its board. */
export function boardFlow({ definition, taskIds }: WorkflowBoardContext, workflow: Workflow): DrawnFlow {
  const { states, nodes, edges } = definition;
  const steps = new Map(workflow.nodes.map((step) => [step.id, step]));
  const outputs = new Map(
    nodes
      .flatMap((node) => (node.kind === 'task' ? (node.outputs ?? []) : []))
      .map(({ id, name }) => [id, name]),
  );
  const place = new Map(states.map(({ id }, index) => [id, index]));
  const drawn = nodes.flatMap((node): readonly Drawn[] => {
    const { id, stateId: laneId } = node;
    switch (node.kind) {
      case 'start':
        return [];
      case 'state_start':
        return [{ id, laneId, ...ENTRY, kind: 'entry' }];
      case 'end':
        return [{ id, laneId, ...pill('End'), kind: 'end' }];
      case 'change_state': {
        const stageName = states.find((state) => state.id === node.targetStateId)?.name ?? '';
        const back = (place.get(node.targetStateId) ?? 0) < (place.get(laneId) ?? 0);
        return [{ id, laneId, ...pill(stageName), kind: 'move', stageName, back }];
      }
      case 'task': {
        const step = steps.get(taskIds[id] ?? '');
        return step ? [{ id, laneId, ...TASK, kind: 'task', step }] : [];
      }
    }
  });
  return {
    lanes: states,
    nodes: drawn,
    edges: edges.map(({ id, from, to, outputId }): FlowEdge => {
      const label = outputId === undefined ? null : (outputs.get(outputId) ?? null);
      return { id, from, to, label };
    }),
  };
}

const ONE_LANE = 'tasks';

/** The tasks of a workflow without a board, which wait for each other directly. */
export function plainFlow({ nodes, connections }: Workflow, afterFailure: string): DrawnFlow {
  return {
    lanes: [{ id: ONE_LANE }],
    nodes: nodes.map((step) => ({ id: step.id, laneId: ONE_LANE, ...TASK, kind: 'task', step })),
    edges: connections.map(({ id, fromTaskId: from, toTaskId: to, outcomeKey }) => ({
      id,
      from,
      to,
      label: outcomeKey === 'error' ? afterFailure : null,
    })),
  };
}
