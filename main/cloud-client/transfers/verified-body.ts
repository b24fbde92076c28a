import { createHash } from 'node:crypto';

const MAX_RESPONSE_CHUNKS = 65_536;

interface ExpectedContent {
  readonly byteSize: number;
  readonly contentHash: string;
}

/** What arrived is not what was asked for. Its message is written for the member. */
export class TransferIntegrityError extends Error {
  override readonly name = 'TransferIntegrityError';
}

/** Hands on a reply piece by piece, and fails unless it was exactly the expected content. Leaving early cancels it. */
export async function receiveVerified(
  response: Response,
  { byteSize, contentHash }: ExpectedContent,
  take: (piece: Uint8Array) => Promise<void> | void,
  signal: AbortSignal | undefined,
): Promise<void> {
  if (!response.body) throw new TransferIntegrityError('Attachment download returned no content.');
  const hash = createHash('sha256');
  let size = 0;
  let pieces = 0;
  for await (const piece of response.body) {
    signal?.throwIfAborted();
    size += piece.byteLength;
    pieces += 1;
    if (size > byteSize || pieces > MAX_RESPONSE_CHUNKS) {
      throw new TransferIntegrityError('Attachment download exceeded its limit.');
    }
    hash.update(piece);
    await take(piece);
  }
  signal?.throwIfAborted();
  if (size !== byteSize || hash.digest('hex') !== contentHash) {
    throw new TransferIntegrityError('Attachment download failed integrity verification.');
  }
}
