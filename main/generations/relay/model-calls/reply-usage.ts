/*
 * Picks the token counts out of a chat reply while its bytes pass by. `push` collects text line by
 * line for a stream, or as one JSON text otherwise, and `finish` reads what is still held, so it
 * belongs after the last push. The last usable counts win.
 */
import { parseJson } from '../../../contracts/values/json.ts';
import { fieldsOf, isWholeNumberWithin } from '../../../contracts/values/records.ts';

const MAX_LINE = 1_048_576;
/**
 * Looking for this text first spares parsing the lines that carry no usage.
 */
const USAGE_KEY = '"prompt_tokens"';

export interface PromptCacheUsage {
  readonly promptTokens: number;
  readonly cachedTokens: number;
}

/** Reads the token counts of a chat completion from its bytes as they pass, holding one line at most. */
export class PromptCacheUsageReader {
  readonly #streamed: boolean;
  readonly #decoder = new TextDecoder();
  #held = '';
  #overflowed = false;
  #usage: PromptCacheUsage | undefined;

  constructor(streamed: boolean) {
    this.#streamed = streamed;
  }

  push(bytes: Uint8Array): void {
    // A single JSON text that was cut off can no longer be parsed, so its remainder is ignored. A
    // stream goes on, since later lines can still hold the counts.
    if (this.#overflowed && !this.#streamed) return;
    const text = this.#decoder.decode(bytes, { stream: true });
    const [first = '', ...lines] = this.#streamed ? text.split('\n') : [text];
    this.#held += first;
    for (const line of lines) {
      this.#readHeld();
      this.#held = line;
    }
    if (this.#held.length <= MAX_LINE) return;
    this.#held = '';
    this.#overflowed = true;
  }

  finish(): PromptCacheUsage | undefined {
    this.#readHeld();
    return this.#usage;
  }

  #readHeld(): void {
    const prefix = this.#streamed ? 'data:' : '';
    if (!this.#held.startsWith(prefix) || !this.#held.includes(USAGE_KEY)) return;
    // A line that mentions the key but yields no valid count leaves the earlier counts in place.
    this.#usage = promptCacheUsage(parseJson(this.#held.slice(prefix.length))) ?? this.#usage;
  }
}

function promptCacheUsage(reply: unknown): PromptCacheUsage | undefined {
  const usage = fieldsOf(fieldsOf(reply)['usage']);
  const promptTokens = usage['prompt_tokens'];
  if (!isCount(promptTokens)) return undefined;
  // Two places where the cached count may stand; the first valid one wins, and without either it
  // is 0.
  const cached = [
    fieldsOf(usage['prompt_tokens_details'])['cached_tokens'],
    usage['prompt_cache_hit_tokens'],
  ];
  return { promptTokens, cachedTokens: Math.min(cached.find(isCount) ?? 0, promptTokens) };
}

function isCount(value: unknown): value is number {
  return isWholeNumberWithin(value, 0, Infinity);
}
