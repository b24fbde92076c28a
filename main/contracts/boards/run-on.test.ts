/*
 * Pins down two board rules with tables of cases: where an item comes to rest after entering a
 * column, and whether completing a task finishes its item. Each table runs against one small
 * hand-made flow, so changing a node or edge can affect several rows.
 */
import { expect, test } from 'vitest';
import { finishesItem, runOn } from './board-rules.ts';

/**
 * Start nodes share their column's id, so an edge from 'new' leaves the start of that column. Edge
 * ids are just their positions in the list.
 */
const FLOW = {
  nodes: [
    ...['new', 'tasting', 'waiting', 'done', 'redo'].map((id) => ({ id, kind: 'state_start', stateId: id })),
    { id: 'taste', kind: 'task', stateId: 'tasting' },
    { id: 'to-done', kind: 'change_state', stateId: 'tasting', targetStateId: 'done' },
    { id: 'to-tasting', kind: 'change_state', stateId: 'new', targetStateId: 'tasting' },
    { id: 'on', kind: 'change_state', stateId: 'waiting', targetStateId: 'done' },
    { id: 'end', kind: 'end', stateId: 'done' },
    { id: 'round', kind: 'change_state', stateId: 'redo', targetStateId: 'redo' },
  ],
  edges: [
    ['new', 'to-tasting'],
    ['tasting', 'taste'],
    ['taste', 'to-done'],
    // A second way beside the task: the move waits for both.
    ['tasting', 'to-done'],
    ['waiting', 'on'],
    ['done', 'end'],
    ['redo', 'round'],
  ].map(([from, to], id) => ({ id: String(id), from, to })),
} as unknown as Parameters<typeof runOn>[0];

// 'waiting' holds no task, so its item runs on to 'done' and finishes there. 'redo' moves to
// itself: that row shows that the walk stops instead of circling, and that this is no finish.
test.each([
  ['new', 'tasting', false],
  ['tasting', 'tasting', false],
  ['waiting', 'done', true],
  ['done', 'done', true],
  ['redo', 'redo', false],
])('an item that enters %s comes to rest in %s', (stateId, rests, finishes) => {
  expect(runOn(FLOW, stateId)).toEqual({ stateId: rests, finishes });
});

const STAGE = [
  ...['call', 'decide', 'apologise'].map((id) => ({ id, kind: 'task', stateId: 'open' })),
  { id: 'on', kind: 'change_state', stateId: 'open', targetStateId: 'done' },
  { id: 'stop', kind: 'end', stateId: 'open' },
  { id: 'done', kind: 'state_start', stateId: 'done' },
  { id: 'end', kind: 'end', stateId: 'done' },
];
const WAYS = [
  { from: 'call', to: 'decide' },
  { from: 'decide', to: 'on', outputId: 'yes' },
  { from: 'decide', to: 'stop', outputId: 'no' },
  { from: 'decide', to: 'apologise', outputId: 'late' },
  { from: 'apologise', to: 'stop' },
  { from: 'done', to: 'end' },
];

// Output 'yes' finishes the item although it leaves the column, because 'done' leads straight to
// its end; 'late' leads to another task, so the item stays open.
test.each([
  ['the last task', 'apologise', { decide: 'done', apologise: 'ready' }, undefined, true],
  [
    'a task beside work',
    'apologise',
    { call: 'ready', decide: 'done', apologise: 'ready' },
    undefined,
    false,
  ],
  ['the first task', 'call', { call: 'ready' }, undefined, false],
  ['work that the end waits for', 'call', { call: 'ready', decide: 'skipped', end: 'done' }, undefined, true],
  ['a decision for the end', 'decide', { decide: 'ready' }, 'no', true],
  ['a decision for a stage without tasks', 'decide', { decide: 'ready' }, 'yes', true],
  ['a decision for a task', 'decide', { decide: 'ready' }, 'late', false],
])('whether %s finishes its item', (_, taskId, states, outputId, finishes) => {
  // Later spreads win: every node starts as pending, 'call' is then done, and a row may set it
  // back to ready.
  const pending = Object.fromEntries(STAGE.map(({ id }) => [id, 'pending']));
  const item = {
    definition: { nodes: STAGE, edges: WAYS },
    nodeStates: { ...pending, call: 'done', ...states },
    stateId: 'open',
  } as unknown as Parameters<typeof finishesItem>[0];
  expect(finishesItem(item, taskId, outputId)).toBe(finishes);
});
