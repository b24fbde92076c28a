// The record of a run, and what the output limit leaves of it.
import type { JsonValue } from '../../../contracts/values/json.ts';
import { jsonSize, truncateUtf8, utf8Size } from '../../../contracts/values/text.ts';
import type { Diagnostic } from '../values/errors.ts';

export type Ending =
  | { readonly ok: true; readonly value: JsonValue; readonly warnings?: readonly Diagnostic[] }
  | { readonly ok: false; readonly error: Diagnostic };

export type Output = Ending & { readonly logs?: readonly string[]; readonly truncated?: true };

/** Lines beyond the output limit are only counted, so that a flood of them takes no memory. */
export class Log {
  readonly lines: string[] = [];
  total = 0;
  #room: number;

  constructor(maxBytes = Infinity) {
    this.#room = maxBytes;
  }

  add(line: string): void {
    this.total += 1;
    // Once a line has not fitted, no later line is kept, however short. So `lines` stays an
    // unbroken beginning of the log.
    if (this.#room < 0) return;
    // One byte more than the text is charged per line. With room for 10, `hello` leaves 4, `hey`
    // then leaves 0 and is kept, and even an empty line after that is dropped.
    this.#room -= utf8Size(line) + 1;
    if (this.#room >= 0) this.lines.push(line);
  }
}

/**
 * Keeps the items before the first one that does not fit, at a cost of one byte more than the size
 * of each. Sizes 3, 4 and 2 with a limit of 8 leave room 4, then -1, so only the first is
 * returned.
 */
function leading<Item>(items: readonly Item[], maxBytes: number, sizeOf: (item: Item) => number): Item[] {
  let room = maxBytes;
  const end = items.findIndex((item) => (room -= sizeOf(item) + 1) < 0);
  return items.slice(0, end < 0 ? undefined : end);
}

/** The value and the logs share the limit; the warnings have one of their own. */
export function boundOutput(ending: Ending, log: Log, maxBytes = Infinity): Output {
  let bounded = ending;
  let valueBytes = 0;
  let truncated = false;
  if (ending.ok) {
    let { value } = ending;
    const text = JSON.stringify(value);
    valueBytes = utf8Size(text);
    if (valueBytes > maxBytes) {
      // The result becomes a string holding the start of its own JSON. The notice is added on top
      // of the limit, not taken out of it.
      value = `${truncateUtf8(text, maxBytes)} [result truncated: ${valueBytes} bytes exceeds the ${maxBytes}-byte output limit; return a smaller value]`;
      truncated = true;
    }
    const all = ending.warnings ?? [];
    const warnings = leading(all, maxBytes, jsonSize);
    if (warnings.length < all.length) {
      const message = `${all.length - warnings.length} additional warnings omitted by the output limit.`;
      warnings.push({ kind: 'Truncated', message });
      truncated = true;
    }
    bounded = { ok: true, value, ...(warnings.length > 0 && { warnings }) };
  }
  // `valueBytes` is still the full size of an oversized value, so the room is negative and no log
  // line is shown. After a failed run it is 0 and the logs have the whole limit.
  const logs = leading(log.lines, maxBytes - valueBytes, utf8Size);
  // `total` also counts the lines that `Log` dropped on arrival, so the notice covers both cuts.
  if (logs.length < log.total) {
    logs.push(`[logs truncated: showing ${logs.length} of ${log.total} lines]`);
    truncated = true;
  }
  return { ...bounded, ...(logs.length > 0 && { logs }), ...(truncated && { truncated }) };
}
