import type { SkillDiagnostic } from '../package/model.ts';

type Code =
  | 'authentication_unavailable'
  | 'configuration_invalid'
  | 'input_invalid'
  | 'package_invalid'
  | 'package_rejected'
  | 'publication_invalid'
  | 'upload_failed'
  | 'validation_failed';

interface Details extends ErrorOptions {
  readonly diagnostics?: readonly SkillDiagnostic[];
}

/** A skill could not be found, created, edited or published. */
export class DesktopSkillPackageServiceError extends Error {
  override readonly name = 'DesktopSkillPackageServiceError';
  readonly code: Code;
  readonly diagnostics: readonly SkillDiagnostic[];

  constructor(code: Code, message: string, details: Details = {}) {
    super(message, details);
    this.code = code;
    this.diagnostics = details.diagnostics ?? [];
  }

  /** The input or the package is at fault, and nothing was published. */
  get isRefusal(): boolean {
    return ['input_invalid', 'package_invalid', 'package_rejected'].includes(this.code);
  }
}

export function fail(code: Code, message: string, details?: Details): never {
  throw new DesktopSkillPackageServiceError(code, message, details);
}

/** The member's sentence is chosen by these texts. */
export const BAD_SELECTION = 'Select one regular .zip archive or one skill package directory.';
export const BAD_ARCHIVE_NAME = 'Skill archive file name must match its lowercase kebab-case package name.';
export const SEARCH_AGAIN = 'Search for skills again before adding this selection.';
