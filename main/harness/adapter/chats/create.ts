/*
 * Creates plain chats, child chats, numbered task chats and the runtime's internal chats, each as
 * an engine session plus a saved binding that mirrors it. Top-level task chats take turns within
 * their task. When their id is chosen in advance, a pending binding is saved before the engine is
 * asked, so a launch that breaks off can be resumed under the same id. All but the internal chats
 * pass through a timed step that announces the chat once its binding is saved.
 */
import {
  HarnessSessionBindingSchema,
  type HarnessSessionBinding,
} from '../../../contracts/harness/bindings.ts';
import { isInternalHarnessSession } from '../../../contracts/harness/capabilities.ts';
import { OpenCodeHarnessError } from '../../../contracts/harness/failures.ts';
import { HarnessSessionIdSchema, type HarnessSessionId } from '../../../contracts/harness/identifiers.ts';
import { PrivateLocationSchema, type PrivateLocation } from '../../../contracts/harness/private-records.ts';
import {
  CreateHarnessSessionRequestSchema,
  type CreateHarnessSessionRequest,
  type HarnessSession,
} from '../../../contracts/harness/sessions.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { monotonicClock } from '../../../support/clock.ts';
import { KeyedQueue } from '../../../support/serial-queue.ts';
import type { CreateSessionTiming } from '../../ports.ts';
import { defined } from '../../projection/fields.ts';
import { now } from '../chat-state.ts';
import type { AdapterContext } from '../context.ts';
import { sessionUpserted } from '../events/harness-event.ts';
import { assertBoundary, assertOrganization, assertVersions, notify } from '../guards.ts';
import { MAX_TITLE_LENGTH, mirrorOpenCodeSession, toSession } from '../session-records.ts';
import { isInEngine } from './list.ts';

/** A task chat's id, chosen in advance so that a retried launch finds the same chat. */
export interface CreationIdentity {
  readonly sessionId: string;
}

export interface InternalSessionRequest {
  readonly organizationId: string;
  readonly projectId: string | null;
  readonly title: string;
  readonly location: PrivateLocation;
}

type Request = CreateHarnessSessionRequest;
/**
 * What remains are the single stages; the outcome and the total are filled in only at the end.
 */
type Stage = Exclude<keyof CreateSessionTiming, 'outcome' | 'totalMs'>;
type Timed = <Value>(stage: Stage, work: () => Promise<Value>) => Promise<Value>;

export class ChatCreation {
  /** The runtime's own chats, whose events never reach a window. */
  readonly internalSessions = new Set<string>();
  /** A task's chats are numbered from their count, so they are made one at a time. */
  readonly #byTask = new KeyedQueue();
  readonly #context: AdapterContext;

  constructor(context: AdapterContext) {
    this.#context = context;
  }

  async create(input: unknown, identity?: CreationIdentity): Promise<HarnessSession> {
    const request = CreateHarnessSessionRequestSchema.parse(input);
    assertVersions(this.#context.options);
    assertOrganization(this.#context.options, request);
    // Only a top-level task chat may bring its own id. Plain and child chats are not numbered and
    // need no queue.
    if (request.taskId === null || request.parentSessionId !== null) {
      assertBoundary(identity === undefined);
      return this.#createTimed(request);
    }
    const sessionId = identity && HarnessSessionIdSchema.parse(identity.sessionId);
    // The turn lasts until the binding is saved, so the next chat of the task already counts this
    // one.
    return this.#byTask.run(request.taskId, () => this.#createTaskChat(request, sessionId));
  }

  /**
   * Takes its location from the caller instead of the workspace resolver, and neither announces
   * nor times the chat.
   */
  async createInternal({ location: given, ...request }: InternalSessionRequest): Promise<HarnessSessionId> {
    const { options, transport } = this.#context;
    assertVersions(options);
    assertOrganization(options, request);
    const location = PrivateLocationSchema.parse(given);
    // Refuses a location that is not an internal one, because a chat made here is hidden from the
    // windows.
    assertBoundary(isInternalHarnessSession(location));
    const native = await transport.createSession({
      location: { directory: location.directory },
      parentSessionId: null,
      title: request.title,
    });
    // Before the binding exists, so that not even its first event reaches a window.
    this.internalSessions.add(native.id);
    const fields = {
      ...request,
      taskId: null,
      workspaceHandleId: null,
      generalWorkspace: location.generalWorkspace,
    };
    const binding = mirrorOpenCodeSession(this.#newBinding(native.id, fields), native);
    await options.bindings.save(binding);
    return binding.sessionId;
  }

  async #createTaskChat(request: Request, sessionId: HarnessSessionId | undefined): Promise<HarnessSession> {
    const { bindings } = this.#context.options;
    // Read straight from the store, since `bindings.require` throws for a pending chat, which is
    // just what a retry has to find.
    const existing = sessionId && (await bindings.get(sessionId));
    if (!existing)
      return this.#createTimed({ ...request, title: await this.#numberedTitle(request) }, sessionId);
    // An id that is already taken counts as a retry only if the owner, task and workspace all
    // match and the chat has no parent.
    const isSameChat =
      existing.sessionId === sessionId &&
      existing.organizationId === request.organizationId &&
      existing.taskId === request.taskId &&
      existing.workspaceHandleId === request.workspaceHandleId &&
      existing.parentSessionId === null;
    if (!isSameChat) throw new OpenCodeHarnessError('permission_denied');
    if (!existing.creationPending) {
      if (await isInEngine(this.#context, existing)) return toSession(existing);
      // A chat that was used must not come back empty.
      assertBoundary(existing.hasMessages === false && existing.lastUsedAt === null);
      // The engine has lost a chat that was never used. Marking it pending again makes reads fail
      // until the new session exists, and lets another retry resume from here.
      await bindings.save({ ...existing, creationPending: true });
    }
    // The stored title is kept. Numbering again would count the reservation itself and turn
    // "Report" into "Report #2".
    return this.#createTimed({ ...request, title: existing.title }, sessionId, true);
  }

  async #numberedTitle({ taskId, title }: Request): Promise<string> {
    let count = 0;
    let highest = 0;
    for await (const chat of this.#context.bindings.all(taskId)) {
      // Child chats share the task but take no number.
      if (chat.parentSessionId !== null) continue;
      count += 1;
      const ordinal = taskChatOrdinal(chat.title, title);
      // A number too large to be exact is ignored, since adding 1 to it might not change it.
      if (ordinal < Number.MAX_SAFE_INTEGER) highest = Math.max(highest, ordinal);
    }
    // The first chat gets no number. One chat called "Report #4" gives a count of 1 and a highest
    // number of 4, so the next is #5. Three chats that the member renamed have no number, but
    // their count still leads to #4.
    const suffix = count === 0 ? '' : ` #${Math.max(count, highest) + 1}`;
    // The suffix's length is set aside before the cut, so a long title loses its own end and not
    // its number.
    return cutWhole(title, MAX_TITLE_LENGTH - suffix.length).trimEnd() + suffix;
  }

  async #createTimed(
    request: Request,
    sessionId?: HarnessSessionId,
    reserved = false,
  ): Promise<HarnessSession> {
    const { monotonic = monotonicClock, onCreateSessionTiming } = this.#context.options;
    const start = monotonic();
    const stages: Partial<Record<Stage, number>> = {};
    const timed: Timed = (stage, work) => {
      const entered = monotonic();
      // `finally` records the time of a stage that fails too, and passes the stage's result or
      // error on unchanged.
      return work().finally(() => (stages[stage] = monotonic() - entered));
    };
    // Stays "failed" unless the end of the try block is reached, so an error at any stage is
    // reported as such.
    let outcome: CreateSessionTiming['outcome'] = 'failed';
    try {
      const binding = await this.#create(request, sessionId, reserved, timed);
      this.#context.events.publish(sessionUpserted(binding));
      outcome = 'completed';
      return toSession(binding);
    } finally {
      notify(onCreateSessionTiming, { ...stages, outcome, totalMs: monotonic() - start });
    }
  }

  async #create(request: Request, sessionId: HarnessSessionId | undefined, reserved: boolean, timed: Timed) {
    const { options, transport } = this.#context;
    const { organizationId, taskId, workspaceHandleId, parentSessionId, title } = request;
    // Comes first, so that a child that does not fit its parent is refused before a folder or a
    // session is made.
    const projectId = await this.#projectOf(request);
    // A resumed creation resolves its folder by its own id and a child by its parent's. For a new
    // top-level chat the id is undefined.
    const folderOf = defined({ sessionId: reserved ? sessionId : (parentSessionId ?? undefined) });
    const { directory, generalWorkspace } = PrivateLocationSchema.parse(
      await timed('workspaceMs', () =>
        options.workspaceResolver.resolve({ organizationId, workspaceHandleId, taskId, ...folderOf }),
      ),
    );
    const isTopLevel = parentSessionId === null;
    // The origin is kept only for a top-level task chat and the workflow run only for a top-level
    // chat without a task; a child gets neither.
    const fields = {
      organizationId,
      taskId,
      workspaceHandleId,
      projectId,
      generalWorkspace,
      title,
      originSessionId: isTopLevel && taskId !== null ? request.originSessionId : undefined,
      workflowRunId: isTopLevel && taskId === null ? request.workflowRunId : undefined,
    };
    // Skipped on a resumed creation, whose pending binding is already stored.
    if (sessionId && !reserved) {
      const reservation = this.#newBinding(sessionId, { ...fields, creationPending: true });
      await timed('reservationMs', () => options.bindings.save(reservation));
    }
    // The engine names a plain chat after its first message.
    const isPlain = isTopLevel && taskId === null && fields.workflowRunId === undefined;
    const native = await timed('nativeCreateMs', () =>
      transport.createSession({
        ...defined({ sessionId }),
        location: { directory },
        parentSessionId,
        title: isPlain ? null : title,
      }),
    );
    // This replaces the reservation and clears its pending mark. If the engine call fails, the
    // pending one stays behind for the next launch.
    const created = this.#newBinding(sessionId ?? native.id, {
      ...fields,
      ...(sessionId && { creationPending: false }),
    });
    const binding = mirrorOpenCodeSession(created, native);
    // The new binding starts without a parent and takes it from the engine's answer. The check
    // catches a session that was attached elsewhere, before it is saved.
    assertBoundary(binding.parentSessionId === parentSessionId);
    await timed('bindingMs', () => options.bindings.save(binding));
    return binding;
  }

  /** A child chat belongs to all that its parent belongs to. */
  async #projectOf({ parentSessionId, taskId, workspaceHandleId, projectId }: Request) {
    if (parentSessionId === null) return projectId;
    const parent = await this.#context.bindings.require(parentSessionId);
    // A child may leave its project out and then gets the parent's; naming a different one is
    // refused, as is another task or workspace.
    const fits =
      parent.taskId === taskId &&
      parent.workspaceHandleId === workspaceHandleId &&
      (!projectId || projectId === parent.projectId);
    if (!fits) throw new OpenCodeHarnessError('permission_denied');
    return parent.projectId;
  }

  #newBinding(
    sessionId: string,
    fields: { readonly projectId: string | null | undefined; creationPending?: boolean },
  ): HarnessSessionBinding {
    const createdAt = now(this.#context);
    // The fixed values come after the given fields and win over them. A null project is turned
    // into undefined, so it is handled as absent.
    return HarnessSessionBindingSchema.parse({
      sessionId,
      ...defined({ ...fields, projectId: fields.projectId ?? undefined }),
      parentSessionId: null,
      state: 'idle',
      lifecycle: 'active',
      revertedMessageId: null,
      createdAt,
      updatedAt: createdAt,
      lastUsedAt: null,
      hasMessages: false,
      archivedAt: null,
    });
  }
}

/** The number of a chat that was named after its task; 0 for one that the member named. */
function taskChatOrdinal(title: string, taskTitle: string): number {
  // "Report #4" splits into "Report" and 4. A title without a number does not match, so the
  // defaults apply: the whole title and 1.
  const [, numbered = title, ordinal = 1] = /^(.*) #(\d+)$/s.exec(title) ?? [];
  const name = numbered.trimEnd();
  // A prefix is enough because a long title is cut to make room for its number. For the task
  // "Report", "Rep #3" gives 3 and "Notes #7" gives 0. A title that begins with the check mark
  // counts whatever its name.
  return title.startsWith('☑ ') || (name !== '' && taskTitle.startsWith(name)) ? Number(ordinal) : 0;
}
