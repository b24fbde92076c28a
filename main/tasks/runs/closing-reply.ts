/*
 * Carries the agent's answers from the chat to the task and controls when a workflow may go on
 * after them. Each step is journaled after the cloud has accepted it, so an interrupted pass can
 * be repeated: replies in `publishedReplyIds` are skipped, and a released hold is not released
 * again. Errors that may pass mark the task urgent, while lasting refusals do not.
 * `recoverClosingReply` uses the same publishing and release for a task that finished while its
 * prompt was still at 'dispatching'.
 */
import type { HarnessSession } from '../../contracts/harness/sessions.ts';
import { MAX_COMMENT_LENGTH } from '../../contracts/product-api/tasks/comments.ts';
import { cutText } from '../../contracts/values/text.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { isLastingCloudRefusal } from '../access/errors.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { isAtRest, observeChat, readChat, readMessages } from '../history/reads.ts';
import { holdsExactPrompt, runReplies, taskAgentReplies, type AgentReply } from '../history/replies.ts';
import { runPromptId, withIds, type TaskAgentDispatch } from '../journal/record.ts';

/** Asks the cloud to keep a workflow's next steps back until the run's last words are saved. Never rejects. */
export async function holdClosingReply(run: TaskRunContext, record: TaskAgentDispatch): Promise<void> {
  try {
    await run.cloud((cloud, signal) => cloud.holdTaskAgentClosingReply(run.identity(record), signal));
  } catch (error) {
    // A failed hold is only a warning, so the caller goes on without it.
    run.state.reports.warning(error, 'closing_reply.hold_failed', record.taskId);
  }
}

/** Returns false when the next pass has to try again. */
export async function releaseClosingReply(run: TaskRunContext, record: TaskAgentDispatch): Promise<boolean> {
  if (record.closingReplyReleased) return true;
  try {
    await run.cloud((cloud, signal) => cloud.releaseTaskAgentClosingReply(run.identity(record), signal));
  } catch (error) {
    run.check();
    run.state.reports.warning(error, 'closing_reply.release_failed', record.taskId);
    // A lasting refusal would come again on each attempt, so it falls through and is journaled as
    // released. Other errors leave the flag unset and bring the task back soon.
    if (!isLastingCloudRefusal(error)) {
      run.state.keys.markUrgent(record.taskId);
      return false;
    }
  }
  run.journal.amend(record, { closingReplyReleased: true });
  // The next steps are due now.
  run.state.reports.changed();
  return true;
}

export function isPublished(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  { messageId }: AgentReply,
): boolean {
  return run.journal.current(record)?.publishedReplyIds?.includes(messageId) ?? false;
}

async function publish(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
  chat: HarnessSession,
  reply: AgentReply,
): Promise<boolean> {
  if (isPublished(run, record, reply)) return true;
  const source = { expectedRevision: task.revision, sessionId: chat.id, sessionName: chat.title };
  const body = cutText(reply.body, MAX_COMMENT_LENGTH);
  const request = { ...run.identity(record), ...source, messageId: reply.messageId, body };
  // Without the cloud's acceptance the id stays out of the journal, so the reply still counts as
  // unpublished.
  if (!(await run.cloud((cloud, signal) => cloud.publishTaskAgentReply(request, signal)))) return false;
  // The ids are read anew after the call, so one that was added meanwhile is not lost.
  const publishedReplyIds = withIds(run.journal.current(record)?.publishedReplyIds, reply.messageId);
  run.journal.amend(record, { publishedReplyIds });
  run.state.reports.changed();
  return true;
}

function publicationFailed(run: TaskRunContext, taskId: string, error: unknown): void {
  run.check();
  run.state.reports.failure(error, 'reply_publication', taskId);
  if (!isLastingCloudRefusal(error)) run.state.keys.markUrgent(taskId);
}

/** Saves the answers of a chat at rest on its task, in their order. */
export async function publishReplies(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
): Promise<void> {
  const chat = await observeChat(run, record);
  if (!chat || !isAtRest(chat)) return;
  const replies = runReplies(await readMessages(run, record), record);
  try {
    for (const reply of replies) {
      // Stopping at the first reply that is not accepted keeps a later one from appearing before
      // it.
      if (!(await publish(run, record, task, chat, reply))) return;
    }
    // Reached only when all replies are published. If the journal now owes 'p2' while `record`
    // still names 'p1', the newer debt stays.
    if (record.owedPromptId && run.journal.current(record)?.owedPromptId === record.owedPromptId)
      run.journal.amend(record, { owedPromptId: undefined });
  } catch (error) {
    publicationFailed(run, task.id, error);
  }
}

/** For a task that was finished before the admission of its prompt was confirmed. Only a definite outcome ends the attempts. */
export async function recoverClosingReply(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
): Promise<'look_again' | void> {
  const isCurrent = () => isUndisturbed(run, record);
  if (record.closingReplyRecoveryAttempted || !isCurrent()) return;
  try {
    const chat = await readChat(run, record);
    // Nothing is marked as attempted while the chat is busy, so a later pass can try again.
    if (chat && !isAtRest(chat)) return;
    // A missing chat counts as a definite outcome: with no messages, the attempt is closed below
    // with `retired` false.
    const messages = chat ? await readMessages(run, record) : [];
    if (!isCurrent()) return;
    let retired = false;
    if (chat && holdsExactPrompt(messages, record)) {
      const promptId = runPromptId(record);
      // Only the prompt and the messages that name it as parent count, so an answer to another
      // prompt in the same chat is not published as this one's.
      const turn = messages.filter(
        ({ id, parentMessageId }) => id === promptId || parentMessageId === promptId,
      );
      const [reply] = taskAgentReplies(turn, promptId);
      if (!reply) {
        // The turn may only have been cut off, and then goes on like that of any other finished task.
        run.journal.amend(record, { phase: 'admitted' });
        return 'look_again';
      }
      retired = await publish(run, record, task, chat, reply);
      // If the release fails, the attempt stays open. The next one finds the reply among the
      // published ids, skips the cloud call and goes straight to the release.
      if (retired && !(await releaseClosingReply(run, record))) return;
    }
    // Checked again because the calls above take time, and a reset or a new prompt in between must
    // not be overwritten. `retired` is true only if the reply was published and the hold released.
    if (isCurrent()) run.journal.amend(record, { closingReplyRecoveryAttempted: true, retired });
  } catch (error) {
    publicationFailed(run, task.id, error);
  }
}

/**
 * True while the journal still shows the unconfirmed send that `record` describes. A stop, a
 * resumption, a queued prompt or a running reset means that something else now decides about the
 * run.
 */
function isUndisturbed({ journal, state }: TaskRunContext, record: TaskAgentDispatch): boolean {
  const now = journal.current(record);
  return (
    now?.phase === 'dispatching' &&
    now.promptMessageId === record.promptMessageId &&
    !(now.retired || now.stopped || now.resumption || now.awaitingPrompt || now.queuedPromptIds?.length) &&
    !state.keys.isResetting(record.taskId)
  );
}
