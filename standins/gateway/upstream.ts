// A real model behind the gateway: any server that speaks OpenAI's chat completions.
import type { APICallError, LanguageModelV4Message, LanguageModelV4StreamPart } from '@ai-sdk/provider';
import { parseJson } from '../../main/contracts/values/json.ts';
import { fieldsOf } from '../../main/contracts/values/records.ts';
import type { Answer, Entry, Model, ModelRequest } from './exchange.ts';
import { providerRefusal } from './refusals.ts';

/**
 * readUpstream takes the values apart by position, so the order has to stay address, name, key.
 */
export const UPSTREAM_VARIABLES = ['OSTREL_MODEL_URL', 'OSTREL_MODEL_NAME', 'OSTREL_MODEL_KEY'] as const;

export interface Upstream {
  /** What stands before "/chat/completions". */
  readonly url: string;
  readonly name: string;
  readonly key?: string | undefined;
}

export class UpstreamSettingsError extends Error {}

/**
 * The address alone decides whether there is an upstream: without it the result is undefined, and
 * a name or key is ignored. With it, an unusable address or a missing name throws, so that half a
 * setup does not pass for none.
 */
export function readUpstream(
  environment: Readonly<Record<string, string | undefined>>,
): Upstream | undefined {
  // An empty variable counts as one that is not set.
  const [url, name, key] = UPSTREAM_VARIABLES.map((variable) => environment[variable] || undefined);
  if (url === undefined) return undefined;
  // Text that is no URL parses to null and fails the pattern through the empty string.
  // "localhost:1234" fails too, because "localhost:" is read as its scheme.
  if (!/^https?:$/.test(URL.parse(url)?.protocol ?? '')) {
    throw new UpstreamSettingsError('OSTREL_MODEL_URL must be an address such as http://127.0.0.1:1234/v1.');
  }
  if (name === undefined)
    throw new UpstreamSettingsError('Set OSTREL_MODEL_NAME to the model that the server should run.');
  // The client appends "/chat/completions" itself, so an address ending in "/v1/chat/completions"
  // or "/v1/" is cut back to "/v1".
  return { url: url.replace(/\/(?:chat\/completions)?$/, ''), name, key };
}

/**
 * The request is sent before the answer is handed out, so a refusal rejects the model's promise
 * and can still become an HTTP status. Faults after that come out of the stream, through piecesOf.
 */
export function upstreamModel({ url, name, key }: Upstream): Model {
  return async (request, signal) => {
    const [{ createOpenAICompatible }, { APICallError: CallError }] = await Promise.all([
      import('@ai-sdk/openai-compatible'),
      import('@ai-sdk/provider'),
    ]);
    const provider = createOpenAICompatible({
      name: 'upstream',
      baseURL: url,
      includeUsage: true,
      ...(key && { apiKey: key }),
    });
    try {
      // Without an output limit: the catalogue's is not this model's, and servers refuse one that is too high.
      const { stream } = await provider.chatModel(name).doStream({
        prompt: promptOf(request),
        tools: request.tools.map(({ name, description, schema }) => ({
          type: 'function',
          name,
          description,
          inputSchema: schema,
        })),
        abortSignal: signal,
      });
      return piecesOf(stream);
    } catch (error) {
      const refused = CallError.isInstance(error) ? error : undefined;
      const { statusCode = 0, responseHeaders } = refused ?? {};
      // Errors without a status of 400 or more, such as a failed connection, are reported as 502.
      if (!refused || statusCode < 400) throw providerRefusal(502, 'The model server could not be reached.');
      // A refusal of the key tends to quote it, or its first and last characters.
      const said =
        statusCode === 401 || statusCode === 403 ? 'The model server refused the key.' : reasonOf(refused);
      // Of the server's headers only this one is passed on, so that the caller knows how long to
      // wait.
      const after = responseHeaders?.['retry-after'];
      // Other reasons may quote the key as well, so each occurrence is masked before the text
      // leaves here.
      throw providerRefusal(
        statusCode,
        key ? said.replaceAll(key, '[key]') : said,
        after ? { 'retry-after': after } : {},
      );
    }
  };
}

/** Many local servers give their reason outside the object in which the client looks for it. */
function reasonOf({ message, responseBody = '' }: APICallError): string {
  // A string in `error` goes first, then a `message` at the top. If `error` is an object, as in
  // OpenAI's own format, the client has already read the reason from it into its message.
  const { error, message: reason } = fieldsOf(parseJson(responseBody));
  return [error, reason].find((text) => typeof text === 'string') ?? message;
}

function promptOf({ system, entries }: ModelRequest): LanguageModelV4Message[] {
  const prompt: LanguageModelV4Message[] = system ? [{ role: 'system', content: system }] : [];
  // Neighbours with the same role become one message: a text and a file from the user give one
  // message with two parts, and two calls in a row give one assistant message. The system message
  // is never added to, since messageOf returns no such role.
  for (const message of entries.map(messageOf)) {
    const last = prompt.at(-1);
    if (last?.role === message.role) (last.content as unknown[]).push(...message.content);
    else prompt.push(message);
  }
  return prompt;
}

function messageOf(entry: Entry): Exclude<LanguageModelV4Message, { role: 'system' }> {
  switch (entry.kind) {
    case 'file':
      return {
        role: 'user',
        content: [{ type: 'file', mediaType: entry.mime, data: { type: 'data', data: entry.base64 } }],
      };
    // An input that does not parse to a value is sent as an empty object, so one malformed call
    // does not spoil the whole conversation.
    case 'call':
      return {
        role: 'assistant',
        content: [
          {
            type: 'tool-call',
            toolCallId: entry.id,
            toolName: entry.name,
            input: parseJson(entry.input) ?? {},
          },
        ],
      };
    // The entry's id ties the result to its call, so the tool's name is left empty.
    case 'result':
      return {
        role: 'tool',
        content: [
          {
            type: 'tool-result',
            toolCallId: entry.id,
            toolName: '',
            output: { type: 'text', value: entry.text },
          },
        ],
      };
    // The remaining kinds serve as role names themselves.
    default:
      return { role: entry.kind, content: [{ type: 'text', text: entry.text }] };
  }
}

/**
 * Returns only at a finish part that carries the server's own reason. An error part, a finish
 * without that reason and a stream that just ends all lead to the throw at the bottom, so an
 * answer cut short does not pass for a complete one.
 */
async function* piecesOf(stream: ReadableStream<LanguageModelV4StreamPart>): Answer {
  for await (const part of stream) {
    if (part.type === 'text-delta') yield { kind: 'text', text: part.delta };
    if (part.type === 'reasoning-delta') yield { kind: 'reasoning', text: part.delta };
    if (part.type === 'tool-call')
      yield { kind: 'call', id: part.toolCallId, name: part.toolName, input: part.input || '{}' };
    if (part.type === 'error') break;
    if (part.type !== 'finish') continue;
    const { unified, raw } = part.finishReason;
    if (raw === undefined) break;
    const [input, output] = [part.usage.inputTokens.total, part.usage.outputTokens.total];
    // Other reasons are left out, and writeAnswer then derives 'tool-calls' or 'stop' from the
    // blocks. Usage counts only if both totals are known, zero included; otherwise writeAnswer
    // estimates it.
    return {
      ...((unified === 'length' || unified === 'content-filter') && { reason: unified }),
      ...(input !== undefined && output !== undefined && { usage: { input, output } }),
    };
  }
  throw new Error('The model server broke off its answer.');
}
