import type { WorkflowBoardContext } from '../../../main/contracts/boards/responses.ts';
import { boardFlow, plainFlow, type DrawnFlow } from '../../parts/flow/drawing.ts';
import { layoutFlow } from '../../parts/flow/layout.ts';
import type { Step, Workflow } from './steps.ts';

/** A running workflow: its drawing, and the task that stands at each of its nodes. */
interface RunningFlow {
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
