import type { TaskRunContext } from '../access/run-context.ts';
import { launchTask } from '../launch/launch.ts';
import { runTaskAgentBatch } from './batch.ts';

export async function launchDueTasks(run: TaskRunContext): Promise<void> {
  const { state } = run;
  if (!run.activationReady) return state.deferActivation();
  state.waitingForActivation = false;
  const { organizationId } = run.access.scope;
  const { tasks, next } = await run.cloud((cloud, signal) =>
    cloud.listDueTaskAgents(organizationId, signal, state.dueAfter),
  );
  let visited = 0;
  await runTaskAgentBatch(tasks, async (task) => {
    if (!run.isCurrent || state.draining) return;
    if (!run.activationReady) return state.deferActivation();
    state.dueAfter = task.id;
    visited += 1;
    if (state.holds.isHeldForFolder(task)) return;
    // The launch has reported its own failure.
    await launchTask(state, { taskId: task.id, revision: task.revision, automatic: true }).catch(
      () => undefined,
    );
  });
  if (visited === tasks.length) state.dueAfter = next;
}
