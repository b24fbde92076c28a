import { isInside } from '../../support/contained-path.ts';
import { driveAnswers } from '../../support/drive-answers.ts';
import type { AttachmentEntry, OutputOrigin } from './attachment-handles.ts';
import { inspectPath, localFilePath, parseId } from './local-files.ts';
import type { AssertCurrent, ResourceSources } from './sources.ts';

export interface NamedFile {
  readonly organizationId: string;
  readonly uri: string;
}

/** An agent reaches only the folders that it works in; a member's click may name any local file. */
export async function resolveNamedFile(
  { handles, folders, store }: ResourceSources,
  { uri, ...request }: NamedFile,
  origin: OutputOrigin,
  assertCurrent?: AssertCurrent,
): Promise<AttachmentEntry | null> {
  assertCurrent?.();
  const organizationId = parseId(request.organizationId);
  const place = localFilePath(uri);
  // A chat's history lies on this computer, and must not wait for the drive of a file in it.
  if (place === null || !(await driveAnswers(place))) return null;
  assertCurrent?.();
  if (await store.ownsUri(uri)) {
    const durable = await store.resolveUri({ organizationId, uri }).catch(() => null);
    assertCurrent?.();
    return durable && handles.restore(organizationId, durable);
  }
  const roots = folders.rootsOf(organizationId);
  const file = await inspectPath(place, 'either').catch(() => null);
  assertCurrent?.();
  if (file === null || roots !== folders.rootsOf(organizationId)) return null;
  const { canonicalPath } = file;
  const isReachable =
    origin === 'local-file-link' ||
    roots.has(canonicalPath) ||
    roots.values().some((root) => isInside(root, canonicalPath));
  return isReachable ? handles.registerOutput(organizationId, file, origin) : null;
}
