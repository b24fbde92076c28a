// A model request and its answer, free of any wire format.

export interface ToolCall {
  readonly id: string;
  readonly name: string;
  /** JSON text, as a model writes it. */
  readonly input: string;
}

/** One entry for each block of a message, in order. */
export type Entry =
  | { readonly kind: 'user' | 'assistant'; readonly text: string }
  | { readonly kind: 'file'; readonly mime: string; readonly base64: string }
  | ({ readonly kind: 'call' } & ToolCall)
  | { readonly kind: 'result'; readonly id: string; readonly text: string };

export interface OfferedTool {
  readonly name: string;
  readonly description: string;
  readonly schema: Record<string, unknown>;
}

export interface ModelRequest {
  readonly model: string;
  readonly stream: boolean;
  readonly system: string;
  readonly entries: readonly Entry[];
  readonly tools: readonly OfferedTool[];
  readonly maxOutputTokens: number | undefined;
}

export type Piece =
  | { readonly kind: 'text' | 'reasoning'; readonly text: string }
  | ({ readonly kind: 'call' } & ToolCall);

export interface Usage {
  readonly input: number;
  readonly output: number;
}

export interface Ending {
  readonly reason: 'stop' | 'tool-calls' | 'length' | 'content-filter';
  readonly usage: Usage;
}

/** What is left out of the ending is worked out from the pieces. */
export type Answer = AsyncGenerator<Piece, Partial<Ending> | void>;

/** Resolves when the answer begins, and rejects with a refusal when there is none. */
export type Model = (request: ModelRequest, signal: AbortSignal) => Promise<Answer>;

/** Writes one answer. A block is a run of pieces of one kind; every call is a block of its own. */
export interface AnswerWriter {
  start(): string[];
  openBlock(piece: Piece, index: number): string[];
  delta(piece: Piece, index: number): string[];
  closeBlock(block: Piece, index: number): string[];
  end(blocks: readonly Piece[], ending: Ending): string[];
  /** The body of an answer that is not streamed. */
  whole(blocks: readonly Piece[], ending: Ending): object;
}

export interface WireFormat {
  /** Throws for a request that the provider would refuse. */
  read(body: unknown, path: string): ModelRequest;
  writer(model: string): AnswerWriter;
}

export function textOf(blocks: readonly Piece[], kind: 'text' | 'reasoning'): string {
  return blocks.flatMap((block) => (block.kind === kind ? [block.text] : [])).join('');
}

/** One server-sent event. Those with a `type` are also named after it. */
export function event(data: Readonly<Record<string, unknown>>): string {
  const name = typeof data['type'] === 'string' ? `event: ${data['type']}\n` : '';
  return `${name}data: ${JSON.stringify(data)}\n\n`;
}

export function fileOfDataUrl(url: string): Entry {
  const [header, mime] = /^data:([^;,]+);base64,/.exec(url) ?? [];
  if (header === undefined || mime === undefined) throw new TypeError('A file must be sent as a data URL.');
  return { kind: 'file', mime, base64: url.slice(header.length) };
}
