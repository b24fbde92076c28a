/*
 * Decides what a user message in a task's chat means for the task's run. Acceptance works through
 * one prompt at a time per task: it notes the prompt in the journal's queue, asks the cloud about
 * the task, then resumes the run under the prompt or drops it. A subagent's result takes a shorter
 * path that keeps the launch. The journal record is shared with recovery and can change during any
 * wait, so it is read again after each one. While an acceptance is pending, the end of a turn is
 * held back and handed to recovery afterwards.
 */
import type { TaskRecord } from '../../repositories/records.ts';
import { TaskRunContext } from '../access/run-context.ts';
import type { ExecutorState } from '../executor/state.ts';
import { readMessages } from '../history/reads.ts';
import { findPrompt } from '../history/replies.ts';
import { deliveredJob, hasPendingChildren } from '../journal/child-work.ts';
import {
  isSuperseded,
  MAX_PROMPT_ID_LENGTH,
  runPromptId,
  withIds,
  type TaskAgentDispatch,
} from '../journal/record.ts';
import { recordOfChat } from './queries.ts';
import { mayResume, newResumption, resumeDispatch, takesFollowUps } from './resumption.ts';

/** A user message in a task's chat. */
interface ChatPrompt {
  readonly taskId: string;
  readonly sessionId: string;
  readonly promptId: string;
}

/** The engine reports a prompt again when its turn ends. */
function isKnown(record: TaskAgentDispatch, promptId: string): boolean {
  // A queued prompt does not count as known, so handing it in again is not turned away.
  return promptId === runPromptId(record) || isSuperseded(record, promptId);
}

/** The chat has taken a prompt. A member's continues the run under a new launch, a subagent's result under the same. */
export async function acceptPrompt(state: ExecutorState, prompt: ChatPrompt): Promise<void> {
  if (state.draining) return;
  const { taskId } = prompt;
  const { acceptedPromptWork: chains } = state;
  // A failed acceptance must not block the prompts behind it, so its error is swallowed here; its
  // own caller still gets it.
  const work = Promise.resolve(chains.get(taskId))
    .catch(() => undefined)
    .then(() => accept(state, prompt));
  // Set before the first wait, so that `isCurrentTurn` and `executionContext` see the pending
  // acceptance at once.
  chains.set(taskId, work);
  try {
    await state.operations.track(work);
  } finally {
    // Only the last in the chain clears up. If B arrives while A is at work, the map holds B's
    // promise when A ends, and A leaves the entry alone.
    if (chains.get(taskId) === work) {
      chains.delete(taskId);
      if (state.turnsAwaitingAcceptance.delete(taskId)) state.keys.recoverSoon(taskId);
    }
  }
}

async function accept(state: ExecutorState, prompt: ChatPrompt): Promise<void> {
  const { taskId, sessionId, promptId } = prompt;
  const journal = state.journalFor(taskId);
  if (!journal) return;
  const stored = journal.read(taskId);
  if (stored && (stored.sessionId !== sessionId || isKnown(stored, promptId))) return;
  const job = deliveredJob(stored, promptId);
  // A result already marked as delivered needs nothing more.
  if (job) return job.phase === 'delivered' ? undefined : acceptDelivery(state, prompt);
  // Checked before the first wait, so that a prompt arriving during another's resumption is
  // journaled at once.
  if (queueBehindResumption(state, prompt)) return;

  await state.keys.recovered(taskId);
  const run = TaskRunContext.tryOpen(state);
  if (!run) return;
  // Must come before the cloud is asked: if loading fails, the queue is what recovery has to go
  // by.
  keepInQueue(state, prompt);
  const task = await run.loadTask(taskId).catch((error: unknown) => {
    state.keys.recoverSoon(taskId);
    throw error;
  });
  // The cloud has answered and the task takes no follow-up from here, so the prompt must not stay
  // queued to be tried again.
  if (!task?.runId || task.ownerId !== run.access.scope.accountId || !takesFollowUps(task))
    return dropFromQueue(state, prompt);
  if (!journal.read(taskId)) await takeOverChat(run, { taskId, sessionId, launchId: task.runId });
  await state.keys.recovered(taskId);
  // Another prompt may have begun its resumption during the waits above.
  if (queueBehindResumption(state, prompt)) return;
  // Keeps the order of arrival. With a queue of [a, b], the acceptance of b finds a first and
  // leaves the work to recovery. An empty queue makes this prompt the first.
  const [first = promptId] = journal.read(taskId)?.queuedPromptIds ?? [];
  if (first === promptId) await resume(run, task, prompt, true);
  else state.keys.recoverSoon(taskId);
}

/** Returns whether another prompt's resumption is pending. */
function queueBehindResumption(state: ExecutorState, { taskId, sessionId, promptId }: ChatPrompt): boolean {
  const record = recordOfChat(state, taskId, sessionId);
  // A prompt is not queued behind its own resumption.
  if (!record?.resumption || record.resumption.promptMessageId === promptId) return false;
  if (!isKnown(record, promptId)) {
    state.journalFor(taskId)?.amend(record, { queuedPromptIds: withIds(record.queuedPromptIds, promptId) });
    state.keys.recoverSoon(taskId);
  }
  return true;
}

/** An outage, or the end of this process, must not lose the prompt before the cloud has been asked: recovery asks again. */
function keepInQueue(state: ExecutorState, { taskId, sessionId, promptId }: ChatPrompt): void {
  const record = recordOfChat(state, taskId, sessionId);
  if (!record || record.resumption || isKnown(record, promptId)) return;
  // A continuation sent after an interruption arrives here as a user message too, but it is no
  // follow-up of the member.
  const isContinuation = record.interrupted?.continuationMessageId === promptId;
  if (isContinuation || promptId.length > MAX_PROMPT_ID_LENGTH) return;
  state.journalFor(taskId)?.amend(record, { queuedPromptIds: withIds(record.queuedPromptIds, promptId) });
}

function dropFromQueue(state: ExecutorState, { taskId, sessionId, promptId }: ChatPrompt): void {
  const record = recordOfChat(state, taskId, sessionId);
  if (!record?.queuedPromptIds?.includes(promptId)) return;
  const queuedPromptIds = record.queuedPromptIds.filter((id) => id !== promptId);
  state.journalFor(taskId)?.amend(record, { queuedPromptIds });
}

/** This computer has lost the record of a run whose chat it still has. */
async function takeOverChat(
  run: TaskRunContext,
  identity: Pick<TaskAgentDispatch, 'taskId' | 'sessionId' | 'launchId'>,
) {
  const candidate: TaskAgentDispatch = { ...identity, phase: 'admitted', receiptConfirmed: true };
  // The chat must contain the launch's own prompt; otherwise it is not shown to belong to this
  // run, and nothing is saved.
  if (!findPrompt(await readMessages(run, candidate), runPromptId(candidate))) return;
  const journal = run.state.journalFor(identity.taskId);
  // Read again after the wait, so as not to overwrite a record saved meanwhile.
  if (journal && !journal.read(identity.taskId)) journal.save(candidate);
}

async function acceptDelivery(
  state: ExecutorState,
  { taskId, sessionId, promptId }: ChatPrompt,
): Promise<void> {
  await state.keys.recovered(taskId);
  const pending = recordOfChat(state, taskId, sessionId);
  // A pending resumption has to finish first, since the result must join the run as it stands
  // afterwards.
  if (pending?.resumption) await resumeDispatch(TaskRunContext.open(state), pending);
  const record = recordOfChat(state, taskId, sessionId);
  if (record?.resumption) throw new Error('Task continuation is still awaiting admission');
  if (!record || record.retired || record.stopped || isKnown(record, promptId)) return;
  // The owed prompt stays the earliest one. If p1 is followed by results d1 and d2, the run's
  // prompt becomes d1, then d2, while p1 stays owed. The old terminal is cleared because the turn
  // goes on.
  state.journalFor(taskId)?.amend(record, {
    promptMessageId: promptId,
    owedPromptId: record.owedPromptId ?? runPromptId(record),
    awaitingPrompt: record.activePromptId !== promptId,
    supersededPromptIds: withIds(record.supersededPromptIds, runPromptId(record)),
    terminal: undefined,
    idleObservedAt: undefined,
  });
  state.keys.recoverSoon(taskId);
}

/** The chat has begun to answer a prompt. */
export function activatePrompt(state: ExecutorState, { taskId, sessionId, promptId }: ChatPrompt): void {
  const record = recordOfChat(state, taskId, sessionId);
  // A late report about a superseded prompt must not make it active again.
  if (!record || isSuperseded(record, promptId)) return;
  const { promptMessageId, resumption, queuedPromptIds = [] } = record;
  const isOfRun = [promptMessageId, resumption?.promptMessageId, ...queuedPromptIds].includes(promptId);
  if (!isOfRun && !deliveredJob(record, promptId)) return;
  // While a resumption is pending, only its prompt ends the wait. If the chat begins an older
  // queued prompt, that becomes active and the run goes on waiting.
  const awaitingPrompt = promptId !== (resumption?.promptMessageId ?? promptMessageId);
  if (record.activePromptId === promptId && record.awaitingPrompt === awaitingPrompt) return;
  state.journalFor(taskId)?.amend(record, { activePromptId: promptId, awaitingPrompt });
}

/** The member has brought the chat of a failed run back to life. Returns whether the run goes on. */
export async function resumeFailedRun(
  state: ExecutorState,
  task: TaskRecord,
  prompt: ChatPrompt,
): Promise<boolean> {
  await state.keys.recovered(task.id);
  const run = state.draining ? null : TaskRunContext.tryOpen(state);
  const hasFailed =
    task.status === 'error' && (task.runStatus === 'failed' || task.runStatus === 'reconciling');
  // A subagent's result does not revive a failed run.
  if (!run || !hasFailed || deliveredJob(run.journal.read(task.id), prompt.promptId)) return false;
  return state.operations.track(resume(run, task, prompt, false));
}

async function resume(run: TaskRunContext, task: TaskRecord, prompt: ChatPrompt, isAdmitted: boolean) {
  const { sessionId, promptId } = prompt;
  run.check();
  // Leaves the queue before the checks below, so that a prompt they refuse is not offered again.
  dropFromQueue(run.state, prompt);
  const record = recordOfChat(run.state, task.id, sessionId);
  // The record must hold the launch the cloud names, or the resumption would start from another
  // run.
  if (!record || record.launchId !== task.runId || !mayResume(record, task, promptId)) return false;
  const { resumption = newResumption(promptId, task.revision), terminal } = record;
  // The prompt whose end the terminal records cannot also be the one that revives the run.
  const isFresh = !isKnown(record, promptId) && promptId !== terminal?.promptMessageId;
  if (!isFresh || resumption.promptMessageId !== promptId || promptId.length > MAX_PROMPT_ID_LENGTH)
    return false;
  const resuming = run.journal.amend(record, {
    resumption,
    // Otherwise its output brought us here, so the answer has begun.
    ...(isAdmitted ? { awaitingPrompt: record.activePromptId !== promptId } : { activePromptId: promptId }),
  });
  return resuming !== null && resumeDispatch(run, resuming);
}

/** Whether the end of this record's turn may be reported as the end of the run. */
export function isCurrentTurn(
  { state, journal }: TaskRunContext,
  record: TaskAgentDispatch,
  { successful, dropped = false }: { readonly successful: boolean; readonly dropped?: boolean },
): boolean {
  const stored = journal.current(record);
  // A turn that another prompt has replaced, or is about to, does not speak for the run.
  if (!stored || stored.promptMessageId !== record.promptMessageId || stored.resumption || stored.stopped)
    return false;
  // Pending subagents hold back only a success; a failure is let through. A dropped prompt will
  // never begin, so waiting for it is no reason to hold back.
  if ((successful && hasPendingChildren(stored)) || (stored.awaitingPrompt && !dropped)) return false;
  if (!state.acceptedPromptWork.has(record.taskId)) return true;
  // The acceptance may yet turn out to be a follow-up. It hands the turn back when it ends.
  state.turnsAwaitingAcceptance.add(record.taskId);
  return false;
}
