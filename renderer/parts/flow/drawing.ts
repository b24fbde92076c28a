import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import type { Flow, FlowEdge, FlowNode, Position } from './layout.ts';

/** What a node of the drawing stands for. A task is drawn by whoever knows about it. */
export type Drawn = FlowNode &
  (
    | { readonly kind: 'entry' | 'end' }
    | {
        readonly kind: 'task';
        /** The names of its ways out; a task that decides nothing has one without a name. */
        readonly ways: readonly string[];
      }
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
const ONE_WAY = [''];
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
        case 'task': {
          const named = node.decision === 'none' ? [] : (node.outputs ?? []).map(({ name }) => name);
          return [{ id, laneId, ...TASK, kind: 'task', ways: named.length > 0 ? named : ONE_WAY }];
        }
        case 'change_state': {
          const stageName = states.find((state) => state.id === node.targetStateId)?.name ?? '';
          const back = (place.get(node.targetStateId) ?? 0) < (place.get(laneId) ?? 0);
          const limit = back ? (node.limit ?? USUAL_LIMIT) : null;
          const size = pill(back ? `${stageName} 3 ×` : stageName);
          return [{ id, laneId, ...size, kind: 'move', stageName, limit }];
        }
      }
    }),
    edges: joined(
      edges.map(({ id, from, to, outputId }) => ({
        id,
        from,
        to,
        label: outputId === undefined ? null : (outputs.get(outputId) ?? null),
      })),
    ),
  };
}

/** Ways that lead to the same point are one line with all their names. */
function joined(edges: readonly FlowEdge[]): readonly FlowEdge[] {
  const groups = Map.groupBy(edges, ({ from, to }) => `${from} ${to}`);
  return [...groups.values()].flatMap(([first, ...others]) => {
    const labels = [first, ...others].flatMap((edge) => edge?.label ?? []);
    return first ? { ...first, label: labels.length === 0 ? null : labels.join(', ') } : [];
  });
}

const ONE_LANE = 'tasks';

/** Tasks that wait for each other directly. */
export function plainFlow(
  ids: readonly string[],
  edges: readonly FlowEdge[],
  positions: readonly Position[] = [],
): DrawnFlow {
  return {
    lanes: [{ id: ONE_LANE }],
    nodes: ids.map((id, index) => {
      const position = positions[index];
      return { id, laneId: ONE_LANE, ...TASK, kind: 'task', ways: ONE_WAY, ...(position && { position }) };
    }),
    edges,
  };
}
