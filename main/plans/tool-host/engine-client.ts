/*
 * Answers the plugin's client calls from two sources. Chat history comes from the plan transcript,
 * or over HTTP from the engine when that source gives null; server calls go to the folder's own
 * registry. Other calls reject.
 */
import type { EngineMessage } from '../../contracts/engine/parts.ts';
import type { ClientOptions, EngineClient } from '../../contracts/engine/plugin.ts';
import type { NativeMcpRegistry } from '../../support/mcp/registry.ts';
import { discardBody } from '../../support/response-body.ts';
import type { PlanToolGeneration } from './generation.ts';

/** A plan chat's transcript in the form of engine messages; null for a chat that the engine runs. */
export type PlanHistorySource = (sessionId: string) => Promise<readonly unknown[] | null>;

interface ClientSources {
  readonly generation: PlanToolGeneration;
  readonly directory: string;
  readonly registry: NativeMcpRegistry;
  readonly planHistory: PlanHistorySource;
}

const answer = <Data>(data: Data) => ({ data, response: { status: 200 } });
const notOffered = () => Promise.reject(new Error('This is not available in a plan chat.'));

/** The client that the plugin gets in place of the engine's: chat history and MCP servers, and nothing else. */
export function planEngineClient({
  generation,
  directory,
  registry,
  planHistory,
}: ClientSources): EngineClient {
  const signalOf = ({ signal }: ClientOptions) => signal ?? new AbortController().signal;

  async function engineMessages(sessionId: string, options: ClientOptions): Promise<unknown> {
    const { endpoint, authorizationHeader } = generation.openCode;
    // Encoding keeps a slash or question mark in the id within its one path segment.
    const url = new URL(`/session/${encodeURIComponent(sessionId)}/message`, endpoint);
    url.searchParams.set('directory', options.query?.directory ?? directory);
    if (options.query?.limit !== undefined) url.searchParams.set('limit', String(options.query.limit));
    const headers = { authorization: authorizationHeader };
    // A redirect fails the request instead of being followed, so the authorization header goes to
    // the endpoint alone.
    const response = await fetch(url, { headers, redirect: 'error', signal: signalOf(options) });
    if (response.ok) return response.json();
    discardBody(response);
    throw new Error('Chat history is unavailable.');
  }

  return {
    session: {
      async messages(request) {
        const own = await planHistory(request.path.id);
        // A limit of 2 on five messages gives slice(-2), the last two. Without a limit, slice(-0)
        // starts at index 0 and keeps the whole transcript, and so does a limit of 0. An empty
        // transcript is still an answer: only null reaches the engine.
        const messages =
          own?.slice(-(request.query?.limit ?? 0)) ?? (await engineMessages(request.path.id, request));
        return answer(messages as EngineMessage[]);
      },
      get: notOffered,
      message: notOffered,
      create: notOffered,
      prompt: notOffered,
      abort: notOffered,
    },
    app: { agents: notOffered },
    mcp: {
      status: async () => answer(registry.status()),
      async connect(request) {
        // The status is read after the wait, so the answer reflects the finished connection
        // attempt.
        await registry.connect(request.path.name, signalOf(request));
        return answer(registry.status());
      },
      async add(request) {
        await registry.add(request.body.name, request.body.config, signalOf(request));
        return answer(registry.status());
      },
    },
  };
}
