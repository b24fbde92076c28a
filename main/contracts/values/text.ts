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

/** Writes direction marks out: they would make code or a command read differently from what runs. */
export function revealBidi(code: string): string {
  return code.replaceAll(/\p{Bidi_Control}/gu, (mark) => `\\u{${mark.charCodeAt(0).toString(16)}}`);
}

/** A file's name as people read it: on one line, and without the marks that would turn its ending round. */
export function shownFileName(name: string): string {
  const line = name.replaceAll(/\p{Bidi_Control}/gu, '').replaceAll(/\p{Cc}+/gu, ' ');
  return line.trim() || '_';
}

/** A long list reads best as one text, with its words apart by spaces or line breaks. */
export function wordSet(list: string): ReadonlySet<string> {
  return new Set(list.split(/\s+/));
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

/**
 * The form in which a search and what it looks through are compared. Lower case alone will not do: it ends a Greek word
 * with another sigma than it has within, and turns "İ" into two characters.
 * File names from macOS hold their letters in parts, and keyboards have another apostrophe than printed text.
 */
export function foldCase(text: string): string {
  return text
    .normalize('NFC')
    .toLowerCase()
    .replaceAll('ς', 'σ')
    .replaceAll('i\u0307', 'i')
    .replaceAll('’', "'");
}

export function includesFolded(text: string, search: string): boolean {
  return foldCase(text).includes(foldCase(search));
}

/** The longest start of a text that takes at most `maxBytes` in UTF-8, in whole characters. */
export function truncateUtf8(text: string, maxBytes: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(maxBytes)).read);
}

/** Orders by UTF-16 units: the one order that every process, database and locale agrees on. */
export function compareCodeUnits(left: string, right: string): number {
  return left < right ? -1 : left > right ? 1 : 0;
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff;
}

/** The first `limit` Unicode code points. */
export function firstCodePoints(text: string, limit: number): string {
  return Array.from(text.slice(0, 2 * limit))
    .slice(0, limit)
    .join('');
}

/** A size as agents are told it, rounded up. */
export function kilobytes(bytes: number): string {
  return `${Math.ceil(bytes / 1024)} KB`;
}

export function capitalized(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}
