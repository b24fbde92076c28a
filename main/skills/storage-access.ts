import type { HttpFetch } from '../support/response-body.ts';

export const SKILL_BUCKET = 'skill-packages';

const OBJECT_PATH_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._/-]{0,511}$/;

/** Archives are streamed to and from files, so they go past the shared cloud transport. */
export interface SkillStorageAccess {
  readonly supabaseUrl: string;
  readonly publishableKey: string;
  readonly getAccessToken: (signal: AbortSignal) => Promise<string | null>;
  readonly fetch: HttpFetch;
}

/** Such a path stays inside the bucket, and needs no encoding in an address. */
export function isSkillObjectPath(objectPath: string): boolean {
  return OBJECT_PATH_PATTERN.test(objectPath) && !/\/\.{0,2}(?:\/|$)/.test(objectPath);
}

/** The declared size of a body: null when there is none, NaN when it is no plain decimal number. */
export function declaredLength({ headers }: Response): number | null {
  const declared = headers.get('content-length');
  if (declared === null) return null;
  return /^(?:0|[1-9]\d*)$/.test(declared) ? Number(declared) : Number.NaN;
}
