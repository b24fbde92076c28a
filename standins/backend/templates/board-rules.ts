/*
 * Looks for reasons why a workflow board could not run and yields each as a sentence, without
 * changing the board. The board as a whole comes first: ids, start nodes, states, edges and the
 * tasks' nodes. Then each node goes through nodeFault and, if it is a task node that passed,
 * through taskFault, so a node is reported at most once. Both helpers return the end of a sentence
 * that boardFaults begins with the node's name.
 */
import type { WorkflowBoardDefinition as Board } from '../../../main/contracts/boards/definition.ts';
import { WORKFLOW_STATE_DECISION_LIMIT } from '../../../main/contracts/boards/elements.ts';
import type { Step } from '../library/steps.ts';
import { taskValues } from './tasks.ts';

type Node = Board['nodes'][number];

/** Why items could not run through this board, each as a sentence. `nameOf` returns an id as the agent wrote it. */
export function* boardFaults(
  board: Board,
  tasks: readonly Step[],
  nameOf: (id: string) => string,
): Generator<string> {
  const { states, nodes, edges } = board;
  const ids = [...states, ...nodes, ...edges].map(({ id }) => id);
  // States, nodes and edges share one set of ids. An id is repeated when its first place is not
  // its own place; just the first such id is reported.
  const repeated = ids.find((id, place) => ids.indexOf(id) !== place);
  if (repeated) yield `The id ${nameOf(repeated)} is used twice.`;
  if (nodes.filter(({ kind }) => kind === 'start').length !== 1) yield 'A board has exactly one start node.';
  for (const { id, name } of states) {
    const own = nodes.filter(({ stateId }) => stateId === id);
    if (own.filter(({ kind }) => kind === 'state_start').length !== 1)
      yield `The state "${name}" needs exactly one state_start node.`;
    if (
      own.filter((node) => node.kind === 'task' && node.decision !== 'none').length >
      WORKFLOW_STATE_DECISION_LIMIT
    ) {
      yield `The state "${name}" has more than ${WORKFLOW_STATE_DECISION_LIMIT} decisions.`;
    }
  }
  const byId = new Map(nodes.map((node) => [node.id, node]));
  for (const { id, from, to } of edges) {
    const [source, target] = [byId.get(from), byId.get(to)];
    if (!source || !target) yield `The edge ${nameOf(id)} names a node that the board does not have.`;
    else if (source.stateId !== target.stateId)
      yield `The edge ${nameOf(id)} leaves its state; use a change_state node.`;
  }
  for (const task of tasks) {
    // Catches a node that is missing as well as one of another kind.
    if (byId.get(task.node_id)?.kind !== 'task')
      yield `The task "${task.title}" has no task node on the board.`;
  }
  for (const node of nodes) {
    const fault =
      nodeFault(board, node) ?? (node.kind === 'task' ? taskFault(board, node, tasks) : undefined);
    if (fault) yield `The node ${nameOf(node.id)} ${fault}.`;
  }
}

function nodeFault({ states, edges }: Board, node: Node): string | undefined {
  // A change_state node also names the state it leads to, and both must exist.
  const named = node.kind === 'change_state' ? [node.stateId, node.targetStateId] : [node.stateId];
  if (!named.every((stateId) => states.some(({ id }) => id === stateId)))
    return 'names a state that the board does not have';
  const isEntry = node.kind === 'start' || node.kind === 'state_start';
  // One incoming edge is enough here. As loops are reported too, walking back from any node of a
  // faultless board ends at an entry node.
  if (!isEntry && !edges.some(({ to }) => to === node.id)) return 'is never reached';
  const next = (id: string) => edges.filter(({ from }) => from === id).map(({ to }) => to);
  const reached = new Set(next(node.id));
  if (node.kind === 'end' || node.kind === 'change_state')
    return reached.size > 0 ? 'ends its path, so no edge may leave it' : undefined;
  if (reached.size === 0) return 'leads nowhere; every path ends in a change_state or an end node';
  // A Set also visits the ids added while it is being walked, so this gathers everything
  // reachable, and it ends because an id is added once. For edges A to B and B to A, the walk from
  // A starts with B, adds A, and so finds the loop.
  for (const id of reached) for (const further of next(id)) reached.add(further);
  return reached.has(node.id) ? 'is part of a loop' : undefined;
}

function taskFault(
  { edges }: Board,
  node: Extract<Node, { kind: 'task' }>,
  tasks: readonly Step[],
): string | undefined {
  const task = tasks.find(({ node_id: id }) => id === node.id);
  if (!task) return 'has no task definition';
  // A retry limit and the decision "feedback" must come together: either one alone is a fault.
  if ((taskValues(task).retry_limit !== null) !== (node.decision === 'feedback')) {
    return 'needs the decision "feedback" exactly when its task has wake-ups';
  }
  const { decision, outputs = [] } = node;
  const used = edges.filter(({ from }) => from === node.id).map(({ outputId }) => outputId);
  if (decision === 'none')
    return outputs.length > 0 || used.some(Boolean) ? 'is no decision, so it has no outputs' : undefined;
  // Number turns the test into 1 or 0, the count of error outputs allowed.
  if (outputs.filter(({ outcome }) => outcome === 'error').length !== Number(decision === 'feedback')) {
    return 'needs one error output when it is "feedback", and none otherwise';
  }
  // Checked both ways. With outputs a and b and two edges on a, output b has no edge; an edge
  // without an outputId matches no output. Several edges may share one output.
  const fits =
    outputs.every(({ id }) => used.includes(id)) &&
    used.every((output) => outputs.some(({ id }) => id === output));
  return fits ? undefined : 'needs an edge for each output, and an outputId on each edge';
}
