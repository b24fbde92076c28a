/*
 * Checks how backend times are read to the microsecond, and when the local copy may answer for a
 * board. One small board is built at load and shared by the coverage cases, which vary only the
 * tasks and the count on the card. A miss and a refusal are told apart by their messages.
 */
import { expect, test } from 'vitest';
import { MirrorMiss, timestampMicros } from './mirror.ts';
import { mirroredBoardInstance, mirroredTaskCoverage, type CoveredTask } from './mirrored-board.ts';

const organizationId = '22222222-2222-4222-8222-222222222222';

// In the first row 10:00 at +01:30 is 08:30 UTC, and the seventh digit of the fraction is dropped.
// In the second, second 60 carries over into the new year.
test.each([
  ['2024-03-01T10:00:00.1234567+01:30', Date.UTC(2024, 2, 1, 8, 30) * 1000 + 123_456],
  ['2016-12-31T23:59:60Z', Date.UTC(2017, 0, 1) * 1000],
  ['2024-03-01 10:00:00Z', Date.UTC(2024, 2, 1, 10) * 1000],
  ['2024-03-01T10:00:00-05', Date.UTC(2024, 2, 1, 15) * 1000],
])('the time %s is read to the microsecond', (text, expected) => {
  expect(timestampMicros(text, 'time')).toBe(expected);
});

test('a time without a zone is not guessed', () => {
  expect(() => timestampMicros('2024-03-01T10:00:00', 'time')).toThrow(MirrorMiss);
});

/**
 * The id is given as `W` but stored as `w`, so building the board already needs the comparison to
 * ignore case. The `end` node must not call for a task.
 */
const board = mirroredBoardInstance(
  {
    payload: {
      organization_id: organizationId.toUpperCase(),
      workflow_id: 'w',
      definition: {
        states: [{ id: 's' }],
        nodes: [
          { id: 'first', kind: 'task', stateId: 's' },
          { id: 'second', kind: 'task', stateId: 's' },
          { id: 'end', kind: 'end', stateId: 's' },
        ],
        entity: { fields: [] },
      },
      node_states: { first: 'done', second: 'ready' },
    },
  },
  'W',
  organizationId,
);
const task = (id: string, nodeId: string | null, supersededByTaskId: string | null = null): CoveredTask => ({
  id,
  nodeId,
  supersededByTaskId,
});
/**
 * Three tasks, but only two current ones, as task 1 replaced task 0.
 */
const whole = [task('0', 'first', '1'), task('1', 'first'), task('2', 'second')];

// The counts in the last three rows agree with their current tasks, so those cases get past the
// card and fail at the nodes.
test.each<[string, readonly CoveredTask[], number, string | object]>([
  ['one current task for each point', whole, 2, { 1: 'done', 2: 'ready' }],
  ['fewer tasks than its card counts', whole, 3, 'card task count'],
  ['two current tasks at one point', [...whole, task('3', 'second')], 3, 'board task node'],
  ['an earlier task at no point', [...whole, task('3', 'end', '2')], 2, 'board task node'],
  ['a point without its task', [task('1', 'first')], 1, 'board tasks'],
])('a board with %s', (_name, tasks, count, expected) => {
  const card = { payload: { organization_id: organizationId, workflow_id: 'w', total_task_count: count } };
  // Wrapped in a function, so that `toThrow` can call it and catch the error.
  const read = () => mirroredTaskCoverage({ workflowId: 'w', organizationId, card, board, tasks });
  if (typeof expected === 'string') expect(read).toThrow(expected);
  else expect(Object.fromEntries(read() ?? [])).toEqual(expected);
});

test('a record of another organization is refused, not asked of the cloud', () => {
  const payload = { organization_id: '99999999-9999-4999-8999-999999999999', workflow_id: 'w' };
  expect(() => mirroredBoardInstance({ payload }, 'w', organizationId)).toThrow(
    'Workflow access is unavailable.',
  );
});
