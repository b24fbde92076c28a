import { expect, test } from 'vitest';
import { runOn } from './board-rules.ts';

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

test.each([
  ['new', 'tasting', false],
  ['tasting', 'tasting', false],
  ['waiting', 'done', true],
  ['done', 'done', true],
  ['redo', 'redo', false],
])('an item that enters %s comes to rest in %s', (stateId, rests, finishes) => {
  expect(runOn(FLOW, stateId)).toEqual({ stateId: rests, finishes });
});
