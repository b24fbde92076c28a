/*
 * Turns an existing chat into the run of a task. `adoptChatTask` first writes a journal record,
 * and `continueChatAdoption` works from that record: it claims the run in the cloud, confirms the
 * receipt, moves the chat and its subagent work over, and reports how the chat stands. The
 * record's `adoptedChat.initializing` stays true until these steps are through, so an interrupted
 * adoption can be taken up again under the same launch id.
 */
import { randomUUID } from 'node:crypto';
import type { SubagentWork } from '../../contracts/agents/subagent-work.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { timestamp } from '../../support/clock.ts';
import { isLastingCloudRefusal, unavailableForNow } from '../access/errors.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { MAX_CHILD_JOBS, type TaskAgentDispatch } from '../journal/record.ts';
import { confirmReceipt } from '../launch/dispatch.ts';
import { finalizeRun } from '../recovery/outcomes.ts';
import { memberPrompt } from './source.ts';

const MAX_ATTEMPTS = 3;

const conflict = (message: string, retryable = false) =>
  new ProductBoundaryError('conflict', message, retryable);
const foreignTask = () => new ProductBoundaryError('forbidden', 'Task access is unavailable.');

/** Makes a chat that is under way the first run of its new task, and returns the task as it stands then. */
export async function adoptChatTask(
  run: TaskRunContext,
  task: TaskRecord,
  sessionId: string,
): Promise<TaskRecord> {
  const { state, journal } = run;
  if (!isOwn(run, task) || task.executionType !== 'agent') throw foreignTask();
  const end = state.keys.begin(task.id, 'launching');
  if (!end) throw conflict('This chat is already being added to a task.', true);
  try {
    // A record of an earlier attempt is kept, with its launch id. A fresh id would make `claimRun`
    // take a claim that was already granted for somebody else's.
    if (!journal.read(task.id)) {
      const { id: promptMessageId } = await memberPrompt(run, sessionId, 'latest');
      journal.save({
        taskId: task.id,
        launchId: randomUUID(),
        sessionId,
        promptMessageId,
        phase: 'claiming',
        claim: { expectedRevision: task.revision, automatic: false },
        adoptedChat: { initializing: true, waitingForNextPrompt: false },
      });
    }
    const record = journal.read(task.id);
    // A record without `adoptedChat` is not an adoption, and one with another `sessionId` adopts
    // another chat. Neither may be taken over.
    if (!record?.adoptedChat || record.sessionId !== sessionId)
      throw conflict('The task already has another execution.');
    await continueChatAdoption(run, record);
    const adopted = await run.loadTask(task.id);
    if (adopted?.id !== task.id || adopted.organizationId !== task.organizationId) throw foreignTask();
    return adopted;
  } finally {
    end();
  }
}

/** Every step may be repeated, so recovery finishes an adoption that a crash or a lost answer cut off. */
export async function continueChatAdoption(run: TaskRunContext, record: TaskAgentDispatch): Promise<void> {
  const { sessionId, claim, adoptedChat, taskId } = record;
  // A finished adoption has `initializing` false and ends here, so adding the same chat to its
  // task again just returns the task.
  if (!adoptedChat?.initializing || sessionId === null || !claim) return;
  const readChat = () => availableChat(run, sessionId, taskId);
  await readChat();
  await claimRun(run, record, claim.expectedRevision);
  await confirmReceipt(run, record);
  if (!run.journal.current(record)?.receiptConfirmed)
    throw unavailableForNow('Task execution confirmation is pending.');

  // The prompt and the chat's state must belong together. If the chat was 'running' before its
  // history was read and is 'idle' afterwards, the round starts over. After three such rounds a
  // retryable conflict is thrown, and the record stays in the journal.
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
    const before = await readChat();
    const task = await run.loadTask(taskId);
    if (task?.runId !== record.launchId) throw conflict('The task execution changed.');
    const latest = await memberPrompt(run, sessionId, 'latest');
    // What is reported below must fit the history that was read.
    if ((await readChat()).state !== before.state) continue;

    const awaited = await run.state.options.chatSubagents.withLock(sessionId, async () =>
      linkChat(run, record, await readChat(), latest.id),
    );
    await reportStanding(run, record, task, awaited).catch((error: unknown) => {
      const stored = run.journal.current(record);
      // Once it is linked, the member's next message continues the run, and the cloud wants no news of the one before.
      if (stored && !stored.resumption) throw error;
    });
    const linked = run.journal.current(record)?.adoptedChat;
    // Written last, because a crash before this point must leave the adoption open for another
    // pass.
    if (linked?.initializing) run.journal.amend(record, { adoptedChat: { ...linked, initializing: false } });
    return run.state.reports.changed(taskId);
  }
  throw conflict('The chat is changing state. Try adding it to the task again.', true);
}

function isOwn({ access: { scope } }: TaskRunContext, task: TaskRecord): boolean {
  return task.organizationId === scope.organizationId && task.ownerId === scope.accountId;
}

async function availableChat(
  run: TaskRunContext,
  sessionId: string,
  taskId: string,
): Promise<HarnessSessionBinding> {
  const chat = await run.state.options.bindings.get(sessionId);
  run.check();
  // A chat without a task passes, and so does one already linked to this task, which a repeated
  // adoption finds once `linkTask` has run. A chat of another task does not.
  const isAvailable =
    chat?.organizationId === run.access.scope.organizationId &&
    chat.lifecycle === 'active' &&
    (chat.taskId ?? taskId) === taskId;
  if (!isAvailable) throw conflict('The chat is no longer available for this task.');
  return chat;
}

async function claimRun(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  expectedRevision: number,
): Promise<void> {
  const request = { ...run.identity(record), expectedRevision, automatic: false };
  const answer = await run
    .cloud((cloud, signal) => cloud.claimTaskAgent(request, signal))
    .catch((error: unknown) => {
      // A lasting refusal is handled like an answer that names another run, and drops the record.
      // Other failures, such as a timeout, are thrown on and keep it, so that the same claim can
      // be made again.
      if (isLastingCloudRefusal(error)) return null;
      throw error;
    });
  if (answer?.task?.runId === record.launchId && isOwn(run, answer.task)) return;
  // This claim can never succeed. Without its record, the next attempt starts from the task's present revision.
  run.journal.forget(record);
  throw conflict('The task run changed before the chat was linked.');
}

/** Moves the chat and its subagent work to the run. Returns the chat's state when it waits for the member, else null. */
async function linkChat(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  chat: HarnessSessionBinding,
  promptMessageId: string,
) {
  const { access, journal, state } = run;
  const { bindings, chatSubagents } = state.options;
  const childWork = mergeWork(
    journal.current(record)?.childWork ?? [],
    chatSubagents.read(access, chat.sessionId),
  );
  // An idle chat with one job that is not yet 'delivered' still counts as working, so null is
  // returned for it.
  const isWorking =
    chat.state === 'running' ||
    chat.state === 'retrying' ||
    childWork.some(({ phase }) => phase !== 'delivered');
  const waitingForNextPrompt = !isWorking && (chat.state === 'idle' || chat.state === 'failed');
  const adoptedChat = { initializing: true, waitingForNextPrompt };
  // The journal takes over the jobs before `clear` removes them from the chat. A crash in between
  // leaves them in both places, and `mergeWork` joins them on the next pass.
  if (!journal.amend(record, { phase: 'admitted', promptMessageId, childWork, adoptedChat })) {
    throw conflict('The task execution changed.');
  }
  await bindings.linkTask(chat.sessionId, record.taskId, timestamp(state.now));
  run.check();
  chatSubagents.clear(access, chat.sessionId);
  return isWorking ? null : chat.state;
}

/**
 * Joins by `jobId`, and the run's own entry wins. Jobs a and b of the run with b and c of the chat
 * give a, b and c, with the run's b. The limit applies to these three, not to the four that came
 * in.
 */
function mergeWork(ofRun: readonly SubagentWork[], ofChat: readonly SubagentWork[]): SubagentWork[] {
  const jobs = new Map(ofRun.map((job) => [job.jobId, job]));
  for (const job of ofChat) {
    const known = jobs.get(job.jobId) ?? job;
    if (known.childSessionId !== job.childSessionId) throw conflict("The chat's subagent identity changed.");
    jobs.set(job.jobId, known);
  }
  if (jobs.size > MAX_CHILD_JOBS) throw conflict('The chat has too many subagent jobs.');
  return [...jobs.values()];
}

async function reportStanding(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
  awaited: HarnessSessionBinding['state'] | null,
): Promise<void> {
  // News is sent only where the task says otherwise: for a working chat when the task is at
  // 'needs_input', for a waiting one when it is at 'in_progress'.
  if (task.status !== (awaited === null ? 'needs_input' : 'in_progress')) return;
  if (awaited === 'idle') {
    // The key depends on the launch alone, so a repeated report carries the same one.
    const idempotencyKey = `task-run-terminal:${record.launchId}`;
    await finalizeRun(run, record, task, {
      terminalStatus: 'needs_input',
      idempotencyKey,
      failureStage: 'completed',
      sanitizedReason: '',
    });
    return;
  }
  const phase = awaited === null ? 'running' : awaited === 'awaiting_approval' ? 'permission' : 'question';
  const attention = { ...run.identity(record), expectedRevision: task.revision, phase } as const;
  await run.cloud((cloud, signal) => cloud.reportTaskAttention(attention, signal));
}
