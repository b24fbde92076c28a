/*
 * Checks the rules for a workflow's graph of tasks and the plans for starting, completing,
 * cancelling and reopening them. The cases write a graph as short strings that a helper turns into
 * records, so the order of tasks and inputs is part of what is tested. Each case hands records to
 * a function and compares the codes, ids or patches that come back.
 */
import { describe, expect, test } from 'vitest';
import {
  cycleViolations,
  downstreamTaskIds,
  validateWorkflowGraph,
  workflowClosureTaskIds,
  type ClosureTask,
  type GraphTask,
} from './graph.ts';
import {
  canDirectlyReopenTask,
  planCascadeTaskReopen,
  planManualTaskCompletion,
  planTaskCancellation,
  planTaskStart,
} from './lifecycle.ts';
import type { InputConnection, TaskRecord, TaskStatus } from './records.ts';

type FlowTask = GraphTask & ClosureTask & Pick<TaskRecord, 'assignmentStatus'>;

/** Inputs such as "a", "a:error" or "?a" (optional). */
function task(
  id: string,
  inputs = '',
  status: TaskStatus = 'not_started',
  rest: Partial<FlowTask> = {},
): FlowTask {
  // The filter drops the empty string that splitting an empty text yields, so a task without
  // inputs gets no connections.
  const inputConnections = inputs
    .split(' ')
    .filter(Boolean)
    .map((input): InputConnection => {
      // An input of ?a:error gives the source a, the outcome error and an optional connection,
      // while plain a gives the outcome completed and a required one.
      const [from = '', outcomeKey = 'completed'] = input.replace('?', '').split(':');
      return { id: `${id}<${input}`, fromTaskId: from, outcomeKey, required: !input.startsWith('?') };
    });
  return {
    id,
    workflowId: 'flow',
    status,
    executionError: null,
    assignmentStatus: 'assigned',
    inputConnections,
    ...rest,
  };
}
/**
 * Together with the status error this marks a failure that will not be tried again. An error
 * without it still counts as open in the closure cases.
 */
const failed = { executionError: 'retry_exhausted' };

describe('a workflow graph', () => {
  // Each expected pair is a violation code and its path joined with dots. Paths use list
  // positions, except for a cycle, which names a task id. The loop of two is reported once, at a,
  // and c, which merely hangs off it, is not reported.
  test.each<[string, FlowTask[], [string, string][]]>([
    ['without tasks', [], []],
    ['of a fork and a join', [task('a'), task('b', 'a'), task('c', '?a'), task('d', 'b c')], []],
    ['with a task twice', [task('a'), task('a')], [['duplicate_task_id', 'tasks.1.id']]],
    [
      'with a task of another workflow',
      [task('a', '', 'not_started', { workflowId: 'x' }), task('b', 'a')],
      [
        ['cross_workflow_task', 'tasks.0.workflowId'],
        ['cross_workflow_connection', 'tasks.1.inputConnections.0.fromTaskId'],
      ],
    ],
    [
      'that needs both outcomes of one task',
      [task('a'), task('b', 'a a:error')],
      [
        ['invalid_error_dependency', 'tasks.1.inputConnections.0'],
        ['invalid_error_dependency', 'tasks.1.inputConnections.1'],
      ],
    ],
    [
      'with an optional error',
      [task('a'), task('b', '?a:error')],
      [['invalid_error_dependency', 'tasks.1.inputConnections.0']],
    ],
    [
      'with a task that waits for itself',
      [task('a', 'a')],
      [
        ['self_connection', 'tasks.0.inputConnections.0.fromTaskId'],
        ['workflow_graph_cycle', 'tasks.a.inputConnections'],
      ],
    ],
    [
      'with a missing task and an unknown outcome',
      [task('a', 'gone:skipped')],
      [
        ['dangling_connection', 'tasks.0.inputConnections.0.fromTaskId'],
        ['unsupported_outcome_key', 'tasks.0.inputConnections.0.outcomeKey'],
      ],
    ],
    [
      'with a loop of two tasks',
      [task('a', 'b'), task('b', 'a'), task('c', 'a')],
      [['workflow_graph_cycle', 'tasks.a.inputConnections']],
    ],
  ])('%s', (_, tasks, expected) => {
    const result = validateWorkflowGraph({ workflowId: 'flow', tasks });
    const found = result.ok ? [] : result.violations.map(({ code, path }) => [code, path?.join('.')]);
    expect(found).toEqual(expected);
  });

  test('lists what lies downstream nearest first, in list order', () => {
    // c and b depend on a directly and keep their list order. e and d are one step further away,
    // so they come after both although e opens the list.
    const tasks = [task('e', 'c'), task('c', 'a'), task('b', '?a'), task('d', 'b c'), task('a')];
    expect(downstreamTaskIds('a', tasks)).toEqual(['c', 'b', 'e', 'd']);
  });

  test('is walked to any depth', () => {
    // Task 0 waits for task 19999, which closes the chain into a ring. The root is not among its
    // own downstream tasks, hence 19,999. A walk that called itself for every step could exhaust
    // the call stack at this depth.
    const chain = Array.from({ length: 20_000 }, (_, index) =>
      task(`${index}`, index === 0 ? '19999' : `${index - 1}`),
    );
    expect(downstreamTaskIds('0', chain)).toHaveLength(19_999);
    expect(cycleViolations(chain)).toHaveLength(1);
  });
});

// The string lists the ids expected to count as closed. Closing spreads along required
// connections: when a has failed for good, b can never run, and so neither can c. A cancelled task
// does not spread it, so what waits behind stays open.
test.each<[string, FlowTask[], string]>([
  [
    'what follows a failure for good never runs',
    [task('a', '', 'error', failed), task('b', 'a', 'blocked'), task('c', 'b', 'blocked')],
    'b c',
  ],
  [
    'a handled failure is finished',
    [task('a', '', 'error', failed), task('b', 'a:error', 'completed')],
    'a b',
  ],
  [
    'the error path of a success never runs',
    [task('a', '', 'completed'), task('b', 'a:error', 'blocked')],
    'a b',
  ],
  [
    'what waits behind a cancelled task stays open',
    [task('a', '', 'cancelled'), task('b', 'a', 'blocked')],
    'a',
  ],
  [
    'a failure that may still be tried again stays open',
    [task('a', '', 'error'), task('b', 'a', 'blocked')],
    '',
  ],
  [
    'an optional connection closes nothing',
    [task('a', '', 'error', failed), task('b', '?a', 'not_started')],
    '',
  ],
])('closed tasks: %s', (_, tasks, expected) => {
  expect(workflowClosureTaskIds(tasks).join(' ')).toBe(expected);
});

// The last column is the code of the first violation, undefined when the task may start. In the
// first case c is not finished, but the question mark makes it optional, so the completed a is
// enough.
test.each<[string, FlowTask, FlowTask[], string | undefined]>([
  ['whose dependency is done', task('b', 'a ?c'), [task('a', '', 'completed'), task('c')], undefined],
  ['that waits for a failure', task('b', 'a:error'), [task('a', '', 'error', failed)], undefined],
  [
    'whose dependency took another path',
    task('b', 'a'),
    [task('a', '', 'completed', { outcomeKey: null })],
    'task_dependencies_unsatisfied',
  ],
  ['whose dependency is missing', task('b', 'a'), [], 'task_dependencies_unsatisfied'],
  ['still marked as blocked', task('b', 'a', 'blocked'), [task('a', '', 'completed')], 'task_not_startable'],
  [
    'not yet accepted',
    task('b', '', 'not_started', { assignmentStatus: 'pending' }),
    [],
    'task_not_startable',
  ],
])('starting a task %s', (_, started, others, code) => {
  const plan = planTaskStart(started, [started, ...others]);
  expect(plan.ok ? undefined : plan.violations[0]?.code).toBe(code);
});

test('completing by hand and cancelling', () => {
  const done = task('a', '', 'completed');
  const review = task('a', '', 'needs_review');
  // The second plan pins the order of the checks: an agent task that is already completed is
  // refused for its execution type, not its status.
  const codes = [
    planManualTaskCompletion({ ...review, executionType: 'user' }),
    planManualTaskCompletion({ ...done, executionType: 'agent' }),
    planManualTaskCompletion({ ...done, executionType: 'user' }),
    planTaskCancellation(task('a', '', 'error')),
    planTaskCancellation(done),
  ].map((plan) => (plan.ok ? 'ok' : plan.violations[0]?.code));
  expect(codes).toEqual([
    'ok',
    'agent_review_requires_approval',
    'task_not_completable',
    'ok',
    'task_not_cancellable',
  ]);
});

describe('reopening', () => {
  // The third column is the status of b, which requires a. A cancelled root reopens even while b
  // is in progress, whereas a completed one needs b not to have begun.
  test.each<[string, TaskStatus, TaskStatus, boolean]>([
    ['nothing downstream has begun', 'completed', 'blocked', true],
    ['work downstream has begun', 'completed', 'in_progress', false],
    ['it was cancelled', 'cancelled', 'in_progress', true],
    ['it is not finished', 'waiting', 'blocked', false],
  ])('directly when %s', (_, status, downstream, expected) => {
    const root = task('a', '', status);
    expect(canDirectlyReopenTask(root, [root, task('b', 'a', downstream)])).toBe(expected);
  });

  test('with everything downstream, as the workflow will then stand', () => {
    // Once reopened, root still has its completed input and may start. next requires root, which
    // is open again, so it is blocked. last may start, since next is optional and before stays
    // completed. dropped is cancelled: it is listed as affected but gets no patch. aside does not
    // depend on root and is left alone.
    const tasks = [
      task('before', '', 'completed'),
      task('root', 'before', 'completed'),
      task('next', 'root', 'completed'),
      task('dropped', 'root', 'cancelled'),
      task('last', '?next before', 'in_progress'),
      task('aside', 'before', 'in_progress'),
    ];
    const plan = planCascadeTaskReopen('root', tasks);
    expect(plan).toMatchObject({
      ok: true,
      value: {
        affectedTaskIds: ['root', 'next', 'dropped', 'last'],
        patches: [
          { taskId: 'root', status: 'not_started', outcomeKey: null, reviewScore: null, reviewedAt: null },
          { taskId: 'next', status: 'blocked' },
          { taskId: 'last', status: 'not_started' },
        ],
      },
    });
  });

  test.each<[string, FlowTask[], string]>([
    ['a missing task', [], 'workflow_task_required'],
    ['a standalone task', [task('a', '', 'completed', { workflowId: null })], 'workflow_task_required'],
    ['an unfinished task', [task('a')], 'completed_task_required'],
    ['a task in a loop', [task('a', 'b', 'completed'), task('b', 'a')], 'workflow_graph_cycle'],
  ])('refuses %s', (_, tasks, code) => {
    // Comparing the whole list of codes also checks that a refusal brings no second violation.
    const plan = planCascadeTaskReopen('a', tasks);
    expect(plan.ok ? undefined : plan.violations.map((violation) => violation.code)).toEqual([code]);
  });
});
