/*
 * Gives the failures of an installation one shape: a code, and a context that says at which step
 * it happened, to which copy, and what may be done about it. `fail` and `defer` throw that shape
 * directly, while `classifySkillFailure` turns errors from the package reader or the file system
 * into it. Callers decide by the context, since the message is the same for each failure.
 */
import { SkillPackageAdapterError } from '../package/error.ts';

/**
 * Only these codes reach the context; another one, such as ENOTDIR, is left out and does not make
 * a failure count as `io`.
 */
const OS_CODES: readonly unknown[] = [
  'EACCES',
  'EPERM',
  'EBUSY',
  'ENOENT',
  'ENOSPC',
  'EIO',
  'ENAMETOOLONG',
  'EEXIST',
  'ENOTEMPTY',
];

type Code =
  | 'storage_configuration_invalid'
  | 'package_revision_obsolete'
  | 'package_repair_deferred'
  | 'authentication_unavailable'
  | 'download_failed'
  | 'package_integrity_mismatch'
  | 'installed_package_invalid';

export type Deferral = 'deferred_active_lease' | 'deferred_budget';

/** What is being done, and to which copy of the package. */
export interface SkillStep {
  readonly stage:
    | 'metadata'
    | 'cache_read'
    | 'cache_validate'
    | 'cache_compare'
    | 'candidate_verify'
    | 'download'
    | 'archive_read'
    | 'archive_validate'
    | 'archive_compare'
    | 'materialize'
    | 'promote'
    | 'installed_verify'
    | 'cleanup';
  /**
   * This steers more than the log: `mayPass` is set only for `download`, and a failure of `cache`
   * is never remembered against later downloads.
   */
  readonly origin: 'cache' | 'download' | 'candidate';
}

export interface SkillFailureContext extends SkillStep {
  readonly category:
    | 'missing_file'
    | 'invalid_package'
    | 'package_hash'
    | 'manifest'
    | 'hash_and_manifest'
    | 'invalid_archive'
    | 'unsafe_path'
    | 'io'
    | 'unknown';
  /** Only this skill is concerned, so the catalogue goes on without it. */
  readonly resourceLocal: boolean;
  /** The installed folder may be replaced from the backend. */
  readonly repairable?: boolean;
  /** The next attempt may succeed: the package did not come, but nothing is known to be wrong with it. */
  readonly mayPass?: boolean;
  /**
   * Set by `defer`, and preferred over the outcome that the installation would otherwise derive
   * from `origin`.
   */
  readonly outcome?: Deferral;
  readonly observedPackageHash?: string;
  readonly observedManifestHash?: string;
  readonly validationCode?: string | undefined;
  readonly adapterCode?: string | undefined;
  readonly osCode?: string | undefined;
  readonly httpStatus?: number;
  readonly attemptId?: string;
}

export class DesktopSkillPackageResolverError extends Error {
  override readonly name = 'DesktopSkillPackageResolverError';
  readonly code: Code;
  readonly context: SkillFailureContext | undefined;

  constructor(code: Code, options?: ErrorOptions, context?: SkillFailureContext) {
    super('The governed skill package is unavailable.', options);
    this.code = code;
    this.context = context;
  }
}

export function fail(code: Code, context?: SkillFailureContext): never {
  throw new DesktopSkillPackageResolverError(code, undefined, context);
}

/**
 * The category gives way to the one in the passed context, but `resourceLocal` and `outcome` come
 * after the spread, so an earlier failure can be handed in whole without changing them.
 */
export function defer(
  outcome: Deferral,
  context: SkillStep & Partial<Pick<SkillFailureContext, 'category'>>,
): never {
  fail('package_repair_deferred', { category: 'unknown', ...context, resourceLocal: true, outcome });
}

/** Any failure as the installer's, and with a context. */
export function classifySkillFailure(cause: unknown, step: SkillStep) {
  const { code, context } =
    cause instanceof DesktopSkillPackageResolverError ? cause : classifyForeign(cause, step);
  const unknown: SkillFailureContext = { ...step, category: 'unknown', resourceLocal: false };
  return { code, context: context ?? unknown };
}

function classifyForeign(cause: unknown, step: SkillStep): { code: Code; context: SkillFailureContext } {
  const adapterCode = cause instanceof SkillPackageAdapterError ? cause.code : undefined;
  // The wrapped cause is asked first, because an adapter error carries its own code and the
  // system's code sits one level below.
  const osCode = osCodeOf(cause instanceof Error ? cause.cause : undefined) ?? osCodeOf(cause);
  const facts = { ...step, adapterCode, osCode };
  if (adapterCode?.startsWith('archive_')) {
    const context = { ...facts, category: 'invalid_archive', resourceLocal: true } as const;
    return { code: 'package_integrity_mismatch', context };
  }
  const isIo = osCode !== undefined || adapterCode === 'io_failure';
  // `input_invalid` wins over a system code, so such a failure stays `unsafe_path` even when both
  // are present.
  const category = adapterCode === 'input_invalid' ? 'unsafe_path' : isIo ? 'io' : 'unknown';
  return { code: 'installed_package_invalid', context: { ...facts, category, resourceLocal: false } };
}

function osCodeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && OS_CODES.includes(error.code)
    ? String(error.code)
    : undefined;
}
