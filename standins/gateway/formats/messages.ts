/*
 * Translates between the messages wire format and the neutral exchange types. Reading first brings
 * text given as a string or as blocks into one shape, then turns each block into at most one
 * entry. Writing follows the block structure closely: a block is opened empty, filled by deltas
 * and closed under the same index, between a start and a stop for the message. The whole body uses
 * the same helpers, so both forms agree.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { parseJson } from '../../../main/contracts/values/json.ts';
import { event, type Ending, type Entry, type Piece, type WireFormat } from '../exchange.ts';

/**
 * Put on each thinking block that is written and demanded of each one that is read. A thinking
 * block with another signature fails the request.
 */
const SIGNATURE = 'local';
const STOP_REASONS = {
  stop: 'end_turn',
  'tool-calls': 'tool_use',
  length: 'max_tokens',
  'content-filter': 'refusal',
};

const text = z.string();
/**
 * The pattern asks for at least one character that is not white space, so a blank text block is
 * refused.
 */
const textBlock = z.object({ type: z.literal('text'), text: text.regex(/\S/) });
/**
 * Either form ends as one string, with blocks joined by line breaks. System text and tool results
 * both rely on this.
 */
const plainText = z.union([
  text,
  z.array(textBlock).transform((blocks) => blocks.map(({ text }) => text).join('\n')),
]);

const block = z.discriminatedUnion('type', [
  textBlock,
  z.object({ type: z.enum(['image', 'document']), source: z.object({ media_type: text, data: text }) }),
  z.object({ type: z.literal('thinking'), signature: z.literal(SIGNATURE) }),
  z.object({ type: z.literal('tool_use'), id: text.regex(/^[\w-]+$/), name: text, input: z.looseObject({}) }),
  z.object({ type: z.literal('tool_result'), tool_use_id: text, content: plainText }),
]);

/**
 * Here max_tokens is required. A message whose content is a string is turned into a list with one
 * text block, so entriesOf has only blocks to deal with.
 */
const request = z.object({
  model: text,
  stream: z.boolean().default(false),
  max_tokens: z.int().positive(),
  system: plainText.default(''),
  messages: z.array(
    z.object({
      role: z.enum(['user', 'assistant']),
      content: z.union([text.transform((text) => [{ type: 'text', text } as const]), z.array(block).min(1)]),
    }),
  ),
  tools: z
    .array(z.object({ name: text, description: text.default(''), input_schema: z.looseObject({}) }))
    .default([]),
});

function entriesOf(role: 'user' | 'assistant', sent: z.infer<typeof block>): Entry[] {
  switch (sent.type) {
    case 'text':
      return [{ kind: role, text: sent.text }];
    // Earlier thinking is checked for its signature and then left out of the entries.
    case 'thinking':
      return [];
    case 'tool_use':
      return [{ kind: 'call', id: sent.id, name: sent.name, input: JSON.stringify(sent.input) }];
    case 'tool_result':
      return [{ kind: 'result', id: sent.tool_use_id, text: sent.content }];
    // What remains are images and documents, which differ only in their media type.
    default:
      return [{ kind: 'file', mime: sent.source.media_type, base64: sent.source.data }];
  }
}

function contentBlock(piece: Piece) {
  // A call's input is JSON text inside the program but an object on the wire. Text that yields no
  // value becomes an empty object.
  if (piece.kind === 'call')
    return { type: 'tool_use', id: piece.id, name: piece.name, input: parseJson(piece.input) ?? {} };
  return piece.kind === 'text'
    ? { type: 'text', text: piece.text }
    : { type: 'thinking', thinking: piece.text, signature: SIGNATURE };
}

const stopOf = ({ reason }: Ending) => ({ stop_reason: STOP_REASONS[reason], stop_sequence: null });
const usageOf = ({ usage }: Pick<Ending, 'usage'>) => ({
  input_tokens: usage.input,
  output_tokens: usage.output,
});

export const messages: WireFormat = {
  read(body) {
    const { model, stream, max_tokens, system, messages, tools } = request.parse(body);
    return {
      model,
      stream,
      maxOutputTokens: max_tokens,
      system,
      entries: messages.flatMap(({ role, content }) => content.flatMap((sent) => entriesOf(role, sent))),
      tools: tools.map(({ name, description, input_schema }) => ({
        name,
        description,
        schema: input_schema,
      })),
    };
  },

  writer(model) {
    const head = { id: `msg_${randomUUID()}`, type: 'message', role: 'assistant', model };
    const delta = (index: number, change: object) =>
      event({ type: 'content_block_delta', index, delta: change });
    return {
      // The counts are not known when the answer begins, so the opening event reports zeros and
      // the closing one brings the real usage.
      start: () => [
        event({
          type: 'message_start',
          message: {
            ...head,
            content: [],
            stop_reason: null,
            stop_sequence: null,
            usage: usageOf({ usage: { input: 0, output: 0 } }),
          },
        }),
      ],
      openBlock(piece, index) {
        // The block opens without its content, because delta sends that next and a client would
        // otherwise get it twice. A call still shows its id and name here, as its deltas carry
        // nothing but input.
        const empty = piece.kind === 'call' ? { ...piece, input: '{}' } : { ...piece, text: '' };
        return [event({ type: 'content_block_start', index, content_block: contentBlock(empty) })];
      },
      delta(piece, index) {
        if (piece.kind === 'call')
          return [delta(index, { type: 'input_json_delta', partial_json: piece.input })];
        const change =
          piece.kind === 'text'
            ? { type: 'text_delta', text: piece.text }
            : { type: 'thinking_delta', thinking: piece.text };
        return [delta(index, change)];
      },
      // The signature belongs to the thinking block, so it has to go out before the stop that
      // closes it. Other blocks get only the stop.
      closeBlock: ({ kind }, index) => [
        ...(kind === 'reasoning' ? [delta(index, { type: 'signature_delta', signature: SIGNATURE })] : []),
        event({ type: 'content_block_stop', index }),
      ],
      // The stop reason and the usage come before message_stop, which ends the stream.
      end: (_, ending) => [
        event({ type: 'message_delta', delta: stopOf(ending), usage: usageOf(ending) }),
        event({ type: 'message_stop' }),
      ],
      whole: (blocks, ending) => ({
        ...head,
        content: blocks.map(contentBlock),
        ...stopOf(ending),
        usage: usageOf(ending),
      }),
    };
  },
};
