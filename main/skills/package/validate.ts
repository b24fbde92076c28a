/*
 * Decides whether a set of entries forms an acceptable package, and turns it into sorted files
 * with digests and a package hash. A StructureCheck gathers diagnostics and file contents, and
 * only when it has found nothing wrong is the skill document parsed and the manifest made. Bad
 * input comes back as an `ok: false` result, whereas packageToWrite refuses. The folder and
 * archive writers both go through packageToWrite, which repeats the whole validation on the bytes
 * as they are now.
 */
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { sha256 } from '../../support/digest.ts';
import { parseSkillDocument } from './document.ts';
import { refuse } from './error.ts';
import type { SkillPackageLimits } from './limits.ts';
import { createSkillPackageManifest } from './manifest.ts';
import {
  SKILL_DOCUMENT,
  sourceOfFiles,
  type Checked,
  type SkillDiagnostic,
  type SkillFile,
  type SkillPackageEntry,
  type SkillPackageSource,
  type ValidatedSkillPackage,
} from './model.ts';
import {
  isValidSkillPackageName,
  parentPaths,
  portablePathCollisionKey,
  validatePortablePackagePath,
} from './paths.ts';

const MESSAGES = {
  invalid_package_name: 'Package directory name must be lowercase kebab-case and at most 64 characters.',
  too_many_entries: 'Package exceeds the reviewed entry-count limit.',
  duplicate_path: 'Package contains a duplicate path.',
  case_colliding_path: 'Package contains paths that collide on a case-insensitive filesystem.',
  unsupported_entry_type: 'Package entry type is not permitted.',
  missing_file_content: 'Package file content is missing.',
  invalid_declared_size: 'Package file declares an invalid size.',
  size_mismatch: 'Package file size does not match its declaration.',
  file_too_large: 'Package file exceeds the reviewed byte limit.',
  total_size_exceeded: 'Package exceeds the reviewed total-byte limit.',
  file_conflicts_with_descendant: 'A package file cannot also be the parent of another entry.',
  missing_skill_document: 'Package must contain SKILL.md at its root.',
};

type SkillValidation = Checked<{ readonly package: ValidatedSkillPackage }>;

/** The one gate for every package. It reports all it can in one pass, and reads SKILL.md only in a sound structure. */
export function validateSkillPackage(
  source: SkillPackageSource,
  limits: SkillPackageLimits,
): SkillValidation {
  const { packageName } = source;
  const structure = new StructureCheck(limits);
  structure.check(source);
  const { diagnostics, document } = structure;
  // The second test serves the type checker: whenever the document is missing, check() has already
  // left a diagnostic.
  if (diagnostics.length > 0 || !document) return { ok: false, diagnostics };
  const parsed = parseSkillDocument(document, packageName, limits);
  if (!parsed.ok) return parsed;

  // Sorting makes the manifest independent of the order in which entries arrived. Buffer.from
  // copies the bytes, so a caller that later changes its own array does not alter the validated
  // package.
  const files = structure.files
    .toSorted((left, right) => compareCodeUnits(left.path, right.path))
    .map(({ path, content }) => ({
      path,
      size: content.byteLength,
      sha256: sha256(content),
      content: Buffer.from(content),
    }));
  const identity = createSkillPackageManifest(packageName, files);
  return { ok: true, package: { packageName, ...identity, skillDocument: parsed.document, files } };
}

/** Bytes cannot be frozen, so whoever writes or publishes a package checks it again. Null when it has changed. */
export function createVerifiedSkillPackageCopy(
  skill: ValidatedSkillPackage,
  limits: SkillPackageLimits,
): ValidatedSkillPackage | null {
  const again = validateSkillPackage(sourceOfFiles(skill.packageName, skill.files), limits);
  const isSame =
    again.ok &&
    again.package.packageHash === skill.packageHash &&
    JSON.stringify(again.package.manifest) === JSON.stringify(skill.manifest);
  // The new copy is handed out, not the argument, so a later change to the caller's bytes cannot
  // reach what is written.
  return isSame ? again.package : null;
}

export function packageToWrite(skill: ValidatedSkillPackage, limits: SkillPackageLimits) {
  return (
    createVerifiedSkillPackageCopy(skill, limits) ??
    refuse('integrity_mismatch', 'Skill package no longer matches its validated manifest and hash.')
  );
}

/**
 * Collects the problems of one package. Its maps and total are never cleared, so each package
 * needs a new instance: a second check() of the same entries would report every path as a
 * duplicate.
 */
class StructureCheck {
  readonly diagnostics: SkillDiagnostic[] = [];
  readonly files: SkillFile[] = [];
  readonly #limits: SkillPackageLimits;
  /**
   * Only listed entries of a permitted kind are here. Folders that are merely implied by a file's
   * path are absent, which #checkParents relies on.
   */
  readonly #kinds = new Map<string, 'file' | 'directory'>();
  /**
   * Collision key to the first spelling seen with that key.
   */
  readonly #pathsByKey = new Map<string, string>();
  #totalBytes = 0;

  constructor(limits: SkillPackageLimits) {
    this.#limits = limits;
  }

  /**
   * A SKILL.md listed without content is in #kinds but not in `files`, so it yields undefined and
   * is reported both as missing content and as a missing document.
   */
  get document(): Uint8Array | undefined {
    if (this.#kinds.get(SKILL_DOCUMENT) !== 'file') return undefined;
    return this.files.find(({ path }) => path === SKILL_DOCUMENT)?.content;
  }

  check({ packageName, entries }: SkillPackageSource): void {
    if (!isValidSkillPackageName(packageName)) this.#add('invalid_package_name');
    // Stops before the loop, so an oversized list costs no work per entry.
    if (entries.length > this.#limits.maxEntries) return this.#add('too_many_entries');
    for (const entry of entries) this.#checkEntry(entry);
    // Has to follow the loop, because an entry may be listed before its parent.
    this.#checkParents();
    if (!this.document) this.#add('missing_skill_document');
  }

  #checkEntry({ path, kind, content, declaredSize }: SkillPackageEntry): void {
    this.diagnostics.push(...validatePortablePackagePath(path, this.#limits));
    if (this.#kinds.has(path)) this.#add('duplicate_path', path);
    this.#checkCollision(path);
    if (kind !== 'file' && kind !== 'directory') return this.#add('unsupported_entry_type', path);
    // Recorded before the content is looked at, so a file without content still conflicts with
    // entries below it.
    this.#kinds.set(path, kind);
    if (kind === 'directory') return;
    if (!content) return this.#add('missing_file_content', path);

    // An entry that declares no size is measured by its content and cannot mismatch.
    const size = declaredSize ?? content.byteLength;
    if (!Number.isSafeInteger(size) || size < 0) this.#add('invalid_declared_size', path);
    else if (size !== content.byteLength) this.#add('size_mismatch', path);
    if (content.byteLength > this.#limits.maxFileBytes) this.#add('file_too_large', path);
    // Adds real bytes, not declared ones, so a false declaration cannot lower the total. A total
    // equal to the limit still passes.
    this.#totalBytes += content.byteLength;
    if (this.#totalBytes > this.#limits.maxTotalBytes) this.#add('total_size_exceeded');
    this.files.push({ path, content });
  }

  #checkCollision(path: string): void {
    const key = portablePathCollisionKey(path);
    const first = this.#pathsByKey.get(key);
    // The same spelling twice is left to the duplicate check; only a different spelling with the
    // same key collides.
    if (first === undefined) this.#pathsByKey.set(key, path);
    else if (first !== path) this.#add('case_colliding_path', path);
  }

  #checkParents(): void {
    const unlisted = new Set<string>();
    for (const [path, kind] of this.#kinds) {
      const parents = parentPaths(path);
      const file = parents.find((parent) => this.#kinds.get(parent) === 'file');
      // Blames the lower entry if it is a file, otherwise the file above it. With a file "a", a
      // file "a/b" is reported as "a/b", but a directory "a/b" is reported as "a".
      if (file !== undefined) this.#add('file_conflicts_with_descendant', kind === 'file' ? path : file);
      for (const parent of parents) if (!this.#kinds.has(parent)) unlisted.add(parent);
    }
    // "Docs/a" and "docs/b" end up in one folder, and the installed package would never match its manifest.
    for (const folder of unlisted) this.#checkCollision(folder);
  }

  #add(code: keyof typeof MESSAGES, path?: string): void {
    // Problems of the package as a whole carry no `path` member at all, rather than an undefined
    // one.
    this.diagnostics.push({ code, message: MESSAGES[code], ...(path !== undefined && { path }) });
  }
}
