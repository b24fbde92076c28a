/*
 * Translates between subagent jobs and the engine's conversations, and reports job phases to the
 * desktop. A job runs by prompting its child and turning the answer into a result, which is later
 * sent to the parent as a prompt. Both steps read the stored messages first and use ids fixed by
 * the job, so they can be repeated after a restart. The class holds no job state of its own.
 */
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { SubagentWork } from '../../contracts/agents/subagent-work.ts';
import type { EnginePrompt } from '../../contracts/engine/calls.ts';
import type { EngineAgent, EngineMessage, EngineSession } from '../../contracts/engine/parts.ts';
import type { ClientAnswer, EngineClient } from '../../contracts/engine/plugin.ts';
import { subagentCompletionPromptId } from '../../support/subagent-prompt-id.ts';
import type { RequestCapability } from '../bridge/client.ts';
import type { SubagentJob, SubagentResult } from './journal.ts';
import {
  notificationText,
  opensLikeParent,
  outcome,
  outcomeOf,
  processedNotification,
  subagentPromptParts,
} from './messages.ts';

const INTERRUPTED: SubagentResult = {
  status: 'cancelled',
  output: 'The subagent was interrupted. The user can open its conversation to continue.',
};

/** The desktop refused a report because the job's task run is over. */
export function isWorkRejected(error: unknown): boolean {
  // Callers drop the job from the journal on this error, whereas other failures leave it there for
  // another attempt.
  return error instanceof CapabilityFailure && error.code === 'task_execution_inactive';
}

/**
 * Accepts undefined so that the result of find() can be passed straight in; a missing chat and an
 * archived one count the same.
 */
export function isActive(session: EngineSession | undefined): session is EngineSession {
  return session !== undefined && session.time.archived === undefined;
}

/** What subagent jobs ask of the engine's conversations, and report to the desktop. */
export class SubagentSessions {
  readonly #client: EngineClient;
  readonly #request: RequestCapability;

  constructor(client: EngineClient, request: RequestCapability) {
    this.#client = client;
    this.#request = request;
  }

  /** Undefined when the engine does not know the conversation. */
  async find(id: string): Promise<EngineSession | undefined> {
    const { data, response } = await this.#client.session.get({ path: { id } });
    // Only a 404 means the chat is gone. Returning undefined for an outage would make recovery
    // drop or cancel jobs whose chats still exist.
    if (!data && response.status !== 404)
      throw new Error('The native conversation is temporarily unavailable.');
    return data;
  }

  async get(id: string): Promise<EngineSession> {
    const session = await this.find(id);
    if (!session) throw new Error(`Conversation not found: ${id}`);
    return session;
  }

  agents(): Promise<readonly EngineAgent[]> {
    return dataOf(this.#client.app.agents({}));
  }

  async model(id: string): Promise<SubagentJob['model']> {
    return modelOf(await this.#messages(id));
  }

  create(parent: EngineSession, title: string, agent: string): Promise<EngineSession> {
    // A `general` child keeps `subagent` in its tool set to match its parent's, and the tool hook
    // refuses the call instead. Other agents are denied both tools here.
    const denied = opensLikeParent(agent) ? ['task'] : ['subagent', 'task'];
    const permission = [
      ...(parent.permission ?? []).filter(({ action }) => action === 'deny'),
      ...denied.map((name) => ({ permission: name, pattern: '*', action: 'deny' as const })),
    ];
    return dataOf(this.#client.session.create({ body: { parentID: parent.id, title, permission } }));
  }

  /** Never rejects: a child that cannot be stopped is gone already. */
  async abort(id: string): Promise<void> {
    await this.#client.session.abort({ path: { id } }).catch(() => undefined);
  }

  /**
   * Recovery passes no toolCall, since the call that started the job has ended. Optional keys are
   * left out instead of being sent as undefined.
   */
  async register(
    parentID: string,
    { id, title, time: { created, updated, archived } }: EngineSession,
    agent: string,
    toolCall?: { readonly messageId: string; readonly callId: string },
  ): Promise<void> {
    await this.#request({
      action: 'subagent.register',
      sessionId: parentID,
      child: { id, parentID, title, time: { created, updated, ...(archived !== undefined && { archived }) } },
      ...(opensLikeParent(agent) && { inheritPromptContext: true }),
      ...(toolCall && { toolCall }),
    });
  }

  async report({ id, parentID, sessionID }: SubagentJob, phase: SubagentWork['phase']): Promise<void> {
    const work = { jobId: id, childSessionId: sessionID, phase };
    await this.#request({ action: 'subagent.work', sessionId: parentID, work });
  }

  /** Prompts the child, unless it answered before a restart. */
  async run(job: SubagentJob, signal: AbortSignal): Promise<SubagentResult> {
    const { id, sessionID, model, agent } = job;
    // The job id is the prompt's message id, so answers are found by their parentID. An earlier
    // failure counts as an answer too and is not run again; an unfinished one gives undefined and
    // leads to a new prompt.
    const earlier = outcomeOf(await this.#messages(sessionID), id);
    if (earlier) return earlier;
    const body = { messageID: id, model, agent, parts: subagentPromptParts(job) };
    return outcome(await this.#prompt(sessionID, body, signal)) ?? INTERRUPTED;
  }

  /** Hands a job's result to its parent, and resolves once the parent has processed it. */
  async notify(job: SubagentJob, signal: AbortSignal): Promise<void> {
    const { parentID } = job;
    // An archived parent ends the delivery quietly, while a deleted one makes get() throw.
    if (!isActive(await this.get(parentID))) return;
    const messages = await this.#messages(parentID);
    if (processedNotification(messages, job)) return;

    // Derived from the job id, so a repeated delivery recognises the notification it sent before.
    const messageID = subagentCompletionPromptId(job.id);
    // The engine stores a prompt once. Without parts it answers the stored one again.
    const wasCutOff = messages.findLast(({ info }) => info.role === 'user')?.info.id === messageID;
    const text = {
      id: `prt_${messageID}`,
      type: 'text' as const,
      text: notificationText(job),
      synthetic: true,
    };
    await this.#prompt(
      parentID,
      { messageID, model: modelOf(messages), parts: wasCutOff ? [] : [text] },
      signal,
    );
    // Reads the history again, because the prompt returning does not prove that the parent
    // finished. Throwing keeps the caller from closing the job, which therefore stays in the
    // journal.
    if (!processedNotification(await this.#messages(parentID), job)) {
      throw new Error('The parent has not finished processing the child result.');
    }
  }

  #messages(id: string): Promise<readonly EngineMessage[]> {
    return dataOf(this.#client.session.messages({ path: { id } }));
  }

  #prompt(id: string, body: Omit<EnginePrompt, 'sessionID'>, signal: AbortSignal): Promise<EngineMessage> {
    return dataOf(this.#client.session.prompt({ path: { id }, body, signal }));
  }
}

/**
 * Unwraps a client answer, throwing the engine's own error if it gave one. The test is for
 * undefined, so an empty list passes as data.
 */
async function dataOf<Data>(call: Promise<ClientAnswer<Data>>): Promise<Data> {
  const { data, error } = await call;
  if (data === undefined) throw error ?? new Error('The engine gave no answer.');
  return data;
}

function modelOf(messages: readonly EngineMessage[]): SubagentJob['model'] {
  const info = messages.at(-1)?.info;
  if (!info) throw new Error('Parent model is unavailable.');
  // User messages nest the model, while assistant messages carry both ids at the top level.
  // Copying just these two fields matters because the journal's strict schema rejects extra keys.
  const { providerID, modelID } = info.role === 'user' ? info.model : info;
  return { providerID, modelID };
}
