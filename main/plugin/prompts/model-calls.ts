/*
 * Labels requests to the models listed in the options with headers that tie them to a prompt, a
 * chat and any cache events. An operation is remembered for each chat: the header hook creates or
 * reuses it, retry statuses raise its count, and idle or deletion ends it. Session events also
 * feed the shared cache event tracker, whose pending events leave with the next suitable request.
 */
import { randomUUID } from 'node:crypto';
import {
  INFERENCE_DIAGNOSTIC_HEADERS,
  MODEL_CALL_TASK_HEADERS,
  PROMPT_CACHE_PLUGIN_HEADERS,
} from '../../contracts/agents/model-call-headers.ts';
import type { EngineModel } from '../../contracts/engine/parts.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { sha256 } from '../../support/digest.ts';
import type { PluginContext } from '../entry/context.ts';
import { MAX_TRACKED_CHATS } from './cache-events.ts';

const MAX_RETRY_COUNT = 999_999;

/** All requests that answer one prompt, the engine's retries included. */
interface Operation {
  readonly messageId: string;
  readonly id: string;
  retries: number;
}

/** Tells the relay what each call of a governed model belongs to, and gives the call its output limit. */
export function createModelCallHooks({ options, cacheEvents }: PluginContext): Hooks {
  const routes = new Map(options.routes.map((route) => [`${route.providerId}/${route.modelId}`, route]));
  const routeOf = ({ providerID, id }: EngineModel) => routes.get(`${providerID}/${id}`);
  const operations = new BoundedMap<string, Operation>(MAX_TRACKED_CHATS);
  // The lineage leaves this computer, and must not lead back to a chat id.
  const salt = randomUUID();

  return {
    'chat.headers'({ sessionID, agent, message, model }, { headers }) {
      // For other models nothing is added, and pending cache events stay for a later call.
      if (!routeOf(model)) return;
      const known = operations.get(sessionID);
      // The same message id keeps the operation's id and retry count, while a new message starts a
      // new id at 0.
      const operation =
        known?.messageId === message.id ? known : { messageId: message.id, id: randomUUID(), retries: 0 };
      operations.set(sessionID, operation);
      headers[INFERENCE_DIAGNOSTIC_HEADERS.inferenceOperationId] = operation.id;
      headers[INFERENCE_DIAGNOSTIC_HEADERS.nativeRetryCount] = String(operation.retries);
      // The same chat and agent give the same lineage for as long as these hooks live. The NUL
      // character keeps the session id and the agent name apart.
      headers[PROMPT_CACHE_PLUGIN_HEADERS.lineage] = sha256(`${salt}${sessionID}\0${agent}`).slice(0, 32);
      headers[MODEL_CALL_TASK_HEADERS.chatSessionId] = sessionID;
      // Taking events removes them, so a compaction call leaves them for the next call that
      // continues the chat.
      const events = agent === 'compaction' ? [] : cacheEvents.take(sessionID);
      if (events.length > 0) headers[PROMPT_CACHE_PLUGIN_HEADERS.events] = events.join(',');
    },

    'chat.params'({ model }, output) {
      const limit = routeOf(model)?.outputTokenLimit;
      // An undefined limit leaves the engine's value alone, whereas null clears it.
      if (limit !== undefined) output.maxOutputTokens = limit ?? undefined;
    },

    event({ event }) {
      if (event.type === 'session.compacted') {
        cacheEvents.note(event.properties.sessionID, 'compaction');
      } else if (event.type === 'session.deleted') {
        operations.delete(event.properties.info.id);
        cacheEvents.forget(event.properties.info.id);
      } else if (event.type === 'session.status') {
        const { sessionID, status } = event.properties;
        const operation = operations.get(sessionID);
        // The raised count goes out with the next headers: the first request carries 0 and the one
        // after a retry status carries 1.
        if (operation && status.type === 'retry')
          operation.retries = Math.min(operation.retries + 1, MAX_RETRY_COUNT);
        // Once the chat is idle, even a request for the same message begins a new operation.
        if (status.type === 'idle') operations.delete(sessionID);
      }
    },
  };
}
