/*
 * Translates between the generateContent wire format and the neutral exchange types. The model and
 * the choice to stream come from the path, everything else from the body. The writer keeps no
 * state: streamed pieces, the last event and the whole body are all built by one function, which
 * adds finish reason and usage only when it is given an ending.
 */
import { z } from 'zod';
import { parseJson } from '../../../main/contracts/values/json.ts';
import { event, type Ending, type Entry, type Piece, type WireFormat } from '../exchange.ts';

/**
 * The model name ends at the first slash or colon, so "/llm/v1beta/models/m1:generateContent"
 * yields "m1" and "generateContent".
 */
export const GENERATE_CONTENT_PATH =
  /^\/llm\/v1(?:beta)?\/models\/([^/:]+):(generateContent|streamGenerateContent)$/;

/**
 * Ending in tool calls is reported as STOP too, so a client learns of the calls from the
 * functionCall parts alone.
 */
const FINISH_REASONS = {
  stop: 'STOP',
  'tool-calls': 'STOP',
  length: 'MAX_TOKENS',
  'content-filter': 'SAFETY',
};

const text = z.string();
const schema = z.looseObject({});

/**
 * Parts have no type field. The union tries the shapes in order, and the key that is present
 * decides which one fits.
 */
const part = z.union([
  z.object({ text, thought: z.boolean().optional() }),
  z.object({ inlineData: z.object({ mimeType: text, data: text }) }),
  z.object({ functionCall: z.object({ id: text.optional(), name: text, args: schema }) }),
  z.object({
    functionResponse: z.object({
      id: text.optional(),
      name: text,
      response: z.union([z.object({ content: text }), z.object({ error: text })]),
    }),
  }),
]);

/**
 * The schema of a tool may come under either key. When both are sent read takes
 * parametersJsonSchema, and when neither is sent it uses an object without properties.
 */
const declaration = z.object({
  name: text,
  description: text.default(''),
  parameters: schema.optional(),
  parametersJsonSchema: schema.optional(),
});

const request = z.object({
  systemInstruction: z.object({ parts: z.array(z.object({ text })) }).optional(),
  generationConfig: z.object({ maxOutputTokens: z.int().positive().optional() }).optional(),
  contents: z.array(z.object({ role: z.enum(['user', 'model']), parts: z.array(part).min(1) })),
  tools: z.array(z.object({ functionDeclarations: z.array(declaration) })).default([]),
});

/** A call without an id is known by its name. */
function entriesOf(role: 'user' | 'model', sent: z.infer<typeof part>): Entry[] {
  // Thoughts that a client sends back from an earlier answer are dropped, so they do not reach the
  // model as ordinary text.
  if ('text' in sent)
    return sent.thought ? [] : [{ kind: role === 'user' ? 'user' : 'assistant', text: sent.text }];
  if ('inlineData' in sent)
    return [{ kind: 'file', mime: sent.inlineData.mimeType, base64: sent.inlineData.data }];
  if ('functionCall' in sent) {
    // Falling back to the name here and in the response below lets the two pair up when neither
    // has an id.
    const { name, id = name, args } = sent.functionCall;
    // The arguments arrive as an object, but a call holds its input as JSON text.
    return [{ kind: 'call', id, name, input: JSON.stringify(args) }];
  }
  const { name, id = name, response } = sent.functionResponse;
  // An error and a normal result both become plain text. The entry does not record which of them
  // it was.
  return [{ kind: 'result', id, text: 'error' in response ? response.error : response.content }];
}

function partOf(piece: Piece) {
  if (piece.kind === 'call')
    return { functionCall: { id: piece.id, name: piece.name, args: parseJson(piece.input) ?? {} } };
  return { text: piece.text, ...(piece.kind === 'reasoning' && { thought: true }) };
}

function answer(pieces: readonly Piece[], ending?: Ending) {
  const content = { role: 'model', parts: pieces.map(partOf) };
  if (!ending) return { candidates: [{ index: 0, content }] };
  const { input, output } = ending.usage;
  return {
    candidates: [{ index: 0, content, finishReason: FINISH_REASONS[ending.reason] }],
    usageMetadata: { promptTokenCount: input, candidatesTokenCount: output, totalTokenCount: input + output },
  };
}

export const generateContent: WireFormat = {
  read(body, path) {
    // A path that does not match leaves the method undefined, which reads as not streaming.
    const [, model = '', method] = GENERATE_CONTENT_PATH.exec(path) ?? [];
    const { systemInstruction, generationConfig, contents, tools } = request.parse(body);
    return {
      model,
      stream: method === 'streamGenerateContent',
      maxOutputTokens: generationConfig?.maxOutputTokens,
      system: systemInstruction?.parts.map(({ text }) => text).join('\n') ?? '',
      entries: contents.flatMap(({ role, parts }) => parts.flatMap((sent) => entriesOf(role, sent))),
      tools: tools
        .flatMap(({ functionDeclarations }) => functionDeclarations)
        .map(({ name, description, parameters, parametersJsonSchema }) => ({
          name,
          description,
          schema: parametersJsonSchema ?? parameters ?? { type: 'object', properties: {} },
        })),
    };
  },

  writer: () => ({
    // Nothing is sent before the first piece or around a block, since each event is a complete
    // candidate of its own.
    start: () => [],
    openBlock: () => [],
    delta: (piece) => [event(answer([piece]))],
    closeBlock: () => [],
    // The pieces have gone out already, so the last event has no parts and brings only the finish
    // reason and the usage.
    end: (_, ending) => [event(answer([], ending))],
    whole: answer,
  }),
};
