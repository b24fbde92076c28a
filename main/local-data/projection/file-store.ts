/*
 * Keeps projection documents on disk in one folder per organization, as generations that are built
 * in staging, read back, sealed and renamed into place before ACTIVE.json is switched to them.
 * Readers go the other way, from the pointer or a given generation ID to the manifest, and from
 * there to documents whose size and hash must match. The store holds only its root and limits in
 * memory, so each call starts from the disk. Nothing here locks: cleanupCrashArtifacts removes
 * every building folder it finds, so it must not run beside a publication in the same scope.
 */
import { chmod, mkdir, readdir, readFile, rename, unlink } from 'node:fs/promises';
import path from 'node:path';
import {
  assertLocalDataScope,
  assertOpaqueId,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { sha256 } from '../../support/digest.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { ignoreMissing, isMissing } from '../../support/missing-file.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { removeSealedTree } from '../../support/remove-tree.ts';
import { assertSafeStorageRoot, resolveContainedPath } from '../../support/storage-path.ts';
import { organizationDirectories } from '../scope/folders.ts';
import { localAccountStorageKey } from '../scope/keys.ts';
import type { ProjectionDocument, ProjectionEntry } from './documents.ts';
import {
  createProjectionManifest,
  parseActiveProjectionPointer,
  parseProjectionManifest,
  projectionManifestSha256,
  serializeActiveProjectionPointer,
  serializeProjectionManifest,
  type ProjectionManifest,
} from './manifest.ts';
import {
  ensureFolder,
  ProjectionIntegrityError,
  readBounded,
  requireFile,
  requireFolder,
  SETTLED_FILE_MODE,
  SETTLED_FOLDER_MODE,
  writeExclusiveDurable,
} from './tree.ts';

interface ProjectionStoreLimits {
  readonly maximumDocuments: number;
  readonly maximumDocumentBytes: number;
  readonly maximumGenerationBytes: number;
  /** The most generations that one cleanup may remove. */
  readonly maximumCleanupDeletes: number;
}

/**
 * With these values 512 documents of the largest size already fill a generation (512 × 1,048,576 =
 * 536,870,912), so the document count matters only for smaller ones.
 */
const DEFAULT_PROJECTION_STORE_LIMITS: ProjectionStoreLimits = {
  maximumDocuments: 100_000,
  maximumDocumentBytes: 1_048_576,
  maximumGenerationBytes: 536_870_912,
  maximumCleanupDeletes: 50,
};

/**
 * The same value stands in manifest.ts, where it bounds writing and parsing. A lower one here
 * would refuse manifests that could still be written.
 */
const MAXIMUM_MANIFEST_BYTES = 67_108_864;
const MAXIMUM_POINTER_BYTES = 2_048;
const MAXIMUM_URI_LENGTH = 512;
const POINTER = 'ACTIVE.json';
const MANIFEST = 'manifest.json';
/**
 * Shared by publish, which names its staging folder with it, and cleanupCrashArtifacts, which
 * recognizes leftovers by it.
 */
const BUILDING = 'building-';
/**
 * Has to match the draft name that replacePointerAtomically makes. It does not match ACTIVE.json,
 * so a cleanup can't take the pointer.
 */
const POINTER_DRAFT = /^active-.+\.tmp$/;

interface Publication {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly cacheGenerationId: string;
  readonly createdAt: string;
  /** Read once. */
  readonly documents: Iterable<ProjectionDocument> | AsyncIterable<ProjectionDocument>;
}

/**
 * The revision comes from the manifest that vouched for the content, so a caller can tell whether
 * two reads belong to the same snapshot.
 */
interface ReadDocument {
  readonly logicalUri: string;
  readonly snapshotRevision: string;
  readonly generationId: string;
  readonly content: string;
}

/**
 * What agents may read, as files: generations that never change once they are published, and a pointer to the one that
 * counts. A crash at any step leaves the old generation in force or the new one.
 */
export class FileProjectionStore {
  readonly #root: string;
  readonly #limits: ProjectionStoreLimits;

  constructor(root: string, limits: ProjectionStoreLimits = DEFAULT_PROJECTION_STORE_LIMITS) {
    assertLimits(limits);
    this.#root = assertSafeStorageRoot(root);
    this.#limits = limits;
  }

  /** Removes what an interrupted publication has left. Files of others stay. */
  async cleanupCrashArtifacts(scope: LocalDataScope): Promise<number> {
    // Creating the folders first lets the listings below work for a scope that was never used.
    const folder = await this.#ensureFolders(scope);
    const staging = path.join(folder, 'staging');
    const unfinished = (await readdir(staging)).filter((name) => name.startsWith(BUILDING));
    for (const name of unfinished) await removeSealedTree(path.join(staging, name));
    const drafts = (await readdir(folder)).filter((name) => POINTER_DRAFT.test(name));
    for (const name of drafts) await removeSealedTree(path.join(folder, name));
    return unfinished.length + drafts.length;
  }

  /**
   * Both IDs are checked before anything is written, since generationId becomes part of folder and
   * file names. Up to the rename a failure removes the staging folder and leaves the generations
   * as they were. The new generation counts only once the pointer names it, which is the last
   * step.
   */
  async publish(publication: Publication): Promise<ProjectionManifest> {
    const { scope, generationId, cacheGenerationId } = publication;
    assertOpaqueId(generationId, 'generationId');
    assertOpaqueId(cacheGenerationId, 'cacheGenerationId');
    const folder = await this.#ensureFolders(scope);
    const staging = resolveContainedPath(folder, 'staging', `${BUILDING}${generationId}`);
    const final = resolveContainedPath(folder, 'generations', generationId);
    // Not recursive, so it fails when the folder exists. That keeps two publications of one ID
    // apart, and it means that a leftover of the same ID has to be cleaned up first. It stands
    // outside the try block so that this failure doesn't delete a folder that this call did not
    // make.
    await mkdir(staging, { mode: PRIVATE_FOLDER_MODE });
    let manifest: ProjectionManifest;
    let text: string;
    try {
      await requireFolder(staging);
      const documents = await this.#writeDocuments(staging, publication);
      manifest = createProjectionManifest({ ...publication, documents });
      text = serializeProjectionManifest(manifest);
      await writeExclusiveDurable(path.join(staging, MANIFEST), text);
      // Parses the text just as a reader will and reads each document back from disk. Entries that
      // the manifest format refuses stop here, such as a path without a 64-digit hex name or a URI
      // that doesn't fit its type, ID and revision.
      await this.#verify(staging, parseProjectionManifest(text, scope, this.#limits.maximumDocuments));
      await settle(staging, documents);
      // On POSIX systems a rename may silently replace an empty folder, so an existing target is
      // refused explicitly.
      if ((await lstatIfPresent(final)) !== null) {
        throw new ProjectionIntegrityError('Projection generation ID already exists.');
      }
      await rename(staging, final);
    } catch (error) {
      await removeSealedTree(staging);
      throw error;
    }
    // Comes after the rename, because moving a folder to another parent can need write permission
    // on the folder itself. If a step fails before the pointer is replaced, the old generation
    // stays in force and this one lies unused until cleanupGenerations takes it, and its ID can't
    // be published again until then.
    await chmod(final, SETTLED_FOLDER_MODE);
    const { snapshotRevision } = manifest;
    const pointer = { generationId, manifestSha256: projectionManifestSha256(text), snapshotRevision };
    await replacePointerAtomically(folder, generationId, serializeActiveProjectionPointer(pointer));
    return manifest;
  }

  /** The generation in force with every document read again, or null when there is none. */
  async activeManifest(scope: LocalDataScope): Promise<ProjectionManifest | null> {
    const folder = this.#scopeFolder(scope);
    try {
      const pointer = parseActiveProjectionPointer(
        await readBounded(
          path.join(folder, POINTER),
          MAXIMUM_POINTER_BYTES,
          'Projection pointer is oversized.',
        ),
      );
      const { manifest, text, generation } = await this.#readManifest(scope, pointer.generationId);
      // The digest covers the manifest's exact text, so even a well-formed manifest is refused
      // when it isn't the one that the pointer was written for.
      const isNamed =
        projectionManifestSha256(text) === pointer.manifestSha256 &&
        manifest.snapshotRevision === pointer.snapshotRevision;
      if (!isNamed) {
        throw new ProjectionIntegrityError('Active projection pointer failed integrity validation.');
      }
      // Reads and hashes the whole generation, so the cost of a call grows with its total size.
      await this.#verify(generation, manifest);
      return manifest;
    } catch (cause) {
      // A missing pointer, manifest or document all count as no projection. Damage is an error
      // instead, and failures of another kind, such as broken JSON, are wrapped with their cause.
      if (isMissing(cause)) return null;
      if (cause instanceof ProjectionIntegrityError) throw cause;
      throw new ProjectionIntegrityError('Active projection could not be read.', { cause });
    }
  }

  /** Null when the generation has no such document. */
  async readDocument(
    scope: LocalDataScope,
    generationId: string,
    logicalUri: string,
    maximumBytes: number,
  ): Promise<ReadDocument | null> {
    if (logicalUri.length > MAXIMUM_URI_LENGTH || !logicalUri.startsWith('ostrel://')) {
      throw new TypeError('logicalUri is invalid.');
    }
    if (!isWholeNumberWithin(maximumBytes, 1, this.#limits.maximumDocumentBytes)) {
      throw new RangeError('maximumBytes is outside the projection read bound.');
    }
    const { manifest, generation } = await this.#readManifest(scope, generationId);
    const entry = manifest.entries.find((candidate) => candidate.logicalUri === logicalUri);
    if (entry === undefined) return null;
    // Decided from the manifest, before the file is touched.
    if (entry.byteSize > maximumBytes) {
      throw new RangeError("Projection document exceeds the caller's read bound.");
    }
    const file = path.join(generation, entry.relativePath);
    // Comparing sizes first keeps a file that has grown from being read into memory. A listed file
    // that is missing raises an error here, where activeManifest would answer null.
    if ((await requireFile(file)) !== entry.byteSize) {
      throw new ProjectionIntegrityError('Projection document size changed after publication.');
    }
    const content = await readFile(file, 'utf8');
    if (sha256(content) !== entry.sha256) {
      throw new ProjectionIntegrityError('Projection document changed after publication.');
    }
    return { logicalUri, snapshotRevision: manifest.snapshotRevision, generationId, content };
  }

  /** Removes older generations, and answers how many. The one in force always stays. */
  async cleanupGenerations(
    scope: LocalDataScope,
    retainGenerationIds: readonly string[],
    maximumDeletes: number,
  ): Promise<number> {
    // Zero is allowed and removes nothing, though the generation in force is still verified.
    if (!isWholeNumberWithin(maximumDeletes, 0, this.#limits.maximumCleanupDeletes)) {
      throw new RangeError('maximumDeletes is outside the projection cleanup bound.');
    }
    for (const id of retainGenerationIds) assertOpaqueId(id, 'retainGenerationId');
    // Throws when the generation in force is damaged, so that nothing is removed in that state.
    const active = await this.activeManifest(scope);
    // With no generation in force this adds undefined, which equals no folder name, so just the
    // retained IDs are kept.
    const kept = new Set([...retainGenerationIds, active?.generationId]);
    const generations = path.join(await this.#ensureFolders(scope), 'generations');
    const entries = await readdir(generations, { withFileTypes: true });
    // Links and plain files are passed over, because a directory entry reports a link as a link
    // and not as its target. The choice goes by name in code-unit order and not by age: of g10 and
    // g9, g10 goes first.
    const removed = entries
      .filter((entry) => entry.isDirectory() && !kept.has(entry.name))
      .map(({ name }) => name)
      .toSorted(compareCodeUnits)
      .slice(0, maximumDeletes);
    for (const name of removed) await removeSealedTree(path.join(generations, name));
    return removed.length;
  }

  /**
   * Takes the pointer, the staging folder and all generations of the scope, the one in force
   * included.
   */
  async purgeScope(scope: LocalDataScope): Promise<void> {
    await removeSealedTree(this.#scopeFolder(scope));
  }

  async purgeAccount(accountId: string): Promise<void> {
    const account = localAccountStorageKey(accountId);
    await removeSealedTree(resolveContainedPath(this.#root, 'accounts', account));
  }

  /**
   * The root itself stays, with whatever lies beside the accounts folder.
   */
  async purgeAll(): Promise<void> {
    await removeSealedTree(resolveContainedPath(this.#root, 'accounts'));
  }

  /**
   * Creates nothing, so reading or purging an unused scope leaves no folders behind.
   */
  #scopeFolder(scope: LocalDataScope): string {
    assertLocalDataScope(scope);
    return organizationDirectories(this.#root, scope).directoryPath;
  }

  async #ensureFolders(scope: LocalDataScope): Promise<string> {
    assertLocalDataScope(scope);
    const { directories, directoryPath } = organizationDirectories(this.#root, scope);
    for (const directory of directories) await ensureFolder(directory);
    for (const name of ['generations', 'staging']) await ensureFolder(path.join(directoryPath, name));
    return directoryPath;
  }

  /**
   * Writes each document under records/ and its type, and returns the entries without content or
   * organization. The caller removes the staging folder when this throws, so nothing is undone
   * here.
   */
  async #writeDocuments(
    staging: string,
    { scope, documents }: Publication,
  ): Promise<readonly ProjectionEntry[]> {
    const { maximumDocuments, maximumGenerationBytes } = this.#limits;
    const records = path.join(staging, 'records');
    await mkdir(records, { mode: PRIVATE_FOLDER_MODE });
    const entries: ProjectionEntry[] = [];
    const seen = new Set<string>();
    const folders = new Set<string>();
    let bytes = 0;
    // Takes plain and async iterables alike and handles one document at a time. Only the entries
    // are collected, so the text of a large generation need not be in memory at once.
    for await (const { content, organizationId, ...entry } of documents) {
      // Checked before the next document is handled: with a limit of 2, the third one throws.
      if (entries.length === maximumDocuments) {
        throw new RangeError('Projection exceeds its document-count bound.');
      }
      if (organizationId.toLowerCase() !== scope.organizationId.toLowerCase()) {
        throw new ProjectionIntegrityError('Projection document crossed the organization boundary.');
      }
      const { logicalUri, relativePath, objectType } = entry;
      if (seen.has(logicalUri) || seen.has(relativePath) || !this.#isSound(entry, content)) {
        throw new ProjectionIntegrityError('Projection document identity or content is invalid.');
      }
      seen.add(logicalUri).add(relativePath);
      // The declared size may be added up because #isSound has just compared it with the content.
      bytes += entry.byteSize;
      if (bytes > maximumGenerationBytes) {
        throw new RangeError('Projection exceeds its generation byte bound.');
      }
      // Exactly three parts are allowed: records/task/a.txt passes for the type task, while
      // records/task/b/a.txt leaves a fourth part in more.
      const [top, type, file, ...more] = relativePath.split('/');
      if (top !== 'records' || type !== objectType || file === undefined || more.length > 0) {
        throw new ProjectionIntegrityError('Projection document path is invalid.');
      }
      const folder = resolveContainedPath(records, type);
      // This mkdir fails on an existing folder, so the set makes sure that each type's folder is
      // made once.
      if (!folders.has(type)) await mkdir(folder, { mode: PRIVATE_FOLDER_MODE });
      folders.add(type);
      await writeExclusiveDurable(resolveContainedPath(folder, file), content);
      entries.push(entry);
    }
    return entries;
  }

  /**
   * Sizes are UTF-8 bytes and not string lengths, to agree with the file sizes that #verify
   * compares later.
   */
  #isSound({ byteSize, sha256: digest }: ProjectionEntry, content: string): boolean {
    return (
      byteSize === Buffer.byteLength(content) &&
      byteSize <= this.#limits.maximumDocumentBytes &&
      digest === sha256(content)
    );
  }

  /**
   * Also returns the raw text, since the pointer's digest can be checked only against the text as
   * stored.
   */
  async #readManifest(scope: LocalDataScope, generationId: string) {
    assertOpaqueId(generationId, 'generationId');
    const generation = resolveContainedPath(this.#scopeFolder(scope), 'generations', generationId);
    await requireFolder(generation);
    const text = await readBounded(
      path.join(generation, MANIFEST),
      MAXIMUM_MANIFEST_BYTES,
      'Projection manifest exceeds its byte bound.',
    );
    const manifest = parseProjectionManifest(text, scope, this.#limits.maximumDocuments);
    // A generation folder that was copied or renamed to another ID is refused here.
    if (manifest.generationId !== generationId) {
      throw new ProjectionIntegrityError('Projection manifest generation ID is inconsistent.');
    }
    return { manifest, text, generation };
  }

  /**
   * Serves publish on the staging folder and activeManifest on the final one. For each file the
   * size and the running total are checked before the content is read, so nothing beyond the
   * bounds is loaded.
   */
  async #verify(generation: string, { entries }: ProjectionManifest): Promise<void> {
    const { maximumDocumentBytes, maximumGenerationBytes } = this.#limits;
    let bytes = 0;
    for (const { relativePath, byteSize, sha256: digest } of entries) {
      const file = path.join(generation, relativePath);
      const size = await requireFile(file);
      if (size !== byteSize || size > maximumDocumentBytes) {
        throw new ProjectionIntegrityError('Projection document size does not match its manifest.');
      }
      bytes += size;
      if (bytes > maximumGenerationBytes) {
        throw new ProjectionIntegrityError('Projection generation exceeds its byte bound.');
      }
      if (sha256(await readFile(file)) !== digest) {
        throw new ProjectionIntegrityError('Projection document hash does not match its manifest.');
      }
    }
  }
}

/** From here on nothing in the generation changes. Its own folder follows once it has its final name. */
async function settle(staging: string, entries: readonly ProjectionEntry[]): Promise<void> {
  // With no documents only the manifest and records are sealed. That folder exists even then,
  // because #writeDocuments makes it before the first document.
  const files = [MANIFEST, ...entries.map(({ relativePath }) => relativePath)];
  for (const file of files) await chmod(path.join(staging, file), SETTLED_FILE_MODE);
  const types = new Set(entries.map(({ objectType }) => path.join('records', objectType)));
  for (const folder of [...types, 'records']) await chmod(path.join(staging, folder), SETTLED_FOLDER_MODE);
}

/**
 * The draft lies beside the pointer, so the rename stays within one file system and readers see
 * either the old text or the new one.
 */
async function replacePointerAtomically(folder: string, generationId: string, text: string): Promise<void> {
  const draft = resolveContainedPath(folder, `active-${generationId}.tmp`);
  const pointer = path.join(folder, POINTER);
  try {
    await writeExclusiveDurable(draft, text);
    await rename(draft, pointer).catch(async (error: NodeJS.ErrnoException) => {
      // Some file systems replace no read-only file.
      if (error.code !== 'EPERM' && error.code !== 'EACCES') throw error;
      // Opens the old pointer for replacement and tries once more. Should that fail too, the
      // pointer still has its old text, so the old generation stays in force.
      await requireFile(pointer);
      await chmod(pointer, PRIVATE_FILE_MODE);
      await rename(draft, pointer);
    });
    await chmod(pointer, SETTLED_FILE_MODE);
  } catch (error) {
    // After a successful rename the draft no longer exists under its own name, hence a missing one
    // is no error.
    await unlink(draft).catch(ignoreMissing);
    throw error;
  }
}

/**
 * A generation must have room for at least one document of the largest size: 1,048,576 bytes per
 * document with 1,000,000 per generation is refused.
 */
function assertLimits(limits: ProjectionStoreLimits): void {
  const valid =
    isWholeNumberWithin(limits.maximumDocuments, 1, Infinity) &&
    isWholeNumberWithin(limits.maximumDocumentBytes, 1, Infinity) &&
    isWholeNumberWithin(limits.maximumGenerationBytes, limits.maximumDocumentBytes, Infinity) &&
    isWholeNumberWithin(limits.maximumCleanupDeletes, 1, 1_000);
  if (!valid) throw new RangeError('Projection store limits are invalid.');
}
