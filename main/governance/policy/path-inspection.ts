import path from 'node:path';
import { isInside, isWithin } from '../../support/contained-path.ts';
import { isMissing } from '../../support/missing-file.ts';
import type { SessionTemporaryDirectory } from '../bridge/files.ts';
import { assertNonCriticalPath, PolicyPathDeniedError } from './critical-paths.ts';
import { canonicalPath, isAccessDenied, joinAsWritten, type PolicyFileSystem } from './files.ts';
import type { ToolPolicy } from './schema.ts';
import { isEnvironmentFile, pathComponents, sensitiveBoundaries } from './sensitive-names.ts';

const ATTACHMENT_COPY =
  'This is a copy of an attachment. Save the changed file in the working folder and link it there.';

/** Everything that a judgement depends on besides the call. */
export interface PolicyScope {
  readonly policy: ToolPolicy;
  readonly fs: PolicyFileSystem;
  /** The chat's working folder. */
  readonly directory: string;
  readonly sessionFiles?: SessionTemporaryDirectory | undefined;
  /** The files that the member attached to a chat, by canonical path. */
  readonly ownAttachments?: OwnAttachments | undefined;
}

interface OwnAttachments {
  has(sessionId: string, path: string): boolean;
  of(sessionId: string): readonly string[];
}

/** "perhaps" is what a command does to its operands: its sandbox keeps it from changing what it may only read. */
export type FileWrite = boolean | 'perhaps';

export interface PathInspection {
  /** Canonical, unless resolving it was not permitted. */
  readonly path: string;
  /** The same for a tool that drops ".." before it follows links. */
  readonly actual: string;
  /** The places whose approval this access needs; empty when it needs none. */
  readonly approvalBoundaries: readonly string[];
  readonly directory: boolean;
  /** An approval of it may be remembered as a read scope. */
  readonly reusable: boolean;
}

export function isValidTarget(target: unknown): target is string {
  // oxlint-disable-next-line no-control-regex
  return typeof target === 'string' && /^[^\0-\x1f]{1,4096}$/.test(target);
}

export function assertValidSessionFiles({ root, directory }: SessionTemporaryDirectory): void {
  if (!path.isAbsolute(root) || !path.isAbsolute(directory) || !isInside(root, directory)) {
    throw new Error('Invalid session temporary directory.');
  }
}

export async function inspectPath(
  scope: PolicyScope,
  target: unknown,
  write: FileWrite,
  sessionId?: string,
): Promise<PathInspection> {
  if (!isValidTarget(target)) throw new Error('Invalid file target.');
  const { fs, directory, ownAttachments } = scope;
  const lexical = path.resolve(directory, target);
  assertNonCriticalPath(lexical);

  const resolved = await orDenied(canonicalPath(fs, lexical));
  const actual = resolved ?? lexical;
  const isAttachment =
    resolved !== null && sessionId !== undefined && ownAttachments?.has(sessionId, actual) === true;
  if (isAttachment && write === true) throw new PolicyPathDeniedError(ATTACHMENT_COPY);
  const candidates = new Set([lexical, actual]);
  // A shell hands ".." to the system, which goes up from where a link before it leads.
  const climbed = pathComponents(target).includes('..')
    ? await orDenied(canonicalPath(fs, joinAsWritten(directory, target)))
    : actual;
  candidates.add(climbed ?? actual);
  const boundaries = new Set(
    [...candidates].flatMap((place) => boundariesOf(scope, place, write !== false, isAttachment)),
  );

  const stats = await orDenied(
    fs.stat(actual).catch((error: unknown) => (isMissing(error) ? undefined : Promise.reject(error))),
  );
  const isFolder = stats?.isDirectory() ?? false;
  const isUnresolved = resolved === null || climbed === null || stats === null;
  // Another name of the same file may lie anywhere.
  const isHardLinked = !isFolder && (stats?.nlink ?? 0) > 1;
  if (isUnresolved || isHardLinked || (isAttachment && !stats?.isFile())) boundaries.add(actual);
  return {
    path: climbed ?? actual,
    actual,
    approvalBoundaries: [...boundaries],
    directory: isFolder,
    reusable: !isUnresolved && climbed === actual && (isFolder || stats?.nlink === 1),
  };
}

/** Null when the system does not permit the look. */
function orDenied<Value>(look: Promise<Value>): Promise<Value | null> {
  return look.catch((error: unknown) => (isAccessDenied(error) ? null : Promise.reject(error)));
}

function boundariesOf(
  { policy, directory, sessionFiles }: PolicyScope,
  place: string,
  write: boolean,
  isAttachment: boolean,
) {
  assertNonCriticalPath(place);
  const holds = (root: string) => isWithin(root, place);
  const isOwnTemporary = sessionFiles !== undefined && holds(sessionFiles.directory);
  if (sessionFiles && holds(sessionFiles.root) && !isOwnTemporary) {
    throw new PolicyPathDeniedError(
      'Temporary files belong to a different chat or to private lifecycle metadata.',
    );
  }
  if (policy.memberFolders?.some(({ root, own }) => holds(root) && !holds(own))) {
    throw new PolicyPathDeniedError('These files belong to another member of this computer.');
  }
  const readOnlyRoots = policy.readOnlyRoots.filter(holds);
  const isOwnFolder = isWithin(directory, place);
  const programRoots = policy.programRoots?.filter(
    (root) => holds(root) && !(isOwnFolder && isWithin(root, directory)),
  );
  // Such a folder also holds what tools said in other chats: a file in it is read by its name, but nothing is listed.
  const isShared = policy.commandPlaces?.hidden.includes(place);
  const isExempt =
    isOwnTemporary ||
    isAttachment ||
    (!isShared && policy.scratchRoots?.some(holds)) ||
    (!write && readOnlyRoots.length > 0);
  return [
    ...sensitiveBoundaries(place, write),
    ...(isExempt ? [] : policy.protectedRoots.filter(holds)),
    ...(write ? [...readOnlyRoots, ...(programRoots ?? [])] : []),
    ...(isEnvironmentFile(path.basename(place)) ? [place] : []),
  ];
}
