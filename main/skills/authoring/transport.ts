import { z } from 'zod';
import { assertUnprivilegedSupabaseCredential, normalizeBaseUrl } from '../../cloud/http.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { isCanonicalPath, statWithoutLinks } from '../../support/link-free-path.ts';
import { discardBody, readBodyChunks, type HttpRequest } from '../../support/response-body.ts';
import { LONG_WORK_LIMIT_MS } from '../../support/silence-limit.ts';
import { FileChangedError, SteadyFile } from '../../support/steady-file.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS } from '../package/limits.ts';
import {
  declaredLength,
  isSkillObjectPath,
  SKILL_BUCKET,
  type SkillStorageAccess,
} from '../storage-access.ts';
import { fail } from './error.ts';

const MAX_ACCESS_TOKEN_BYTES = 65_536;
const MAX_ERROR_RESPONSE_BYTES = 8192;
const MAX_VALIDATION_RESPONSE_BYTES = 65_536;
const MAX_RESPONSE_CHUNKS = 128;
const MAX_MESSAGE_LENGTH = 256;

const code = z.string().min(1).max(96);
const ReceiptSchema = z.object({
  schemaVersion: z.literal(1),
  intentId: z.string(),
  readiness: z.enum(['ready', 'rejected']),
  replayed: z.boolean(),
  validationCode: code,
  diagnostics: z
    .array(z.object({ code, message: z.string().min(1).max(512), path: z.string().max(240).exactOptional() }))
    .max(64),
});
type ValidationReceipt = z.infer<typeof ReceiptSchema>;

interface ArchiveUpload {
  readonly archivePath: string;
  readonly archiveSha256: string;
  readonly byteSize: number;
  readonly objectPath: string;
}

/** Carries an archive into the backend's storage, and asks the backend to check it. Nothing here retries. */
export class SupabaseSkillPackageTransport {
  readonly #access: SkillStorageAccess;
  readonly #origin: string;
  readonly #key: string;

  constructor(access: SkillStorageAccess) {
    this.#access = access;
    this.#origin = backendOrigin(access.supabaseUrl);
    this.#key =
      unprivileged(access.publishableKey) ??
      fail(
        'configuration_invalid',
        'Privileged or malformed Supabase credentials are not accepted by the desktop client.',
      );
  }

  /** An object that is already there counts as uploaded: its path holds the archive's digest. */
  async upload(upload: ArchiveUpload, signal: AbortSignal): Promise<void> {
    assertUpload(upload);
    const headers = {
      ...(await this.#credentials(signal)),
      'cache-control': 'no-store',
      'content-length': String(upload.byteSize),
      'content-type': 'application/zip',
      'x-upsert': 'false',
    };
    const file = await openArchive(upload.archivePath);
    try {
      await verifyArchive(file, upload, signal);
      const { body, progress } = streamArchive(file, signal);
      const path = `/storage/v1/object/${SKILL_BUCKET}/${upload.objectPath}`;
      const response = await this.#post(path, { headers, body, signal, duplex: 'half' }).catch(
        (cause: unknown) => {
          signal.throwIfAborted();
          // `fetch` reports a failed body only as "fetch failed".
          if (progress.hasChanged) fail('input_invalid', 'Skill archive changed during upload.');
          return fail('upload_failed', 'Skill archive could not be uploaded.', { cause });
        },
      );
      const answer = await readText(response, MAX_ERROR_RESPONSE_BYTES, signal);
      if (isDuplicate(response, answer)) return;
      if (!response.ok) fail('upload_failed', messageOf(answer) || 'Skill archive upload was rejected.');
      if (progress.sent < file.size)
        fail('input_invalid', 'Skill archive upload ended before its reserved size.');
    } finally {
      await file.close();
    }
  }

  /** A rejection is a receipt like any other. */
  async validate(intentId: string, signal: AbortSignal): Promise<ValidationReceipt> {
    if (!isUuid(intentId)) fail('input_invalid', 'Skill upload intent ID is invalid.');
    const response = await this.#post('/functions/v1/skill-package-validator', {
      headers: { ...(await this.#credentials(signal)), 'content-type': 'application/json' },
      body: JSON.stringify({ intentId }),
      signal,
      silenceLimitMs: LONG_WORK_LIMIT_MS,
    }).catch((cause: unknown) => {
      signal.throwIfAborted();
      return fail('validation_failed', 'Skill package validator is unavailable.', { cause });
    });
    const maxBytes = response.ok ? MAX_VALIDATION_RESPONSE_BYTES : MAX_ERROR_RESPONSE_BYTES;
    const answer = await readText(response, maxBytes, signal);
    if (!response.ok) fail('validation_failed', messageOf(answer) || 'Skill package validation failed.');
    return parseValidationReceipt(answer, intentId);
  }

  #post(path: string, init: HttpRequest): Promise<Response> {
    return this.#access.fetch(this.#origin + path, { ...init, method: 'POST', redirect: 'error' });
  }

  async #credentials(signal: AbortSignal) {
    const signedOut = (cause?: unknown) => {
      signal.throwIfAborted();
      const message = 'A signed-in desktop session is required to publish a skill.';
      return fail('authentication_unavailable', message, { cause });
    };
    const token =
      unprivileged((await this.#access.getAccessToken(signal).catch(signedOut)) ?? signedOut()) ??
      fail('authentication_unavailable', 'A valid unprivileged user session is required to publish a skill.');
    return { apikey: this.#key, authorization: `Bearer ${token}` };
  }
}

function backendOrigin(url: string): string {
  if (!URL.canParse(url)) fail('configuration_invalid', 'Supabase URL is invalid.');
  try {
    return normalizeBaseUrl(url);
  } catch (cause) {
    const message = 'Supabase URL must be an HTTPS origin or an explicit loopback development origin.';
    return fail('configuration_invalid', message, { cause });
  }
}

function unprivileged(given: string): string | null {
  const credential = given.trim();
  try {
    assertUnprivilegedSupabaseCredential(credential);
    return credential.length <= MAX_ACCESS_TOKEN_BYTES ? credential : null;
  } catch {
    return null;
  }
}

function assertUpload({ objectPath, archivePath, archiveSha256, byteSize }: ArchiveUpload): void {
  if (!isSkillObjectPath(objectPath)) fail('configuration_invalid', 'Reserved skill object path is invalid.');
  const fits = byteSize >= 1 && byteSize <= NATIVE_SKILL_PACKAGE_LIMITS.maxArchiveBytes;
  if (fits && isCanonicalPath(archivePath) && SHA256_HEX_PATTERN.test(archiveSha256)) return;
  fail('input_invalid', 'Skill archive upload metadata is invalid.');
}

async function openArchive(archivePath: string): Promise<SteadyFile> {
  const status = await statWithoutLinks(archivePath).catch((cause: unknown) =>
    fail('input_invalid', 'Skill archive path is unavailable.', { cause }),
  );
  if (!status) fail('input_invalid', 'Skill archive path must not contain symbolic links.');
  return SteadyFile.open(archivePath).catch((cause: unknown) =>
    fail('input_invalid', 'Skill archive could not be opened safely.', { cause }),
  );
}

async function verifyArchive(file: SteadyFile, upload: ArchiveUpload, signal: AbortSignal): Promise<void> {
  if (file.isHardLinked || file.size !== upload.byteSize) {
    fail('input_invalid', 'Skill archive changed before upload.');
  }
  const digest = await file.hash(signal).catch((error: unknown) => {
    if (!(error instanceof FileChangedError)) throw error;
  });
  if (digest !== upload.archiveSha256)
    fail('input_invalid', 'Skill archive did not match its upload reservation.');
}

function streamArchive(file: SteadyFile, signal: AbortSignal) {
  const progress = { sent: 0, hasChanged: false };
  async function* pieces() {
    try {
      for await (const piece of file.pieces(signal)) {
        progress.sent += piece.byteLength;
        yield piece;
      }
    } catch (error) {
      progress.hasChanged = error instanceof FileChangedError;
      throw error;
    }
  }
  return { body: ReadableStream.from(pieces()), progress };
}

async function readText(response: Response, maxBytes: number, signal: AbortSignal): Promise<string> {
  const chunks: Uint8Array[] = [];
  try {
    const limits = { maxBytes, maxChunks: MAX_RESPONSE_CHUNKS };
    if (!((declaredLength(response) ?? 0) <= maxBytes)) discardBody(response);
    else if (!(await readBodyChunks(response, limits, (chunk) => chunks.push(chunk)))) {
      return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.concat(chunks));
    }
  } catch (cause) {
    signal.throwIfAborted();
    fail('validation_failed', 'Skill package service returned malformed response bytes.', { cause });
  }
  return fail('validation_failed', 'Skill package service returned an over-limit response.');
}

function isDuplicate({ status }: Response, answer: string): boolean {
  const fields = fieldsOf(parseJson(answer));
  return (status === 400 || status === 409) && [fields['code'], fields['error']].includes('Duplicate');
}

/** Empty when the answer holds none. */
function messageOf(answer: string): string {
  const { message } = fieldsOf(parseJson(answer));
  if (typeof message !== 'string') return '';
  return cutWhole(message.replaceAll(/[\r\n\t]+/g, ' ').trim(), MAX_MESSAGE_LENGTH);
}

function parseValidationReceipt(answer: string, intentId: string): ValidationReceipt {
  const value = parseJson(answer);
  if (value === undefined) fail('validation_failed', 'Skill package validator returned malformed JSON.');
  const { data: receipt, error } = ReceiptSchema.safeParse(value);
  if (receipt?.intentId === intentId) return receipt;
  const [field, index, member = 'path'] = error?.issues[0]?.path ?? [];
  const isDiagnostic = field === 'diagnostics' && index !== undefined && member === 'path';
  const what = isDiagnostic ? 'malformed diagnostics' : 'a malformed response';
  return fail('validation_failed', `Skill package validator returned ${what}.`);
}
