import { randomUUID } from 'node:crypto';
import { HarnessPromptSnapshotSchema } from '../../contracts/harness/prompts.ts';
import { isCompletedHarnessPrompt } from '../../contracts/harness/responses.ts';
import { TASK_CONTINUATION_PROMPT } from '../../contracts/work-items/launch-prompt.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { isLastingChatRefusal, PromptNotAdmittedError, TaskAgentRuntimePending } from '../access/errors.ts';
import { TaskRunContext } from '../access/run-context.ts';
import type { ExecutorState } from '../executor/state.ts';
import {
  awaitedInput,
  isWorking,
  observeChat,
  readChat,
  readMessages,
  suspendPrompt,
} from '../history/reads.ts';
import { findPrompt } from '../history/replies.ts';
import { taskAgentMessageId } from '../journal/identities.ts';
import { isContinuing, runPromptId, withIds, type TaskAgentDispatch } from '../journal/record.ts';
import { newResumption, resumeDispatch, takesContinuation } from './resumption.ts';

type Interruption = NonNullable<TaskAgentDispatch['interrupted']>;

/** The computer goes to sleep: stops every running turn, and marks it to be continued. */
export function suspendRuns(state: ExecutorState): void {
  const run = state.draining ? null : TaskRunContext.tryOpen(state);
  if (!run) return;
  const report = (error: unknown) => state.reports.warning(error, 'task_agent_sleep_stop_unavailable');
  const stopAll = async () => {
    for (const key of run.journal.unfinishedKeys()) await stopTurn(run, key).catch(report);
  };
  void state.operations.track(stopAll().catch(report));
}

async function stopTurn(run: TaskRunContext, key: string): Promise<void> {
  const isRunning = (record: TaskAgentDispatch | null): record is TaskAgentDispatch =>
    record?.phase === 'admitted' &&
    !(record.revoked || record.terminal || record.interrupted || isContinuing(record));
  const listed = run.journal.read(key);
  const chat = isRunning(listed) ? await readChat(run, listed) : null;
  const record = listed && chat && isWorking(chat) ? run.journal.current(listed) : null;
  if (!isRunning(record)) return;
  const promptMessageId = record.activePromptId ?? runPromptId(record);
  run.journal.amend(record, { interrupted: { promptMessageId } });
  run.state.keys.markUrgent(key);
  await suspendPrompt(run, record, promptMessageId);
}

/** Recovery has found the run's turn cut off. Returns false when it cannot be continued. */
export async function interrupt(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
): Promise<boolean> {
  const stored = run.journal.current(record);
  if (!stored || stored.resumption || stored.promptMessageId !== record.promptMessageId) return true;
  const interrupted = stored.interrupted ?? { promptMessageId: runPromptId(record) };
  const marked = run.journal.amend(stored, { interrupted, phase: 'admitted' });
  return !marked || continueInterrupted(run, marked, task);
}

/** Sends one continuation into the run's chat. Returns false when there is nothing to continue. */
export async function continueInterrupted(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
): Promise<boolean> {
  const { interrupted } = record;
  if (!interrupted || record.phase !== 'admitted') return false;
  const { promptMessageId, continuationMessageId: chosenId } = interrupted;
  const isLive = takesContinuation(record, task);
  const isClosing = owesClosingReply(record, task);
  const drop = () => {
    // One that was sent before the task ended is no follow-up.
    const ids = !isLive && chosenId && withIds(record.supersededPromptIds, chosenId);
    run.journal.amend(record, { interrupted: undefined, ...(ids && { supersededPromptIds: ids }) });
    return false;
  };
  const chat = isLive || isClosing ? await observeChat(run, record) : null;
  if (!chat || awaitedInput(chat)) return drop();
  if (isWorking(chat) && !chosenId) {
    await suspendPrompt(run, record, promptMessageId);
    return true;
  }
  const messages = await readMessages(run, record);
  if (!chosenId && isCompletedHarnessPrompt(messages, promptMessageId)) return drop();
  const continuationId = chosenId ?? taskAgentMessageId(randomUUID());
  if (!findPrompt(messages, continuationId)) {
    if (isWorking(chat)) return true;
    const turn = isClosing ? closingTurn(record, continuationId) : {};
    if (!(await sendContinuation(run, record, interrupted, continuationId, turn))) return drop();
  }
  if (isClosing) {
    // The agent may have finished the task after the continuation was sent.
    const turn = closingTurn(run.journal.current(record) ?? record, continuationId);
    run.journal.amend(record, { ...turn, interrupted: undefined });
  } else await resumeUnder(run, record, continuationId, task.revision);
  return true;
}

/** Whether the agent has finished the task, and has yet to say what came of it. */
export function owesClosingReply(
  { closingReplyReleased }: TaskAgentDispatch,
  { status, skippedAt }: TaskRecord,
): boolean {
  return (status === 'completed' || status === 'needs_review') && !skippedAt && !closingReplyReleased;
}

/** The continuation stays in the same run. Taken for a follow-up, it would open the finished task again. */
function closingTurn(record: TaskAgentDispatch, promptMessageId: string): Partial<TaskAgentDispatch> {
  const promptId = runPromptId(record);
  if (promptId === promptMessageId) return {};
  return {
    promptMessageId,
    supersededPromptIds: withIds(record.supersededPromptIds, promptId).filter((id) => id !== promptMessageId),
    owedPromptId: record.owedPromptId ?? promptId,
    terminal: undefined,
    idleObservedAt: undefined,
  };
}

/** Returns false when it can never be sent. */
async function sendContinuation(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  mark: Interruption,
  messageId: string,
  turn: Partial<TaskAgentDispatch>,
) {
  const settings = await continuationSettings(run, record, mark);
  // A pass can outlast the moment at which the computer goes to sleep.
  if (run.state.asleep) throw new TaskAgentRuntimePending();
  // The id is journaled first, so that a repeat sends the same message.
  const interrupted = { ...mark, continuationMessageId: messageId };
  if (!settings || !run.journal.amend(record, { ...turn, interrupted })) return false;
  const { selectedModelId, selectedAgent, modelVariant } = settings;
  try {
    await run.ask('messages.send', {
      sessionId: record.sessionId,
      messageId,
      delivery: 'queue',
      text: TASK_CONTINUATION_PROMPT,
      attachmentHandleIds: [],
      workspaceReferenceIds: [],
      skillSelections: [],
      connectorServerIds: [],
      selectedModelId,
      selectedAgent,
      modelVariant,
    });
    return true;
  } catch (error) {
    run.checkScope();
    if (isLastingChatRefusal(error)) return false;
    if (error instanceof PromptNotAdmittedError) run.journal.amend(record, { interrupted: mark });
    throw error;
  }
}

/** The model and agent of the turn that was cut off. A crash may have lost its snapshot; then those of an earlier one. */
async function continuationSettings(run: TaskRunContext, record: TaskAgentDispatch, mark: Interruption) {
  const earlier = record.supersededPromptIds?.toReversed() ?? [];
  for (const messageId of new Set([mark.promptMessageId, runPromptId(record), ...earlier])) {
    try {
      const answer = await run.ask('messages.restore', { sessionId: record.sessionId, messageId });
      const snapshot = HarnessPromptSnapshotSchema.parse(answer);
      if (snapshot.selectedModelId) return snapshot;
    } catch (error) {
      if (!isLastingChatRefusal(error)) throw error;
    }
  }
  return record.prepared?.prompt ?? null;
}

async function resumeUnder(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  promptId: string,
  revision: number,
) {
  const { journal } = run;
  const resumption = journal.current(record)?.resumption ?? newResumption(promptId, revision);
  const resuming = journal.amend(record, { awaitingPrompt: true, resumption });
  try {
    if (resuming) await resumeDispatch(run, resuming);
  } catch (error) {
    // A refusal has superseded the prompt, but the next pass must be able to resume under it.
    const superseded = run.isOfCurrentScope ? journal.current(record)?.supersededPromptIds : undefined;
    if (superseded?.includes(promptId)) {
      journal.amend(record, { supersededPromptIds: superseded.filter((id) => id !== promptId) });
    }
    throw error;
  }
}
