export interface HttpRequest extends RequestInit {
  /** In place of the usual limit, for what takes longer by design. */
  readonly silenceLimitMs?: number;
}

export type HttpFetch = (url: string, init: HttpRequest) => Promise<Response>;

interface BodyLimits {
  readonly maxBytes: number;
  /** Against a peer that sends a byte at a time. */
  readonly maxChunks?: number;
}

/** Hands a body to `take` chunk by chunk. Returns the limit that it broke, if any; the rest is then not downloaded. */
export async function readBodyChunks(
  { body }: Response,
  { maxBytes, maxChunks = Infinity }: BodyLimits,
  take: (chunk: Uint8Array) => void,
): Promise<'bytes' | 'chunks' | null> {
  const reader = body?.getReader();
  if (reader === undefined) return null;
  try {
    for (let size = 0, chunks = 1; ; chunks += 1) {
      const { done, value } = await reader.read();
      if (done) return null;
      if (chunks > maxChunks) return 'chunks';
      size += value.byteLength;
      if (size > maxBytes) return 'bytes';
      take(value);
    }
  } finally {
    // Gives the connection back; after a whole body it does nothing.
    void reader.cancel().catch(() => undefined);
  }
}

/** The whole body, or null when there is none or it is declared or grows beyond the limit. */
export async function readBodyWithin(
  response: Response,
  maxBytes: number,
): Promise<Uint8Array<ArrayBuffer> | null> {
  if (!response.body) return null;
  if (Number(response.headers.get('content-length')) > maxBytes) {
    discardBody(response);
    return null;
  }
  const chunks: Uint8Array[] = [];
  const broken = await readBodyChunks(response, { maxBytes }, (chunk) => chunks.push(chunk));
  return broken ? null : new Uint8Array(Buffer.concat(chunks));
}

/** Frees the connection of a response that nobody will read. */
export function discardBody(response: Response): void {
  void response.body?.cancel().catch(() => undefined);
}
