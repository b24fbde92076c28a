/*
 * Translates between the responses wire format and the gateway's own requests, entries and answer
 * pieces. Reading validates a body, then splits it into one system prompt and a flat list of
 * entries. Writing turns the blocks of an answer into stream events or into one whole object, both
 * built by the same helpers so that they agree. A writer holds the ID and the running event number
 * of a single answer, so it must be made anew for each answer and its functions called in the
 * order in which the events are sent.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { event, fileOfDataUrl, type Ending, type Entry, type Piece, type WireFormat } from '../exchange.ts';

const text = z.string();

const contentPart = z.discriminatedUnion('type', [
  z.object({ type: z.enum(['input_text', 'output_text']), text }),
  z.object({ type: z.literal('input_image'), image_url: text }),
  z.object({ type: z.literal('input_file'), file_data: text }),
]);

// Nothing is stored here, so a reference to an earlier item is refused.
const item = z.union([
  z.object({
    role: z.enum(['system', 'developer', 'user', 'assistant']),
    content: z.union([
      text.transform((text) => [{ type: 'input_text', text } as const]),
      z.array(contentPart),
    ]),
  }),
  z.object({ type: z.literal('function_call'), call_id: text, name: text, arguments: text }),
  z.object({ type: z.literal('function_call_output'), call_id: text, output: text }),
  z.object({ type: z.literal('reasoning') }),
]);
/**
 * Inferred after parsing, so a message's `content` is a list of parts here even when the client
 * sent a plain string.
 */
type Item = z.infer<typeof item>;

/**
 * A plain string as `input` is first turned into one user message, so later code sees a list in
 * either case. Keys that are not named here are dropped by zod instead of being refused.
 */
const request = z.object({
  model: text,
  stream: z.boolean().default(false),
  instructions: text.optional(),
  max_output_tokens: z.int().positive().optional(),
  input: z.preprocess(
    (input) => (typeof input === 'string' ? [{ role: 'user', content: input }] : input),
    z.array(item),
  ),
  tools: z
    .array(z.object({ name: text, description: text.default(''), parameters: z.looseObject({}) }))
    .default([]),
});

/**
 * The `in` check comes first because calls, results and reasoning items have no role.
 */
const isInstruction = (sent: Item) => 'role' in sent && (sent.role === 'system' || sent.role === 'developer');

/**
 * Flattens one item into entries, one for each part of a message. An item can therefore yield
 * several entries, or none when its content is an empty list.
 */
function entriesOf(sent: Item): Entry[] {
  if ('role' in sent) {
    const kind = sent.role === 'assistant' ? 'assistant' : 'user';
    return sent.content.map((part) =>
      'text' in part
        ? { kind, text: part.text }
        : fileOfDataUrl('image_url' in part ? part.image_url : part.file_data),
    );
  }
  // The arguments stay JSON text and are not parsed. `call_id` becomes the entry's ID, by which a
  // result is later matched to its call.
  if (sent.type === 'function_call')
    return [{ kind: 'call', id: sent.call_id, name: sent.name, input: sent.arguments }];
  // What is left besides results are reasoning items. They are accepted, so a client can send back
  // an earlier answer unchanged, but they add nothing to the conversation.
  return sent.type === 'function_call_output'
    ? [{ kind: 'result', id: sent.call_id, text: sent.output }]
    : [];
}

/**
 * A reason without an entry here counts as a completed answer, so a new ending that cuts an answer
 * short has to be added to be reported as incomplete.
 */
const INCOMPLETE: Partial<Record<Ending['reason'], string>> = {
  length: 'max_output_tokens',
  'content-filter': 'content_filter',
};

const outputText = (text: string) => ({ type: 'output_text', text, annotations: [] });
const summaryText = (text: string) => ({ type: 'summary_text', text });

export const responses: WireFormat = {
  read(body) {
    const { model, stream, instructions, max_output_tokens, input, tools } = request.parse(body);
    // System and developer messages are taken out wherever they stand in the conversation. Their
    // text joins the system prompt after `instructions`; file parts in them have no `text` and
    // fall away.
    const told = input.filter(isInstruction).flatMap(entriesOf);
    // Missing instructions become an empty list, which `flat` removes, so the system prompt does
    // not begin with a stray line break.
    return {
      model,
      stream,
      maxOutputTokens: max_output_tokens,
      system: [instructions ?? [], told.flatMap((entry) => ('text' in entry ? [entry.text] : []))]
        .flat()
        .join('\n'),
      entries: input.filter((sent) => !isInstruction(sent)).flatMap(entriesOf),
      tools: tools.map(({ name, description, parameters }) => ({ name, description, schema: parameters })),
    };
  },

  writer(model) {
    const id = randomUUID();
    const head = { id: `resp_${id}`, object: 'response', created_at: Math.floor(Date.now() / 1000), model };
    // Goes up by one for each event built, starting at 0. Events that are built but not sent, or
    // sent in another order, would leave the client with gaps or a wrong order.
    let sequence = 0;
    const send = (type: string, fields: object) =>
      event({ type: `response.${type}`, sequence_number: sequence++, ...fields });
    // Derived from the index alone, so the events of one block and the item in the final response
    // carry the same ID without any lookup.
    const itemId = (index: number) => `item_${id}_${index}`;
    const place = (index: number) => ({ item_id: itemId(index), output_index: index });

    // An unfinished item is sent with empty arguments, summary or content, since its text follows
    // as deltas. The default of `isDone` suits the closing event and the whole answer.
    function outputItem(block: Piece, index: number, isDone = true) {
      const base = { id: itemId(index), status: isDone ? 'completed' : 'in_progress' };
      if (block.kind === 'call') {
        return {
          ...base,
          type: 'function_call',
          call_id: block.id,
          name: block.name,
          arguments: isDone ? block.input : '',
        };
      }
      if (block.kind === 'reasoning')
        return { ...base, type: 'reasoning', summary: isDone ? [summaryText(block.text)] : [] };
      return { ...base, type: 'message', role: 'assistant', content: isDone ? [outputText(block.text)] : [] };
    }

    // Used for a reply that is not streamed and for the last event of a stream. With 9 input and 4
    // output tokens the total is 13.
    const whole = (blocks: readonly Piece[], { reason, usage }: Ending) => ({
      ...head,
      status: INCOMPLETE[reason] ? 'incomplete' : 'completed',
      incomplete_details: INCOMPLETE[reason] ? { reason: INCOMPLETE[reason] } : null,
      output: blocks.map((block, index) => outputItem(block, index)),
      usage: {
        input_tokens: usage.input,
        output_tokens: usage.output,
        total_tokens: usage.input + usage.output,
      },
    });

    return {
      start: () => [send('created', { response: { ...head, status: 'in_progress', output: [] } })],
      openBlock(piece, index) {
        const added = send('output_item.added', {
          output_index: index,
          item: outputItem(piece, index, false),
        });
        // A call's arguments belong to the item itself, so no part is opened. Text and reasoning
        // need a part at index 0, which their deltas then refer to.
        if (piece.kind === 'call') return [added];
        return piece.kind === 'text'
          ? [added, send('content_part.added', { ...place(index), content_index: 0, part: outputText('') })]
          : [
              added,
              send('reasoning_summary_part.added', {
                ...place(index),
                summary_index: 0,
                part: summaryText(''),
              }),
            ];
      },
      // Takes just the new fragment, not the text so far; the client joins the fragments.
      delta(piece, index) {
        if (piece.kind === 'call')
          return [send('function_call_arguments.delta', { ...place(index), delta: piece.input })];
        return piece.kind === 'text'
          ? [send('output_text.delta', { ...place(index), content_index: 0, delta: piece.text })]
          : [send('reasoning_summary_text.delta', { ...place(index), summary_index: 0, delta: piece.text })];
      },
      // Takes the block with its full text. The part is closed before the item that holds it, and
      // the array is evaluated from left to right, so the event numbers rise in that order too.
      closeBlock: (block, index) => [
        block.kind === 'call'
          ? send('function_call_arguments.done', { ...place(index), arguments: block.input })
          : block.kind === 'text'
            ? send('content_part.done', { ...place(index), content_index: 0, part: outputText(block.text) })
            : send('reasoning_summary_part.done', {
                ...place(index),
                summary_index: 0,
                part: summaryText(block.text),
              }),
        send('output_item.done', { output_index: index, item: outputItem(block, index) }),
      ],
      // The status doubles as the event name, giving `response.completed` or
      // `response.incomplete`.
      end(blocks, ending) {
        const response = whole(blocks, ending);
        return [send(response.status, { response })];
      },
      whole,
    };
  },
};
