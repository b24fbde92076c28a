/*
 * Translates between the chat completions wire format and the neutral exchange types. Reading
 * validates the body, gathers the system text into one string and flattens the other messages into
 * entries. Writing produces one answer, as a stream of chunks or as a whole object, and both carry
 * the same head, so id, time and model stay fixed throughout. The writer counts tool calls as it
 * sends them, so each answer needs a writer of its own.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import {
  event,
  fileOfDataUrl,
  textOf,
  type Ending,
  type Entry,
  type ToolCall,
  type WireFormat,
} from '../exchange.ts';

const text = z.string();

const userPart = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), text }),
  z.object({ type: z.literal('image_url'), image_url: z.object({ url: text }) }),
  z.object({ type: z.literal('file'), file: z.object({ file_data: text }) }),
]);

const message = z.discriminatedUnion('role', [
  z.object({ role: z.enum(['system', 'developer']), content: text }),
  z.object({ role: z.literal('user'), content: z.union([text, z.array(userPart).min(1)]) }),
  z.object({
    role: z.literal('assistant'),
    content: text.nullish(),
    tool_calls: z
      .array(z.object({ id: text, function: z.object({ name: text, arguments: text }) }))
      .default([]),
  }),
  z.object({ role: z.literal('tool'), tool_call_id: text, content: text }),
]);

/**
 * Fields that are not listed are dropped and do not fail the request. With no max_tokens the limit
 * stays undefined in the result.
 */
const request = z.object({
  model: text,
  stream: z.boolean().default(false),
  max_tokens: z.int().positive().optional(),
  messages: z.array(message).min(1),
  tools: z
    .array(
      z.object({
        function: z.object({ name: text, description: text.default(''), parameters: z.looseObject({}) }),
      }),
    )
    .default([]),
});

function entriesOf(sent: z.infer<typeof message>): Entry[] {
  switch (sent.role) {
    case 'user':
      if (typeof sent.content === 'string') return [{ kind: 'user', text: sent.content }];
      // Each part becomes one entry, in the order sent. Images and files alike must carry their
      // content as a base64 data URL, since fileOfDataUrl throws for any other.
      return sent.content.map((part) =>
        part.type === 'text'
          ? { kind: 'user', text: part.text }
          : fileOfDataUrl(part.type === 'file' ? part.file.file_data : part.image_url.url),
      );
    case 'assistant':
      // Text goes before the calls of the same message. Null or empty content, as in a message
      // that only calls tools, adds no entry.
      return [
        ...(sent.content ? [{ kind: 'assistant', text: sent.content } as const] : []),
        ...sent.tool_calls.map(
          ({ id, function: { name, arguments: input } }) => ({ kind: 'call', id, name, input }) as const,
        ),
      ];
    case 'tool':
      return [{ kind: 'result', id: sent.tool_call_id, text: sent.content }];
    // System and developer messages give no entries, because read collects their text separately.
    // Returning them here as well would send it twice.
    default:
      return [];
  }
}

/**
 * Turns "tool-calls" into "tool_calls". Replacing only the first hyphen is enough, as no reason
 * has more than one.
 */
const finishReason = ({ reason }: Ending) => reason.replace('-', '_');
const toolCall = ({ id, name, input }: ToolCall) => ({
  id,
  type: 'function',
  function: { name, arguments: input },
});
const usageOf = ({ usage }: Ending) => ({
  prompt_tokens: usage.input,
  completion_tokens: usage.output,
  total_tokens: usage.input + usage.output,
});

export const chatCompletions: WireFormat = {
  read(body) {
    const { model, stream, max_tokens, messages, tools } = request.parse(body);
    return {
      model,
      stream,
      maxOutputTokens: max_tokens,
      system: messages
        .flatMap((sent) => (sent.role === 'system' || sent.role === 'developer' ? [sent.content] : []))
        .join('\n'),
      entries: messages.flatMap(entriesOf),
      tools: tools.map(({ function: { name, description, parameters } }) => ({
        name,
        description,
        schema: parameters,
      })),
    };
  },

  writer(model) {
    const head = { id: `chatcmpl-${randomUUID()}`, created: Math.floor(Date.now() / 1000), model };
    const chunk = (fields: object) => event({ ...head, object: 'chat.completion.chunk', ...fields });
    const choice = (delta: object, finish: string | null = null) =>
      chunk({ choices: [{ index: 0, delta, finish_reason: finish }] });
    // The index counts calls and not blocks: a text followed by two calls numbers them 0 and 1,
    // although their blocks are 1 and 2.
    let calls = 0;
    return {
      start: () => [choice({ role: 'assistant', content: '' })],
      openBlock: () => [],
      delta(piece) {
        // A call piece goes out in one chunk with its id, name and arguments together, and each
        // one moves the counter on.
        if (piece.kind === 'call') return [choice({ tool_calls: [{ index: calls++, ...toolCall(piece) }] })];
        return [choice(piece.kind === 'text' ? { content: piece.text } : { reasoning_content: piece.text })];
      },
      closeBlock: () => [],
      // The order matters: first the finish reason, then a chunk with no choices that carries the
      // usage, and last the marker after which a client stops reading.
      end: (_, ending) => [
        choice({}, finishReason(ending)),
        chunk({ choices: [], usage: usageOf(ending) }),
        'data: [DONE]\n\n',
      ],
      whole(blocks, ending) {
        // With no calls the key tool_calls is absent and not an empty list, because spreading
        // false adds nothing.
        const tool_calls = blocks.filter((block) => block.kind === 'call').map(toolCall);
        const answer = {
          role: 'assistant',
          content: textOf(blocks, 'text'),
          ...(tool_calls.length > 0 && { tool_calls }),
        };
        const choices = [{ index: 0, message: answer, finish_reason: finishReason(ending) }];
        return { ...head, object: 'chat.completion', choices, usage: usageOf(ending) };
      },
    };
  },
};
