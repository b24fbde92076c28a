import { createHash } from 'node:crypto';
import { SteadyFile } from '../../support/steady-file.ts';

const CHUNK_BYTES = 1024 * 1024;

class ArtifactChecksumMismatchError extends Error {
  override readonly name = 'ArtifactChecksumMismatchError';
  readonly code = 'artifact-checksum-mismatch';

  constructor(label: string) {
    super(`${label} did not match its immutable manifest`);
  }
}

/** Bytes that stand in the content instead of the file's own. */
export interface Normalization {
  readonly offset: number;
  readonly bytes: Buffer;
}

/** An executable's bytes, read exactly; a read past the end fails. */
export interface Image {
  readonly size: number;
  read(offset: number, length: number): Promise<Buffer>;
}

/** The leading bytes of an executable without the fields that signing changes, so that a signed build still matches. */
export interface ContentRule {
  readonly byteSize: number;
  readonly normalize: (image: Image, contentByteSize: number) => Promise<readonly Normalization[]>;
}

export interface PinnedArtifact {
  readonly filePath: string;
  readonly sha256: string;
  /** Without one the whole file counts. */
  readonly content?: ContentRule | undefined;
  readonly label?: string;
}

export async function verifyArtifact(artifact: PinnedArtifact, signal: AbortSignal): Promise<void> {
  const digest = await digestArtifact(artifact, signal);
  if (digest !== artifact.sha256)
    throw new ArtifactChecksumMismatchError(artifact.label ?? 'Packaged artifact');
}

/** Headers and content come through one handle, so a file swapped under its name is never mixed in. */
export async function digestArtifact(
  { filePath, content }: Pick<PinnedArtifact, 'filePath' | 'content'>,
  signal: AbortSignal,
): Promise<string> {
  const file = await SteadyFile.open(filePath);
  try {
    const read = async (offset: number, length: number) =>
      Buffer.from((await file.read(offset, length, signal)).buffer);
    const normalizations = (await content?.normalize({ size: file.size, read }, content.byteSize)) ?? [];
    const end = content?.byteSize ?? file.size;
    const hash = createHash('sha256');
    for (let start = 0; start < end; start += CHUNK_BYTES) {
      const chunk = await read(start, Math.min(CHUNK_BYTES, end - start));
      for (const { offset, bytes } of normalizations) {
        const at = offset - start;
        if (at < chunk.length && at + bytes.length > 0) bytes.copy(chunk, Math.max(0, at), Math.max(0, -at));
      }
      hash.update(chunk);
    }
    await file.assertUnchanged();
    return hash.digest('hex');
  } finally {
    await file.close();
  }
}

export function zeroNormalization(offset: number, length: number): Normalization {
  return { offset, bytes: Buffer.alloc(length) };
}

export function uint32Normalization(offset: number, value: number): Normalization {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return { offset, bytes };
}

export function requireLayout(holds: boolean, message: string): asserts holds {
  if (!holds) throw new Error(message);
}

/** A signer pads up to its alignment with zeros; anything else there would be content that nobody verified. */
export async function isZeroFilled(image: Image, start: number, end: number): Promise<boolean> {
  return (await image.read(start, end - start)).every((byte) => byte === 0);
}
