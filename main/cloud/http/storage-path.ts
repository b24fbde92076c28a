import { isUuid } from '../../contracts/values/identifiers.ts';
import { CloudSupabaseError } from '../errors.ts';

const MAX_METADATA_BYTES = 4096;

/** An object's path as it stands in an address: the "/" between its segments stays, whatever else could mean something does not. */
export function encodeObjectPath(objectPath: string): string {
  return objectPath.split('/').map(encodeURIComponent).join('/');
}

/** True for so many UUIDs joined by "/" and followed by the ending: the only form the backend gives such objects. */
export function isUuidPath(objectPath: string, uuids: number, ending: string): boolean {
  if (!objectPath.endsWith(ending)) return false;
  const segments = objectPath.slice(0, -ending.length).split('/');
  return segments.length === uuids && segments.every(isUuid);
}

/** An object's own metadata as a header carries it. */
export function base64Json(metadata: unknown): string {
  const bytes = Buffer.from(JSON.stringify(metadata) ?? 'null');
  if (bytes.byteLength <= MAX_METADATA_BYTES) return bytes.toString('base64');
  throw new CloudSupabaseError('invalid_argument', 'Storage metadata is too large.');
}
