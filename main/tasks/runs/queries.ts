/*
 * Answers questions about a task's run from its journal record: which launch a chat belongs to,
 * whether it may act now, and whether more messages are due. `executionContext` first waits for
 * news of the chats and for any pending acceptance, then reads the record, and reads it again
 * after asking about queued messages. Nothing here writes to the journal.
 */
import { deadlineSignal } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import type { ExecutorState } from '../executor/state.ts';
import { hasOtherPendingChildren } from '../journal/child-work.ts';
import { isContinuing, runPromptId, type TaskAgentDispatch } from '../journal/record.ts';

const ACCEPTANCE_WAIT_MS = 10_000;

/** Which run of a task a chat holds, and whether it may act for it now. */
export interface TaskExecutionContext {
  readonly state:
    | 'unknown'
    | 'superseded'
    | 'missing'
    | 'wrong_chat'
    | 'continuation_pending'
    | 'subagent_results_pending'
    | 'stopped'
    | 'retired'
    | 'current';
  /**
   * Present only for stopped, retired and current runs; the refusals leave it out.
   */
  readonly launchId?: string;
  readonly attention: 'stopped' | 'question' | null;
}

const refused = (state: TaskExecutionContext['state']): TaskExecutionContext => ({ state, attention: null });

/** The task's record, when it names this chat. */
export function recordOfChat(
  state: ExecutorState,
  taskId: string,
  sessionId: string,
): TaskAgentDispatch | null {
  const record = state.journalFor(taskId)?.read(taskId);
  // A record that names another chat counts as none, so callers cannot act on it through the wrong
  // chat.
  return record?.sessionId === sessionId ? record : null;
}

export async function executionContext(
  state: ExecutorState,
  taskId: string,
  sessionId: string,
  signal?: AbortSignal,
): Promise<TaskExecutionContext> {
  // One deadline covers both waits below: if the first takes 7 seconds, 3 are left for the second.
  const patience = deadlineSignal(ACCEPTANCE_WAIT_MS, signal && [signal], state.scheduler);
  // A quick agent asks before its own answer has been heard of here, and would be told to wait for its own prompt.
  await raceSignal(state.options.chatsHeard(), patience).catch(() => undefined);
  const acceptance = state.acceptedPromptWork.get(taskId);
  const isAccepted =
    !acceptance ||
    (await raceSignal(acceptance, patience).then(
      () => true,
      () => false,
    ));
  // The caller's own abort is thrown as an error, while running out of patience or a failed
  // acceptance becomes a refusal.
  signal?.throwIfAborted();
  if (!isAccepted) return refused('continuation_pending');
  if (!state.access) return refused('unknown');
  const journal = state.journalFor(taskId);
  if (!journal) return refused('superseded');
  const before = journal.read(taskId);
  if (!before) return refused('missing');
  if (before.sessionId !== sessionId) return refused('wrong_chat');
  if (isContinuing(before) || (await state.options.hasQueuedMessages(sessionId, runPromptId(before)))) {
    return refused('continuation_pending');
  }
  signal?.throwIfAborted();
  const record = state.journalFor(taskId)?.current(before);
  // The record may have changed during the wait above. Had it moved to another prompt, the answer
  // about queued messages would concern the old one.
  const hasMoved = !record || record.promptMessageId !== before.promptMessageId || isContinuing(record);
  if (hasMoved || state.acceptedPromptWork.has(taskId)) return refused('continuation_pending');
  if (hasOtherPendingChildren(record)) return refused('subagent_results_pending');
  if (record.awaitingPrompt) return refused('continuation_pending');
  const { launchId, stopped, retired, dismissedQuestions = [] } = record;
  // Tested before `retired`, so a run that is both is reported as stopped.
  if (stopped) return { state: 'stopped', launchId, attention: 'stopped' };
  return {
    state: retired ? 'retired' : 'current',
    launchId,
    attention: dismissedQuestions.length > 0 ? 'question' : null,
  };
}

export function attentionLaunch(state: ExecutorState, taskId: string, sessionId: string) {
  const journal = state.journalFor(taskId);
  const record = recordOfChat(state, taskId, sessionId);
  // A chat that is still being adopted, or waits for its next prompt, has no launch to call
  // attention to.
  if (!journal || !record || record.adoptedChat?.initializing || record.adoptedChat?.waitingForNextPrompt)
    return null;
  return { launchId: record.launchId, deviceId: journal.deviceId };
}

export function currentLaunchId(state: ExecutorState, taskId: string): string | null {
  const record = state.journalFor(taskId)?.read(taskId);
  // A pending resumption already carries the launch the run is moving to, so that one wins over
  // the record's.
  return (record?.resumption ?? record)?.launchId ?? null;
}

/** Whether the chat has more to deliver before its turn counts as finished. True when nobody can tell. */
export async function hasQueuedMessages(
  state: ExecutorState,
  taskId: string,
  sessionId: string,
): Promise<boolean> {
  const record = recordOfChat(state, taskId, sessionId);
  // Without a record, or with other subagents still at work, the turn must not count as finished,
  // so the chat is not even asked.
  if (!record || hasOtherPendingChildren(record)) return true;
  return state.options.hasQueuedMessages(sessionId, runPromptId(record));
}
