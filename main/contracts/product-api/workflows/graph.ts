/*
 * Parses the parts of a workflow's canvas: the nodes, which are its tasks, and the connections
 * between them. The parsers are put together from small field parsers, and the exported types are
 * derived from them, so a changed field changes its type as well. A workflow view lists both parts
 * side by side without matching one against the other.
 */
import { parsePersonView } from '../people/people.ts';
import {
  ProductContractError,
  TASK_EXECUTIONS,
  TASK_PRIORITIES,
  TASK_STATUSES,
  finiteNumber,
  list,
  named,
  nullable,
  nullableDate,
  nullableText,
  nullableTimestamp,
  oneOf,
  openText,
  optional,
  parseBoolean,
  parseId,
  parseRevision,
  parseTimestamp,
  record,
  text,
} from '../primitives/index.ts';
import { taskRetries, taskRunEvidence } from '../tasks/views.ts';

/**
 * Holds in both directions from the origin: -1,000,000 still passes, 1,000,001 does not.
 */
const FARTHEST = 1_000_000;

/** What a finished task left for later ones. The files are named, not tested. */
export const parseTaskHandoffView = record({
  summary: named('handoff summary', nullableText(131_072)),
  files: named('handoff files', list(named('handoff file', text(2048)), 10)),
});
export type TaskHandoffView = ReturnType<typeof parseTaskHandoffView>;

/**
 * Returns a parser for one axis, so that a refusal can say which, as in "position.x is invalid".
 * Fractions such as 0.5 pass.
 */
function coordinate(axis: 'x' | 'y') {
  return (value: unknown) => finiteNumber(value, `position.${axis}`, -FARTHEST, FARTHEST);
}

/** Where a task stands on the canvas of its workflow. */
export const parseCanvasPosition = record({ x: coordinate('x'), y: coordinate('y') });

/**
 * A node may have revision 0. Fields under `optional` may be left out; of these, `completedAt` and
 * `handoff` also take null, while `skippedAt` has to be a timestamp once it is given.
 */
export const parseWorkflowNode = record({
  position: parseCanvasPosition,
  ...taskRunEvidence,
  id: named('node id', parseId),
  revision: parseRevision,
  title: named('node title', text(512)),
  description: named('node description', openText(32_768)),
  instructions: named('node instructions', openText(131_072)),
  status: named('node status', oneOf(TASK_STATUSES)),
  execution: named('node execution', oneOf(TASK_EXECUTIONS)),
  priority: named('node priority', oneOf(TASK_PRIORITIES)),
  owner: parsePersonView,
  reviewer: nullable(parsePersonView),
  scheduledFor: named('node scheduledFor', nullableTimestamp),
  dueOn: named('node dueOn', nullableDate),
  /** Every required input of the node is satisfied. */
  ready: named('node ready', parseBoolean),
  ...taskRetries,
  completedAt: optional(named('node completedAt', nullableTimestamp)),
  handoff: optional(nullable(parseTaskHandoffView)),
  attentionKind: optional(named('node attentionKind', nullable(oneOf(['input', 'review'])))),
  feedbackRequired: optional(named('node feedbackRequired', parseBoolean)),
  skippedAt: optional(named('node skippedAt', parseTimestamp)),
  skipReason: optional(named('node skipReason', text(500))),
});
export type WorkflowNode = ReturnType<typeof parseWorkflowNode>;

/** The target waits for the source to end with this outcome; "error" leads to what repairs a failure. */
export function parseConnectionOutcome(value: unknown): 'completed' | 'error' {
  // Comparing with the two literals narrows the unknown value, so it can be returned without a
  // cast.
  if (value !== 'completed' && value !== 'error') {
    throw new ProductContractError('Workflow outcome is invalid');
  }
  return value;
}

/**
 * The two ends are checked as ids and nothing more. Code that follows a connection has to look up
 * its tasks and allow for one that is not in the view.
 */
export const parseWorkflowConnection = record({
  outcomeKey: parseConnectionOutcome,
  id: named('connection id', parseId),
  fromTaskId: parseId,
  toTaskId: parseId,
  required: parseBoolean,
});
export type WorkflowConnection = ReturnType<typeof parseWorkflowConnection>;
