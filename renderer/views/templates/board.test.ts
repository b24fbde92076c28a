/*
 * Runs the edits of a board on a small supplier board and checks that work can still flow through
 * the result. Many tests pass the edited template to expectSound, which parses the board, walks it
 * from its start and compares its tasks with the template's steps; after that they look at the
 * ways out of single tasks. The boards built at the top are shared between tests, so an edit that
 * changed its input in place would spoil the tests after it.
 */
import { expect, test } from 'vitest';
import { WorkflowBoardDefinitionSchema } from '../../../main/contracts/boards/definition.ts';
import { uuid } from '../../../main/support/testing/uuid.ts';
import {
  addStage,
  addWay,
  boardOf,
  changeBoard,
  lastOf,
  leadTo,
  possibleNextTasks,
  removeWay,
  waysOf,
  type Board,
} from './board.ts';
import type { WorkflowTemplate } from './content.ts';
import { connectWay, moveTask, shiftTask } from './rearrange.ts';
import { addStep, changeStep, removeStageWithSteps, removeStep, waitFor } from './steps.ts';
import { undoChange } from './undo.ts';

const [NEW, DONE, START, ENTRY, CHECK, MOVE, LAST, END] = [1, 2, 3, 4, 5, 6, 7, 8].map(uuid) as [
  string,
  string,
  string,
  string,
  string,
  string,
  string,
  string,
];
const edge = (from: string, to: string) => ({ id: crypto.randomUUID(), from, to });

/**
 * The work goes START, ENTRY, CHECK, MOVE, then LAST and END. No edge joins MOVE to LAST: a change
 * of stage is found through targetStateId, and the edges themselves stay inside one stage.
 */
const BOARD: Board = {
  version: 2,
  entity: {
    name: 'Supplier',
    icon: 'box',
    fields: [{ id: uuid(9), name: 'Origin', type: 'text', required: true, visible: true }],
  },
  states: [
    { id: NEW, name: 'New', final: false },
    { id: DONE, name: 'Done', final: true },
  ],
  nodes: [
    { id: START, kind: 'start', stateId: NEW },
    { id: ENTRY, kind: 'state_start', stateId: NEW },
    { id: CHECK, kind: 'task', stateId: NEW, decision: 'none', background: false },
    { id: MOVE, kind: 'change_state', stateId: NEW, targetStateId: DONE },
    { id: LAST, kind: 'state_start', stateId: DONE },
    { id: END, kind: 'end', stateId: DONE },
  ],
  edges: [edge(START, ENTRY), edge(ENTRY, CHECK), edge(CHECK, MOVE), edge(LAST, END)],
};
const EMPTY = { settings: {}, nodes: [], connections: [] } as unknown as WorkflowTemplate;
/**
 * CHECK already is a task of BOARD, so its step is added while EMPTY still has no board. The two
 * lists of tasks then agree, as expectSound demands.
 */
const TEMPLATE = changeBoard(
  { ...addStep(EMPTY, CHECK, { afterId: null }), settings: { workflow_board: BOARD as never } },
  (board) => ({ ...board }),
);

/** Every point can be reached from the start, and every way ends: otherwise an item would stand still. */
function expectSound(template: WorkflowTemplate): Board {
  const board = WorkflowBoardDefinitionSchema.parse(boardOf(template));
  const known = new Set(board.nodes.map((node) => node.id));
  const reached = new Set(board.nodes.filter(({ kind }) => kind === 'start').map((node) => node.id));
  // A Set that grows while it is looped over also hands out the new entries, so this visits
  // whatever can be reached. An id that is already in it is not added again, which ends the walk
  // even on a circle.
  for (const from of reached) {
    const node = board.nodes.find((one) => one.id === from);
    if (node?.kind === 'change_state') {
      // A move has no edge to follow, so the walk goes on at the entry of the target stage.
      // Without such an entry the next line throws and the test fails.
      const entry = board.nodes.find(
        ({ kind, stateId }) => kind === 'state_start' && stateId === node.targetStateId,
      );
      reached.add(entry!.id);
    }
    const leaving = board.edges.filter((one) => one.from === from);
    if (node?.kind !== 'end' && node?.kind !== 'change_state')
      expect(leaving, node?.kind).not.toHaveLength(0);
    for (const { to } of leaving) reached.add(to);
  }
  // Equal lists rule out two things at once: a point that nothing leads to, and an edge that leads
  // to a point the board does not have.
  expect([...reached].toSorted()).toEqual([...known].toSorted());
  const tasks = board.nodes.flatMap((node) => (node.kind === 'task' ? node.id : []));
  expect(tasks.toSorted()).toEqual(template.nodes.map((node) => node.id).toSorted());
  return board;
}

test('an item finds its way through whatever is added and removed', () => {
  const second = crypto.randomUUID();
  const inStage = crypto.randomUUID();
  const longer = addStep(TEMPLATE, second, { afterId: CHECK });
  expect(waysOf(expectSound(longer), CHECK)).toMatchObject([{ target: { kind: 'task', id: second } }]);

  let stageId = '';
  // changeBoard hands back only the template, so the id of the new stage is carried out of the
  // callback through a variable.
  const staged = changeBoard(longer, (board) => {
    const added = addStage(board, 'Tasting');
    stageId = added.stageId;
    return added.board;
  });
  // With no task to stand behind, the step goes to the end of the named stage, here directly after
  // its entry.
  const filled = addStep(staged, inStage, { afterId: null, stageId });
  expect(expectSound(filled).states.map(({ name }) => name)).toEqual(['New', 'Tasting', 'Done']);

  expectSound(removeStep(filled, CHECK));
  // Tasting stood at place 1. Once it is gone Done has that place, and the move that led to
  // Tasting leads to Done.
  const without = removeStageWithSteps(filled, stageId);
  expect(waysOf(expectSound(without), second)).toMatchObject([{ target: { kind: 'stage', id: DONE } }]);
  // The first stage is where everything starts.
  expect(expectSound(removeStageWithSteps(filled, NEW)).states).toHaveLength(2);
});

test('a task with two ways decides, and with one it does not', () => {
  const again = crypto.randomUUID();
  const template = addStep(TEMPLATE, again, { afterId: CHECK });
  // Both ways lead to the same next task at first, so one of them has to be led elsewhere before
  // the choice makes a difference.
  const decides = changeBoard(template, (board) => addWay(board, CHECK, ['Complete', 'Missing']));
  const [first, second] = waysOf(boardOf(decides)!, CHECK);
  const led = changeBoard(decides, (board) => leadTo(board, CHECK, first!.id, { kind: 'stage', id: DONE }));
  expect(waysOf(expectSound(led), CHECK)).toMatchObject([
    { name: 'Complete', target: { kind: 'stage', id: DONE } },
    { name: 'Missing', target: { kind: 'task', id: again } },
  ]);
  const plain = expectSound(changeBoard(led, (board) => removeWay(board, CHECK, first!.id)));
  expect(waysOf(plain, CHECK)).toMatchObject([{ name: null, target: { kind: 'task', id: again } }]);
  expect(second?.name).toBe('Missing');
  // Work that led back to an earlier task of its stage would never end.
  expect(possibleNextTasks(plain, again)).toEqual([]);
});

test('without stages, what waited for a removed task waits for what came before it', () => {
  const ids = ['a', 'b', 'c'];
  // The first step has index 0, and ids[-1] is undefined, so it stands behind nothing; each later
  // one stands behind the step before it.
  const chain = ids.reduce(
    (template, step, index) => addStep(template, step, { afterId: ids[index - 1] ?? null }),
    EMPTY,
  );
  const left = removeStep(chain, 'b');
  expect(left.connections).toMatchObject([{ fromNodeId: 'a', toNodeId: 'c' }]);
  // c already waits for a after the removal, so the very same template comes back.
  expect(waitFor(left, 'c', 'a')).toBe(left);
});

const [SECOND, THIRD] = [uuid(20), uuid(21)];
/** CHECK, SECOND and THIRD in a row; SECOND decides, and its second way ends. */
const THREE = changeBoard(
  addStep(addStep(TEMPLATE, SECOND, { afterId: CHECK }), THIRD, { afterId: SECOND }),
  (board) => {
    // After this SECOND leads to THIRD on Yes and to an end on No, while THIRD leads on to the
    // stage Done.
    const decides = addWay(board, SECOND, ['Yes', 'No']);
    return leadTo(decides, SECOND, waysOf(decides, SECOND)[1]!.id, { kind: 'end' });
  },
);
const targets = (board: Board, task: string) =>
  waysOf(board, task).map(({ target }) => (target?.kind === 'end' ? 'end' : target?.id));

test('wherever a task is dropped, the board stays sound and a decision keeps its ways', () => {
  const board = boardOf(THREE)!;
  for (const task of [CHECK, SECOND, THIRD]) {
    // Six lines remain without the one from START, which makes 18 drops with three tasks. They
    // include lines that touch the dropped task itself.
    for (const line of board.edges.filter(({ from }) => from !== START)) {
      const moved = expectSound(changeBoard(THREE, () => moveTask(board, task, line)));
      const stageOf = (node: string) => moved.nodes.find((one) => one.id === node)?.stateId;
      expect(moved.edges.filter(({ from, to }) => stageOf(from) !== stageOf(to))).toEqual([]);
      expect(stageOf(task)).toBe(stageOf(line.from));
      // A way that lost its target gives null here instead of its name, so the check covers both.
      expect(waysOf(moved, SECOND).map(({ name, target }) => target && name)).toEqual(['Yes', 'No']);
    }
  }
});

// The new task's id stands in the expected list at the place of the way it is put on. What that
// way led to before, THIRD or the end, must come after the new task.
test.each([
  ['its first way out', 0, [crypto.randomUUID(), 'end'], [THIRD]],
  ['its second way out', 1, [THIRD, crypto.randomUUID()], ['end']],
])('a new task at the end of a stage with a decision stands on %s', (_name, way, expected, next) => {
  const board = boardOf(THREE)!;
  const id = expected[way]!;
  const afterId = lastOf(board, NEW)!.id;
  const added = expectSound(addStep(THREE, id, { afterId, wayId: waysOf(board, afterId)[way]!.id }));
  expect(targets(added, SECOND)).toEqual(expected);
  expect(targets(added, id)).toEqual(next);
});

// Only the first way of SECOND shows the move: up, it leads to CHECK; down, it passes THIRD and
// leads to Done; right, it ends in the other lane. There is no lane on the left, so nothing
// changes.
test.each([
  ['ArrowUp', [CHECK, 'end']],
  ['ArrowDown', [DONE, 'end']],
  ['ArrowRight', ['end', 'end']],
  ['ArrowLeft', [THIRD, 'end']],
])('%s moves a task one place', (key, expected) => {
  expect(targets(shiftTask(boardOf(THREE)!, SECOND, key), SECOND)).toEqual(expected);
});

// The second way is the one drawn, and it led to an end before. Anything in another lane stands
// for that whole stage, and the last two rows are refused, so the old end stays.
test.each([
  ['a later task', { nodeId: THIRD }, THIRD],
  ['another lane', { laneId: DONE }, DONE],
  ['something in another lane', { nodeId: END }, DONE],
  ['an earlier task, which would be a circle', { nodeId: CHECK }, 'end'],
  ['its own lane', { laneId: NEW }, 'end'],
])('a way out that is drawn to %s', (_name, end, expected) => {
  expect(targets(connectWay(boardOf(THREE)!, SECOND, 1, end), SECOND)).toEqual([THIRD, expected]);
});

test('undoing a removal keeps what was written since', () => {
  const after = removeStep(THREE, SECOND);
  const change = { before: THREE, after };
  const renamed = (template: WorkflowTemplate) => changeStep(template, CHECK, { title: 'Check twice' });
  expect(undoChange(renamed(after), change)).toEqual(renamed(THREE));

  // Here the board itself has changed since the removal. SECOND comes back between CHECK and THIRD
  // with a single way, and the later task keeps its place behind THIRD.
  const rewired = expectSound(undoChange(addStep(after, uuid(22), { afterId: THIRD }), change));
  expect([CHECK, SECOND, THIRD].map((task) => targets(rewired, task))).toEqual([
    [SECOND],
    [THIRD],
    [uuid(22)],
  ]);
});
