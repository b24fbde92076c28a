/*
 * Derives from a step's raw fields the group and the look that the views show, and picks the step
 * to go on with. Both shownStep and nextStep build on stepGroup, so icon and order follow one
 * reading of a step.
 */
import type { ValueOf } from '../../data/readings.ts';
import type { StatusGroup } from '../../parts/status.tsx';
import { shownStatus, taskStatusGroup } from '../../rules/tasks.ts';

export type Workflow = ValueOf<'workflows.load'>;
export type Step = Workflow['nodes'][number];

const AT_WORK: readonly Step['runStatus'][] = ['running', 'reconciling'];

type Standing = Pick<Step, 'status' | 'execution' | 'runStatus'>;

/**
 * A step that a user carries out does not count as at work, whatever its runStatus says.
 */
export function stepGroup({ status, execution, runStatus }: Standing): StatusGroup {
  return taskStatusGroup(status, execution !== 'user' && AT_WORK.includes(runStatus));
}

/** What a step's icon and its label show. */
export function shownStep(step: Standing & Pick<Step, 'skippedAt'>): ReturnType<typeof shownStatus> {
  return shownStatus(step.status, stepGroup(step), step.skippedAt);
}

/**
 * This is filter and rank in one: a group that is missing here, such as 'done', is not picked by
 * nextStep.
 */
const URGENCY: readonly StatusGroup[] = [
  'needs_someone',
  'failed',
  'agent_working',
  'in_progress',
  'not_started',
  'waiting',
];

/** The task that moves the work on: what waits for somebody comes first. */
export function nextStep({ nodes }: Pick<Workflow, 'nodes'>): Step | null {
  // Sorting is stable, so of two steps in the same group the earlier node wins. With nothing ready
  // and open the result is null.
  const open = nodes.filter((node) => node.ready && URGENCY.includes(stepGroup(node)));
  const [next = null] = open.toSorted(
    (left, right) => URGENCY.indexOf(stepGroup(left)) - URGENCY.indexOf(stepGroup(right)),
  );
  return next;
}
