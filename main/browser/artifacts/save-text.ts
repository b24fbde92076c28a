import { randomUUID } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { chmod, lstat, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { ArtifactPreviewServiceError } from '../../contracts/ipc/artifact-preview.ts';
import { sha256 } from '../../support/digest.ts';
import { writeNewFile } from '../../support/new-file.ts';
import { FileChangedError, NoPlainFileError, SteadyFile } from '../../support/steady-file.ts';
import { MARKDOWN_SOURCE_MAX_BYTES } from './source.ts';

const BYTE_ORDER_MARK = '\uFEFF';

/** Changes whenever the file is written, replaced or touched. */
export function revisionOf({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return sha256([dev, ino, size, mtimeNs, ctimeNs].join(':')).slice(0, 32);
}

/**
 * Replaces a file in one step, keeping its line ends, byte order mark and permissions. Returns the new revision, which
 * is the content's digest: a sync client touches a file again once it has sent it.
 */
export async function replaceText(
  target: string,
  { text, expectedRevision }: { readonly text: string; readonly expectedRevision: string },
  assertWanted: () => void,
): Promise<string> {
  const temporary = path.join(path.dirname(target), `.${randomUUID()}.ostrel-save`);
  const changed = (cause?: unknown) => new ArtifactPreviewServiceError('changed', { cause });
  let file: SteadyFile | undefined;
  try {
    file = await SteadyFile.open(target);
    if (file.size > MARKDOWN_SOURCE_MAX_BYTES) throw changed();
    const bytes = await file.read(0, file.size);
    await file.close();
    if (sha256(bytes) !== expectedRevision) throw changed();
    const stored = Buffer.from(bytes).toString();
    const lines = stored.includes('\r\n') ? text.replace(/\r?\n/g, '\r\n') : text;
    const mark = stored.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
    const content = Buffer.from(mark + lines);
    await writeNewFile(temporary, content);
    await chmod(temporary, Number(file.status.mode & 0o7777n));
    // Flushing takes long enough for an agent to write in between.
    if (revisionOf(await lstat(target, { bigint: true })) !== revisionOf(file.status)) throw changed();
    assertWanted();
    await rename(temporary, target);
    return sha256(content);
  } catch (error) {
    await file?.close();
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error instanceof NoPlainFileError || error instanceof FileChangedError ? changed(error) : error;
  }
}
