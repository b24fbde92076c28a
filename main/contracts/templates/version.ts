/**
 * Two versions are the same when both their revision and their content hash match.
 */
interface Version {
  readonly revision: number;
  readonly contentHash: string;
}

export function isSameVersion(left: Version, right: Version): boolean {
  return left.revision === right.revision && left.contentHash === right.contentHash;
}
