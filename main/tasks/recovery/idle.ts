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

/** What the chat's messages tell of the run's turn. */
interface FoundTurn {
  readonly messages: readonly HarnessMessage[];
  /** The newest answer to the run's prompt. */
  readonly latest: HarnessMessage | undefined;
  readonly finished: boolean;
  readonly endedBadly: boolean;
}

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
  const turn = findTurn(chat ? await readMessages(run, record) : [], promptId);
  const { messages, latest, finished, endedBadly } = turn;
  if (task.status === 'needs_input' && !endedBadly) return;
  // The news that the answer began may have been lost with the process.
  if (latest && isAwaited(run, record)) {
    journal.amend(record, { awaitingPrompt: false, activePromptId: promptId });
  }
  if (await continueTurn(run, record, task, chat, turn)) return;

  if (!(await run.sessionCurrent(record))) return;
  const hasQueued = () => hasQueuedMessages(state, task.id, record.sessionId ?? '');
  if (finished && ((await hasQueued()) || hasDismissedQuestions(run, record))) return;
  const dropped = !latest && isAwaited(run, record) && !(await hasQueued());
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
  state.keys.markUrgent(task.id);
}

function findTurn(messages: readonly HarnessMessage[], promptId: string): FoundTurn {
  const latest = latestHarnessResponse(messages, promptId);
  return {
    messages,
    latest,
    finished: isCompletedHarnessPrompt(messages, promptId),
    endedBadly: latest !== undefined && latest.state !== 'complete' && latest.state !== 'streaming',
  };
}

/** Whether nobody has heard yet that the agent began to answer the run's prompt. */
function isAwaited({ journal }: TaskRunContext, record: TaskAgentDispatch): boolean {
  const stored = journal.current(record);
  return (
    stored?.promptMessageId === record.promptMessageId &&
    stored?.awaitingPrompt === true &&
    !stored.resumption
  );
}

/** Continues a turn that was cut off. Returns whether the turn may still go on, so that it has no outcome yet. */
async function continueTurn(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
  chat: HarnessSession | null,
  { messages, latest, finished, endedBadly }: FoundTurn,
): Promise<boolean> {
  if (latest?.state === 'interrupted' && (await interrupt(run, record, task))) return true;
  if (finished || endedBadly) return false;
  if (!hasIdleSettled(run, record)) {
    run.state.keys.markUrgent(task.id);
    return true;
  }
  // A member takes a follow-up back by going back in the chat. Any other prompt still waits for its answer.
  const isTakenBack = isAwaited(run, record) && chat !== null && chat.revertedMessageId !== null;
  const hasPrompt = findPrompt(messages, runPromptId(record));
  if (hasPrompt && !isTakenBack && (await interrupt(run, record, task))) return true;
  return task.runStatus === 'reconciling';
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
