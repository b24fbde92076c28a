/*
 * Picks the one sentence that a member sees for a failed skill package. Errors from the package
 * adapter are matched by code and message, refusals from authoring by message or by their
 * diagnostics. Diagnostics are ranked first, and the best ranked one that has a sentence wins.
 * Failures outside these groups give null and are left to the caller.
 */
import { cutText } from '../../contracts/values/text.ts';
import {
  BAD_EXPECTED_NAME,
  LINKED_PATH,
  ROOT_IS_FILE,
  SkillPackageAdapterError,
  WRONG_ROOT,
} from '../package/error.ts';
import type { SkillDiagnostic } from '../package/model.ts';
import { BAD_ARCHIVE_NAME, BAD_SELECTION, DesktopSkillPackageServiceError, SEARCH_AGAIN } from './error.ts';
import {
  SKILL_PACKAGE_FAILURE_MESSAGES,
  type SkillFailureKey as Key,
} from '../../contracts/product/skill-messages.ts';

const MAX_SHOWN_PATH = 240;

/**
 * Used when the diagnostic names a path, which is put into the sentence. Without one, the lookup
 * falls through to the package messages.
 */
const PATH_MESSAGES: ReadonlyMap<string, Key> = new Map([
  ['secret_detected', 'secret'],
  ['invalid_path', 'fileName'],
  ['duplicate_path', 'nameClash'],
  ['case_colliding_path', 'nameClash'],
  ['unsupported_entry_type', 'linkedFile'],
  ['nested_archive_detected', 'archive'],
  ['disallowed_executable', 'program'],
  ['credential_file_detected', 'credentialFile'],
  ['office_document_invalid', 'officeInvalid'],
  ['office_document_too_large', 'officeTooLarge'],
  ['office_embedded_executable', 'officeProgram'],
  ['office_embedded_archive', 'officeArchive'],
]);

/**
 * Spreads one key over several codes: all('tooLarge', 'a', 'b') gives the pairs a → tooLarge and b
 * → tooLarge.
 */
const all = (key: Key, ...codes: string[]) => codes.map((code) => [code, key] as const);

const PACKAGE_MESSAGES: ReadonlyMap<string, Key> = new Map([
  ['secret_detected', 'secretName'],
  ['missing_skill_document', 'noSkillFile'],
  ['invalid_utf8', 'textEncoding'],
  ['invalid_frontmatter', 'headerInvalid'],
  ['invalid_package_name', 'folderName'],
  ...all('tooLarge', 'too_many_entries', 'total_size_exceeded', 'file_too_large', 'archive_limit_exceeded'),
  ...all('readFailed', 'missing_file_content', 'invalid_declared_size', 'size_mismatch'),
  ['file_conflicts_with_descendant', 'readFailed'],
  ...all('uploadFailed', 'archive_invalid', 'archive_unsupported', 'archive_size_mismatch'),
  ...all('uploadFailed', 'invalid_archive_mime', 'archive_hash_mismatch'),
  ...all('uploadFailed', 'package_manifest_mismatch', 'package_hash_mismatch'),
]);

/** The first that matches decides. */
const METADATA_MESSAGES: readonly (readonly [RegExp, Key])[] = [
  [/^Frontmatter 'name'/, 'nameInvalid'],
  [/^Frontmatter 'description' exceeds/, 'descriptionTooLong'],
  [/must be a non-empty string/, 'fieldEmpty'],
  [/unsupported top-level field/, 'unsupportedField'],
  [/metadata/, 'metadataInvalid'],
];

/**
 * Matched on the whole message, so the throwing code and this table must share the same constant.
 */
const INPUT_MESSAGES: ReadonlyMap<string, Key> = new Map([
  [BAD_SELECTION, 'selection'],
  [BAD_ARCHIVE_NAME, 'zipName'],
  [SEARCH_AGAIN, 'searchAgain'],
  [BAD_EXPECTED_NAME, 'zipName'],
  [LINKED_PATH, 'linkedFolder'],
]);

/** Highest first; every other code ranks after these. */
const PRIORITY = [
  'missing_skill_document',
  'invalid_utf8',
  'invalid_frontmatter',
  'invalid_skill_document',
  'invalid_skill_metadata',
  'invalid_package_name',
  'too_many_entries',
  'total_size_exceeded',
  'file_too_large',
  'archive_limit_exceeded',
];

/** The one sentence for a failure that the member can mend. Null for any other. */
export function skillPackageFailureMessage(error: unknown): string | null {
  if (error instanceof SkillPackageAdapterError) {
    const key = adapterKey(error);
    return key && SKILL_PACKAGE_FAILURE_MESSAGES[key];
  }
  if (!(error instanceof DesktopSkillPackageServiceError) || !error.isRefusal) return null;
  if (error.code === 'input_invalid') {
    // An input error with no entry here shows its own message, so the text of such a refusal must
    // be fit for the member to read.
    const key = INPUT_MESSAGES.get(error.message);
    return key ? SKILL_PACKAGE_FAILURE_MESSAGES[key] : error.message;
  }
  // An unlisted code ranks 10, after the ten listed ones. The sort is stable, so equal ranks keep
  // their given order: invalid_package_name with rank 5 goes before secret_detected with rank 10.
  const rank = ({ code }: SkillDiagnostic) =>
    PRIORITY.includes(code) ? PRIORITY.indexOf(code) : PRIORITY.length;
  const sentences = error.diagnostics.toSorted((left, right) => rank(left) - rank(right)).map(sentenceOf);
  // A diagnostic without a sentence is passed over. With no diagnostics, or none that has a
  // sentence, the general message is used.
  return sentences.find((sentence) => sentence !== undefined) ?? SKILL_PACKAGE_FAILURE_MESSAGES.invalid;
}

function adapterKey({ code, message }: SkillPackageAdapterError): Key | null {
  switch (code) {
    case 'archive_limit_exceeded':
      return 'tooLarge';
    case 'archive_invalid':
    case 'archive_unsupported':
      // An archive that opens but has the wrong root gets advice on its layout; any other archive
      // error counts as unreadable.
      return message === WRONG_ROOT || message === ROOT_IS_FILE ? 'zipLayout' : 'zipUnreadable';
    case 'input_invalid':
      return INPUT_MESSAGES.get(message) ?? 'readFailed';
    default:
      return null;
  }
}

function sentenceOf(diagnostic: SkillDiagnostic): string | undefined {
  const path = displayPath(diagnostic.path);
  const pathKey = PATH_MESSAGES.get(diagnostic.code);
  // A function, since "$&" in a replacement text would be expanded.
  if (pathKey && path) return SKILL_PACKAGE_FAILURE_MESSAGES[pathKey].replace('{path}', () => path);
  // Reached without a usable path or for a code that needs none. So secret_detected has a second
  // sentence here, while invalid_path without a path gives undefined.
  const key = packageKey(diagnostic);
  return key && SKILL_PACKAGE_FAILURE_MESSAGES[key];
}

function packageKey({ code, message }: SkillDiagnostic): Key | undefined {
  // This code covers two faults, which can be told apart by the message text alone.
  if (code === 'invalid_skill_document') {
    return message.includes('carriage return') ? 'textEncoding' : 'instructionsMissing';
  }
  // "Frontmatter 'name' must be a non-empty string" fits two patterns and takes nameInvalid,
  // because that one stands first.
  if (code === 'invalid_skill_metadata') return METADATA_MESSAGES.find(([form]) => form.test(message))?.[1];
  return PACKAGE_MESSAGES.get(code);
}

function displayPath(path = ''): string {
  // Control characters are replaced before trimming, so a line break at the end of a name stays
  // visible. A missing path gives an empty text, which counts as no path.
  return cutText(path.replaceAll(/[\0-\x1f\x7f]/g, '\uFFFD').trim(), MAX_SHOWN_PATH);
}
