const MAX_RANGE_BYTES = 4 * 1024 * 1024;

/** A view takes each answer whole, so a video's "from here to the end" is answered a piece at a time. */
export function boundedRange(header: string | null): string | null {
  const start = /^bytes=(\d{1,15})-$/.exec(header ?? '')?.[1];
  return start === undefined ? header : `bytes=${start}-${Number(start) + MAX_RANGE_BYTES - 1}`;
}
