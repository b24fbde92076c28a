import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import { isCompletedHarnessPrompt, latestHarnessResponse } from '../../contracts/harness/responses.ts';
import type { HarnessSession } from '../../contracts/harness/sessions.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { readMessages } from '../history/reads.ts';
import { findPrompt } from '../history/replies.ts';
import { hasPendingChildren } from '../journal/child-work.ts';
import { runPromptId, type TaskAgentDispatch } from '../journal/record.ts';
import { interrupt } from '../runs/interruption.ts';
import { isCurrentTurn } from '../runs/prompts.ts';
import { hasQueuedMessages } from '../runs/queries.ts';
import { finalizeRun, hasDismissedQuestions, type Step } from './outcomes.ts';

/** A chat is also idle for a moment between taking a prompt and answering it. */
const IDLE_SETTLE_MS = 60_000;

const FINISHED = {
  terminalStatus: 'needs_input',
  failureStage: 'execution_completed',
  sanitizedReason: 'The linked chat finished this run.',
} as const;
const CANCELLED = {
  terminalStatus: 'cancelled',
  failureStage: 'execution_cancelled',
  sanitizedReason: 'The linked chat was stopped by the user.',
} as const;

/** The chat is idle or gone, and the end of its turn was missed: the outcome is read from its messages. */
export async function recoverIdleChat(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
  chat: HarnessSession | null,
): Promise<Step> {
  const { state, journal } = run;
  if (hasPendingChildren(journal.current(record))) return;
  const promptId = runPromptId(record);
  const messages = chat ? await readMessages(run, record) : [];
  const latest = latestHarnessResponse(messages, promptId);
  const finished = isCompletedHarnessPrompt(messages, promptId);
  const endedBadly = latest !== undefined && latest.state !== 'complete' && latest.state !== 'streaming';
  if (task.status === 'needs_input' && !endedBadly) return;
  const isAwaited = () => {
    const stored = journal.current(record);
    return (
      stored?.promptMessageId === record.promptMessageId &&
      stored?.awaitingPrompt === true &&
      !stored.resumption
    );
  };
  // The news that the answer began may have been lost with the process.
  if (latest && isAwaited()) journal.amend(record, { awaitingPrompt: false, activePromptId: promptId });
  if (latest?.state === 'interrupted' && (await interrupt(run, record, task))) return;
  if (!finished && !endedBadly) {
    if (!hasIdleSettled(run, record)) return void state.urgent.add(task.id);
    // A member takes a follow-up back by going back in the chat. Any other prompt still waits for its answer.
    const isTakenBack = isAwaited() && chat !== null && chat.revertedMessageId !== null;
    if (findPrompt(messages, promptId) && !isTakenBack && (await interrupt(run, record, task))) return;
    if (task.runStatus === 'reconciling') return;
  }

  if (!(await run.sessionCurrent(record))) return;
  const hasQueued = () => hasQueuedMessages(state, task.id, record.sessionId ?? '');
  if (finished && ((await hasQueued()) || hasDismissedQuestions(run, record))) return;
  const dropped = !latest && isAwaited() && !(await hasQueued());
  run.check();
  const stored = journal.current(record);
  if (stored?.terminal || stored?.interrupted) return 'look_again';
  if (!isCurrentTurn(run, record, { successful: finished, dropped })) return;

  const lastAnswer = dropped
    ? messages.findLast(({ role, summary }) => role === 'assistant' && !summary)
    : latest;
  const isCancelled = lastAnswer?.state === 'cancelled' && !lastAnswer.error;
  const outcome = finished ? FINISHED : isCancelled ? CANCELLED : unfinished(latest, endedBadly);
  const idempotencyKey = `task-launch-recovery:${record.launchId}:${outcome.terminalStatus}`;
  await finalizeRun(run, record, task, { ...outcome, idempotencyKey });
  if (!finished) return;
  state.reports.turnEnded(run.access.scope, task, record, promptId);
  state.urgent.add(task.id);
}

function unfinished(latest: HarnessMessage | undefined, endedBadly: boolean) {
  return {
    terminalStatus: endedBadly ? 'failed' : 'reconciling',
    failureStage: latest?.error?.code ?? 'execution_interrupted',
    sanitizedReason:
      latest?.error?.message ??
      'The local agent stopped without completing this task. Review the linked chat before retrying.',
  } as const;
}

/** A clock that was set back starts the observation anew. */
export function hasIdleSettled({ state, journal }: TaskRunContext, record: TaskAgentDispatch): boolean {
  const now = state.now();
  const { idleObservedAt = Infinity } = record;
  if (now < idleObservedAt) journal.amend(record, { idleObservedAt: now });
  return now - idleObservedAt >= IDLE_SETTLE_MS;
}
