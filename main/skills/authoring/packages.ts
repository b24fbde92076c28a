// Packages as authoring meets them: under its limits, and with a problem thrown instead of returned.
import path from 'node:path';
import { isSystemFile } from '../../support/file-names.ts';
import { isCanonicalPath } from '../../support/link-free-path.ts';
import { parseSkillDocument } from '../package/document.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS as LIMITS } from '../package/limits.ts';
import {
  SKILL_DOCUMENT,
  sourceOfFiles,
  type SkillFile,
  type SkillPackageSource,
  type ValidatedSkillPackage,
} from '../package/model.ts';
import { isValidSkillPackageName } from '../package/paths.ts';
import { readSkillPackageDirectory } from '../package/read-folder.ts';
import { readSkillPackageZip } from '../package/read-zip.ts';
import { validateSkillPackage } from '../package/validate.ts';
import { BAD_ARCHIVE_NAME, fail } from './error.ts';

export function validPackage(source: SkillPackageSource): ValidatedSkillPackage {
  const validation = validateSkillPackage(source, LIMITS);
  if (validation.ok) return validation.package;
  const { diagnostics } = validation;
  return fail('package_invalid', 'Selected skill package does not satisfy the portable package contract.', {
    diagnostics,
  });
}

/** The history of a cloned skill would be published too, with the address that it came from. */
const isForeign = (name: string) => name === '.git' || isSystemFile(name);

/** Reads the folder once; what is published later is exactly this snapshot. */
export async function prepareDirectory(
  directory: string,
  signal: AbortSignal | undefined,
  authorize?: (place: string) => void,
): Promise<ValidatedSkillPackage> {
  if (!isCanonicalPath(directory))
    fail('input_invalid', 'Native skill selection must be a canonical absolute path.');
  return validPackage(await readSkillPackageDirectory(directory, LIMITS, signal, { authorize, isForeign }));
}

export async function prepareArchive(
  archive: string,
  signal: AbortSignal | undefined,
): Promise<ValidatedSkillPackage> {
  const { name } = path.parse(archive);
  if (!isValidSkillPackageName(name)) fail('input_invalid', BAD_ARCHIVE_NAME);
  const { entries } = await readSkillPackageZip(archive, name, LIMITS, signal);
  const own = entries.filter((entry) => !entry.path.split('/').some(isForeign));
  return validPackage({ packageName: name, entries: own });
}

/** The package takes the name in its SKILL.md, so that editing the name renames the skill. */
export function editedSource(before: ValidatedSkillPackage, files: readonly SkillFile[]): SkillPackageSource {
  const document = files.find(({ path }) => path === SKILL_DOCUMENT);
  const parsed = document && parseSkillDocument(document.content, undefined, LIMITS);
  return sourceOfFiles(parsed?.ok ? parsed.document.frontmatter.name : before.packageName, files);
}
