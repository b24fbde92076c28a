/*
 * Finds out from the chat whether a run's closing words are still coming, were cut off or are
 * there, and settles the record accordingly. The chat's state is judged first, and messages are
 * read only when it neither works nor waits for input. Where a final reply is missing but owed,
 * endOfTurn decides whether the turn may be taken up again through interrupt.
 */
import type { HarnessMessage } from '../../contracts/harness/messages.ts';
import { isFinalHarnessResponse } from '../../contracts/harness/responses.ts';
import type { HarnessSession } from '../../contracts/harness/sessions.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { awaitedInput, cancelPrompt, isWorking, observeChat, readMessages } from '../history/reads.ts';
import { runReplies } from '../history/replies.ts';
import type { TaskAgentDispatch } from '../journal/record.ts';
import { isPublished, releaseClosingReply } from '../runs/closing-reply.ts';
import { interrupt, owesClosingReply } from '../runs/interruption.ts';
import { hasIdleSettled } from './idle.ts';
import { wasCutOff } from './outcomes.ts';

/** The task is completed or in review. Its run retires once its last words stand on the task. */
export async function recoverFinishedTask(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
): Promise<void> {
  const { journal, state } = run;
  const retire = () => {
    // Reads the journal anew, because a resumption may have been entered during the waits before.
    // Such a run goes on and must not retire.
    if (!journal.current(record)?.resumption) journal.amend(record, { retired: true });
  };
  const chat = await observeChat(run, record);
  if (!chat) return journal.forget(record);
  if (isWorking(chat)) {
    // Work ends the idle observation. If the old time stayed, the next short pause could count as
    // settled at once.
    if (record.idleObservedAt !== undefined) journal.amend(record, { idleObservedAt: undefined });
    return state.keys.markUrgent(record.taskId);
  }
  if (awaitedInput(chat)) {
    await cancelPrompt(run, record);
    if (await releaseClosingReply(run, record)) retire();
    return;
  }
  const messages = await readMessages(run, record);
  // A summary is passed over, since it is not an answer and would hide the real last message.
  const newest = messages.findLast(({ summary }) => !summary);
  const isFinal = newest !== undefined && isFinalHarnessResponse(newest);
  if (!isFinal && owesClosingReply(record, task)) {
    const end = await endOfTurn(run, record, chat, newest);
    if (end === 'unknown') return state.keys.markUrgent(record.taskId);
    // If the interruption is not taken up, the run is settled below like one that ended.
    if (end === 'cut_off' && (await interrupt(run, record, task))) return;
  }
  const hasBrokenOff =
    chat.state === 'failed' || newest?.state === 'cancelled' || newest?.state === 'interrupted';
  const isShared = runReplies(messages, record).every((reply) => isPublished(run, record, reply));
  // The order counts: the closing reply is released only after each reply is published. A turn
  // that broke off, say with a newest message that is cancelled, gets that release too, but only a
  // final answer retires the record.
  if (isShared && (isFinal || hasBrokenOff) && (await releaseClosingReply(run, record)) && isFinal) retire();
}

/** Only a turn that was cut off goes on, not one that the member stopped or that failed by itself. */
async function endOfTurn(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  chat: HarnessSession,
  newest: HarnessMessage | undefined,
): Promise<'cut_off' | 'ended' | 'unknown'> {
  // The stored record is preferred, as the end of the turn may have been entered after the given
  // one was read.
  const { terminal } = run.journal.current(record) ?? record;
  if (terminal && terminal.status !== 'failed') return 'ended';
  // A failed chat speaks for this turn only if its newest message is the assistant's. After an
  // unanswered prompt, the checks below decide instead.
  const hasFailed = terminal !== undefined || (chat.state === 'failed' && newest?.role === 'assistant');
  if (hasFailed || newest?.state === 'interrupted') {
    return (await wasCutOff(run, record)) ? 'cut_off' : 'ended';
  }
  if (newest?.state === 'cancelled' || newest?.state === 'failed') return 'ended';
  // The process may have died before anybody heard how the turn ended.
  return hasIdleSettled(run, record) ? 'cut_off' : 'unknown';
}
