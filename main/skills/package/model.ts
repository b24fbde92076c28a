/**
 * Holds the shapes that a package passes through: a source of unchecked entries, the parsed
 * document, and the validated package with its manifest and hash. The folder and archive readers
 * both produce the same kind of source, so later steps need not know where the entries came from.
 */
export const SKILL_DOCUMENT = 'SKILL.md';

/** A problem of a package. It is returned, never thrown. */
export interface SkillDiagnostic {
  readonly code: string;
  readonly message: string;
  /**
   * Set by the path checks; absent for problems of SKILL.md itself.
   */
  readonly path?: string;
}

export type SkillEntryKind =
  | 'file'
  | 'directory'
  | 'symlink'
  | 'block_device'
  | 'character_device'
  | 'fifo'
  | 'socket'
  | 'hardlink';

export interface SkillPackageEntry {
  readonly path: string;
  readonly kind: SkillEntryKind;
  /**
   * The readers fill this in for plain files only.
   */
  readonly content?: Uint8Array;
  /**
   * The size that the file status or archive record stated, kept apart from the length of the
   * content.
   */
  readonly declaredSize?: number;
}

/** What a folder, an archive or a caller claims to be a package. */
export interface SkillPackageSource {
  readonly packageName: string;
  readonly entries: readonly SkillPackageEntry[];
}

export interface SkillFile {
  readonly path: string;
  readonly content: Uint8Array;
}

export type SkillManifestFile = { readonly path: string; readonly size: number; readonly sha256: string };

export type SkillPackageManifest = {
  readonly schemaVersion: 1;
  readonly packageName: string;
  readonly totalBytes: number;
  readonly files: readonly SkillManifestFile[];
};

export interface SkillFrontmatter {
  readonly name: string;
  readonly description: string;
  readonly license?: string;
  readonly compatibility?: string;
  readonly metadata: Readonly<Record<string, string>>;
}

export interface SkillDocument {
  readonly frontmatter: SkillFrontmatter;
  readonly instructions: string;
  readonly canonicalDocument: string;
  readonly isCanonical: boolean;
}

export interface ValidatedSkillPackage {
  readonly packageName: string;
  readonly packageHash: string;
  readonly manifest: SkillPackageManifest;
  readonly skillDocument: SkillDocument;
  /** In the manifest's order. The bytes are the package's own copies. */
  readonly files: readonly (SkillManifestFile & SkillFile)[];
}

/**
 * Test `ok` first: the fields of `Value` exist only on the successful branch.
 */
export type Checked<Value> =
  | ({ readonly ok: true } & Value)
  | { readonly ok: false; readonly diagnostics: readonly SkillDiagnostic[] };

/**
 * Passes on the given byte arrays without copying them, and declares no sizes.
 */
export function sourceOfFiles(packageName: string, files: readonly SkillFile[]): SkillPackageSource {
  return { packageName, entries: files.map(({ path, content }) => ({ path, kind: 'file', content })) };
}
