/*
 * Lists the tasks that a task waits for, each with its status and a button to open it.
 * Dependencies recorded on the task are shown directly; for a blocked board task without them they
 * are worked out from the flow. Both paths end in the same list, which vanishes when empty. A
 * separate hook names the stage that a blocked board task waits to see reached.
 */
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Fold } from '../../parts/fold.tsx';
import { StatusIcon } from '../../parts/status.tsx';
import { shownStatus, taskStatusGroup } from '../../rules/tasks.ts';
import { useFlow } from '../workflows/use-flow.ts';
import { Handoff } from './agent/handoff.tsx';
import css from './panel.module.css';
import type { Task } from './task.ts';

/**
 * Just the fields the list needs, so that a task's own dependencies and the steps of a running
 * flow both fit.
 */
type Dependency = Pick<Task['dependencies'][number], 'id' | 'title' | 'status' | 'runStatus'>;

interface WaitsForProps {
  readonly task: Task;
  readonly onOpen: (taskId: string) => void;
}

export function WaitsFor({ task, onOpen }: WaitsForProps) {
  const { dependencies, workflowId, status, workflowBoard } = task;
  return dependencies.length === 0 && status === 'blocked' && workflowBoard && workflowId !== null ? (
    <BoardDependencies taskId={task.id} workflowId={workflowId} onOpen={onOpen} />
  ) : (
    <Dependencies workflowId={workflowId} dependencies={dependencies} onOpen={onOpen} />
  );
}

/** The stage that a blocked task's item has yet to reach, if it is not there already. */
export function useAwaitedStage({ id, status, workflowBoard }: Task): string | undefined {
  // A hook cannot be skipped, so a task to which this does not apply reads with a null id.
  const taskId = status === 'blocked' && workflowBoard ? id : null;
  const item = useReading('workflowBoards.request', { action: 'context', workflowId: null, taskId }).value
    ?.context;
  // The item maps node ids to task ids; this goes the other way, from the task to its node and
  // that node's stage.
  const stateId = item?.definition.nodes.find((node) => item.taskIds[node.id] === id)?.stateId;
  // Also covers the time before anything is read, when both sides are undefined.
  if (stateId === item?.stateId) return undefined;
  return item?.definition.states.find((state) => state.id === stateId)?.name;
}

/** On a board the order lies in the flow: a task waits for the item's current stage, or for its predecessors in it. */
function BoardDependencies({
  taskId,
  workflowId,
  onOpen,
}: Pick<WaitsForProps, 'onOpen'> & { readonly taskId: string; readonly workflowId: string }) {
  const { item, running } = useFlow(workflowId);
  if (!item || !running) return null;
  const { nodes, edges } = item.definition;
  const own = nodes.find(({ id }) => item.taskIds[id] === taskId);
  // Say the item is at stage 1 with nodes a and b, and this task is c in stage 2: it waits for a
  // and b. Once the item is at stage 2, only the sources of edges into c count. A task without a
  // node takes the first way.
  const earlier =
    own?.stateId === item.stateId
      ? edges.filter(({ to }) => to === own.id).map(({ from }) => from)
      : nodes.filter(({ stateId }) => stateId === item.stateId).map(({ id }) => id);
  // Two edges may share a source, so ids are made unique; those without a step in the running flow
  // drop out.
  const steps = [...new Set(earlier)].flatMap((id) => running.steps.get(id) ?? []);
  return <Dependencies workflowId={workflowId} dependencies={steps} onOpen={onOpen} />;
}

interface DependenciesProps extends Pick<WaitsForProps, 'onOpen'> {
  readonly workflowId: string | null;
  readonly dependencies: readonly Dependency[];
}

function Dependencies({ workflowId, dependencies, onOpen }: DependenciesProps) {
  const { t } = useTexts();
  if (dependencies.length === 0) return null;
  return (
    <Fold label={t('tasks.waitsFor')}>
      <ul className={css.dependencies}>
        {dependencies.map(({ id, title, status, runStatus }) => {
          const shown = shownStatus(status, taskStatusGroup(status, runStatus === 'running'));
          const state = t(shown.label);
          return (
            <li key={id}>
              <button type="button" onClick={() => onOpen(id)}>
                <StatusIcon status={shown.status} label={state} />
                <span>{title}</span>
                <span aria-hidden="true">{state}</span>
              </button>
              {workflowId !== null && <Handoff taskId={id} workflowId={workflowId} />}
            </li>
          );
        })}
      </ul>
    </Fold>
  );
}
