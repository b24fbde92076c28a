import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import { isCompletedHarnessPrompt } from '../../contracts/harness/responses.ts';
import type { TaskRunEnd } from '../../repositories/collaboration.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { observeChat, readChat, readMessages } from '../history/reads.ts';
import { hasPendingChildren } from '../journal/child-work.ts';
import { runPromptId, type TaskAgentDispatch } from '../journal/record.ts';
import { interrupt } from '../runs/interruption.ts';
import { isCurrentTurn } from '../runs/prompts.ts';
import { hasQueuedMessages } from '../runs/queries.ts';

/** Prompts in a row without an answer, after which a run is given up. */
const MAX_UNANSWERED = 3;

/** What a step of recovery asks for next; nothing when it is done for this pass. */
export type Step = 'look_again' | 'authority_lost' | void;

type TurnEnd = NonNullable<TaskAgentDispatch['terminal']>;
type Outcome = Pick<TaskRunEnd, 'terminalStatus' | 'idempotencyKey' | 'failureStage' | 'sanitizedReason'>;

export async function finalizeRun(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
  outcome: Outcome,
) {
  const request = { ...run.identity(record), expectedRevision: task.revision, ...outcome };
  const ended = await run.cloud((cloud, signal) => cloud.finalizeTaskRun(request, signal));
  run.state.reports.changed(task.id);
  return ended;
}

export function hasDismissedQuestions({ journal }: TaskRunContext, record: TaskAgentDispatch): boolean {
  return (journal.current(record)?.dismissedQuestions?.length ?? 0) > 0;
}

/** The turn stopped before its answer, inside a model step, or between two: a step that called tools or summarized is never the last. */
export async function wasCutOff(run: TaskRunContext, record: TaskAgentDispatch): Promise<boolean> {
  const chat = await readChat(run, record);
  if (!chat) return false;
  const messages = await readMessages(run, record);
  const promptId = runPromptId(record);
  const last = messages.findLast(
    ({ role, parentMessageId }) => role === 'assistant' && parentMessageId === promptId,
  );
  if (!last) return chat.revertedMessageId === null && neverBegan(messages, promptId);
  if (last.state !== 'complete') return last.state === 'interrupted';
  return last.summary || last.finishReason === 'tool-calls';
}

/** The engine ended right after it had taken the prompt. What fails there by itself does so each time. */
function neverBegan(messages: readonly HarnessMessage[], promptId: string): boolean {
  const unanswered = messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1);
  return unanswered.length <= MAX_UNANSWERED && unanswered.some(({ id }) => id === promptId);
}

/** After a crash the harness also calls a chat failed whose turn had just ended well. */
export async function wasAnswered(run: TaskRunContext, record: TaskAgentDispatch): Promise<boolean> {
  if (!(await readChat(run, record))) return false;
  return isCompletedHarnessPrompt(await readMessages(run, record), runPromptId(record));
}

/** Tells the cloud of a turn's end that the journal holds. */
export async function reportTurnEnd(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
  terminal: TurnEnd,
): Promise<Step> {
  const { state, journal } = run;
  const { status, stage, reason, promptMessageId } = terminal;
  const successful = status === 'succeeded';
  if (!(await run.sessionCurrent(record))) return 'authority_lost';
  if (status === 'failed') {
    // After a crash the harness reports the turn that was cut off as a failed one.
    if ((await wasCutOff(run, record)) && (await interrupt(run, record, task))) return;
    if (await wasAnswered(run, record)) {
      if (runPromptId(journal.current(record) ?? record) === runPromptId(record))
        journal.amend(record, { terminal: undefined });
      return 'look_again';
    }
  }
  if (successful) {
    if (hasDismissedQuestions(run, record)) return;
    if (await hasOpenWork(run, record)) {
      await observeChat(run, record);
      return;
    }
    run.check();
  }
  if (!isCurrentTurn(run, record, { successful })) return;
  const ended = await finalizeRun(run, record, task, {
    // A finished turn does not prove the task done.
    terminalStatus: successful ? 'needs_input' : status,
    idempotencyKey: `task-run-terminal:${record.launchId}`,
    failureStage: stage,
    sanitizedReason: reason,
  });
  const neverBegan = status === 'failed' && record.phase === 'dispatching';
  if (ended.status === 'error' && neverBegan && !record.relaunchOf) {
    state.pendingRelaunches.add(task.id);
    return state.wake();
  }
  const isWaiting = ended.status === 'needs_input' && ended.runStatus === 'waiting_for_input';
  if (!isWaiting || !holdsEnd(journal.current(record), record, terminal)) return;
  journal.amend(record, { terminal: undefined });
  if (successful)
    state.reports.turnEnded(run.access.scope, task, record, promptMessageId ?? runPromptId(record));
  // The turn's reply is still to be published.
  return 'look_again';
}

/** An agent that works for this one, or a message that still waits for it. */
async function hasOpenWork({ state, journal }: TaskRunContext, record: TaskAgentDispatch): Promise<boolean> {
  return (
    hasPendingChildren(journal.current(record)) ||
    (await hasQueuedMessages(state, record.taskId, record.sessionId ?? ''))
  );
}

function holdsEnd(
  stored: TaskAgentDispatch | null,
  { promptMessageId }: TaskAgentDispatch,
  end: TurnEnd,
): boolean {
  return (
    stored !== null &&
    stored.promptMessageId === promptMessageId &&
    stored.terminal?.promptMessageId === end.promptMessageId &&
    stored.terminal?.status === end.status
  );
}
