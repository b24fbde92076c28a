import type { SubagentWork } from '../../contracts/agents/subagent-work.ts';
import { subagentCompletionPromptId } from '../../support/subagent-prompt-id.ts';
import type { TaskAgentDispatch } from './record.ts';

/** The job whose result this user message hands to the task's chat. */
export function deliveredJob(record: TaskAgentDispatch | null, promptId: string): SubagentWork | undefined {
  return record?.childWork?.find(({ jobId }) => subagentCompletionPromptId(jobId) === promptId);
}

/** A cancelled job still owes its parent a notice. */
export function hasPendingChildren(record: TaskAgentDispatch | null): boolean {
  return record?.childWork?.some(({ phase }) => phase !== 'delivered') ?? false;
}

/** The same, but for a delivery that the chat is answering right now. */
export function hasOtherPendingChildren(record: TaskAgentDispatch): boolean {
  const { activePromptId, promptMessageId, childWork = [] } = record;
  const answered =
    activePromptId !== undefined && activePromptId === promptMessageId
      ? deliveredJob(record, activePromptId)
      : undefined;
  return childWork.some(
    (job) => job.phase !== 'delivered' && !(job === answered && job.phase === 'delivering'),
  );
}
