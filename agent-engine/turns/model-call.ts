/*
 * Sends one request to a model and reads the stream to its end. Plugins may first set the output
 * limit and the headers; then callModel passes the content on through take and returns the finish
 * piece. An answer that breaks off is thrown, so that the caller can decide about another attempt.
 * modelOf and agentOf look up what a call needs, and fail the turn when it is no longer there.
 */
import type { LanguageModelV4Message, LanguageModelV4StreamPart } from '@ai-sdk/provider';
import type { EngineUserMessage, ModelReference } from '../../main/contracts/engine/parts.ts';
import { raceSignal } from '../../main/support/wait.ts';
import type { Agent } from '../agents.ts';
import { REASONING_EFFORTS } from '../models/catalogue.ts';
import { brokenStream, TurnFailure } from '../models/failures.ts';
import type { ConnectedModel } from '../models/providers.ts';
import { outputAllowance } from '../models/usage.ts';
import type { OfferedTool } from '../tools/toolbox.ts';
import type { Turn } from './turn.ts';

export interface ModelCall {
  readonly agent: Agent;
  readonly connected: ConnectedModel;
  readonly prompt: EngineUserMessage;
  readonly variant?: string | undefined;
  readonly system: readonly string[];
  readonly conversation: readonly LanguageModelV4Message[];
  readonly tools?: ReadonlyMap<string, OfferedTool>;
}

export type Finish = Extract<LanguageModelV4StreamPart, { type: 'finish' }>;

export function modelOf({ instance }: Turn, reference: ModelReference): ConnectedModel {
  const connected = instance.providers.find(reference);
  if (!connected) throw new TurnFailure('ProviderAuthError', { message: 'The model is not connected.' });
  return connected;
}

export function agentOf({ agents }: Turn, name: string): Agent {
  const agent = agents.get(name);
  if (!agent) throw new TurnFailure('UnknownError', { message: 'The agent is no longer configured.' });
  return agent;
}

/** One attempt. Hands on every piece of the answer, and throws unless the answer came to its end. */
export async function callModel(
  { chat, instance: { plugins }, signal }: Turn,
  { agent, connected, prompt, variant, system, conversation, tools }: ModelCall,
  take: (piece: LanguageModelV4StreamPart) => void,
): Promise<Finish> {
  const { model, client, format } = connected;
  const about = { sessionID: chat.id, agent: agent.name, message: prompt, model };
  // Raced against the signal, so that a plugin that hangs cannot hold up a turn that was stopped.
  const { maxOutputTokens } = await raceSignal(
    plugins.run('chat.params', about, { maxOutputTokens: outputAllowance(model) }),
    signal,
  );
  const { headers } = await raceSignal(plugins.run('chat.headers', about, { headers: {} }), signal);
  // Without a matching variant, or with an effort that is not in the list, this is undefined and
  // the request leaves reasoning out.
  const reasoning = REASONING_EFFORTS.find((effort) => effort === model.variants[variant ?? '']?.['effort']);
  // Marks a copy, because the conversation belongs to the caller.
  const mark = (message: LanguageModelV4Message) =>
    format.cacheMark ? { ...message, providerOptions: format.cacheMark } : message;

  // The cache mark goes on the system text and on the last message. Slicing also copes with an
  // empty conversation, which simply has no last message to mark. Options without a value are left
  // out altogether.
  const { stream } = await client.doStream({
    prompt: [
      mark({ role: 'system', content: system.join('\n') }),
      ...conversation.slice(0, -1),
      ...conversation.slice(-1).map(mark),
    ],
    tools: [...(tools?.values() ?? [])].map(({ name, description, jsonSchema }) => ({
      type: 'function',
      name,
      description,
      inputSchema: jsonSchema,
      // Strict mode would refuse every schema with an optional argument.
      ...(format.callOptions && { strict: false }),
    })),
    headers,
    abortSignal: signal,
    ...(maxOutputTokens !== undefined && { maxOutputTokens }),
    ...(reasoning && { reasoning }),
    ...(format.callOptions && { providerOptions: format.callOptions }),
  });

  const reader = stream.getReader();
  let finish: Finish | undefined;
  try {
    for (;;) {
      const { done, value } = await reader
        .read()
        .catch((error: unknown) => Promise.reject(brokenStream(error)));
      if (done) break;
      if (value.type === 'error') throw brokenStream(value.error);
      // Kept back until the stream has ended, as an error may still follow it.
      if (value.type === 'finish') finish = value;
      else take(value);
    }
  } finally {
    // Also lets go of the stream when an error piece or take itself throws. It is not waited for,
    // and its own failure is swallowed, so that it neither hides the first error nor goes
    // unhandled.
    reader.cancel().catch(() => undefined);
  }
  // The providers also "finish" a stream that merely stopped.
  const { unified, raw } = finish?.finishReason ?? {};
  // "other" passes only with a raw reason, since then the provider did name one. "length" and
  // "content-filter" count as complete here; streamAnswer deals with them.
  if (!finish || unified === 'error' || (unified === 'other' && raw === undefined)) throw brokenStream();
  return finish;
}
