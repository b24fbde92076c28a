// Questions, approvals and stops, each in the folder of its session.
import { assertSessionApprovalAllowed } from '../../contracts/harness/approvals.ts';
import { OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import { transportError, type EngineClient } from './engine-client.ts';

const MAX_PENDING = 100;
const MAX_SESSION_PATTERNS = 64;

type Request = { readonly id: string; readonly sessionID: string };

/** One queued write of a session, with the deadline of all its calls. */
export interface Interaction {
  readonly client: EngineClient;
  readonly sessionID: string;
  readonly signal: AbortSignal;
}

/**
 * Filters before it counts, so requests of other sessions do not use up the limit. With 100 own
 * requests all are returned; with 101 the call fails with 'conflict' instead of returning a
 * shortened list.
 */
export function pendingOf<Pending extends Request>(
  requests: readonly Pending[],
  sessionID: string,
): Pending[] {
  const own = requests.filter((request) => request.sessionID === sessionID);
  if (own.length > MAX_PENDING) throw new OpenCodeTransportError('conflict');
  return own;
}

function findOwn<Pending extends Request>(
  requests: readonly Pending[],
  id: string,
  sessionID: string,
): Pending | undefined {
  // The search covers the requests of all sessions, so an id held by another session fails with
  // 'unauthorized', while an unknown id gives undefined, which the callers treat as nothing left
  // to do.
  const request = requests.find((request) => request.id === id);
  if (request && request.sessionID !== sessionID) throw new OpenCodeTransportError('unauthorized');
  return request;
}

export async function answerQuestion(
  { client, sessionID, signal }: Interaction,
  requestID: string,
  answers: readonly (readonly string[])[],
): Promise<boolean> {
  if (!findOwn(await client.call('question.list', {}, signal), requestID, sessionID)) return false;
  try {
    return await client.call(
      'question.reply',
      { requestID, answers: answers.map((texts) => [...texts]) },
      signal,
    );
  } catch (error) {
    // The question can disappear between the listing and the reply. That gives the same false as a
    // question missing from the list; other failures are thrown on.
    if (transportError(error).code === 'not_found') return false;
    throw error;
  }
}

export async function dismissQuestion(
  { client, sessionID, signal }: Interaction,
  requestID: string,
): Promise<void> {
  if (!findOwn(await client.call('question.list', {}, signal), requestID, sessionID)) return;
  await client.call('question.reject', { requestID }, signal);
}

export async function dismissAllQuestions({ client, sessionID, signal }: Interaction): Promise<void> {
  // Rejects one question at a time. The first failure ends the loop and leaves the later questions
  // untouched.
  for (const question of await client.call('question.list', {}, signal)) {
    if (question.sessionID === sessionID)
      await client.call('question.reject', { requestID: question.id }, signal);
  }
}

/** "always" becomes rules of this session and an answer for this once. */
export async function answerApproval(
  { client, sessionID, signal }: Interaction,
  requestID: string,
  reply: 'always' | 'once' | 'reject',
): Promise<void> {
  const request = findOwn(await client.call('permission.list', {}, signal), requestID, sessionID);
  if (!request) return;
  if (reply === 'always') {
    const { permission, always } = request;
    assertSessionApprovalAllowed(permission);
    // Accepts 1 to 64 patterns. Outside that range nothing is sent, so the request stays pending.
    if (always.length === 0 || always.length > MAX_SESSION_PATTERNS)
      throw new OpenCodeTransportError('conflict');
    // Two patterns give two allow rules for the same permission. They are sent before the reply,
    // so a failed update leaves the request unanswered.
    const rules = always.map((pattern) => ({ permission, pattern, action: 'allow' as const }));
    await client.call('session.update', { sessionID, permission: rules }, signal);
  }
  // The engine is never sent 'always': by now the rules carry the lasting part, and the reply
  // covers this one request.
  await client.call('permission.reply', { requestID, reply: reply === 'reject' ? 'reject' : 'once' }, signal);
}
