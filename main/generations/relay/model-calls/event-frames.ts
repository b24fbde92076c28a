import { parseJson } from '../../../contracts/values/json.ts';
import { fieldsOf, itemsOf } from '../../../contracts/values/records.ts';

const MAX_FRAME_CHARACTERS = 1_048_576;
const FRAME_END = /\r?\n\r?\n/g;
/** So much of a frame's end may have come with the previous chunk. */
const TAIL_CHARACTERS = 3;

/** Cuts a stream of server-sent events into frames, each with the blank line that ends it. */
export class FrameReader {
  readonly #decoder = new TextDecoder();
  #unfinished = '';
  #tail = '';

  push(bytes: Uint8Array): string[] {
    const text = this.#decoder.decode(bytes, { stream: true });
    const searched = this.#tail + text;
    const frames: string[] = [];
    let start = this.#tail.length;
    let searchFrom = 0;
    for (const match of searched.matchAll(FRAME_END)) {
      const end = match.index + match[0].length;
      frames.push(this.#unfinished + searched.slice(start, end));
      this.#unfinished = '';
      start = searchFrom = end;
    }
    this.#unfinished += searched.slice(start);
    this.#tail = searched.slice(searchFrom).slice(-TAIL_CHARACTERS);
    if (this.#unfinished.length > MAX_FRAME_CHARACTERS) frames.push(this.#take());
    return frames;
  }

  finish(): string {
    return this.#take() + this.#decoder.decode();
  }

  #take(): string {
    const text = this.#unfinished;
    this.#unfinished = this.#tail = '';
    return text;
  }
}

interface ChatDelta {
  readonly content: string;
  readonly callsTool: boolean;
}

/** What one frame of a chat completion adds to the reply. */
export function chatDelta(frame: string): ChatDelta {
  const deltas = frame
    .split(/\r?\n/)
    .filter((line) => line.startsWith('data:'))
    .flatMap((line) => itemsOf(fieldsOf(parseJson(line.slice('data:'.length)))['choices']))
    .map((choice) => fieldsOf(fieldsOf(choice)['delta']));
  return {
    content: deltas.map(({ content }) => (typeof content === 'string' ? content : '')).join(''),
    callsTool: deltas.some((delta) => itemsOf(delta['tool_calls']).length > 0),
  };
}
