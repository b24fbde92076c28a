/*
 * Measures whether three checks on a workflow's tasks keep their cost for each task as the
 * workflow grows. Each row builds finished workflows, then runs one check over ten small ones and
 * over a large one with as many tasks in all.
 */
import { workflowClosureTaskIds } from '../main/contracts/work-items/graph.ts';
import { canDirectlyReopenTask, planCascadeTaskReopen } from '../main/contracts/work-items/lifecycle.ts';
import type { TaskRecord } from '../main/contracts/work-items/records.ts';
import type { Row } from '../tooling/bench/row.ts';

type FlowTask = Pick<
  TaskRecord,
  'id' | 'workflowId' | 'status' | 'executionError' | 'outcomeKey' | 'inputConnections'
>;

/** A finished workflow in which every task waited for the two before it. */
function workflow(size: number): FlowTask[] {
  // Task 5 gets connections from tasks 4 and 3, task 1 only from task 0, and task 0 none, as
  // negative places are filtered out. A size of 1,000 thus gives 1,997 connections.
  return Array.from({ length: size }, (_, index) => ({
    id: `task-${index}`,
    workflowId: 'workflow',
    status: 'completed',
    executionError: null,
    outcomeKey: 'completed',
    inputConnections: [index - 1, index - 2]
      .filter((from) => from >= 0)
      .map((from) => ({
        id: `${from}-${index}`,
        fromTaskId: `task-${from}`,
        outcomeKey: 'completed',
        required: true,
      })),
  }));
}

/** One workflow of 10,000 tasks against ten of 1,000: the cost of a task must not grow with its workflow. */
function growth(name: string, run: (tasks: readonly FlowTask[]) => unknown): Row {
  return {
    name: `${name}, 10,000 tasks at once`,
    limit: 1.5,
    // The workflows are built here and not in the two functions returned, so building them is no
    // part of a run.
    prepare() {
      const small = Array.from({ length: 10 }, () => workflow(1000));
      const large = workflow(10_000);
      return { plain: () => small.map(run), ours: () => run(large) };
    },
  };
}

export const rows: readonly Row[] = [
  growth('reopen a task and all after it', (tasks) => planCascadeTaskReopen('task-0', tasks)),
  growth('may a task be reopened', (tasks) =>
    canDirectlyReopenTask({ id: 'task-0', status: 'completed' }, tasks),
  ),
  growth('may a workflow be completed', workflowClosureTaskIds),
];
