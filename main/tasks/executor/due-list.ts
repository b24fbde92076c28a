import type { TaskRunContext } from '../access/run-context.ts';
import { launchTask } from '../launch/launch.ts';
import { runTaskAgentBatch } from './batch.ts';

/** A shorter page is the last. */
const DUE_PAGE_SIZE = 20;

export async function launchDueTasks(run: TaskRunContext): Promise<void> {
  const { state } = run;
  if (!run.activationReady) return state.deferActivation();
  state.waitingForActivation = false;
  const { organizationId } = run.access.scope;
  const page = await run.cloud((cloud, signal) =>
    cloud.listDueTaskAgents(organizationId, signal, state.dueAfter),
  );
  let visited = 0;
  await runTaskAgentBatch(page, async (task) => {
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
  if (visited === page.length && page.length < DUE_PAGE_SIZE) state.dueAfter = null;
}
