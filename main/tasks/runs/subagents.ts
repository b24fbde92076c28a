/*
 * Carries the reported phases of a subagent's job into the run's journal record, which is read
 * once to judge the report and again just before it is amended.
 */
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { advancesSubagentWork, type SubagentWork } from '../../contracts/agents/subagent-work.ts';
import { subagentCompletionPromptId } from '../../support/subagent-prompt-id.ts';
import type { ExecutorState } from '../executor/state.ts';
import { acceptPrompt, activatePrompt } from './prompts.ts';
import { recordOfChat } from './queries.ts';

/** Records the phase of a job. A run settles only when every job's result has reached its chat. */
export async function observeSubagentWork(
  state: ExecutorState,
  taskId: string,
  sessionId: string,
  work: SubagentWork,
): Promise<void> {
  if (!state.journalFor(taskId)) throw new CapabilityFailure('unavailable');
  const read = () => {
    const record = recordOfChat(state, taskId, sessionId);
    if (!record || record.stopped || record.retired) return null;
    return { record, job: record.childWork?.find(({ jobId }) => jobId === work.jobId) };
  };
  const before = read();
  // Only a pending report fails without a live run; for a later phase it is dropped quietly.
  if (!before && work.phase === 'pending') throw new CapabilityFailure('task_execution_inactive');
  if (!before || !advancesSubagentWork(before.job, work, 'Task')) return;
  if (work.phase === 'delivered' && before.job?.phase === 'delivering') {
    // The prompt that brings the result is accepted and made active before the job is stored as
    // delivered.
    const prompt = { taskId, sessionId, promptId: subagentCompletionPromptId(work.jobId) };
    await acceptPrompt(state, prompt);
    activatePrompt(state, prompt);
  }
  // The run may have been stopped or retired during the await, so the first reading no longer
  // counts.
  const now = read();
  if (!now) return;
  state.journalFor(taskId)?.amend(now.record, { childWork: [work] });
  state.keys.recoverSoon(taskId);
}
