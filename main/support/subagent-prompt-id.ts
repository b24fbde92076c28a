import { sha256 } from './digest.ts';

/** The message id under which a parent chat receives a job's result. Plugin and task executor both derive it. */
export function subagentCompletionPromptId(jobId: string): string {
  return `msg_${sha256(`subagent-result:${jobId}`).slice(0, 32)}`;
}
