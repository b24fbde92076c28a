/*
 * Filters headers in both directions between the engine and a gateway, and builds the extra
 * headers that attribute a model call. Both filters share one helper that asks for each listed
 * name in turn, so a header missing from its list is dropped without notice. Attribution starts
 * from the chat session id on the call and answers with headers of its own, which the caller has
 * to add to the forwarded ones.
 */
import { MODEL_CALL_TASK_HEADERS, USAGE_PROJECT_HEADER } from '../../contracts/agents/model-call-headers.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import type { RelayCall } from './call.ts';
import type { RelayOptions, UsageLookup } from './options.ts';

/** No other header of the engine reaches a gateway. */
const REQUEST_HEADERS = [
  'accept',
  'content-type',
  'anthropic-version',
  'anthropic-beta',
  'mcp-protocol-version',
  'mcp-session-id',
  'last-event-id',
  'x-ostrel-app-session-id',
  'x-ostrel-app-message-id',
];

/** No other header of a gateway reaches the engine. */
const RESPONSE_HEADERS = [
  'content-type',
  'retry-after',
  'x-ratelimit-reset',
  'mcp-session-id',
  'mcp-protocol-version',
  'x-ostrel-gateway-request-id',
  'x-ostrel-gateway-error-code',
  'x-ostrel-failure-origin',
  'x-ostrel-admission-reason',
];

/**
 * Counted in UTF-16 units; an id of exactly 160 is still looked up, one of 161 gets no
 * attribution.
 */
const MAX_CHAT_ID_LENGTH = 160;

export type HeaderValues = Record<string, string>;

/**
 * Skips null and undefined, the two ways the readers report an absent header, but copies an empty
 * string as a value.
 */
function pick(names: readonly string[], read: (name: string) => string | null | undefined): HeaderValues {
  const picked: HeaderValues = {};
  for (const name of names) {
    const value = read(name);
    if (typeof value === 'string') picked[name] = value;
  }
  return picked;
}

export function forwardedRequestHeaders(call: RelayCall): HeaderValues {
  return pick(REQUEST_HEADERS, (name) => call.header(name));
}

export function forwardedResponseHeaders(reply: Response): HeaderValues {
  return pick(RESPONSE_HEADERS, (name) => reply.headers.get(name));
}

/** Tells the gateway which task and project a model call counts for. A failed lookup never stops the call. */
export async function usageAttributionHeaders(
  call: RelayCall,
  { chatTask, chatProject }: Pick<RelayOptions, 'chatTask' | 'chatProject'>,
): Promise<HeaderValues> {
  const sessionId = call.header(MODEL_CALL_TASK_HEADERS.chatSessionId);
  if (sessionId === undefined || sessionId.length > MAX_CHAT_ID_LENGTH) return {};
  // Each lookup handles its own failure, so a broken project lookup still leaves the task header
  // in place, and the reverse.
  const lookUp = async (attribution: string, lookup: UsageLookup, header: string): Promise<HeaderValues> => {
    try {
      const id = await lookup(sessionId);
      // An id of another shape yields no header and no diagnostic.
      return isUuidShaped(id) ? { [header]: id } : {};
    } catch (error) {
      // Cancellation is the exception: it is thrown on to the caller, and is not recorded as a
      // failed lookup.
      call.signal.throwIfAborted();
      call.record('usage-attribution.unavailable', 'error', { attribution, ...operationFailure(error) });
      return {};
    }
  };
  const [task, project] = await Promise.all([
    lookUp('task', chatTask, MODEL_CALL_TASK_HEADERS.taskId),
    lookUp('project', chatProject, USAGE_PROJECT_HEADER),
  ]);
  return { ...task, ...project };
}
