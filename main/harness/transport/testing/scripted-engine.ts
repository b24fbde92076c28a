import type { ServerResponse } from 'node:http';
import { onTestFinished } from 'vitest';
import { ENGINE_CALL_PATH, EngineRefusal, type EngineCallName } from '../../../contracts/engine/calls.ts';
import type { EngineEvent } from '../../../contracts/engine/events.ts';
import type { EngineMessage, EngineModel, EngineProvider } from '../../../contracts/engine/parts.ts';
import { LoopbackServer, readRequestBody, sendJson } from '../../../support/loopback-server.ts';

export const MODEL_ID = '0d0de100-0000-4000-8000-000000000001';
export const AUTHORIZATION = 'Basic cnVudGltZTpzZWNyZXQ=';

type Answers = { [Name in EngineCallName]?: (input: any) => unknown };

export function providerWith(
  model: Partial<EngineModel> = {},
  provider: Partial<EngineProvider> = {},
): EngineProvider {
  const { id = 'house' } = provider;
  const whole: EngineModel = {
    id: MODEL_ID,
    providerID: id,
    name: 'Model',
    status: 'active',
    api: { id: MODEL_ID, url: 'http://127.0.0.1:9/llm/v1/', npm: '' },
    headers: { AUTHORIZATION: 'Bearer x' },
    options: {},
    variants: { high: {} },
    cost: { input: 1, output: 5, cache: { read: 0, write: 0 } },
    limit: { context: 1_000, output: 0 },
    modalities: { input: [], output: [] },
    toolCall: true,
    ...model,
  };
  return { id, name: id, options: {}, models: { [whole.id]: whole }, ...provider };
}

export function storedPrompt(id: string, parts: readonly object[], created = 1): EngineMessage {
  const ids = { sessionID: 'ses_a', messageID: id };
  return {
    info: {
      id,
      sessionID: 'ses_a',
      role: 'user',
      time: { created },
      agent: 'build',
      model: { providerID: 'house', modelID: MODEL_ID },
    },
    parts: parts.map((part) => ({ ...part, ...ids })) as EngineMessage['parts'],
  };
}

/** An engine that misbehaves as a test tells it to; what the real one does is tested beside it. */
export async function scriptedEngine(own: Answers = {}) {
  const answers: Answers = {
    'session.get': ({ sessionID }) => ({
      id: sessionID,
      directory: '/work',
      title: '',
      time: { created: 1, updated: 1 },
    }),
    'provider.list': () => ({ all: [providerWith()], connected: ['house'] }),
    'mcp.status': () => ({}),
    ...own,
  };
  const calls: string[] = [];
  const streams = new Map<ServerResponse, boolean>();
  const write = (response: ServerResponse, payload: object) =>
    response.write(`data: ${JSON.stringify(streams.get(response) ? { payload } : payload)}\n\n`);
  const server = await LoopbackServer.start({
    async handle({ request, response }) {
      const { pathname } = new URL(request.url ?? '', 'http://engine');
      if (!pathname.startsWith(ENGINE_CALL_PATH)) {
        streams.set(response, pathname.startsWith('/global'));
        response.once('close', () => streams.delete(response));
        return void write(response, { type: 'server.connected', properties: {} });
      }
      const name = pathname.slice(ENGINE_CALL_PATH.length) as EngineCallName;
      calls.push(name);
      sendJson(
        response,
        200,
        (await answers[name]?.(JSON.parse(String(await readRequestBody(request, 1e6))))) ?? true,
      );
    },
    onError: (error, { response }) =>
      error instanceof EngineRefusal ? sendJson(response, error.status, {}) : response.destroy(),
  });
  onTestFinished(() => server.close());
  return {
    connection: { baseUrl: server.origin, authorizationHeader: AUTHORIZATION },
    calls,
    publish: (event: EngineEvent) => streams.forEach((_, response) => write(response, event)),
    endStreams: () => streams.forEach((_, response) => response.end()),
  };
}

export function refusing(status: number): () => never {
  return () => {
    throw EngineRefusal.ofStatus(status, 'Refused.');
  };
}
