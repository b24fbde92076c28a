/*
 * Runs one round of recovery over journal records as a batch. `state.recoveryAfter` carries the
 * place in the journal from pass to pass, while `state.keys` holds the urgent keys, so a failed
 * record need not wait for its page to come round.
 */
import { DeviceStateDecodeError } from '../../local-data/device-state.ts';
import { TaskAgentRecoveryPending, TaskAgentRuntimePending } from '../access/errors.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { runTaskAgentBatch } from '../executor/batch.ts';
import { DEVICE_KEY } from '../journal/journal.ts';
import { recoverLaunch } from './launch.ts';

const KEYS_PER_PASS = 20;

/** Recovers the urgent records, then the next page of the journal. A failure of one record never stops the others. */
export async function recoveryPass(run: TaskRunContext): Promise<void> {
  const { state } = run;
  const page = run.journal.keyPage(state.recoveryAfter, KEYS_PER_PASS);
  for (const key of state.wakeups.overdue()) state.keys.markUrgent(key);
  const { urgent } = state.keys;
  // An urgent key may also be on the page and must not run twice in one batch.
  const listed = page.filter((key) => key !== DEVICE_KEY && !urgent.includes(key));
  let deferred = 0;
  await runTaskAgentBatch([...urgent, ...listed], async (key) => {
    if (!run.isCurrent) return;
    try {
      await state.keys.recover(key, () => recoverLaunch(run.forRecovery(), key));
    } catch (error) {
      // A record that cannot be decoded is reported but not made urgent.
      if (run.isOfCurrentScope && !(error instanceof DeviceStateDecodeError)) state.keys.markUrgent(key);
      if (error instanceof TaskAgentRuntimePending) deferred += 1;
      else if (!(error instanceof TaskAgentRecoveryPending)) state.reports.failure(error, 'recovery', key);
    }
  });
  if (deferred > 0) {
    state.reports.log(
      'info',
      'recovery.deferred',
      { stage: 'recovery', reason: 'runtime_pending', deferred },
      true,
    );
  }
  // Only a full page has a twentieth key. With 45 keys the pages hold 20, 20 and 5, and the last
  // sets the cursor to null.
  if (run.isCurrent) state.recoveryAfter = page[KEYS_PER_PASS - 1] ?? null;
}
