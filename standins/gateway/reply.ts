// An answer on its way out: in a wire format, and between two quota snapshots when the caller asks for them.
import type { UsageQuotaSnapshot } from '../../main/contracts/usage/quota.ts';
import { once } from '../../main/support/once.ts';
import type { Answer, AnswerWriter, Ending, ModelRequest, Piece, Usage } from './exchange.ts';

const CHARACTERS_PER_TOKEN = 4;
const TOKENS_PER_FILE = 1_000;
const MAX_FRAME_BYTES = 1_048_576;
const DATA_FRAME = 0;
const SNAPSHOT_FRAME = 1;

/**
 * An estimate over the JSON text, so quotes and brackets count too: "Hello" is 7 characters with
 * its quotes, which gives ceil(7 / 4) = 2 tokens.
 */
const tokensIn = (value: unknown) => Math.ceil(JSON.stringify(value).length / CHARACTERS_PER_TOKEN);

function tokensOfRequest({ system, entries, tools }: ModelRequest): number {
  // Files are counted at a flat rate, as the length of their encoded content would swamp the
  // estimate.
  const texts = entries.filter(({ kind }) => kind !== 'file');
  return tokensIn([system, texts, tools]) + (entries.length - texts.length) * TOKENS_PER_FILE;
}

function tokensOfAnswer(blocks: readonly Piece[]): number {
  return tokensIn(blocks.map((block) => (block.kind === 'call' ? block.input : block.text)));
}

/** `charge` is called once, also for an answer that breaks off or that nobody reads to its end. */
export async function* writeAnswer(
  request: ModelRequest,
  answer: Answer,
  writer: AnswerWriter,
  charge: (usage: Usage) => void,
): AsyncGenerator<string> {
  const blocks: Piece[] = [];
  // Gives no events while no block is open, so it can also be called before the first piece and
  // after an empty answer.
  const closeLast = () => blocks.slice(-1).flatMap((block) => writer.closeBlock(block, blocks.length - 1));
  let ending: Ending | undefined;
  const input = once(() => tokensOfRequest(request));
  const estimateUsage = (): Usage => ({ input: input(), output: tokensOfAnswer(blocks) });
  try {
    if (request.stream) yield writer.start().join('');
    const first = answer.next();
    // A long request takes a while to count, and its model thinks meanwhile.
    input();
    // Nothing is awaited between asking for the first piece and this line, so a rejection is
    // caught here and does not surface as unhandled.
    let next = await first;
    for (; !next.done; next = await answer.next()) {
      const piece = next.value;
      const last = blocks.at(-1);
      const events: string[] = [];
      // Neighbouring pieces of the same kind grow one block, while each call opens its own, even
      // straight after another call.
      if (piece.kind !== 'call' && last?.kind === piece.kind) {
        blocks[blocks.length - 1] = { kind: piece.kind, text: last.text + piece.text };
      } else {
        events.push(...closeLast(), ...writer.openBlock(piece, blocks.length));
        blocks.push(piece);
      }
      if (request.stream) yield [...events, ...writer.delta(piece, blocks.length - 1)].join('');
    }
    // Set only when the answer has run to its end. What the answer itself reports goes before what
    // is derived from its blocks.
    ending = {
      reason: next.value?.reason ?? (blocks.some(({ kind }) => kind === 'call') ? 'tool-calls' : 'stop'),
      usage: next.value?.usage ?? estimateUsage(),
    };
  } finally {
    // When the answer throws or the reader leaves during the loop, there is no ending yet, and the
    // blocks gathered so far are charged by estimate.
    charge(ending?.usage ?? estimateUsage());
  }
  // Stands after the charge, so the usage is already booked when the last text goes out.
  yield request.stream
    ? [...closeLast(), ...writer.end(blocks, ending)].join('')
    : JSON.stringify(writer.whole(blocks, ending));
}

export async function* frameQuotaStream(
  before: UsageQuotaSnapshot,
  body: AsyncIterable<string>,
  after: () => UsageQuotaSnapshot,
): AsyncGenerator<Buffer> {
  yield frame(SNAPSHOT_FRAME, Buffer.from(JSON.stringify(before)));
  for await (const text of body) {
    const bytes = Buffer.from(text);
    // A text of 2.5 MiB becomes three frames. The cut goes by bytes and may split a character, so
    // a reader has to join the payloads before decoding them. An empty text sends no frame.
    for (let start = 0; start < bytes.length; start += MAX_FRAME_BYTES) {
      yield frame(DATA_FRAME, bytes.subarray(start, start + MAX_FRAME_BYTES));
    }
  }
  // The second snapshot is taken only after the body has ended; a body that throws gets none.
  yield frame(SNAPSHOT_FRAME, Buffer.from(JSON.stringify(after())));
}

/**
 * Five bytes of header: the kind, then the payload's length in big-endian order. A data frame of
 * 300 bytes starts with 00 00 00 01 2C.
 */
function frame(kind: number, payload: Buffer): Buffer {
  const header = Buffer.of(kind, 0, 0, 0, 0);
  header.writeUInt32BE(payload.length, 1);
  return Buffer.concat([header, payload]);
}
