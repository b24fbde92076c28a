import { folderRefusal, type FolderRefusal } from '../../contracts/product-api/projects/refusals.ts';
import { errorCode } from '../markers/failures.ts';

/** For `catch`: the member gets a sentence instead of the system's error, which may hold a path. */
export function refuse(name: FolderRefusal): () => never {
  return () => {
    throw folderRefusal(name);
  };
}

/** For `catch` on a catalogue call: an unknown handle gives null. */
export function nullIfUnknown(error: unknown): null {
  if (errorCode(error) === 'not_found') return null;
  throw error;
}
