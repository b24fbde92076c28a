/*
 * Decides which package names and inner paths are acceptable on differing file systems. The path
 * check gathers a diagnostic for each broken rule, and the yes-or-no form merely asks whether that
 * list is empty. The helpers for single segments and rooted paths are shared with the ZIP reader.
 */
import { utf8Size } from '../../contracts/values/text.ts';
import { isDeviceName } from '../../support/file-names.ts';
import type { SkillPackageLimits } from './limits.ts';
import type { SkillDiagnostic } from './model.ts';

const MAX_SKILL_PACKAGE_NAME_CHARACTERS = 64;
const SKILL_PACKAGE_NAME_PATTERN = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
const ROOTED = /^(?:[/\\]|[A-Za-z]:)/;
const UNPORTABLE_CHARACTER = /[<>:"|?*\0-\x1f\x7f]/;

/**
 * Hyphens may only stand between groups: 'a-b' passes, while '-a', 'a--b' and the empty name fail.
 */
export function isValidSkillPackageName(name: string): boolean {
  return name.length <= MAX_SKILL_PACKAGE_NAME_CHARACTERS && SKILL_PACKAGE_NAME_PATTERN.test(name);
}

/** Two paths with the same key are one file where case and normalization do not count. */
export function portablePathCollisionKey(path: string): string {
  // Going up and then down also merges letters that lowercasing alone keeps apart: 'straße.md' and
  // 'STRASSE.md' both become 'strasse.md'.
  return path.normalize('NFKC').toUpperCase().toLowerCase().normalize('NFC');
}

/**
 * A drive letter counts even without a slash after it, as in 'C:notes'.
 */
export function isRootedPath(path: string): boolean {
  return ROOTED.test(path);
}

export function isEmptyOrDotSegment(segment: string): boolean {
  return segment === '' || segment === '.' || segment === '..';
}

export function isPortablePackagePath(path: string, limits: SkillPackageLimits): boolean {
  return validatePortablePackagePath(path, limits).length === 0;
}

/** Empty for a path that means the same on every system. */
export function validatePortablePackagePath(path: string, limits: SkillPackageLimits): SkillDiagnostic[] {
  const found: SkillDiagnostic[] = [];
  const add = (message: string) => found.push({ code: 'invalid_path', message, path });
  if (path === '') {
    add('Package paths cannot be empty.');
    return found;
  }
  const segments = path.split('/');
  if (path.normalize('NFC') !== path) add('Package paths must use Unicode NFC normalization.');
  if (utf8Size(path) > limits.maxPathBytes) add('Package path exceeds the reviewed byte limit.');
  // One path can break several rules: '/a' is reported here and again below for its empty first
  // segment.
  if (isRootedPath(path)) add('Package paths must be relative.');
  if (path.includes('\\')) add("Package paths must use POSIX '/' separators.");
  if (segments.length > limits.maxPathDepth) add('Package path exceeds the reviewed depth limit.');
  for (const segment of segments) {
    // Skips the remaining tests, as '..' would otherwise be reported a second time for ending with
    // a dot.
    if (isEmptyOrDotSegment(segment)) {
      add("Package paths cannot contain empty, '.' or '..' segments.");
      continue;
    }
    if (segment.endsWith('.') || segment.endsWith(' ')) {
      add('Package path segments cannot end with a dot or a space.');
    }
    // Half a surrogate pair would be written as another name than the manifest holds.
    if (UNPORTABLE_CHARACTER.test(segment) || !segment.isWellFormed()) {
      add('Package path contains a character that is not portable.');
    }
    // Normalized first, so that full-width letters are looked up as their plain forms.
    if (isDeviceName(segment.normalize('NFKC')))
      add('Package path contains a reserved platform device name.');
  }
  return found;
}

/** The folders above a path, the outermost first. */
export function parentPaths(path: string): string[] {
  // 'a/b/c.md' gives 'a' and 'a/b'; a path without a slash gives an empty list.
  const parents: string[] = [];
  for (let at = path.indexOf('/'); at !== -1; at = path.indexOf('/', at + 1)) parents.push(path.slice(0, at));
  return parents;
}
