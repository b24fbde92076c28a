// Runs as a worker thread.
import { parentPort } from 'node:worker_threads';
import { withDraftState } from '../../local-data/device-state.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import type { DraftTask } from './draft-operations.ts';
import type { RecentDrafts } from './draft-store.ts';
import { WorkflowTemplateLocalDrafts, WorkflowTemplateRecoveryConflict } from './local-drafts.ts';

/**
 * Lives as long as the thread, while the drafts object is built anew for each message. Without it
 * a long draft would have to be read whole for each task.
 */
const recent: RecentDrafts = new RecentMap(1);

parentPort?.on('message', ({ file, scope, now, operation, values }: DraftTask) => {
  try {
    const answer = withDraftState(file, (state) => {
      // The clock stands still at the time the task brought along.
      const drafts = new WorkflowTemplateLocalDrafts(state, scope, () => now, recent);
      return Reflect.apply(drafts[operation], drafts, values) as unknown;
    });
    parentPort?.postMessage({ answer });
  } catch (error) {
    // Errors lose their class on the way between threads.
    if (!(error instanceof WorkflowTemplateRecoveryConflict)) throw error;
    parentPort?.postMessage('conflict');
  }
});
