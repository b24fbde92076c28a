/*
 * Brings one storage object to a local file. The constructor checks the address and key once; each
 * download then asks for an access token, sends a single request and streams the body through a
 * byte counter into a new file. Nothing is tried again here: a failure is thrown, and the caller
 * decides what follows.
 */
import { normalizeBaseUrl, readRefusalStatus } from '../../cloud/http.ts';
import { writeNewFile } from '../../support/new-file.ts';
import { discardBody } from '../../support/response-body.ts';
import {
  declaredLength,
  isSkillObjectPath,
  SKILL_BUCKET,
  type SkillStorageAccess,
} from '../storage-access.ts';
import { DesktopSkillPackageResolverError, fail } from './failure.ts';

const MIN_KEY_LENGTH = 16;
const MAX_KEY_LENGTH = 16_384;
const MAX_TOKEN_LENGTH = 65_536;
const NOT_ARRIVED = { stage: 'download', origin: 'download', category: 'io', resourceLocal: true } as const;

/** Fetches archives from the backend's storage: one bounded request each, streamed to a file. */
export class SkillArchiveDownloader {
  readonly #access: SkillStorageAccess;
  readonly #origin: string;

  constructor(access: SkillStorageAccess) {
    try {
      this.#origin = normalizeBaseUrl(access.supabaseUrl);
    } catch (cause) {
      throw new DesktopSkillPackageResolverError('storage_configuration_invalid', { cause });
    }
    const { length } = access.publishableKey;
    if (length < MIN_KEY_LENGTH || length > MAX_KEY_LENGTH) fail('storage_configuration_invalid');
    this.#access = access;
  }

  async download(objectPath: string, file: string, maxBytes: number, signal: AbortSignal): Promise<void> {
    const response = await this.#request(objectPath, signal);
    const { body } = response;
    if (!response.ok || !body) {
      const httpStatus = await readRefusalStatus(response);
      fail('download_failed', { ...NOT_ARRIVED, httpStatus });
    }
    const declared = declaredLength(response);
    try {
      // An undeclared length counts as zero here and is left to the counter in `bounded`. The
      // negated comparison also refuses NaN, which `>` would let through.
      if (!((declared ?? 0) <= maxBytes)) fail('download_failed');
      await writeNewFile(file, bounded(body, declared, maxBytes), signal);
    } finally {
      discardBody(response);
    }
  }

  async #request(objectPath: string, signal: AbortSignal): Promise<Response> {
    const { getAccessToken, publishableKey, fetch } = this.#access;
    const token = await getAccessToken(signal);
    if (!token || token.length > MAX_TOKEN_LENGTH) fail('authentication_unavailable');
    // The path goes into the address as it is, so it is checked before the address is built.
    if (!isSkillObjectPath(objectPath)) fail('storage_configuration_invalid');
    const url = `${this.#origin}/storage/v1/object/authenticated/${SKILL_BUCKET}/${objectPath}`;
    const headers = { apikey: publishableKey, authorization: `Bearer ${token}` };
    // An abort also ends up here as `download_failed`; the installation looks at the signal itself
    // to tell the two apart.
    return fetch(url, { headers, signal }).catch((cause: unknown) => {
      throw new DesktopSkillPackageResolverError('download_failed', { cause });
    });
  }
}

/**
 * The limit is checked before a chunk is passed on. With a limit of 100 and chunks of 60 and 50,
 * the first is written and the second fails at 110.
 */
async function* bounded(body: AsyncIterable<Uint8Array>, declared: number | null, maxBytes: number) {
  let total = 0;
  for await (const chunk of body) {
    total += chunk.byteLength;
    if (total > maxBytes) fail('download_failed');
    yield chunk;
  }
  // A body that ends early fails here, such as 90 bytes of a declared 100. Without a declared
  // length the total is compared with itself and passes.
  if (total !== (declared ?? total)) fail('download_failed');
}
