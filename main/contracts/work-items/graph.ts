/*
 * Checks the task graph of a workflow and answers what follows from it: whether a task may start,
 * what lies downstream, and which tasks are finished or cut off. Connections are stored on the
 * task that waits, so the walks go through TaskLinks, which gives tasks numbers, and byte arrays
 * indexed by those numbers hold the marks. Validation collects violations instead of stopping at
 * the first. Readiness and closure share taskMatchesOutcome, so a failed task with retries left
 * neither releases nor cuts off the tasks behind it.
 */
import { IdMap } from '../values/id-map.ts';
import { TaskLinks, type Connected } from './task-links.ts';
import {
  COMPLETED_OUTCOME_KEY,
  type InputConnection,
  type OutcomeKey,
  type TaskRecord,
  type TaskReviewFields,
} from './records.ts';
import { ruleSuccess, type RuleResult, type Violation } from './result.ts';

type Outcome = Pick<TaskRecord, 'status' | 'outcomeKey' | 'executionError'>;
type OutcomeTask = Outcome & Pick<TaskRecord, 'id'>;
export type GraphTask = Connected & Pick<TaskRecord, 'workflowId'>;
export type ClosureTask = Connected & Outcome;

interface WorkflowGraph<Task extends GraphTask = GraphTask> {
  readonly workflowId: string;
  readonly tasks: readonly Task[];
}

const VIOLATIONS = {
  duplicate_task_id: 'A workflow graph cannot contain the same task more than once.',
  cross_workflow_task: 'Every task in a workflow graph must belong to that workflow.',
  duplicate_connection_id: 'Connection identifiers must be unique within a workflow graph.',
  invalid_error_dependency:
    'Error connections must be required and cannot require both outcomes from the same task.',
  self_connection: 'A task cannot depend on itself.',
  dangling_connection: 'A connection must reference a task in the same workflow.',
  cross_workflow_connection: 'A connection cannot reference a task in another workflow.',
  unsupported_outcome_key: 'The current workflow contract supports Completed and Error outcomes.',
  workflow_graph_cycle: 'Workflow task connections must form a directed acyclic graph.',
} as const;
export type GraphViolationCode = keyof typeof VIOLATIONS;
type GraphViolation = Violation<GraphViolationCode>;

/**
 * The path leads to the fault inside the graph, such as tasks, 2, inputConnections, 0, id. Cycle
 * violations carry the task's id in place of its index.
 */
const violation = (code: GraphViolationCode, path: readonly (string | number)[]): GraphViolation => ({
  code,
  message: VIOLATIONS[code],
  path,
});

export function isWorkflowOutcomeKey(key: string): key is OutcomeKey {
  return key === COMPLETED_OUTCOME_KEY || key === 'error';
}

/** An "error" task matches neither outcome until its retries are exhausted. */
export function taskMatchesOutcome(task: Outcome, outcome: string): boolean {
  if (outcome === 'error') return task.status === 'error' && task.executionError === 'retry_exhausted';
  // A completed task without an outcome key counts as having the completed outcome.
  return (
    task.status === 'completed' &&
    (task.outcomeKey === undefined || task.outcomeKey === COMPLETED_OUTCOME_KEY)
  );
}

/** Of two tasks with one id, the later one wins. */
export function taskMap<Task extends Pick<TaskRecord, 'id'>>(tasks: readonly Task[]): Map<string, Task> {
  return new Map(tasks.map((task) => [task.id, task]));
}

/** Whoever asks for many tasks of one workflow passes the map, so that it is built once. */
export function requiredDependenciesSatisfied(
  task: Pick<TaskRecord, 'inputConnections'>,
  tasks: readonly OutcomeTask[] | ReadonlyMap<string, OutcomeTask>,
): boolean {
  // Arrays have no "get", so this tells a ready-made map from a plain list.
  const byId = 'get' in tasks ? tasks : taskMap(tasks);
  return isReady(task, ({ fromTaskId }) => byId.get(fromTaskId));
}

export function dependencyReadinessStatus(
  task: Pick<TaskRecord, 'inputConnections'>,
  tasks: readonly OutcomeTask[] | ReadonlyMap<string, OutcomeTask>,
): 'not_started' | 'blocked' {
  return requiredDependenciesSatisfied(task, tasks) ? 'not_started' : 'blocked';
}

/** Whether every required connection finds its upstream task with the outcome that it waits for. */
export function isReady(
  { inputConnections }: Pick<TaskRecord, 'inputConnections'>,
  upstreamOf: (connection: InputConnection, position: number) => Outcome | undefined,
): boolean {
  // A task without connections is ready, and an optional connection never holds one back. A
  // required connection whose upstream task cannot be found does.
  return inputConnections.every((connection, position) => {
    if (!connection.required) return true;
    const upstream = upstreamOf(connection, position);
    return upstream !== undefined && taskMatchesOutcome(upstream, connection.outcomeKey);
  });
}

/** Every task reachable downstream of the source, nearest first and then in list order, without the source itself. */
export function downstreamTaskIds(sourceTaskId: string, tasks: readonly Connected[]): string[] {
  const links = new TaskLinks(tasks);
  const source = links.numberOf(sourceTaskId);
  if (source === undefined) return [];
  const reached = links.downstream([source]);
  // The walk lists its starting task first, so the slice drops the source.
  return reached.slice(1).map((number) => links.idOf(number));
}

/** One violation for each connection that closes a loop, at the task where the walk entered the loop again. */
export function cycleViolations(tasks: readonly Connected[]): GraphViolation[] {
  return cyclesOf(new TaskLinks(tasks));
}

export function validateWorkflowGraph<Graph extends WorkflowGraph>(
  graph: Graph,
): RuleResult<Graph, GraphViolationCode> {
  const violations = graphViolations(graph, new TaskLinks(graph.tasks));
  return violations.length === 0 ? ruleSuccess(graph) : { ok: false, violations };
}

/** For whoever goes on to walk the links of the same tasks. */
export function graphViolations(graph: WorkflowGraph, links: TaskLinks<GraphTask>): GraphViolation[] {
  const taskIds = new IdMap<true>();
  const connectionIds = new IdMap<true>();
  const violations: GraphViolation[] = [];
  // Runs through the connections of all tasks in list order: after a first task with two
  // connections, the next task starts at 2. It must advance once for each connection, faulty or
  // not, or every later one would be checked against the wrong upstream task.
  let link = 0;
  for (const [index, task] of graph.tasks.entries()) {
    const report = (code: GraphViolationCode, ...rest: (string | number)[]) =>
      violations.push(violation(code, ['tasks', index, ...rest]));
    // A false result from set means that the id was already there, so the first holder goes
    // unreported and each repeat is named. Connection ids below work the same way, but across the
    // whole graph.
    if (links.hasRepeatedTasks && !taskIds.set(task.id, true)) report('duplicate_task_id', 'id');
    if (task.workflowId !== graph.workflowId) report('cross_workflow_task', 'workflowId');

    const contradictory = contradictoryConnections(task);
    for (const [position, connection] of task.inputConnections.entries()) {
      const place = ['inputConnections', position] as const;
      if (!connectionIds.set(connection.id, true)) report('duplicate_connection_id', ...place, 'id');
      if (contradictory.has(connection)) report('invalid_error_dependency', ...place);
      if (connection.fromTaskId === task.id) report('self_connection', ...place, 'fromTaskId');
      const upstream = links.upstreamTask(link);
      link += 1;
      if (upstream === undefined) report('dangling_connection', ...place, 'fromTaskId');
      else if (upstream.workflowId !== task.workflowId) {
        report('cross_workflow_connection', ...place, 'fromTaskId');
      }
      if (!isWorkflowOutcomeKey(connection.outcomeKey)) {
        report('unsupported_outcome_key', ...place, 'outcomeKey');
      }
    }
  }
  return violations.concat(cyclesOf(links));
}

/**
 * The tasks that are finished or can never run; when that is all of them, the workflow may be completed.
 * A task that failed for good counts only when another one waits for its error.
 */
export function workflowClosureTaskIds(tasks: readonly ClosureTask[]): string[] {
  // The filter keeps optional connections out of the downstream walk, since they cannot stop a
  // task from running.
  const links = new TaskLinks(tasks, ({ required }) => required);
  // Only a task that has not begun can be cut off; one in any other state stays open until it ends
  // by itself.
  const isWaiting = (task: ClosureTask) => task.status === 'blocked' || task.status === 'not_started';
  // Flags are only ever raised, because a task may be closed through a later task's connection
  // before or after its own turn in the loop.
  const isClosed = new Uint8Array(links.size);
  const cutOff: number[] = [];
  for (let number = 0; number < links.size; number += 1) {
    const task = links.taskAt(number);
    if (task === undefined) continue;
    if (task.status === 'completed' || task.status === 'cancelled') isClosed[number] = 1;
    let isCutOff = false;
    for (const [position, { required, outcomeKey }] of task.inputConnections.entries()) {
      const source = links.upstreamOf(number, position);
      const upstream = links.taskAt(source);
      if (!required || upstream === undefined) continue;
      const hasFailed = taskMatchesOutcome(upstream, 'error');
      // Say A has failed for good, B requires its completion and C requires its error. C closes A,
      // B is cut off, and C stays open until it has run. Without C, A itself would stay open. The
      // reverse also cuts off: once A has completed, a task that requires its error can never
      // start.
      if (outcomeKey === 'error') {
        if (hasFailed) isClosed[source] = 1;
        isCutOff ||= upstream.status === 'completed';
      } else isCutOff ||= outcomeKey === COMPLETED_OUTCOME_KEY && hasFailed;
    }
    // Decided only after all connections were seen, as a later one may still close its own failed
    // source.
    if (isCutOff && isWaiting(task)) cutOff.push(number);
  }
  // Closes the cut-off tasks and the waiting ones behind them: if D requires B and B can never
  // run, neither can D.
  for (const number of links.downstream(cutOff, isWaiting)) isClosed[number] = 1;
  const closed: string[] = [];
  for (const [number, flag] of isClosed.entries()) if (flag === 1) closed.push(links.idOf(number));
  return closed;
}

export interface TaskReview {
  readonly score: number;
  readonly comment: string | null;
  readonly reviewedBy: string;
  readonly reviewedAt: string;
  readonly reviewedOutputHash: string;
}

export function currentTaskReview(task: TaskReviewFields): TaskReview | null {
  const { reviewScore, reviewComment, reviewedBy, reviewedAt, reviewedOutputHash } = task;
  // Compares with null, so a score of 0 is still a review. The comment may be missing.
  if (reviewScore === null || reviewedBy === null || reviewedAt === null || reviewedOutputHash === null) {
    return null;
  }
  return { score: reviewScore, comment: reviewComment, reviewedBy, reviewedAt, reviewedOutputHash };
}

/**
 * A mark of 0 means not reached yet, VISITING means on the current path, and DONE means that
 * everything upstream has been walked.
 */
const VISITING = 1;
const DONE = 2;

function cyclesOf(links: TaskLinks<Connected>): GraphViolation[] {
  const marks = new Uint8Array(links.size);
  const violations: GraphViolation[] = [];
  // An explicit stack of half-walked tasks instead of recursion, so a long chain cannot exhaust
  // the call stack.
  const path: { readonly number: number; readonly inputs: number; next: number }[] = [];
  const enter = (number: number) => {
    const task = links.taskAt(number);
    if (task === undefined || marks[number] === DONE) return;
    // With A waiting for B and B for A, the walk enters A, then B, then meets A still on the path
    // and reports A once. Two branches that meet in a DONE task are no loop.
    if (marks[number] === VISITING) {
      violations.push(violation('workflow_graph_cycle', ['tasks', task.id, 'inputConnections']));
      return;
    }
    marks[number] = VISITING;
    path.push({ number, inputs: task.inputConnections.length, next: 0 });
  };
  for (let start = 0; start < links.size; start += 1) {
    enter(start);
    for (let step = path.at(-1); step !== undefined; step = path.at(-1)) {
      if (step.next < step.inputs) {
        // Advances before entering, because enter may put another task on top; when the walk comes
        // back, this one must go on with its next input.
        step.next += 1;
        enter(links.upstreamOf(step.number, step.next - 1));
      } else {
        marks[step.number] = DONE;
        path.pop();
      }
    }
  }
  return violations;
}

/**
 * Shared by all tasks without an error connection, hence read-only.
 */
const NONE: ReadonlySet<InputConnection> = new Set();

/** An optional wait for an error, or a wait for both outcomes of one task. */
function contradictoryConnections({ inputConnections }: Connected): ReadonlySet<InputConnection> {
  if (!inputConnections.some(({ outcomeKey }) => outcomeKey === 'error')) return NONE;
  // Optional connections do not clash: a required error and an optional completion from the same
  // task may stand together.
  const required = inputConnections.filter((connection) => connection.required);
  const from = (connections: readonly InputConnection[]) =>
    new Set(connections.map((connection) => connection.fromTaskId));
  const errors = from(required.filter(({ outcomeKey }) => outcomeKey === 'error'));
  const others = from(required.filter(({ outcomeKey }) => outcomeKey !== 'error'));
  return new Set(
    inputConnections.filter((connection) => {
      // If completion and error of A are both required, both connections are marked. The set holds
      // the connection objects themselves, so callers must look up the same objects.
      if (!connection.required) return connection.outcomeKey === 'error';
      return errors.has(connection.fromTaskId) && others.has(connection.fromTaskId);
    }),
  );
}
