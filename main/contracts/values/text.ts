/** Cuts a text to `limit` UTF-16 units with "…" as the last one, and never leaves half a character behind. */
export function cutText(text: string, limit: number): string {
  if (text.length <= limit) return text;
  return `${cutWhole(text, limit - 1)}…`;
}

/** The first `limit` UTF-16 units, one fewer where the cut would split a surrogate pair. */
export function cutWhole(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const last = text.charCodeAt(limit - 1);
  return text.slice(0, last >= 0xd800 && last <= 0xdbff ? limit - 1 : limit);
}

/** The number of UTF-8 bytes of a text. A lone surrogate counts three, as the encoder writes it. */
export function utf8Size(text: string): number {
  let size = text.length;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) continue;
    if (unit < 0x800) size += 1;
    else if (unit >= 0xd800 && unit <= 0xdbff && isLowSurrogate(text.charCodeAt(index + 1))) {
      size += 2;
      index += 1;
    } else size += 2;
  }
  return size;
}

/** The UTF-8 size of a value as compact JSON; infinite for what JSON cannot write. */
export function jsonSize(value: unknown): number {
  try {
    const text = JSON.stringify(value);
    return text === undefined ? Infinity : utf8Size(text);
  } catch {
    return Infinity;
  }
}

/** Orders by UTF-16 units: the one order that every process, database and locale agrees on. */
export function compareCodeUnits(left: string, right: string): number {
  return left < right ? -1 : left > right ? 1 : 0;
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff;
}
