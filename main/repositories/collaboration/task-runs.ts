/*
 * Carries an agent's run on a task to the backend, from finding due tasks through claiming,
 * observing and replying to ending, resuming or accepting the work. Small builders turn the
 * camel-case inputs into procedure arguments. Replies are then read in one of a few ways: as a
 * strict yes, as a boolean that must be well formed, or as the updated task. No run state is kept
 * here, so callers carry the launch id and the expected revision from call to call.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import { mapTask, type TaskRecord } from '../mappers/task.ts';
import { asRows } from '../shared/replies.ts';
import { asJsonObject, invalidRow } from '../shared/row-values.ts';
import { sendTaskCommand, taskCommand, type TaskCommand } from './tasks.ts';

/** One attempt of this computer to carry out a task. The backend refuses any other that claims to be it. */
export interface TaskRun {
  readonly taskId: string;
  readonly launchId: string;
  readonly deviceId: string;
}

export interface RevisedTaskRun extends TaskRun {
  readonly expectedRevision: number;
}

/**
 * Picks these three fields by name, so the extra fields of the larger inputs built on TaskRun do
 * not slip into the procedure arguments.
 */
const run = ({ taskId, launchId, deviceId }: TaskRun) => ({
  target_task_id: taskId,
  launch_id: launchId,
  owner_device_id: deviceId,
});

/**
 * Used where the call depends on the revision of the task that the caller last saw, in addition to
 * the identity of the run.
 */
const revisedRun = (input: RevisedTaskRun) => ({ ...run(input), expected_revision: input.expectedRevision });

/** Asks a question whose answer counts as yes only when it is exactly that. */
async function confirms(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<boolean> {
  // Null, 1 or the text "true" all give false here, without an error. A false therefore covers
  // both a refusal and an unexpected reply; a failed call still rejects.
  return (await transport.rpc(procedure, input, signal)) === true;
}

const changed = z.boolean();

/** Returns whether the task changed, which callers then announce. */
async function changes(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<boolean> {
  // Unlike confirms, this throws when the reply is not a boolean, so false here means that the
  // backend really answered false.
  return changed.parse(await transport.rpc(procedure, input, signal));
}

/** A shorter page is the last. */
const DUE_PAGE_SIZE = 20;

export interface DueTaskPage {
  readonly tasks: readonly TaskRecord[];
  /** Where the next page begins; null after the last one. */
  readonly next: string | null;
}

export async function listDueTaskAgents(
  transport: CloudTransport,
  organizationId: string,
  signal?: AbortSignal,
  afterTaskId: string | null = null,
): Promise<DueTaskPage> {
  // Spreading false adds nothing, so the first page is asked for without an after_task_id key
  // instead of with a null one.
  const input = {
    target_organization_id: organizationId,
    ...(afterTaskId !== null && { after_task_id: afterTaskId }),
  };
  const rows = asRows(await transport.rpc('list_due_task_agents_page', input, signal));
  // The cursor comes from the raw rows, not from the mapped tasks, so paging does not depend on
  // what the mapping makes of a row. With no rows it is undefined.
  const last = rows.at(-1)?.['id'];
  // With 20 rows ending in a valid id, next is that id; with 19 it is null. If exactly 20 tasks
  // are due, the caller fetches one more page, which is empty and ends the paging. A full page
  // whose last id is not a UUID ends it too.
  return {
    tasks: readableEntries('due-tasks', rows, mapTask),
    next: rows.length >= DUE_PAGE_SIZE && isUuid(last) ? last : null,
  };
}

/**
 * A claim that was not granted still carries a task, so callers must look at claimed and not at
 * whether a task is there.
 */
export interface TaskLaunchClaim {
  readonly claimed: boolean;
  readonly task: TaskRecord;
}

export interface TaskClaim extends RevisedTaskRun {
  /** False when a member started the task. */
  readonly automatic: boolean;
}

export async function claimTaskAgent(
  transport: CloudTransport,
  input: TaskClaim,
  signal?: AbortSignal,
): Promise<TaskLaunchClaim> {
  const claim = { ...revisedRun(input), automatic: input.automatic };
  const reply = asJsonObject(await transport.rpc('claim_task_agent', claim, signal), 'Task launch claim');
  const { claimed, task } = reply;
  // Both parts are checked before mapping. A refused claim is a valid reply with claimed set to
  // false; a missing flag or task is an invalid one.
  if (typeof claimed !== 'boolean' || !isPlainRecord(task)) return invalidRow('Invalid task launch claim');
  return { claimed, task: mapTask(task) };
}

export function taskAgentClaimCurrent(
  transport: CloudTransport,
  taskId: string,
  launchId: string,
  signal?: AbortSignal,
): Promise<boolean> {
  // Names no device, unlike the session check further down, which sends the whole identity of the
  // run.
  const launch = { target_task_id: taskId, launch_id: launchId };
  return confirms(transport, 'task_agent_claim_current', launch, signal);
}

export interface TaskLaunchEnd extends TaskRun {
  /** Null when the agent has taken the prompt. */
  readonly error: 'launch_failed' | 'launch_interrupted' | null;
}

export function finishTaskAgentLaunch(
  transport: CloudTransport,
  input: TaskLaunchEnd,
  signal?: AbortSignal,
): Promise<boolean> {
  // A null error leaves error_code out altogether, while "launch_failed" is sent as error_code
  // "launch_failed".
  const launch = { ...run(input), ...(input.error !== null && { error_code: input.error }) };
  return confirms(transport, 'finish_task_agent_launch', launch, signal);
}

export function observeTaskRun(transport: CloudTransport, input: TaskRun, signal?: AbortSignal) {
  return confirms(transport, 'observe_task_run', run(input), signal);
}

export function taskAgentSessionCurrent(
  transport: CloudTransport,
  taskId: string,
  launchId: string,
  deviceId: string,
  signal?: AbortSignal,
) {
  return confirms(transport, 'task_agent_session_current', run({ taskId, launchId, deviceId }), signal);
}

export function holdTaskAgentClosingReply(transport: CloudTransport, input: TaskRun, signal?: AbortSignal) {
  return confirms(transport, 'hold_task_agent_closing_reply', run(input), signal);
}

export function releaseTaskAgentClosingReply(
  transport: CloudTransport,
  input: TaskRun,
  signal?: AbortSignal,
) {
  return confirms(transport, 'release_task_agent_closing_reply', run(input), signal);
}

export function confirmTaskRunStopped(transport: CloudTransport, input: TaskRun, signal?: AbortSignal) {
  return confirms(transport, 'confirm_task_run_stopped', run(input), signal);
}

export interface TaskObservation extends RevisedTaskRun {
  readonly phase: 'question' | 'permission' | 'running';
}

export function recoverTaskRunObservation(
  transport: CloudTransport,
  input: TaskObservation,
  signal?: AbortSignal,
): Promise<boolean> {
  const observation = { ...revisedRun(input), observation_phase: input.phase };
  return changes(transport, 'recover_task_run_observation', observation, signal);
}

export interface TaskAttention extends RevisedTaskRun {
  readonly phase: 'running' | 'permission' | 'question' | 'stopped';
  /** Names what the agent waits for. */
  readonly attentionIdentity?: string | null | undefined;
}

export function reportTaskAttention(
  transport: CloudTransport,
  input: TaskAttention,
  signal?: AbortSignal,
): Promise<boolean> {
  // The identity is always sent: undefined becomes null, so leaving it out and passing null are
  // the same to the backend.
  const attention = {
    ...revisedRun(input),
    attention_phase: input.phase,
    attention_identity: input.attentionIdentity ?? null,
  };
  return changes(transport, 'report_task_agent_attention', attention, signal);
}

export interface TaskAgentReply extends RevisedTaskRun {
  readonly sessionId: string;
  readonly messageId: string;
  readonly sessionName: string;
  readonly body: string;
}

export function publishTaskAgentReply(
  transport: CloudTransport,
  input: TaskAgentReply,
  signal?: AbortSignal,
) {
  // The session and message ids name where the reply came from. The body is passed on unchanged,
  // so any limit on it has to be met before this call.
  const reply = {
    ...revisedRun(input),
    source_session_id: input.sessionId,
    source_message_id: input.messageId,
    session_name: input.sessionName,
    reply_body: input.body,
  };
  return confirms(transport, 'publish_task_agent_reply', reply, signal);
}

export interface TaskRunEnd extends RevisedTaskRun {
  readonly terminalStatus: 'needs_input' | 'failed' | 'cancelled' | 'reconciling';
  readonly failureStage: string | null;
  readonly sanitizedReason: string;
  readonly idempotencyKey: string;
}

export function finalizeTaskRun(transport: CloudTransport, input: TaskRunEnd, signal?: AbortSignal) {
  // The idempotency key travels as completion_key here, not as command_key, which is why the
  // shared taskCommand builder is not used.
  const end = {
    ...revisedRun(input),
    terminal_status: input.terminalStatus,
    completion_key: input.idempotencyKey,
    failure_stage: input.failureStage,
    sanitized_reason: input.sanitizedReason,
  };
  return sendTaskCommand(transport, 'finalize_task_run', end, signal);
}

export function cancelTaskRetry(transport: CloudTransport, input: RevisedTaskRun, signal?: AbortSignal) {
  return changes(transport, 'cancel_task_retry', revisedRun(input), signal);
}

/** A run goes on under a new launch, with the prompt that it answers next. */
export interface TaskRunResumption extends RevisedTaskRun {
  readonly previousLaunchId: string;
  readonly promptMessageId: string;
}

/**
 * Two launches are named, so run does not fit: the inherited launchId is the new launch and goes
 * out as resumed_launch_id. When launch A continues as launch B, previousLaunchId is A and
 * launchId is B. Swapping them would still type-check, since both are strings.
 */
const resumption = (input: TaskRunResumption) => ({
  target_task_id: input.taskId,
  expected_revision: input.expectedRevision,
  previous_launch_id: input.previousLaunchId,
  resumed_launch_id: input.launchId,
  owner_device_id: input.deviceId,
  resume_prompt_id: input.promptMessageId,
});

export function resumeTaskRetry(transport: CloudTransport, input: TaskRunResumption, signal?: AbortSignal) {
  return sendTaskCommand(transport, 'resume_task_retry', resumption(input), signal);
}

export function resumeTaskAgentRun(
  transport: CloudTransport,
  input: TaskRunResumption,
  signal?: AbortSignal,
) {
  return sendTaskCommand(transport, 'resume_task_agent_run', resumption(input), signal);
}

/**
 * A reset names the task, its revision and the device but no launch, so run, which requires a
 * launchId, cannot build its arguments.
 */
export type TaskAgentReset = Omit<RevisedTaskRun, 'launchId'>;

export function resetTaskAgent(
  transport: CloudTransport,
  { taskId, expectedRevision, deviceId }: TaskAgentReset,
  signal?: AbortSignal,
) {
  const input = { target_task_id: taskId, expected_revision: expectedRevision, owner_device_id: deviceId };
  return sendTaskCommand(transport, 'reset_task_agent', input, signal);
}

export interface TurnAcceptance {
  readonly organizationId: string;
  readonly taskId: string;
  readonly launchId: string;
  readonly idempotencyKey: string;
  /** The next step that the owner picked. Older backends do not know the argument. */
  readonly outputId?: string | undefined;
}

export function completeTaskAfterAgentTurn(
  transport: CloudTransport,
  input: TurnAcceptance,
  signal?: AbortSignal,
) {
  // The acceptance names a launch but no expected revision, so the caller has none to supply. Only
  // undefined drops output_id.
  const acceptance = {
    target_organization_id: input.organizationId,
    target_task_id: input.taskId,
    launch_id: input.launchId,
    command_key: input.idempotencyKey,
    ...(input.outputId !== undefined && { output_id: input.outputId }),
  };
  return sendTaskCommand(transport, 'complete_task_after_agent_turn', acceptance, signal);
}

export interface TaskReview extends TaskCommand {
  readonly reviewedOutputHash: string | null;
  /** Null when the work is accepted without feedback. */
  readonly score: number | null;
  readonly comment?: string | null | undefined;
}

export function submitOrReplaceReview(transport: CloudTransport, input: TaskReview, signal?: AbortSignal) {
  // Takes command_key out of the shared fields so that the key is sent once, under the name
  // review_key, while the task id and expected revision pass through unchanged.
  const { command_key: reviewKey, ...target } = taskCommand(input);
  // A null score or hash is sent as null, but a null or missing comment becomes empty text.
  const review = {
    ...target,
    review_key: reviewKey,
    reviewed_hash: input.reviewedOutputHash,
    score: input.score,
    written_review: input.comment ?? '',
  };
  return sendTaskCommand(transport, 'submit_task_review', review, signal);
}
