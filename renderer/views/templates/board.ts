/*
 * Reads and edits the board that a template keeps in its settings: points joined by edges, each
 * point belonging to a stage. An edit takes a board and returns another one without touching the
 * first, and changeBoard carries it into the template. Edges join points of one stage; to cross
 * into another, a change_state point names the target stage, and the work goes on at the
 * state_start there. The edges that leave a deciding task carry the outputId of the way they
 * belong to, so edits must keep edges and outputs in step.
 */
import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import { isPlainRecord } from '../../../main/contracts/values/records.ts';
import type { WorkflowTemplate } from './content.ts';

export type Board = WorkflowBoardDefinition;
export type Stage = Board['states'][number];
type FlowNode = Board['nodes'][number];
type Edge = Board['edges'][number];
type TaskNode = Extract<FlowNode, { readonly kind: 'task' }>;

/**
 * addStage and addWay do not look at these two limits; a caller has to compare before it adds.
 */
export const MAX_STAGES = 30;
export const MAX_WAYS = 5;

/** Where the work goes on. */
export type Target = { readonly kind: 'task' | 'stage'; readonly id: string } | { readonly kind: 'end' };

/** One way out of a task. Only a task that decides has ways with names. */
export interface Way {
  /**
   * The id of an output when the task decides, otherwise that of the edge, or '' when nothing
   * leaves the task. leadTo takes all three.
   */
  readonly id: string;
  readonly name: string | null;
  /**
   * Null when no edge leaves on this way, or when the edge leads to something other than a task, a
   * move or an end.
   */
  readonly target: Target | null;
}

/** The stages of a template; null for one whose tasks only wait for each other. */
export function boardOf({ settings }: Pick<WorkflowTemplate, 'settings'>): Board | null {
  const board = settings['workflow_board'];
  // Only the outer shape is tested. The cast takes the entries of the three lists as they are.
  const isBoard =
    isPlainRecord(board) && ['states', 'nodes', 'edges'].every((key) => Array.isArray(board[key]));
  return isBoard && isPlainRecord(board['entity']) ? (board as unknown as Board) : null;
}

export function changeBoard(template: WorkflowTemplate, change: (board: Board) => Board): WorkflowTemplate {
  const board = boardOf(template);
  const next = board && change(board);
  // A change that returns the board it was given counts as no change, and the template keeps its
  // identity, so callers can compare with ===.
  if (!next || next === board) return template;
  return {
    ...template,
    settings: { ...template.settings, workflow_board: next as never },
  };
}

/**
 * Each call makes a new id, so a Way that was named after an edge no longer fits once that edge is
 * replaced. The key outputId is left out when there is no named way.
 */
export const edge = (from: string, to: string, outputId?: string): Edge => ({
  id: crypto.randomUUID(),
  from,
  to,
  ...(outputId !== undefined && { outputId }),
});

export const findTask = ({ nodes }: Board, id: string): TaskNode | undefined =>
  nodes.find((node): node is TaskNode => node.id === id && node.kind === 'task');

const isDecision = (node: FlowNode): boolean => node.kind === 'task' && node.decision !== 'none';

const entryOf = ({ nodes }: Board, stageId: string): FlowNode | undefined =>
  nodes.find(({ kind, stateId }) => kind === 'state_start' && stateId === stageId);

/** Puts a task behind another one, or at the end of a stage. Behind a decision it stands on the given way out. */
export function insertTask(
  board: Board,
  id: string,
  {
    afterId,
    stageId,
    wayId,
  }: { readonly afterId: string | null; readonly stageId: string; readonly wayId?: string | undefined },
): Board {
  const after = afterId === null ? undefined : findTask(board, afterId);
  // The stage of the task in front wins over stageId, which counts only when afterId is null or
  // names no task.
  const stateId = after?.stateId ?? stageId;
  const source = after ?? lastOf(board, stateId);
  const node: TaskNode = { id, kind: 'task', stateId, decision: 'none', background: false };
  const nodes = [...board.nodes, node];
  // A stage without an entry has nothing to stand behind, so the task is added without any edge.
  if (!source) return { ...board, nodes };
  const leaving = board.edges.filter(({ from }) => from === source.id);
  // Without a wayId the first edge that leaves is taken.
  const onWay =
    wayId === undefined ? leaving.slice(0, 1) : leaving.filter(({ outputId }) => outputId === wayId);
  // A plain task hands all its edges to the new one, a decision only those of one way. With Yes to
  // A and No to B, a task X put on No gives No to X and X to B, while Yes still leads to A.
  const moved = isDecision(source) ? onWay : leaving;
  const edges = board.edges.filter((entry) => !moved.includes(entry));
  return {
    ...board,
    nodes,
    edges: [
      ...edges,
      edge(source.id, id, wayId ?? moved[0]?.outputId),
      ...[...new Set(moved.map(({ to }) => to))].map((to) => edge(id, to)),
    ],
  };
}

/** The last of the tasks that follow each other from the start of a stage, up to a decision. */
export function lastOf(board: Board, stageId: string): FlowNode | undefined {
  let last = entryOf(board, stageId);
  const seen = new Set<string>();
  // Behind a decision there is no single next task, so the walk stops on it. The set of seen ids
  // ends it on a circle. An empty stage gives its entry, and a stage without an entry gives
  // undefined.
  while (last && !isDecision(last) && !seen.has(last.id)) {
    const { id } = last;
    seen.add(id);
    const next = board.edges.find(({ from, to }) => from === id && findTask(board, to));
    const task = next && findTask(board, next.to);
    if (!task) break;
    last = task;
  }
  return last;
}

export function removeTaskNode(board: Board, id: string): Board {
  // Taking out the task may leave a move or an end that no edge leads to; bypassTask keeps it and
  // tidy drops it.
  return tidy(bypassTask(board, id));
}

/** What led to the task leads on to what came after it. */
export function bypassTask(board: Board, id: string): Board {
  const arriving = board.edges.filter(({ to }) => to === id);
  const leaving = board.edges.filter(({ from }) => from === id);
  const task = findTask(board, id);
  // Of a decision only the first edge goes on; what its other ways led to is no longer reached
  // from here.
  const targets = [
    ...new Set((task && isDecision(task) ? leaving.slice(0, 1) : leaving).map(({ to }) => to)),
  ];
  const others = board.edges.filter(({ from, to }) => from !== id && to !== id);
  // Each arriving edge is joined to each target and keeps its outputId, so a decision in front
  // keeps its named ways. A bridge that would repeat an edge with the same two ends and the same
  // way is not drawn.
  const bridges = arriving.flatMap(({ from, outputId }) =>
    targets
      .filter(
        (to) =>
          !others.some((entry) => entry.from === from && entry.to === to && entry.outputId === outputId),
      )
      .map((to) => edge(from, to, outputId)),
  );
  const nodes = board.nodes.filter((node) => node.id !== id);
  return { ...board, nodes, edges: [...others, ...bridges] };
}

/** A move or an end that nothing leads to any more goes too. */
export function tidy(board: Board): Board {
  // Tasks and entries stay even when nothing leads to them. When nothing has to go, the same board
  // comes back.
  const reached = new Set(board.edges.map(({ to }) => to));
  const isLeft = ({ id, kind }: FlowNode) => (kind === 'change_state' || kind === 'end') && !reached.has(id);
  return board.nodes.some(isLeft) ? { ...board, nodes: board.nodes.filter((node) => !isLeft(node)) } : board;
}

/** The ways out of a task in their order. */
export function waysOf(board: Board, taskId: string): readonly Way[] {
  const task = findTask(board, taskId);
  const leaving = board.edges.filter(({ from }) => from === taskId);
  const target = (entry: Edge | undefined) => (entry ? targetOf(board, entry.to) : null);
  // The order is that of the outputs, not of the edges, and an output without an edge still
  // appears, with a null target.
  if (task && task.decision !== 'none' && task.outputs?.length) {
    return task.outputs.map(({ id, name }) => ({
      id,
      name,
      target: target(leaving.find(({ outputId }) => outputId === id)),
    }));
  }
  // A task that leads nowhere still shows one way that can be led somewhere. No edge has the id
  // '', so leadTo then adds an edge and replaces none.
  if (leaving.length === 0) return [{ id: '', name: null, target: null }];
  return leaving.map((entry) => ({ id: entry.id, name: null, target: target(entry) }));
}

export function targetOf({ nodes }: Board, id: string): Target | null {
  const node = nodes.find((candidate) => candidate.id === id);
  if (node?.kind === 'task') return { kind: 'task', id };
  // The id given is that of the stage the move leads to, not that of the point on the board.
  if (node?.kind === 'change_state') return { kind: 'stage', id: node.targetStateId };
  return node?.kind === 'end' ? { kind: 'end' } : null;
}

/** The tasks of its stage to which a task may lead without the work going round in circles. */
export function possibleNextTasks(board: Board, taskId: string): readonly string[] {
  const stageId = findTask(board, taskId)?.stateId;
  // Collects the task and everything that leads to it, however far back; the set grows while it is
  // looped over. For a row A, B, C and the task B, it holds B, A and the points before A, so only
  // C is left to choose.
  const before = new Set([taskId]);
  for (const id of before) for (const entry of board.edges) if (entry.to === id) before.add(entry.from);
  return board.nodes.flatMap(({ id, kind, stateId }) =>
    kind === 'task' && stateId === stageId && !before.has(id) ? [id] : [],
  );
}

export function leadTo(board: Board, taskId: string, wayId: string, target: Target): Board {
  const task = findTask(board, taskId);
  if (!task) return board;
  const isNamed = task.decision !== 'none' && task.outputs?.some(({ id }) => id === wayId);
  // The exit may be a new point that nothing leads to yet, so tidy has to wait until the new edge
  // is in. It then removes the point that the old edge led to, if no other edge needs it. A circle
  // is not refused here; possibleNextTasks gives the tasks that make none.
  const exit = exitTo(board, task.stateId, target);
  const edges = exit.board.edges.filter(
    ({ id, from, outputId }) => from !== taskId || (isNamed ? outputId !== wayId : id !== wayId),
  );
  const next = { ...exit.board, edges: [...edges, edge(taskId, exit.nodeId, isNamed ? wayId : undefined)] };
  return tidy(next);
}

/** The point of a stage that leads to the target; there is one for each. */
export function exitTo(
  board: Board,
  stateId: string,
  target: Target,
): { readonly board: Board; readonly nodeId: string } {
  // A task is its own point, so the board stays as it is. The edge drawn to it should stay inside
  // the stage.
  if (target.kind === 'task') return { board, nodeId: target.id };
  const known = board.nodes.find(
    (node) =>
      node.stateId === stateId &&
      (target.kind === 'end'
        ? node.kind === 'end'
        : node.kind === 'change_state' && node.targetStateId === target.id),
  );
  // Sharing the known point keeps one move for each target stage and one end in the stage, however
  // many ways lead there.
  if (known) return { board, nodeId: known.id };
  const id = crypto.randomUUID();
  const node: FlowNode =
    target.kind === 'end'
      ? { id, kind: 'end', stateId }
      : { id, kind: 'change_state', stateId, targetStateId: target.id };
  // Nothing leads to the new point yet: the caller has to draw an edge to it before tidy runs.
  return { board: { ...board, nodes: [...board.nodes, node] }, nodeId: id };
}

/** The first further way turns a task into one that decides. */
export function addWay(board: Board, taskId: string, names: readonly [string, string]): Board {
  const task = findTask(board, taskId);
  if (!task) return board;
  const output = (name: string) => ({ id: crypto.randomUUID(), name, outcome: 'completed' as const });
  const leaving = board.edges.filter(({ from }) => from === taskId);
  // The new way starts out with the target of the first edge, so it leads somewhere at once. If
  // nothing leaves the task, the new way has no target either.
  const usual = leaving[0]?.to;
  // The first name is used only when the task has no outputs yet; later calls add just names[1]. A
  // task that leads to X gets Complete and Missing, both to X, when called with these two names.
  const outputs = task.decision === 'none' || !task.outputs?.length ? [output(names[0])] : task.outputs;
  const added = output(names[1]);
  const [first] = outputs;
  const decides: TaskNode = {
    ...task,
    decision: task.decision === 'none' ? 'switch' : task.decision,
    outputs: [...outputs, added],
  };
  // Edges without an outputId go to the first way; otherwise waysOf would show that way without a
  // target.
  return {
    ...board,
    nodes: board.nodes.map((node) => (node.id === taskId ? decides : node)),
    edges: [
      ...board.edges.map((entry) =>
        entry.from === taskId && entry.outputId === undefined && first
          ? { ...entry, outputId: first.id }
          : entry,
      ),
      ...(usual === undefined ? [] : [edge(taskId, usual, added.id)]),
    ],
  };
}

export function renameWay(board: Board, taskId: string, wayId: string, name: string): Board {
  return changeTask(board, taskId, (task) => ({
    ...task,
    outputs: (task.outputs ?? []).map((output) => (output.id === wayId ? { ...output, name } : output)),
  }));
}

/** With one way left there is nothing to decide. */
export function removeWay(board: Board, taskId: string, wayId: string): Board {
  const task = findTask(board, taskId);
  const outputs = (task?.outputs ?? []).filter(({ id }) => id !== wayId);
  const edges = board.edges.filter(({ from, outputId }) => from !== taskId || outputId !== wayId);
  // A feedback task goes on deciding even with one way or none, so it keeps its outputs.
  if (outputs.length > 1 || task?.decision === 'feedback') {
    return tidy({ ...changeTask(board, taskId, (node) => ({ ...node, outputs })), edges });
  }
  // Built from the named fields and not by a spread, so that no outputs stay behind on a task that
  // does not decide.
  const plain = changeTask(board, taskId, ({ id, kind, stateId, background }) => ({
    id,
    kind,
    stateId,
    background,
    decision: 'none',
  }));
  // The edge that is left is made anew without its outputId, since the way it named is gone. Its
  // id changes too.
  return tidy({
    ...plain,
    edges: edges.map((entry) => (entry.from === taskId ? edge(entry.from, entry.to) : entry)),
  });
}

function changeTask(board: Board, id: string, change: (task: TaskNode) => TaskNode): Board {
  return {
    ...board,
    nodes: board.nodes.map((node) => (node.id === id && node.kind === 'task' ? change(node) : node)),
  };
}

/** A new stage stands before those for finished items, and the work comes through it. */
export function addStage(board: Board, name: string): { readonly board: Board; readonly stageId: string } {
  const { states } = board;
  const firstFinal = states.findIndex(({ final }) => final);
  // Without a final stage, or when the very first one is final, the new stage goes to the end.
  // With New and Done it gets place 1, between the two.
  const place = firstFinal < 1 ? states.length : firstFinal;
  const [before, after] = [states[place - 1], states[place]];
  const stageId = crypto.randomUUID();
  const entryId = crypto.randomUUID();
  const stage: Stage = { id: stageId, name, final: false };
  // Only moves from the stage just before to the one just after are turned to the new stage. A
  // move that comes from another stage or skips ahead keeps its target.
  const redirected = board.nodes.map((node) =>
    node.kind === 'change_state' && node.stateId === before?.id && node.targetStateId === after?.id
      ? { ...node, targetStateId: stageId }
      : node,
  );
  const added: Board = {
    ...board,
    states: states.toSpliced(place, 0, stage),
    nodes: [...redirected, { id: entryId, kind: 'state_start', stateId: stageId }],
  };
  // The new stage has no tasks yet, so its entry leads straight on to the next stage, or to an end
  // if there is none.
  const exit = exitTo(added, stageId, after ? { kind: 'stage', id: after.id } : { kind: 'end' });
  return { stageId, board: { ...exit.board, edges: [...exit.board.edges, edge(entryId, exit.nodeId)] } };
}

export function changeStage(board: Board, stageId: string, change: Partial<Omit<Stage, 'id'>>): Board {
  return {
    ...board,
    states: board.states.map((stage) => (stage.id === stageId ? { ...stage, ...change } : stage)),
  };
}

/**
 * Changes the order of the stages only; the moves between them keep their targets. An unknown
 * stage or a step past either edge gives back the same board.
 */
export function moveStage(board: Board, stageId: string, by: -1 | 1): Board {
  const from = board.states.findIndex(({ id }) => id === stageId);
  const stage = board.states[from];
  const to = from + by;
  if (!stage || to < 0 || to >= board.states.length) return board;
  return { ...board, states: board.states.toSpliced(from, 1).toSpliced(to, 0, stage) };
}

/** Its tasks go with a stage. What led into it leads to the stage that took its place. */
export function removeStage(board: Board, stageId: string): Board {
  const place = board.states.findIndex(({ id }) => id === stageId);
  const states = board.states.toSpliced(place, 1);
  // An unknown stage, with place -1, and the last one left both give back the board unchanged.
  if (place < 0 || states.length === 0) return board;
  // The list is already shorter, so the same place now holds the stage that followed. Only when
  // the removed stage stood last does the one before it take over.
  const heir = states[place] ?? states[place - 1];
  const gone = new Set(board.nodes.filter(({ stateId }) => stateId === stageId).map(({ id }) => id));
  const hadStart = board.nodes.some(({ kind, stateId }) => kind === 'start' && stateId === stageId);
  const nodes = board.nodes
    .filter(({ id }) => !gone.has(id))
    .map((node): FlowNode => {
      if (node.kind !== 'change_state' || node.targetStateId !== stageId || !heir) return node;
      const { id, stateId } = node;
      // A stage that would lead to itself ends instead.
      return heir.id === stateId ? { id, kind: 'end', stateId } : { ...node, targetStateId: heir.id };
    });
  const left = {
    ...board,
    states,
    nodes,
    edges: board.edges.filter(({ from, to }) => !gone.has(from) && !gone.has(to)),
  };
  const first = states[0];
  // The new start needs an entry to lead to. Without one, or when the start stood in a stage that
  // stays, no start is added.
  const entry = first && entryOf(left, first.id);
  if (!hadStart || !first || !entry) return left;
  const id = crypto.randomUUID();
  return {
    ...left,
    nodes: [{ id, kind: 'start', stateId: first.id }, ...left.nodes],
    edges: [edge(id, entry.id), ...left.edges],
  };
}
