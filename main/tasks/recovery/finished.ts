import { isFinalHarnessResponse } from '../../contracts/harness/responses.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { awaitedInput, cancelPrompt, isWorking, observeChat, readMessages } from '../history/reads.ts';
import { runReplies } from '../history/replies.ts';
import type { TaskAgentDispatch } from '../journal/record.ts';
import { isPublished, releaseClosingReply } from '../runs/closing-reply.ts';

/** The task is completed or in review. Its run retires once its last words stand on the task. */
export async function recoverFinishedTask(run: TaskRunContext, record: TaskAgentDispatch): Promise<void> {
  const { journal, state } = run;
  const retire = () => {
    if (!journal.current(record)?.resumption) journal.amend(record, { retired: true });
  };
  const chat = await observeChat(run, record);
  if (!chat) return journal.forget(record);
  if (isWorking(chat)) return void state.urgent.add(record.taskId);
  if (awaitedInput(chat)) {
    await cancelPrompt(run, record);
    if (await releaseClosingReply(run, record)) retire();
    return;
  }
  const messages = await readMessages(run, record);
  const newest = messages.findLast(({ summary }) => !summary);
  const isFinal = newest !== undefined && isFinalHarnessResponse(newest);
  const hasBrokenOff =
    chat.state === 'failed' || newest?.state === 'cancelled' || newest?.state === 'interrupted';
  const isShared = runReplies(messages, record).every((reply) => isPublished(run, record, reply));
  if (isShared && (isFinal || hasBrokenOff) && (await releaseClosingReply(run, record)) && isFinal) retire();
}
