import path from 'node:path';
import { isInside } from './contained-path.ts';

const SAFE_SEGMENT = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;

/** Returns the root resolved; a relative path or the file system's own root is no place to keep or remove data. */
export function assertSafeStorageRoot(root: string): string {
  if (root.includes('\0')) throw new TypeError('Storage root cannot contain a NUL byte.');
  const resolved = path.resolve(root);
  if (!path.isAbsolute(root) || resolved === path.parse(resolved).root) {
    throw new TypeError('Storage root must be a non-root absolute path.');
  }
  return resolved;
}

/** Joins names that the caller made to a root, and refuses whatever could lead out of it. */
export function resolveContainedPath(root: string, ...segments: readonly string[]): string {
  const safeRoot = assertSafeStorageRoot(root);
  if (!segments.every((segment) => SAFE_SEGMENT.test(segment))) {
    throw new TypeError('Storage path contains an unsafe segment.');
  }
  const target = path.join(safeRoot, ...segments);
  if (!isInside(safeRoot, target)) throw new TypeError('Storage path must remain a descendant of its root.');
  return target;
}
