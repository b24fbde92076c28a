export interface ByteRange {
  readonly start: number;
  /** Inclusive. */
  readonly end: number;
  readonly length: number;
  readonly partial: boolean;
}

/** Null when the header cannot be satisfied, which a list of ranges never can. */
export function byteRange(header: string | null, size: number): ByteRange | null {
  if (header === null) return { start: 0, end: size - 1, length: size, partial: false };
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (!first && !last) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start <= end ? { start, end, length: end - start + 1, partial: true } : null;
}
