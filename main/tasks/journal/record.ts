import { z } from 'zod';
import { SubagentWorkSchema } from '../../contracts/agents/subagent-work.ts';
import { sendPromptFields } from '../../contracts/harness/prompts.ts';
import { CreateHarnessSessionRequestSchema } from '../../contracts/harness/sessions.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { DeviceStateCodec } from '../../local-data/device-state.ts';
import { cleanupKey, taskAgentMessageId } from './identities.ts';

export const MAX_CHILD_JOBS = 1024;
export const MAX_PROMPT_IDS = 2000;
export const MAX_PUBLISHED_REPLIES = 4000;
export const MAX_SEND_ATTEMPTS = 3;
export const MAX_PROMPT_ID_LENGTH = 200;
export const MAX_REASON_LENGTH = 4000;

const id = z.string().min(1).max(MAX_PROMPT_ID_LENGTH);
const promptIds = z.array(id).max(MAX_PROMPT_IDS).optional();
const flag = z.boolean().optional();
const revision = z.int().min(1);

export const PreparedLaunchSchema = z.object({
  session: CreateHarnessSessionRequestSchema,
  prompt: z.strictObject(sendPromptFields).omit({ sessionId: true }),
});
export type PreparedLaunch = z.infer<typeof PreparedLaunchSchema>;

const RecordSchema = z.object({
  taskId: z.string(),
  /** The cloud knows the task's run by it. */
  launchId: z.string(),
  sessionId: z.string().nullable(),
  phase: z.enum(['claiming', 'preparing', 'ready', 'dispatching', 'admitted']),
  childWork: z.array(SubagentWorkSchema).max(MAX_CHILD_JOBS).optional(),
  /** The run's prompt is accepted, but the chat has not begun to answer it. */
  awaitingPrompt: flag,
  /** The turn was stopped because the cloud no longer links the chat to this device. */
  stopped: flag,
  /** The run is over. The record stays so that its chat takes follow-ups. */
  retired: flag,
  retryCancellationRequested: flag,
  closingReplyRecoveryAttempted: flag,
  closingReplyReleased: flag,
  adoptedChat: z.object({ initializing: z.boolean(), waitingForNextPrompt: z.boolean() }).optional(),
  creationIdentityVersion: z.literal(1).optional(),
  /** The prompt whose outcome decides the run, when it is not the launch's own. */
  promptMessageId: id.optional(),
  activePromptId: id.optional(),
  supersededPromptIds: promptIds,
  /** Sent while a resumption was pending; each continues the run in turn. */
  queuedPromptIds: promptIds,
  /** The run goes on under a new launch once the cloud accepts it. */
  resumption: z
    .object({
      launchId: z.string().min(1),
      promptMessageId: id,
      expectedRevision: revision,
      retry: PreparedLaunchSchema.optional(),
    })
    .optional(),
  dismissedQuestions: z
    .array(
      z.object({
        sessionId: z.string().min(1),
        promptMessageId: z.string().nullable(),
        rootPromptMessageId: z.string().min(1),
      }),
    )
    .optional(),
  claim: z.object({ expectedRevision: revision, automatic: z.boolean() }).optional(),
  relaunchOf: id.optional(),
  attempts: z.int().min(0).max(MAX_SEND_ATTEMPTS).optional(),
  /** When the last send began. */
  dispatchedAt: z.number().optional(),
  idleObservedAt: z.number().optional(),
  receiptConfirmed: flag,
  /** The first of the run's prompts whose answers may not all stand on the task yet, when others have followed it. */
  owedPromptId: id.optional(),
  publishedReplyIds: z.array(z.string()).max(MAX_PUBLISHED_REPLIES).optional(),
  /** Superseded: the turn must still be stopped, and the stop confirmed. */
  revoked: flag,
  interrupted: z.object({ promptMessageId: id, continuationMessageId: id.optional() }).optional(),
  /** How the turn ended, until the cloud has acknowledged it. */
  terminal: z
    .object({
      status: z.enum(['succeeded', 'failed', 'cancelled', 'reconciling']),
      promptMessageId: id.optional(),
      stage: z.string().max(96),
      reason: z.string().max(MAX_REASON_LENGTH),
    })
    .optional(),
  prepared: PreparedLaunchSchema.optional(),
});

/** All that this computer remembers of a task's run. */
export type TaskAgentDispatch = Readonly<z.infer<typeof RecordSchema>>;

const CONTINUATION_STATE = 'Invalid task continuation state';
const REFUSALS: Readonly<Record<PropertyKey, string>> = {
  childWork: 'Invalid task child work',
  awaitingPrompt: CONTINUATION_STATE,
  stopped: CONTINUATION_STATE,
  retired: CONTINUATION_STATE,
  retryCancellationRequested: CONTINUATION_STATE,
  closingReplyRecoveryAttempted: CONTINUATION_STATE,
  closingReplyReleased: CONTINUATION_STATE,
  adoptedChat: 'Invalid adopted chat',
  creationIdentityVersion: 'Invalid task creation identity version',
  promptMessageId: 'Invalid task prompt identity',
  activePromptId: 'Invalid active task prompt',
  supersededPromptIds: 'Invalid superseded task prompts',
  queuedPromptIds: 'Invalid queued task admissions',
  resumption: 'Invalid task resumption',
  dismissedQuestions: 'Invalid dismissed task questions',
  claim: 'Invalid task claim',
  relaunchOf: 'Invalid task relaunch origin',
  attempts: 'Invalid task dispatch attempts',
  idleObservedAt: 'Invalid idle observation',
  receiptConfirmed: 'Invalid task admission receipt',
  publishedReplyIds: 'Invalid published task replies',
  revoked: 'Invalid revocation',
  interrupted: 'Invalid task interruption',
  terminal: 'Invalid terminal evidence',
  prepared: 'Invalid task dispatch destination',
};

function inconsistency(record: TaskAgentDispatch): string | undefined {
  const { childWork = [], prepared, phase, sessionId } = record;
  if (hasDuplicates(childWork.map(({ jobId }) => jobId))) return 'Duplicate task child work';
  if (record.adoptedChat && !(sessionId && record.promptMessageId)) return REFUSALS['adoptedChat'];
  const isMisdirected =
    prepared &&
    (prepared.session.taskId !== record.taskId ||
      prepared.prompt.messageId !== taskAgentMessageId(record.launchId) ||
      prepared.prompt.delivery !== 'queue');
  if (isMisdirected) return REFUSALS['prepared'];
  const isIncomplete = phase === 'claiming' ? !record.claim : phase === 'ready' && !(prepared && sessionId);
  return isIncomplete ? 'Incomplete task dispatch' : undefined;
}

/** Fields of a newer version are kept. */
const StoredSchema = RecordSchema.loose();

export const taskAgentDispatchCodec: DeviceStateCodec<TaskAgentDispatch> = {
  schemaVersion: 1,
  encode: (record) => JSON.parse(JSON.stringify(record)) as JsonValue,
  decode(value) {
    const { data, error } = StoredSchema.safeParse(value);
    if (!data) {
      throw new TypeError(REFUSALS[error.issues[0]?.path[0] ?? ''] ?? 'Invalid task dispatch', {
        cause: error,
      });
    }
    const refusal = inconsistency(data);
    if (refusal) throw new TypeError(refusal);
    return data;
  },
};

export function runPromptId({ promptMessageId, launchId }: TaskAgentDispatch): string {
  return promptMessageId ?? taskAgentMessageId(launchId);
}

export function journalKey({ revoked, launchId, taskId }: TaskAgentDispatch): string {
  return revoked ? cleanupKey(launchId) : taskId;
}

/** Whether the cloud has yet to hear that a prompt continues the run. */
export function isContinuing({ resumption, queuedPromptIds = [] }: TaskAgentDispatch): boolean {
  return resumption !== undefined || queuedPromptIds.length > 0;
}

export function isSuperseded({ supersededPromptIds }: TaskAgentDispatch, promptId: string): boolean {
  return supersededPromptIds?.includes(promptId) ?? false;
}

/** The list with these ids at its end, each once. */
export function withIds(list: readonly string[] | undefined, ...ids: readonly string[]): string[] {
  return [...new Set([...(list ?? []), ...ids])];
}
