import type { LineEnd } from '../../parts/flow/editing.ts';
import {
  bypassTask,
  edge,
  exitTo,
  findTask,
  lastOf,
  leadTo,
  possibleNextTasks,
  targetOf,
  tidy,
  waysOf,
  type Board,
  type Target,
} from './board.ts';

/** The way between two points of a stage. */
interface Line {
  readonly from: string;
  readonly to: string;
}

/** Takes a task out of its place and puts it on a line. A decision keeps those of its other ways that still make sense. */
export function moveTask(board: Board, id: string, { from, to }: Line): Board {
  const task = findTask(board, id);
  const stateId = board.nodes.find((node) => node.id === from)?.stateId;
  if (!task || stateId === undefined || from === id || to === id) return board;
  const [first, ...others] = task.decision === 'none' ? [] : board.edges.filter((one) => one.from === id);
  const without = bypassTask(board, id);
  const isLine = (one: Line) => one.from === from && one.to === to;
  let moved: Board = {
    ...without,
    nodes: board.nodes.map((node) => (node === task ? { ...task, stateId } : node)),
    edges: [
      ...without.edges.map((one) => (isLine(one) ? { ...one, to: id } : one)),
      edge(id, to, first?.outputId),
    ],
  };
  for (const way of others) {
    const target = targetOf(board, way.to);
    const exit =
      target && canLeadTo(moved, id, target) ? exitTo(moved, stateId, target) : { board: moved, nodeId: to };
    moved = { ...exit.board, edges: [...exit.board.edges, edge(id, exit.nodeId, way.outputId)] };
  }
  return tidy(moved);
}

/** Up and down past the next task; left and right to the end of the next stage. */
export function shiftTask(board: Board, id: string, key: string): Board {
  const arriving = (to: string | undefined) => board.edges.find((one) => one.to === to);
  const leaving = (from: string | undefined) => board.edges.find((one) => one.from === from);
  const task = (nodeId: string | undefined) => findTask(board, nodeId ?? '')?.id;
  const endOfStage = (by: number) => {
    const stage = board.states[board.states.findIndex((one) => one.id === findTask(board, id)?.stateId) + by];
    return stage && leaving(lastOf(board, stage.id)?.id);
  };
  const line = {
    ArrowUp: arriving(task(arriving(id)?.from)),
    ArrowDown: leaving(task(leaving(id)?.to)),
    ArrowLeft: endOfStage(-1),
    ArrowRight: endOfStage(1),
  }[key];
  return line ? moveTask(board, id, line) : board;
}

/** What a line from a task would lead to. Whatever lies in another stage stands for that stage. */
export function targetAt(board: Board, id: string, end: LineEnd): Target | null {
  const stageId = 'laneId' in end ? end.laneId : board.nodes.find((node) => node.id === end.nodeId)?.stateId;
  if (stageId === undefined) return null;
  if (stageId !== findTask(board, id)?.stateId) return { kind: 'stage', id: stageId };
  const target = 'nodeId' in end ? targetOf(board, end.nodeId) : null;
  return target && canLeadTo(board, id, target) ? target : null;
}

export function connectWay(board: Board, id: string, index: number, end: LineEnd): Board {
  const target = targetAt(board, id, end);
  const ways = waysOf(board, id);
  const way = ways[index];
  if (!target || !way) return board;
  // The lines of a task that decides nothing are one way out together.
  const known = way.name === null ? ways : [way];
  const isKnown = known.some((one) => JSON.stringify(one.target) === JSON.stringify(target));
  return isKnown ? board : leadTo(board, id, way.id, target);
}

function canLeadTo(board: Board, id: string, target: Target): boolean {
  if (target.kind === 'task') return possibleNextTasks(board, id).includes(target.id);
  return target.kind === 'end' || target.id !== findTask(board, id)?.stateId;
}
