/*
 * Launches the tasks that the cloud lists as due, one page per pass, with state.dueAfter as the
 * cursor between passes. While the engine or the local data is not ready, it launches nothing and
 * may ask for a failed engine instead.
 */
import type { TaskRunContext } from '../access/run-context.ts';
import { launchTask } from '../launch/launch.ts';
import { runTaskAgentBatch } from './batch.ts';

export async function launchDueTasks(run: TaskRunContext): Promise<void> {
  const { state } = run;
  if (!run.activationReady) {
    state.deferActivation();
    return bringBackEngine(run);
  }
  state.waitingForActivation = false;
  state.engineRequests.clear();
  const { tasks, next } = await listDueTasks(run);
  let visited = 0;
  await runTaskAgentBatch(tasks, async (task) => {
    if (!run.isCurrent || state.draining) return;
    if (!run.activationReady) return state.deferActivation();
    // Moved before the launch is awaited, so an interrupted page continues after the last task
    // begun.
    state.dueAfter = task.id;
    visited += 1;
    if (state.holds.isHeldForFolder(task)) return;
    // The launch has reported its own failure.
    await launchTask(state, { taskId: task.id, revision: task.revision, automatic: true }).catch(
      () => undefined,
    );
  });
  // Only a page visited to its end moves on to the next one. If activation is lost after 2 of 5
  // tasks, the null set by deferActivation stays, and the list starts from its top.
  if (visited === tasks.length) state.dueAfter = next;
}

const listDueTasks = (run: TaskRunContext) =>
  run.cloud((cloud, signal) =>
    cloud.listDueTaskAgents(run.access.scope.organizationId, signal, run.state.dueAfter),
  );

/** A task that has become due does not wait until somebody looks after a failed engine. */
async function bringBackEngine(run: TaskRunContext): Promise<void> {
  const { options, engineRequests } = run.state;
  if (options.runtime.isReadyForScope(run.access.scope)) return;
  const { tasks } = await listDueTasks(run);
  const isNew = tasks.some(({ id }) => !engineRequests.has(id));
  for (const { id } of tasks) engineRequests.add(id);
  if (isNew) options.bringBackEngine();
}
