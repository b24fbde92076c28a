import { parseJson } from '../values/json.ts';
import { isPlainRecord, type PlainRecord } from '../values/records.ts';

const MAX_PENDING_BYTES = 33_554_432;
const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;
const TERMINAL_EVENTS: readonly unknown[] = [
  'response.completed',
  'response.incomplete',
  'response.failed',
  'message_stop',
  'error',
];

/**
 * Holds back the bytes that end a provider's response until its usage is accounted for, so that a response
 * whose accounting broke never looks finished. Everything comes out byte for byte and in order.
 */
export class QuotaCompletionGate {
  readonly #isEventStream: boolean;
  #isHolding = false;
  #pending: Uint8Array[] = [];
  #pendingBytes = 0;
  #lineHasContent = false;
  #followsCarriageReturn = false;

  constructor(contentType: string | null | undefined) {
    this.#isEventStream = contentType?.split(';', 1)[0]?.trim().toLowerCase() === 'text/event-stream';
  }

  /** Takes the next bytes and answers what may go out now. */
  push(bytes: Uint8Array): Uint8Array[] {
    const released: Uint8Array[] = [];
    let start = 0;
    for (let index = 0; this.#isEventStream && !this.#isHolding && index < bytes.length; index += 1) {
      if (!this.#endsEvent(bytes[index])) continue;
      this.#hold(bytes.subarray(start, index + 1));
      start = index + 1;
      const event = this.#take();
      if (finishesResponse(event)) {
        this.#isHolding = true;
        this.#hold(event);
      } else released.push(event);
    }
    this.#hold(bytes.subarray(start));
    return released;
  }

  /** Everything still held. To be called only once the closing usage record has arrived in order. */
  finish(): Uint8Array {
    return this.#take();
  }

  /** A blank line ends an event; a carriage return and the line feed after it end one line together. */
  #endsEvent(byte: number | undefined): boolean {
    const completesPair = byte === LINE_FEED && this.#followsCarriageReturn;
    this.#followsCarriageReturn = byte === CARRIAGE_RETURN;
    if (completesPair) return false;
    if (byte !== LINE_FEED && byte !== CARRIAGE_RETURN) {
      this.#lineHasContent = true;
      return false;
    }
    const isBlankLine = !this.#lineHasContent;
    this.#lineHasContent = false;
    return isBlankLine;
  }

  #hold(bytes: Uint8Array): void {
    if (bytes.length === 0) return;
    if (this.#pendingBytes + bytes.length > MAX_PENDING_BYTES) {
      throw new Error('quota_completion_buffer_exceeded');
    }
    this.#pending.push(bytes);
    this.#pendingBytes += bytes.length;
  }

  #take(): Uint8Array {
    const [first] = this.#pending;
    let whole = first ?? new Uint8Array();
    if (this.#pending.length > 1) {
      whole = new Uint8Array(this.#pendingBytes);
      let offset = 0;
      for (const bytes of this.#pending) {
        whole.set(bytes, offset);
        offset += bytes.length;
      }
    }
    this.#pending = [];
    this.#pendingBytes = 0;
    return whole;
  }
}

/** Whether an event of the stream ends the response, in the forms of all providers. */
export function finishesResponse(event: Uint8Array): boolean {
  const data: string[] = [];
  for (const line of new TextDecoder().decode(event).split(/\r\n|\n|\r/)) {
    const colon = line.indexOf(':');
    const field = colon === -1 ? line : line.slice(0, colon);
    const value = colon === -1 ? '' : line.slice(colon + 1).replace(/^ /, '');
    if (field === 'event' && TERMINAL_EVENTS.includes(value)) return true;
    if (field === 'data') data.push(value);
  }
  if (data.length === 0) return false;
  const text = data.join('\n').trim();
  if (text === '[DONE]') return true;
  const message = parseJson(text);
  return !isPlainRecord(message) || isFinalMessage(message);
}

function isFinalMessage(message: PlainRecord): boolean {
  const { type, error, delta, choices, candidates } = message;
  return (
    TERMINAL_EVENTS.includes(type) ||
    isSet(error) ||
    (type === 'message_delta' && isPlainRecord(delta) && isSet(delta['stop_reason'])) ||
    hasEntryWith(choices, 'finish_reason') ||
    hasEntryWith(candidates, 'finishReason')
  );
}

function hasEntryWith(list: unknown, key: string): boolean {
  return Array.isArray(list) && list.some((entry) => isPlainRecord(entry) && isSet(entry[key]));
}

function isSet(value: unknown): boolean {
  return value !== null && value !== undefined;
}
