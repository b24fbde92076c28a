/*
 * Brings a run back in step with what its journal record and its chat show. The record's phase is
 * settled first: an unfinished launch goes on or fails, and a send without a known answer is
 * checked against the chat. After that the chat's state chooses the branch. Helpers change the
 * journal through `amend`, and some read `journal.current(record)` first, because `record` is the
 * state from before the awaits. A branch that leaves a new state to be examined returns
 * 'look_again'.
 */
import type { HarnessSession } from '../../contracts/harness/sessions.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import {
  awaitedInput,
  isAtRest,
  isWorking,
  observeChat,
  pendingChildInput,
  readMessages,
} from '../history/reads.ts';
import { holdsExactPrompt } from '../history/replies.ts';
import { type TaskAgentDispatch } from '../journal/record.ts';
import { confirmReceipt, continueLaunch, failLaunch } from '../launch/dispatch.ts';
import { newResumption, resumeDispatch } from '../runs/resumption.ts';
import { recoverIdleChat } from './idle.ts';
import { finalizeRun, hasDismissedQuestions, wasAnswered, type Step } from './outcomes.ts';

/** The cloud takes the run for unfinished. */
export async function recoverLiveRun(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
): Promise<Step> {
  const { state, journal } = run;
  if (!(await run.sessionCurrent(record))) return 'authority_lost';
  // A record without `prepared` holds nothing the launch could go on with, so it is failed
  // instead. The chat plays no part in these two phases.
  if (record.phase === 'preparing' || record.phase === 'ready') {
    await (record.prepared ? continueLaunch(run, record) : failLaunch(run, record, 'launch_interrupted'));
    return;
  }
  const chat = await observeChat(run, record);
  if (record.phase === 'dispatching') return confirmDispatch(run, record, task, chat);
  if (chat && record.adoptedChat?.waitingForNextPrompt) return followAdoptedChat(run, record, task, chat);
  // The failed state alone is not enough: if the chat holds a completed answer to the run's
  // prompt, control goes on to the checks below.
  if (chat?.state === 'failed' && !(await wasAnswered(run, record))) return recoverFailedChat(run, record);
  if (hasDismissedQuestions(run, record)) return;

  const isUnconfirmed = task.status === 'error' && task.executionError === 'outcome_unknown';
  if (chat && !isAtRest(chat)) {
    // Working or waiting, the chat contradicts the unknown outcome in the cloud, so this comes
    // before the return for awaited input.
    if (isUnconfirmed) return recoverObservation(run, record, task, chat);
    // An earlier sighting of an idle chat no longer holds. The test for undefined spares a journal
    // write on passes where there is nothing to clear.
    if (record.idleObservedAt !== undefined) journal.amend(record, { idleObservedAt: undefined });
    if (awaitedInput(chat)) return;
  }
  await confirmReceipt(run, record);
  state.notice(run.access, task.id);
  // A chat at work is done for this pass once its receipt is confirmed. A missing chat is handled
  // like one at rest.
  if (!chat || isAtRest(chat)) return recoverIdleChat(run, record, task, chat);
}

/** The reply to the send was lost, so the chat's state decides. A read that fails decides nothing. */
async function confirmDispatch(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
  chat: HarnessSession | null,
): Promise<Step> {
  // The prompt in the chat proves that the send arrived. Once the phase is 'admitted', the next
  // look passes this branch by and judges the chat itself.
  if (chat && holdsExactPrompt(await readMessages(run, record), record)) {
    run.journal.amend(record, { phase: 'admitted' });
    run.state.reports.admitted(record, true);
    return 'look_again';
  }
  if (task.runStatus === 'reconciling') return;
  // The journal stays at 'dispatching', so a later look can still find the prompt and admit it.
  // The key depends on the launch alone, so a repeated report carries the same one.
  await finalizeRun(run, record, task, {
    terminalStatus: 'reconciling',
    idempotencyKey: `task-dispatch-unconfirmed:${record.launchId}`,
    failureStage: 'dispatch_unconfirmed',
    sanitizedReason: '',
  });
}

/** The member may have written in the adopted chat while nobody listened. */
async function followAdoptedChat(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
  chat: HarnessSession,
) {
  const newest = (await readMessages(run, record)).findLast(({ role }) => role === 'user');
  // A resumption already in the journal must not be replaced by a second one for the same message.
  if (!newest || newest.id === record.promptMessageId || run.journal.current(record)?.resumption) return;
  const resumption = newResumption(newest.id, task.revision);
  // A chat already at work has taken the message, so `awaitingPrompt` is true only for one that is
  // not working.
  const resuming = run.journal.amend(record, { awaitingPrompt: !isWorking(chat), resumption });
  if (resuming) await resumeDispatch(run, resuming);
}

/** The next look finds out whether the turn was only cut off. */
function recoverFailedChat(run: TaskRunContext, record: TaskAgentDispatch): Step {
  const stored = run.journal.current(record);
  // The journal may have moved on while the messages were read. A resumption or another prompt
  // means that the failure must not end the present turn.
  if (!stored || stored.resumption || stored.promptMessageId !== record.promptMessageId) return;
  const reason = 'The linked chat reports that the agent execution failed.';
  // An end that is already journaled is kept; the general reason only fills the gap.
  const terminal = stored.terminal ?? { status: 'failed', stage: 'execution_failed', reason };
  run.journal.amend(record, { terminal, awaitingPrompt: false });
  return 'look_again';
}

/** The cloud was told that the outcome is unknown, and the chat turns out to be at work. */
async function recoverObservation(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
  chat: HarnessSession,
): Promise<Step> {
  // The chat's own wait comes before that of a child. If neither waits for input, the phase is
  // 'running'.
  const phase = awaitedInput(chat) ?? (await pendingChildInput(run, record)) ?? 'running';
  const stored = run.journal.current(record);
  if (stored?.phase !== 'admitted' || stored.resumption || stored.awaitingPrompt) return;
  // The turn ended in the meantime, and reporting it as running would be wrong. The next look
  // deals with the end.
  if (stored.terminal) return 'look_again';
  const observation = { ...run.identity(record), expectedRevision: task.revision, phase } as const;
  if (await run.cloud((cloud, signal) => cloud.recoverTaskRunObservation(observation, signal))) {
    run.state.reports.changed(task.id);
  }
}
