/*
 * Tests how BoardMoves and cardsInStage work together: a card changes its stage on the screen
 * first, then the item is read, its effects are confirmed and the move is sent. The moving helper
 * builds BoardMoves on two mocked methods, with the stage and task statuses that the read will
 * report. The tests then compare what the screen would show with the requests that went out.
 */
import { expect, test, vi } from 'vitest';
import { ipcSuccess } from '../../../main/contracts/ipc/envelope.ts';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import { Readings } from '../../data/readings.ts';
import type { MoveEffects } from './move-effects.ts';
import { BoardMoves, cardsInStage } from './moves.ts';
import type { Card } from './requests.ts';

/**
 * Holds just the fields these tests need, hence the cast.
 */
const card = (workflowId: string, stateId = 'new', completed = false) =>
  ({ workflowId, stateId, completed }) as Card;

/**
 * The order counts: moveEffects compares positions in this list to tell earlier stages from later
 * ones.
 */
const STAGES = ['new', 'tasting', 'contract'];
/** One task in each stage, named after it; the last stage also finishes its items. */
const FLOW = {
  definition: {
    states: STAGES.map((id) => ({ id })),
    nodes: [
      ...STAGES.map((id) => ({ id, stateId: id, kind: 'task' })),
      { id: 'begin', stateId: 'contract', kind: 'state_start' },
      { id: 'end', stateId: 'contract', kind: 'end' },
    ],
    edges: [{ from: 'begin', to: 'end' }],
  },
  taskIds: Object.fromEntries(STAGES.map((id) => [id, id])),
};
const agree = () => Promise.resolve(true);

/**
 * stateId is where the item stands according to the read, whatever the card says. A refusal from
 * answerMove still travels in a successful envelope, because the refusal is part of the value.
 */
function moving(answerMove: () => unknown, stateId = 'new', statuses: readonly string[] = []) {
  const request = vi.fn(({ action }: { action: string }, _commandId?: string) =>
    Promise.resolve(
      ipcSuccess(
        action === 'context'
          ? { ok: true, value: { context: { stateId, revision: 7, data: { origin: 'Peru' }, ...FLOW } } }
          : answerMove(),
      ),
    ),
  );
  // Statuses are matched to stages by position; without them there are no steps, and the lists of
  // effects stay empty.
  const nodes = statuses.map((status, index) => ({ id: STAGES[index], status }));
  const load = () => Promise.resolve(ipcSuccess({ ok: true, value: { nodes } }));
  const methods = { 'workflowBoards.request': request, 'workflows.load': load } as unknown as ProductMethods;
  return { request, moves: new BoardMoves(methods, new Readings(methods)) };
}

test('a card stands in its new stage at once, and back in the old one when that was refused', async () => {
  const { moves, request } = moving(() => ({
    ok: false,
    issue: 'failed_precondition',
    message: '',
    retryable: false,
  }));
  const listed = [card('a'), card('b')];
  // Not awaited yet: move enters the card in its map before its first await, so the next two
  // checks see the state while the request is under way.
  const done = moves.move(listed[1]!, 'tasting', agree);
  expect(cardsInStage('new', listed, moves.get())).toEqual([card('a')]);
  // The arriving card keeps its old stateId; only the map of moves places it in the new stage. It
  // is sorted in, not appended, and so comes before the completed card.
  expect(cardsInStage('tasting', [card('c', 'tasting'), card('a2', 'tasting', true)], moves.get())).toEqual([
    card('b'),
    card('c', 'tasting'),
    card('a2', 'tasting', true),
  ]);
  expect(await done).toBe('failed_precondition');
  // toBe checks for the same array: with no move left, cardsInStage hands back its input and makes
  // no copy.
  expect(cardsInStage('new', listed, moves.get())).toBe(listed);
  // Revision and data come from the item as it was just read, since the card here has neither.
  expect(request.mock.lastCall?.[0]).toMatchObject({
    action: 'move',
    before: { revision: 7, stateId: 'new', data: { origin: 'Peru' } },
  });
});

test('an item that somebody else moved meanwhile is not moved from where it is now', async () => {
  const { moves, request } = moving(() => ({ ok: true, value: {} }), 'contract');
  expect(await moves.move(card('a'), 'tasting', agree)).toBe('conflict');
  // The one request is the read; the differing stage ends the move before anything is sent.
  expect(request).toHaveBeenCalledOnce();
});

// For new to contract the target position is 2, so the tasks lie at -2, -1 and 0: unstarted ones
// below 0 are skipped, and one in progress is awaited because contract finishes the item. For
// contract to tasting they lie at -1, 0 and 1: the completed task at 0 is reopened, the one at -1
// is left alone, and the not_started one at 1 is withdrawn.
test.each([
  ['new', 'contract', ['not_started', 'blocked', 'blocked'], { skipped: ['new', 'tasting'] }],
  ['new', 'contract', ['in_progress', 'blocked', 'blocked'], { skipped: ['tasting'], awaited: ['new'] }],
  [
    'contract',
    'tasting',
    ['completed', 'completed', 'not_started'],
    { reopened: ['tasting'], withdrawn: ['contract'] },
  ],
])(
  'moving from %s to %s with tasks %j asks first and sends nothing when declined',
  async (from, to, statuses, expected) => {
    const { moves, request } = moving(() => ({ ok: true, value: {} }), from, statuses);
    const decline = vi.fn((_effects: MoveEffects) => Promise.resolve(false));
    expect(await moves.move(card('a', from), to, decline)).toBeNull();
    // end is taken out because it is not a list of steps like the other four.
    const [[{ end: _end, ...effects }] = [{} as MoveEffects]] = decline.mock.calls;
    const ids = Object.entries(effects).map(([name, steps]) => [name, steps.map(({ id }) => id)]);
    expect(Object.fromEntries(ids)).toEqual({
      skipped: [],
      reopened: [],
      withdrawn: [],
      awaited: [],
      ...expected,
    });
    expect(request.mock.calls.map(([{ action }]) => action)).toEqual(['context']);
    // Declining also takes the card out of the map, so it stands in its old stage again.
    expect(moves.get().size).toBe(0);
  },
);

test('a move that is tried again after a lost reply keeps its command id, whatever was moved between', async () => {
  const { moves, request } = moving(() => ({ ok: false, issue: 'offline', message: '', retryable: true }));
  // Each move is awaited, since a second move of a card that is still under way returns null
  // without sending.
  for (const id of ['a', 'b', 'a']) await moves.move(card(id), 'tasting', agree);
  // Reads of the item carry no command id and drop out here, which leaves one id for each of the
  // three moves.
  const [first, other, again] = request.mock.calls.flatMap(([, commandId]) => commandId ?? []);
  expect(again).toBe(first);
  expect(other).not.toBe(first);
});
