/*
 * Turns a package held in memory into what an editor shows: a sorted file list and a bounded list
 * of diagnostics. Text within the limits travels with its content and is editable; other files
 * appear by path and kind alone.
 */
import { isUtf8 } from 'node:buffer';
import type { LibraryFile, PackageDiagnostic } from '../../contracts/product-api/library/branches.ts';
import { compareCodeUnits, cutWhole } from '../../contracts/values/text.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS as LIMITS } from '../package/limits.ts';
import type { SkillDiagnostic, SkillPackageSource } from '../package/model.ts';
import { isPortablePackagePath } from '../package/paths.ts';

const MAX_EDITOR_FILE_BYTES = 1024 * 1024;
const MAX_EDITOR_TOTAL_TEXT_BYTES = 4 * 1024 * 1024;
const MAX_DIAGNOSTICS = 500;
const MAX_MESSAGE_LENGTH = 2048;

export interface EditorView {
  readonly files: readonly LibraryFile[];
  readonly diagnostics: readonly PackageDiagnostic[];
}

/** Every file is listed; only text that fits the budget comes with its content. */
export function editorView(
  { entries }: SkillPackageSource,
  diagnostics: readonly SkillDiagnostic[] = [],
): EditorView {
  const files: LibraryFile[] = [];
  let budget = MAX_EDITOR_TOTAL_TEXT_BYTES;
  for (const { path, content: bytes } of entries) {
    // An entry without content or with an unportable path is left out, while an empty file stays.
    if (!bytes || !isPortablePackagePath(path, LIMITS)) continue;
    // The budget is spent in entry order, before sorting. Of five texts of 1 MiB the first four
    // use up the 4 MiB and the fifth comes without content.
    const content = bytes.byteLength <= Math.min(MAX_EDITOR_FILE_BYTES, budget) ? plainText(bytes) : null;
    if (content !== null) budget -= bytes.byteLength;
    files.push({ path, kind: fileKind(path), content, editable: content !== null });
  }
  return {
    files: files.toSorted((left, right) => compareCodeUnits(left.path, right.path)),
    diagnostics: diagnostics.slice(0, MAX_DIAGNOSTICS).map(({ path, message }) => ({
      severity: 'error',
      path: path !== undefined && isPortablePackagePath(path, LIMITS) ? path : null,
      message: cutWhole(message, MAX_MESSAGE_LENGTH),
    })),
  };
}

/** Null for what is not text. A byte-order mark stays, so that saving the text gives the same bytes. */
export function plainText(bytes: Uint8Array): string | null {
  // A zero byte is valid UTF-8, so it needs its own test.
  return isUtf8(bytes) && !bytes.includes(0) ? Buffer.from(bytes).toString() : null;
}

/**
 * The extension wins over the folder: "scripts/notes.md" is markdown, not a script.
 */
function fileKind(path: string): LibraryFile['kind'] {
  if (/\.md$/i.test(path)) return 'markdown';
  if (/\.ya?ml$/i.test(path)) return 'yaml';
  return path.startsWith('scripts/') ? 'script' : 'asset';
}
