/*
 * Makes a task from a chat in steps that can be repeated after a failure. The chat is checked on
 * the device, an intent with fixed keys and content is saved, the task is created in the cloud and
 * given its model, and last the executor ties the chat to it. Overlapping requests share one run,
 * and later ones pick up the saved intent. Access is checked again after waits, because the member
 * may have switched account or organization meanwhile.
 */
import { z } from 'zod';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { taskExecutionPreferences } from '../../contracts/work-items/execution-preferences.ts';
import { DeviceStateHarnessSessionBindingStore } from '../../harness-state/bindings.ts';
import { firstVersionCodec, OrganizationRecords } from '../../local-data/device-records.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { sha256 } from '../../support/digest.ts';
import { SharedRuns } from '../../support/shared-runs.ts';
import { ChatTaskSourceSchema } from '../../contracts/chat/chat-task.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import type { TaskExecutor } from './executor.ts';
import { foreignTask } from './lists.ts';

/** Saved before the first write to the cloud, so that every later attempt replays the same writes. */
const IntentSchema = z.object({
  title: z.string().min(1).max(240),
  dueOn: z.string().exactOptional(),
  key: z.string().regex(/^[0-9a-f-]{36}$/i),
  configurationKey: z.string(),
  source: ChatTaskSourceSchema,
});
/**
 * An intent may lack `dueOn`, and its task is then created without a due date.
 */
type Intent = z.infer<typeof IntentSchema>;

const intents = new OrganizationRecords(
  'chat-task-creation',
  firstVersionCodec(IntentSchema, 'Invalid chat task intent'),
);

type ChatRuntime = Pick<TaskExecutor, 'prepareChatTask' | 'adoptChatTask'>;

/** Makes one agent task of a chat, however often it is asked: across double clicks, lost answers and restarts. */
export class ChatTaskCreation {
  readonly #context: CloudProductContext;
  readonly #cloud: CollaborationRepository;
  readonly #executor: ChatRuntime;
  /**
   * Covers requests that overlap in this process. After a restart or a failed run, the saved
   * intent takes over.
   */
  readonly #creations = new SharedRuns<TaskRecord>();

  constructor(context: CloudProductContext, cloud: CollaborationRepository, executor: ChatRuntime) {
    this.#context = context;
    this.#cloud = cloud;
    this.#executor = executor;
  }

  create(sessionId: string, modelId: string | null, active: ActiveMember): Promise<TaskRecord> {
    // The model is not part of the identity: a second request that names another model while the
    // first still runs gets the first one's task.
    const identity = JSON.stringify([active.userId, active.organizationId, sessionId]);
    return this.#creations.join(identity, () => this.#create(sessionId, modelId, active));
  }

  async #create(sessionId: string, modelId: string | null, active: ActiveMember): Promise<TaskRecord> {
    const { organizationId, userId } = active;
    const chat = await new DeviceStateHarnessSessionBindingStore({ access: this.#access(active) }).get(
      sessionId,
    );
    // A chat that is not found gives undefined here and is refused like one of another
    // organization.
    if (chat?.organizationId !== organizationId)
      throw new ProductBoundaryError('forbidden', 'Chat access is unavailable.');
    // A chat that already has a task is answered with it, and nothing is written.
    if (chat.taskId !== null) return this.#load(chat.taskId, active);
    if (chat.lifecycle !== 'active' || chat.hasMessages === false || chat.isSubagent) {
      throw new ProductBoundaryError('conflict', 'Send a message before adding this chat to a task.');
    }

    const intent = await this.#intent(chat, modelId, active);
    // Null for both id and revision asks for a new task. The key from the intent lets the cloud
    // recognize a repeated attempt and answer with the task it made before.
    const { task: saved } = await this.#cloud.saveTaskDefinition({
      organizationId,
      taskId: null,
      expectedRevision: null,
      idempotencyKey: intent.key,
      projectId: chat.projectId ?? undefined,
      patch: {
        title: intent.title,
        description: '',
        instructions: intent.source.instructions,
        execution: 'agent',
        priority: 'medium',
        dueOn: intent.dueOn ?? null,
        scheduledFor: null,
      },
    });
    if (saved.organizationId !== organizationId || saved.ownerId !== userId) {
      throw new ProductBoundaryError('forbidden', 'Task mutation returned an invalid task.');
    }
    // Read again because an earlier attempt may have created the task and the member may have
    // edited it since. The model is then written against the present revision and configuration.
    const task = await this.#load(saved.id, active);
    if (task.ownerId !== userId) throw foreignTask();
    const configured = await this.#withModel(task, intent);
    this.#access(active);
    return this.#executor.adoptChatTask(configured, sessionId);
  }

  async #intent(chat: HarnessSessionBinding, modelId: string | null, active: ActiveMember): Promise<Intent> {
    const context = this.#context;
    const key = sha256(chat.sessionId);
    // A saved intent wins over the arguments, so a later attempt keeps the first one's title, day,
    // instructions and model. If preparing the chat fails, nothing is saved and the next attempt
    // starts afresh.
    const intent = intents.get(this.#access(active), key) ?? {
      title: chat.title,
      dueOn: localDay(new Date(context.clock())),
      key: context.idempotencyKey(),
      configurationKey: context.idempotencyKey(),
      source: await this.#executor.prepareChatTask(chat.sessionId, modelId),
    };
    // Access is asked for again, since preparing the chat may have taken a while.
    intents.set(this.#access(active), key, intent, context.now());
    return intent;
  }

  /** A model that the member has chosen since an earlier attempt stays. */
  async #withModel(task: TaskRecord, { source, configurationKey }: Intent): Promise<TaskRecord> {
    const { model_id: chosen, model_role: role } = taskExecutionPreferences(task.agentConfiguration);
    // A repeated attempt also stops here once its model has been set, so it does not write twice.
    if (source.modelId === null || chosen !== null || role !== null) return task;
    const patch = { agentConfiguration: { ...task.agentConfiguration, model_id: source.modelId } };
    const update = {
      taskId: task.id,
      expectedRevision: task.revision,
      idempotencyKey: configurationKey,
      patch,
    };
    return this.#cloud.updateTask(task.organizationId, update, undefined, task);
  }

  async #load(taskId: string, active: ActiveMember): Promise<TaskRecord> {
    this.#access(active);
    const task = await this.#cloud.loadTask(active.organizationId, taskId);
    // A missing task, another id and another organization all end in the same refusal.
    if (task?.id === taskId && task.organizationId === active.organizationId) return task;
    throw foreignTask();
  }

  /** Throws once the account or the organization has changed. */
  #access({ scope }: ActiveMember) {
    this.#context.deviceState(scope);
    return this.#context.readableLocalAccess();
  }
}

function localDay(date: Date): string {
  // Takes the local calendar day and writes it as midnight UTC, so that toISOString can't shift
  // it. At UTC+2, half past midnight on Tuesday is still Monday in UTC, yet the result is Tuesday.
  return new Date(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate())).toISOString().slice(0, 10);
}
