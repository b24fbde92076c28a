/*
 * Gives plugins a client that calls the engine directly but answers in the shape of an HTTP
 * client, with data or an error and a status. Every method goes through one helper, which picks
 * the folder, watches the caller's signal and sorts the failures.
 */
import {
  EngineRefusal,
  type EngineAnswer,
  type EngineCallName,
  type EngineInput,
} from '../../main/contracts/engine/calls.ts';
import type { ClientAnswer, ClientOptions, EngineClient } from '../../main/contracts/engine/plugin.ts';
import { raceSignal } from '../../main/support/wait.ts';

export type EngineCall = <Name extends EngineCallName>(
  name: Name,
  input: unknown,
  directory: string | undefined,
) => Promise<EngineAnswer<Name>>;

/** A plugin lives in the engine's process, so its client needs neither a socket nor the password. */
export function createPluginClient(engineCall: EngineCall, directory: string): EngineClient {
  async function call<Name extends EngineCallName>(
    name: Name,
    input: EngineInput<Name>,
    { query, signal, throwOnError }: ClientOptions,
  ): Promise<ClientAnswer<EngineAnswer<Name>>> {
    // An aborted signal must stop the call before the engine begins any work for it.
    signal?.throwIfAborted();
    try {
      // The signal is not passed to the engine, so an abort ends the waiting and not the work. A
      // folder in the query takes precedence over the plugin's own.
      const data = await raceSignal(engineCall(name, input, query?.directory ?? directory), signal);
      return { data, response: { status: 200 } };
    } catch (error) {
      // A refusal is returned as an answer unless the caller asked for a throw. Any other error is
      // thrown either way.
      if (throwOnError || !(error instanceof EngineRefusal)) throw error;
      return { error, response: { status: error.status } };
    }
  }

  return {
    session: {
      get: (request) => call('session.get', { sessionID: request.path.id }, request),
      messages: (request) =>
        call('session.messages', { sessionID: request.path.id, limit: request.query?.limit }, request),
      message: ({ path, ...options }) =>
        call('session.message', { sessionID: path.id, messageID: path.messageID }, options),
      create: (request) => call('session.create', request.body, request),
      // The id from the path comes after the body, so a `sessionID` in the body cannot redirect
      // the prompt.
      prompt: (request) => call('session.prompt', { ...request.body, sessionID: request.path.id }, request),
      abort: (request) => call('session.abort', { sessionID: request.path.id }, request),
    },
    app: { agents: (request) => call('app.agents', {}, request) },
    mcp: {
      status: (request) => call('mcp.status', {}, request),
      connect: (request) => call('mcp.connect', request.path, request),
      add: (request) => call('mcp.add', request.body, request),
    },
    part: { update: (request) => call('part.update', request.body, request) },
  };
}
