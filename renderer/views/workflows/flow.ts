import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import type { WorkflowBoardContext } from '../../../main/contracts/boards/responses.ts';
import { layoutFlow, type Flow, type FlowEdge, type FlowNode } from './layout.ts';
import type { Step, Workflow } from './steps.ts';

/** What a node of the drawing stands for. A task is drawn by whoever knows about it. */
export type Drawn = FlowNode &
  (
    | { readonly kind: 'entry' | 'end' | 'task' }
    | {
        readonly kind: 'move';
        readonly stageName: string;
        /** How often a way back may be taken; null for a way on. */
        readonly limit: number | null;
      }
  );

export interface DrawnFlow extends Flow {
  readonly nodes: readonly Drawn[];
}

const TASK = { width: 188, height: 58 };
const ENTRY = { width: 14, height: 14 };
const PILL_HEIGHT = 26;
const PILL_MOST = 188;
const USUAL_LIMIT = 3;

/** Wide enough for its words; longer ones are cut. */
const pill = (text: string) => ({ width: Math.min(PILL_MOST, 48 + text.length * 7.5), height: PILL_HEIGHT });

/** The tasks of a board in its stages. */
export function boardFlow(
  { states, nodes, edges }: Pick<WorkflowBoardDefinition, 'states' | 'nodes' | 'edges'>,
  endText: string,
): DrawnFlow {
  const place = new Map(states.map(({ id }, index) => [id, index]));
  const outputs = new Map(
    nodes
      .flatMap((node) => (node.kind === 'task' ? (node.outputs ?? []) : []))
      .map(({ id, name }) => [id, name]),
  );
  return {
    lanes: states,
    nodes: nodes.flatMap((node): readonly Drawn[] => {
      const { id, stateId: laneId } = node;
      switch (node.kind) {
        case 'start':
          return [];
        case 'state_start':
          return [{ id, laneId, ...ENTRY, kind: 'entry' }];
        case 'end':
          return [{ id, laneId, ...pill(endText), kind: 'end' }];
        case 'task':
          return [{ id, laneId, ...TASK, kind: 'task' }];
        case 'change_state': {
          const stageName = states.find((state) => state.id === node.targetStateId)?.name ?? '';
          const back = (place.get(node.targetStateId) ?? 0) < (place.get(laneId) ?? 0);
          const limit = back ? (node.limit ?? USUAL_LIMIT) : null;
          const size = pill(back ? `${stageName} 3 ×` : stageName);
          return [{ id, laneId, ...size, kind: 'move', stageName, limit }];
        }
      }
    }),
    edges: edges.map(({ id, from, to, outputId }) => ({
      id,
      from,
      to,
      label: outputId === undefined ? null : (outputs.get(outputId) ?? null),
    })),
  };
}

const ONE_LANE = 'tasks';

/** Tasks that wait for each other directly. */
export function plainFlow(ids: readonly string[], edges: readonly FlowEdge[]): DrawnFlow {
  return {
    lanes: [{ id: ONE_LANE }],
    nodes: ids.map((id) => ({ id, laneId: ONE_LANE, ...TASK, kind: 'task' })),
    edges,
  };
}

/** A running workflow: its drawing, and the task that stands at each of its nodes. */
export interface RunningFlow {
  readonly flow: DrawnFlow;
  readonly steps: ReadonlyMap<string, Step>;
}

interface FlowTexts {
  readonly end: string;
  readonly afterFailure: string;
}

/** By its board where it has one. */
export function runningFlow(
  { nodes, connections }: Workflow,
  item: WorkflowBoardContext | null,
  { end, afterFailure }: FlowTexts,
): RunningFlow {
  const byId = new Map(nodes.map((step) => [step.id, step]));
  if (!item) {
    const edges = connections.map(({ id, fromTaskId: from, toTaskId: to, outcomeKey }) => ({
      id,
      from,
      to,
      label: outcomeKey === 'error' ? afterFailure : null,
    }));
    return { flow: plainFlow([...byId.keys()], edges), steps: byId };
  }
  const steps = new Map(
    Object.entries(item.taskIds).flatMap(([nodeId, taskId]) => {
      const step = byId.get(taskId);
      return step ? [[nodeId, step] as const] : [];
    }),
  );
  const flow = boardFlow(item.definition, end);
  return {
    flow: { ...flow, nodes: flow.nodes.filter(({ id, kind }) => kind !== 'task' || steps.has(id)) },
    steps,
  };
}

/** The tasks in the order in which the drawing is read: lane by lane, from top to bottom. */
export function stepsInOrder({
  flow,
  steps,
}: RunningFlow): readonly { readonly laneId: string; readonly step: Step }[] {
  const { places } = layoutFlow(flow);
  const lanes = new Map(flow.lanes.map(({ id }, index) => [id, index]));
  return flow.nodes
    .flatMap(({ id, laneId }) => {
      const step = steps.get(id);
      const { x = 0, y = 0 } = places.get(id) ?? {};
      return step ? [{ laneId, step, at: [lanes.get(laneId) ?? 0, y, x] as const }] : [];
    })
    .toSorted(({ at: [lane, y, x] }, { at }) => lane - at[0] || y - at[1] || x - at[2]);
}
