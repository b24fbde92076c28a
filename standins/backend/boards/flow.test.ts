/*
 * Exercises the flow of a board on plain data, without a store or server. One small definition
 * with three columns serves all tests; `after` launches an item on it and replays finished tasks,
 * handing each resulting position to the next step. The tests then look at the column, the ready
 * tasks and whether an end was reached. Moves by hand are made with `enter` on such a position.
 */
import { expect, test } from 'vitest';
import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import { type Progress, enter, finish, isAtEnd, launch } from './flow.ts';

const node = (id: string, stateId: string, more: object = { kind: 'task', decision: 'none' }) => ({
  id,
  stateId,
  ...more,
});
/**
 * Without an `outputId` the edge goes by its own id, and it is taken whenever its source is done
 * and nothing was selected there.
 */
const edge = (from: string, to: string, outputId?: string) => ({ id: `${from}-${to}`, from, to, outputId });

/** Two checks side by side, a decision, a way back and a last step. */
const definition = {
  states: ['check', 'pay', 'done'].map((id) => ({ id })),
  nodes: [
    node('start', 'check', { kind: 'start' }),
    node('begin', 'check', { kind: 'state_start' }),
    node('price', 'check'),
    node('origin', 'check'),
    node('decide', 'check', { kind: 'task', decision: 'switch' }),
    node('apologise', 'check'),
    node('onward', 'check', { kind: 'change_state', targetStateId: 'pay' }),
    node('stop', 'check', { kind: 'end' }),
    node('money', 'pay', { kind: 'state_start' }),
    node('transfer', 'pay', { kind: 'task', decision: 'switch' }),
    node('again', 'pay', { kind: 'change_state', targetStateId: 'check', limit: 1 }),
    node('paid', 'pay', { kind: 'change_state', targetStateId: 'done' }),
    node('last', 'done', { kind: 'state_start' }),
    node('end', 'done', { kind: 'end' }),
  ],
  edges: [
    edge('start', 'begin'),
    edge('begin', 'price'),
    edge('begin', 'origin'),
    edge('price', 'decide'),
    edge('origin', 'decide'),
    edge('decide', 'onward', 'yes'),
    edge('decide', 'apologise', 'no'),
    edge('apologise', 'stop'),
    edge('money', 'transfer'),
    edge('transfer', 'again', 'bounced'),
    edge('transfer', 'paid', 'arrived'),
    edge('last', 'end'),
  ],
} as unknown as WorkflowBoardDefinition;

/**
 * Stands for a flow in which nobody is at work, so `enter` may skip or reset each task.
 */
const nobody = new Set<string>();

/**
 * Once a step yields null, the remaining steps are passed over and the result stays null, which is
 * how a refused way back shows up here.
 */
function after(...steps: readonly (readonly [task: string, output?: string])[]): Progress | null {
  return steps.reduce<Progress | null>(
    (item, [task, output]) => item && finish(definition, item, task, output, nobody),
    launch(definition),
  );
}

const checks = [['price'], ['origin']] as const;
/**
 * The ids come in the order of the definition's nodes, because the states are built in that order;
 * the expected lists rely on it.
 */
const ready = (item: Progress | null) =>
  Object.entries(item?.states ?? {}).flatMap(([id, state]) => (state === 'ready' ? [id] : []));
const atEnd = (item: Progress | null) => item && isAtEnd(definition, item.states);

test.each([
  ['begins with all first tasks', after(), 'check', ['price', 'origin']],
  ['waits for both checks', after(['price']), 'check', ['origin']],
  ['takes the way that was chosen', after(...checks, ['decide', 'yes']), 'pay', ['transfer']],
  ['stays for the other way', after(...checks, ['decide', 'no']), 'check', ['apologise']],
  [
    'starts anew when it is sent back',
    after(...checks, ['decide', 'yes'], ['transfer', 'bounced']),
    'check',
    ['price', 'origin'],
  ],
])('an item %s', (_name, item, stateId, tasks) => {
  expect([item?.stateId, ready(item), atEnd(item)]).toEqual([stateId, tasks, false]);
});

// Choosing "yes" closes the edge to `apologise`, which becomes inactive; that in turn closes the
// only edge to `stop`. Closing thus spreads along the flow in one call.
test('what no way leads to any more is closed, and the last column ends the item', () => {
  expect(after(...checks, ['decide', 'yes'])?.states).toMatchObject({
    apologise: 'inactive',
    stop: 'inactive',
  });
  // `entered` covers the last step alone: the move to `pay` belonged to the step before, so only
  // `done` is listed.
  const paid = after(...checks, ['decide', 'yes'], ['transfer', 'arrived']);
  expect([paid?.stateId, paid?.entered, atEnd(paid)]).toEqual(['done', ['done'], true]);
});

// `again` has a limit of 1. The first bounce counts 1 and passes; the second counts 2, which is
// above the limit, so the whole result is null. The count survives because entering a column keeps
// `routeBacks`.
test('an item is sent back only as often as its board allows', () => {
  const round = [...checks, ['decide', 'yes'], ['transfer', 'bounced']] as const;
  expect(after(...round)).not.toBeNull();
  expect(after(...round, ...round)).toBeNull();
});

test('whoever moves an item by hand passes over what was left, but not over work that is being done', () => {
  const item = launch(definition);
  // `price` is in the running set and stays ready, although its column now lies behind the item.
  const moved = item && enter(definition, item, 'pay', new Set(['price']));
  expect(moved?.states).toMatchObject({
    price: 'ready',
    origin: 'skipped',
    decide: 'skipped',
    transfer: 'ready',
  });
  // Going back resets the target column and those after it to pending before the first tasks open
  // again, so `transfer` loses its ready state.
  const back = moved && enter(definition, moved, 'check', nobody);
  expect(back?.states).toMatchObject({ price: 'ready', origin: 'ready', transfer: 'pending' });
});

// `transfer` is finished while the item stands in `check`. Only points in the item's current
// column are settled, so `paid` stays pending and moves nothing.
test('work that goes on elsewhere neither ends an item that was moved nor carries it along', () => {
  const ahead = after(...checks, ['decide', 'yes']);
  const back = ahead && enter(definition, ahead, 'check', new Set(['transfer']));
  const paid = back && finish(definition, back, 'transfer', 'arrived', nobody);
  expect([paid?.stateId, ready(paid)]).toEqual(['check', ['price', 'origin']]);
});

// Entering a later column turns the reached end `stop` from done into skipped, and only an end
// that is done counts.
test('an item that is moved on from its end goes on', () => {
  const stopped = after(...checks, ['decide', 'no'], ['apologise']);
  const moved = stopped && enter(definition, stopped, 'pay', nobody);
  expect([atEnd(stopped), atEnd(moved)]).toEqual([true, false]);
});
