import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import type { NodeState } from '../store/collections.ts';

type Definition = WorkflowBoardDefinition;
type Edge = Definition['edges'][number];
type States = Readonly<Record<string, NodeState>>;

/** Where an item stands: its column, how far each point of the flow has come, and what was chosen on the way. */
export interface Position {
  readonly stateId: string;
  readonly states: States;
  readonly selections: Readonly<Record<string, string>>;
  readonly routeBacks: Readonly<Record<string, number>>;
}

export interface Progress extends Position {
  /** The columns that the item has gone to by itself, in order. */
  readonly entered: readonly string[];
}

const DEFAULT_ROUTE_BACKS = 3;

/** The name under which a decision task's way out is chosen; older boards name it by its connection. */
export const outputOf = (edge: Edge): string => edge.outputId ?? edge.id;

export const stageIndex = ({ states }: Definition, stateId: string): number =>
  states.findIndex(({ id }) => id === stateId);

/** An item at its end is finished as soon as nobody is at work on it any more. */
export const isAtEnd = ({ nodes }: Definition, states: States): boolean =>
  nodes.some(({ id, kind }) => kind === 'end' && states[id] === 'done');

/** Like all that follows: null when the item would be sent back more often than its board allows. */
export function launch(definition: Definition): Progress | null {
  const start = definition.nodes.find(({ kind }) => kind === 'start');
  const stateId = start?.stateId ?? definition.states[0]?.id ?? '';
  const states: States = Object.fromEntries(definition.nodes.map(({ id }) => [id, 'pending']));
  const position = { stateId, states, selections: {}, routeBacks: {} };
  const started = { ...position, states: startColumn(definition, states, stateId) };
  return proceed(definition, started, states, new Set());
}

/** Goes on after a task, by the way out that was chosen there. */
export function finish(
  definition: Definition,
  position: Position,
  taskNode: string,
  selection: string | undefined,
  running: ReadonlySet<string>,
): Progress | null {
  const selections =
    selection === undefined ? position.selections : { ...position.selections, [taskNode]: selection };
  const states: States = { ...position.states, [taskNode]: 'done' };
  return proceed(definition, { ...position, states, selections }, position.states, running);
}

/**
 * Puts the item into a column. What was still to be done in the columns before it is passed over, the columns behind it
 * are as if never reached. Work that is being done goes on.
 */
export function enter(
  definition: Definition,
  position: Position,
  stateId: string,
  running: ReadonlySet<string>,
): Progress | null {
  const target = stageIndex(definition, stateId);
  const states: Record<string, NodeState> = {};
  const selections = { ...position.selections };
  for (const { id, stateId: column, kind } of definition.nodes) {
    const before = position.states[id] ?? 'pending';
    const index = stageIndex(definition, column);
    if (kind === 'start' || running.has(id)) states[id] = kind === 'start' ? 'done' : 'ready';
    else if (index < target) {
      // Also an end that was reached there, since the item goes on now.
      const isOpen = before === 'pending' || before === 'ready' || (kind === 'end' && before === 'done');
      states[id] = isOpen ? 'skipped' : before;
    } else {
      states[id] = 'pending';
      delete selections[id];
    }
  }
  const next = { ...position, stateId, selections, states: startColumn(definition, states, stateId) };
  return proceed(definition, next, states, running);
}

function startColumn({ nodes }: Definition, states: States, stateId: string): States {
  const starts = nodes.filter(
    ({ kind, stateId: column }) => kind === 'start' || (kind === 'state_start' && column === stateId),
  );
  return { ...states, ...Object.fromEntries(starts.map(({ id }) => [id, 'done'] as const)) };
}

function proceed(
  definition: Definition,
  position: Position,
  before: States,
  running: ReadonlySet<string>,
): Progress | null {
  const states = settle(definition, position);
  const reached = definition.nodes.filter(({ id }) => states[id] === 'done' && before[id] !== 'done');
  const move = reached.find((node) => node.kind === 'change_state');
  if (isAtEnd(definition, states) || move?.kind !== 'change_state') {
    return { ...position, states, entered: [] };
  }
  const isBack = stageIndex(definition, move.targetStateId) <= stageIndex(definition, move.stateId);
  const times = (position.routeBacks[move.id] ?? 0) + 1;
  if (isBack && times > (move.limit ?? DEFAULT_ROUTE_BACKS)) return null;
  const routeBacks = isBack ? { ...position.routeBacks, [move.id]: times } : position.routeBacks;
  const next = enter(definition, { ...position, states, routeBacks }, move.targetStateId, running);
  return next && { ...next, entered: [move.targetStateId, ...next.entered] };
}

/**
 * Opens each point whose ways in are all decided, and closes those that no way leads to any more. What follows work that
 * goes on in another column waits until the item gets there.
 */
function settle({ nodes, edges }: Definition, { stateId, states, selections }: Position): States {
  const settled: Record<string, NodeState> = { ...states };
  const wayIn = (edge: Edge): 'open' | 'taken' | 'closed' => {
    const source = settled[edge.from];
    if (source === 'inactive') return 'closed';
    if (source !== 'done' && source !== 'skipped') return 'open';
    return [undefined, outputOf(edge)].includes(selections[edge.from]) ? 'taken' : 'closed';
  };
  for (let changed = true; changed;) {
    changed = false;
    for (const { id, kind, stateId: column } of nodes) {
      if (column !== stateId || settled[id] !== 'pending') continue;
      const ways = edges.filter(({ to }) => to === id).map(wayIn);
      if (ways.length === 0 || ways.includes('open')) continue;
      settled[id] = ways.includes('taken') ? (kind === 'task' ? 'ready' : 'done') : 'inactive';
      changed = true;
    }
  }
  return settled;
}
