import { boardOf, changeBoard, findTask, insertTask } from './board.ts';
import type { Step, WorkflowTemplate } from './content.ts';
import { possibleEarlierSteps, waitFor } from './steps.ts';

/** One change to which tasks a template has, where they stand or how they are connected. */
export interface Change {
  readonly before: WorkflowTemplate;
  readonly after: WorkflowTemplate;
}

/** Takes a change back and keeps what was written since. Where the lines have changed again, only removed tasks return. */
export function undoChange(current: WorkflowTemplate, { before, after }: Change): WorkflowTemplate {
  const has = ({ nodes }: WorkflowTemplate, id: string) => nodes.some((node) => node.id === id);
  const removed = before.nodes.filter(({ id }) => !has(after, id) && !has(current, id));
  const isLatest = current.settings === after.settings && current.connections === after.connections;
  if (!isLatest && removed.length === 0) return current;
  let { nodes } = current;
  for (const step of removed) nodes = nodes.toSpliced(before.nodes.indexOf(step), 0, step);
  if (!isLatest)
    return removed.reduce((template, step) => reconnect(template, before, step), { ...current, nodes });
  const positions = new Map(before.nodes.map(({ id, position }) => [id, position]));
  return {
    ...current,
    settings: before.settings,
    connections: before.connections.filter((one) =>
      [one.fromNodeId, one.toNodeId].every((id) => has({ ...current, nodes }, id)),
    ),
    nodes: nodes.map((node) => ({ ...node, position: positions.get(node.id) ?? node.position })),
  };
}

/** Beside those of its old neighbours that are still there. */
function reconnect(template: WorkflowTemplate, before: WorkflowTemplate, { id }: Step): WorkflowTemplate {
  const old = boardOf(before);
  if (boardOf(template)) {
    const afterId = old?.edges.find(({ to }) => to === id)?.from ?? null;
    return changeBoard(template, (board) => {
      const stage =
        board.states.find((one) => old && one.id === findTask(old, id)?.stateId) ?? board.states[0];
      return insertTask(board, id, { afterId, stageId: stage?.id ?? '' });
    });
  }
  const ids = template.nodes.map((node) => node.id);
  let connected = template;
  for (const { fromNodeId: from, toNodeId: to } of before.connections) {
    if ((from !== id && to !== id) || !ids.includes(to)) continue;
    if (possibleEarlierSteps(ids, connected.connections, to).includes(from))
      connected = waitFor(connected, to, from);
  }
  return connected;
}
