import { expect, test, vi } from 'vitest';
import { ipcSuccess } from '../../../main/contracts/ipc/envelope.ts';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import { Readings } from '../../data/readings.ts';
import { BoardMoves, cardsInStage } from './moves.ts';
import type { Card } from './requests.ts';

const card = (workflowId: string, stateId = 'new', completed = false) =>
  ({ workflowId, stateId, completed }) as Card;

function moving(answerMove: () => unknown, stateId = 'new') {
  const request = vi.fn(({ action }: { action: string }) =>
    Promise.resolve(
      ipcSuccess(
        action === 'context'
          ? { ok: true, value: { context: { stateId, revision: 7, data: { origin: 'Peru' } } } }
          : answerMove(),
      ),
    ),
  );
  const methods = { 'workflowBoards.request': request } as unknown as ProductMethods;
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
  const done = moves.move(listed[1]!, 'tasting');
  expect(cardsInStage('new', listed, moves.get())).toEqual([card('a')]);
  expect(cardsInStage('tasting', [card('c', 'tasting'), card('a2', 'tasting', true)], moves.get())).toEqual([
    card('b'),
    card('c', 'tasting'),
    card('a2', 'tasting', true),
  ]);
  expect(await done).toBe('failed_precondition');
  expect(cardsInStage('new', listed, moves.get())).toBe(listed);
  expect(request.mock.lastCall?.[0]).toMatchObject({
    action: 'move',
    before: { revision: 7, stateId: 'new', data: { origin: 'Peru' } },
  });
});

test('an item that somebody else moved meanwhile is not moved from where it is now', async () => {
  const { moves, request } = moving(() => ({ ok: true, value: {} }), 'contract');
  expect(await moves.move(card('a'), 'tasting')).toBe('conflict');
  expect(request).toHaveBeenCalledOnce();
});
