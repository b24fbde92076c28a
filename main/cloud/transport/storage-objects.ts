/*
 * Moves stored objects between the member and the cloud storage, and makes temporary download
 * addresses. Each exported function checks its arguments before it authorizes, so invalid input
 * never reaches the network. Replies are then read under a byte limit, and a declared length is
 * used only to refuse a download early. A comment attachment takes two requests, one that obtains
 * an upload token for the path and one that sends the bytes with it. Addresses that the storage
 * returns are compared with the requested path before they are used.
 */
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { discardBody } from '../../support/response-body.ts';
import { CloudSupabaseError } from '../errors.ts';
import {
  parseBoundedObject,
  readBoundedResponseBytes,
  readBoundedResponseText,
  type BodyFaults,
} from '../http/bounded-body.ts';
import { base64Json, encodeObjectPath, isUuidPath } from '../http/storage-path.ts';
import type { EdgeCalls, StoredObjectRequest, StoredObjectUpload } from './edge-calls.ts';
import type { MemberCalls } from './member-calls.ts';

const MiB = 1024 * 1024;
const MAX_SKILL_PACKAGE_BYTES = 25 * MiB;
const MAX_AUDIT_EXPORT_BYTES = 8 * MiB;
const MAX_UPLOAD_BYTES = 50 * MiB;
/**
 * Bounds the short replies to signing and upload requests, 16,384 bytes, and not the objects
 * themselves.
 */
const MAX_REPLY_BYTES = 16 * 1024;
const MAX_SKILL_PACKAGE_PATH_LENGTH = 512;
const MAX_UPLOAD_TOKEN_LENGTH = 8192;
const MAX_FILE_NAME_LENGTH = 255;
const COMMENT_ATTACHMENT_DOWNLOAD_SECONDS = 300;
/**
 * Type and subtype may have 64 characters each, one leading letter or digit and up to 63 more.
 * Parameters do not fit: `text/plain; charset=utf-8` fails at the semicolon.
 */
const BUG_EVIDENCE_MIME_PATTERN = /^[A-Za-z0-9][A-Za-z0-9.+-]{0,63}\/[A-Za-z0-9][A-Za-z0-9.+-]{0,63}$/;

const SKILL_PACKAGE_FAULTS: BodyFaults = {
  tooLarge: 'The skill package exceeds the preview limit.',
  tooManyPieces: 'The skill package could not be read.',
  unreadable: 'The skill package could not be read.',
};
const AUDIT_EXPORT_FAULTS: BodyFaults = {
  tooLarge: 'Audit export exceeded its byte limit.',
  tooManyPieces: 'Audit export exceeded its chunk limit.',
  unreadable: 'Audit export returned invalid bytes.',
};

function invalid(message: string, cause?: unknown): CloudSupabaseError {
  return new CloudSupabaseError('invalid_argument', message, { cause });
}

/**
 * A missing length passes, so the bounded read that follows must still enforce the limit. With 8
 * MiB allowed, a declared 8388609 is refused before any of the body is read, and so is a value
 * that is not all digits.
 */
function declaresAtMost(response: Response, bytes: number): boolean {
  const declared = response.headers.get('content-length');
  return declared === null || (/^\d+$/.test(declared) && Number(declared) <= bytes);
}

export async function downloadSkillPackage(
  calls: MemberCalls,
  { objectPath, signal }: StoredObjectRequest,
): Promise<Uint8Array> {
  // Splitting `a//b` gives an empty segment, so doubled, leading and trailing slashes fail, as
  // does an empty path. Backslashes and control characters are refused too.
  const isSafe = (segment: string) => !['', '.', '..'].includes(segment) && !/[\\\p{Cc}]/u.test(segment);
  if (objectPath.length > MAX_SKILL_PACKAGE_PATH_LENGTH || !objectPath.split('/').every(isSafe)) {
    throw invalid('Skill package path is invalid.');
  }
  const authorized = await calls.authorize(signal);
  // `fetchWithKey` returns a reply of any status and lets a network failure through as it is, so
  // the status has to be judged here.
  const response = await authorized.fetchWithKey({
    path: `/storage/v1/object/authenticated/skill-packages/${encodeObjectPath(objectPath)}`,
  });
  if (!response.ok || !declaresAtMost(response, MAX_SKILL_PACKAGE_BYTES)) {
    // The body will not be read, so it is discarded before the error is thrown. If the status was
    // fine, the declared size was the reason, which selects the message.
    discardBody(response);
    const { tooLarge, unreadable } = SKILL_PACKAGE_FAULTS;
    throw new CloudSupabaseError('unavailable', response.ok ? tooLarge : unreadable);
  }
  return readBoundedResponseBytes(response, MAX_SKILL_PACKAGE_BYTES, SKILL_PACKAGE_FAULTS);
}

export async function downloadAuditExport(
  calls: MemberCalls,
  { objectPath, signal }: StoredObjectRequest,
): Promise<Uint8Array> {
  if (!isUuidPath(objectPath, 3, '.csv')) throw invalid('Audit export path is invalid.');
  const authorized = await calls.authorize(signal);
  const failed = 'The audit export could not be downloaded.';
  const response = await authorized.sendWithKey(
    {
      path: `/storage/v1/object/authenticated/admin-audit-exports/${encodeObjectPath(objectPath)}`,
      headers: { Accept: 'text/csv' },
    },
    failed,
    failed,
  );
  const { status, headers } = response;
  // Parameters and case are ignored: `Text/CSV; charset=utf-8` becomes `text/csv`. A missing
  // header gives undefined and is refused below.
  const mediaType = headers.get('content-type')?.split(';')[0]?.trim().toLowerCase();
  if (mediaType !== 'text/csv' || !declaresAtMost(response, MAX_AUDIT_EXPORT_BYTES)) {
    discardBody(response);
    throw new CloudSupabaseError('unavailable', 'Audit export response was invalid.', { status });
  }
  const bytes = await readBoundedResponseBytes(response, MAX_AUDIT_EXPORT_BYTES, AUDIT_EXPORT_FAULTS);
  // A successful status with no bytes counts as a failure, so the caller never gets an empty
  // export.
  if (bytes.byteLength > 0) return bytes;
  throw new CloudSupabaseError('unavailable', 'Audit export response was empty.', { status });
}

/**
 * The declared size must be a whole number within the limit and equal the real size of the
 * content. An empty file that declares 0 passes.
 */
function hasDeclaredSize({ content, byteSize }: StoredObjectUpload): boolean {
  return isWholeNumberWithin(byteSize, 0, MAX_UPLOAD_BYTES) && content.size === byteSize;
}

export async function uploadBugEvidence(calls: MemberCalls, upload: StoredObjectUpload): Promise<void> {
  const { objectPath, content, mimeType, uploadUserMetadata, signal } = upload;
  // A blob without a known type reports an empty string, which is accepted. A type that it does
  // report must match `mimeType`, whatever the case.
  const ownType = content.type.toLowerCase();
  if (
    !isUuidPath(objectPath, 3, '/blob') ||
    !BUG_EVIDENCE_MIME_PATTERN.test(mimeType) ||
    !hasDeclaredSize(upload) ||
    (ownType !== '' && ownType !== mimeType.toLowerCase())
  ) {
    throw invalid('Bug evidence upload is invalid.');
  }
  const authorized = await calls.authorize(signal);
  // With `x-upsert` false the storage refuses to replace an object that already stands at this
  // path.
  const response = await authorized.sendWithKey(
    {
      path: `/storage/v1/object/bug-report-evidence/${encodeObjectPath(objectPath)}`,
      method: 'POST',
      headers: {
        'Content-Type': mimeType,
        'x-metadata': base64Json(uploadUserMetadata),
        'x-upsert': 'false',
      },
      body: content,
    },
    'Bug evidence upload is unavailable.',
    'Bug evidence upload was rejected.',
  );
  // The text is not used, but a reply that is too long or breaks off still fails the upload, with
  // the cause kept.
  await readBoundedResponseText(response, MAX_REPLY_BYTES).catch((cause: unknown) => {
    throw new CloudSupabaseError('unavailable', 'Bug evidence upload response was invalid.', { cause });
  });
}

export async function uploadCommentAttachment(
  calls: MemberCalls,
  upload: Parameters<EdgeCalls['uploadCommentAttachment']>[0],
): Promise<void> {
  const { objectPath, intentId, content, mimeType, byteSize, uploadUserMetadata, signal } = upload;
  // The fourth segment has to be the intent itself: for `a/b/c/d/blob`, `intentId` must be `d`. An
  // upload can therefore not be filed under another intent.
  if (
    !isUuidPath(objectPath, 4, '/blob') ||
    objectPath.split('/')[3] !== intentId ||
    !hasDeclaredSize(upload)
  ) {
    throw invalid('Comment attachment upload is invalid.');
  }
  const authorized = await calls.authorize(signal);
  // Kept without the `/storage/v1` prefix, because the address in the signing reply is compared in
  // this form. Both requests add the prefix themselves.
  const signedPath = `/object/upload/sign/comment-attachments/${encodeObjectPath(objectPath)}`;
  const invalidReply = 'Comment attachment upload authorization was invalid.';
  const signing = await authorized.sendWithKey(
    {
      path: `/storage/v1${signedPath}`,
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: '{}',
    },
    'Comment attachment upload authorization is unavailable.',
    'Comment attachment upload authorization was rejected.',
  );
  const { url } = await parseBoundedObject(signing, MAX_REPLY_BYTES, invalidReply);
  const token = uploadToken(url, signedPath);
  if (token === null) throw new CloudSupabaseError('unavailable', invalidReply);

  // The whole content is read into memory only once the upload is authorized. A failed read is
  // blamed on the input, not on the service.
  const bytes = await content.bytes().catch((cause: unknown) => {
    throw invalid('Comment attachment could not be read.', cause);
  });
  // The size was checked before the waits for the token and the signature. Counting the bytes
  // actually read ensures that what is sent still has the declared size.
  if (bytes.byteLength !== byteSize) throw invalid('Comment attachment changed before upload.');
  const response = await authorized.sendWithKey(
    {
      path: `/storage/v1${signedPath}?${new URLSearchParams({ token }).toString()}`,
      method: 'PUT',
      headers: {
        'cache-control': 'max-age=3600',
        'content-type': mimeType,
        'x-metadata': base64Json(uploadUserMetadata),
        'x-upsert': 'false',
      },
      body: bytes,
    },
    'Comment attachment upload is unavailable.',
    'Comment attachment upload was rejected.',
  );
  await readBoundedResponseText(response, MAX_REPLY_BYTES);
}

/** The token of a signed upload, taken only from an address that leads to this very object. */
function uploadToken(address: unknown, signedPath: string): string | null {
  // Serves only as a base for parsing a relative address and is never contacted. An address such
  // as `//host/path` also starts with a slash but parses to another origin, which the next check
  // refuses.
  const nowhere = 'https://storage.invalid';
  const url = typeof address === 'string' && address.startsWith('/') ? URL.parse(address, nowhere) : null;
  if (url?.origin !== nowhere || url.pathname !== signedPath) return null;
  // The query must consist of one `token` alone. `?token=abc` yields `abc`, while
  // `?token=a&token=b`, an extra parameter or an empty value yields null. The default `[]` covers
  // an address without a query.
  const [[name, token] = [], ...others] = [...url.searchParams];
  const isToken = name === 'token' && token && token.length <= MAX_UPLOAD_TOKEN_LENGTH && others.length === 0;
  return isToken ? token : null;
}

export async function createCommentAttachmentDownloadUrl(
  calls: MemberCalls,
  { objectPath, fileName, signal }: Parameters<EdgeCalls['createCommentAttachmentDownloadUrl']>[0],
): Promise<string> {
  // The name ends up in the download address, so it must be a bare file name: not empty, at most
  // 255 UTF-16 units, without slashes or control characters.
  if (
    !isUuidPath(objectPath, 4, '/blob') ||
    fileName === '' ||
    fileName.length > MAX_FILE_NAME_LENGTH ||
    /[/\\\u0000-\u001f\u007f]/.test(fileName)
  ) {
    throw invalid('Comment attachment download is invalid.');
  }
  const authorized = await calls.authorize(signal);
  const path = `/storage/v1/object/sign/comment-attachments/${encodeObjectPath(objectPath)}`;
  const invalidReply = 'Comment attachment access returned an invalid response.';
  const response = await authorized.sendWithKey(
    {
      path,
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ expiresIn: COMMENT_ATTACHMENT_DOWNLOAD_SECONDS }),
    },
    'Comment attachment access is unavailable.',
    'Comment attachment access was rejected.',
  );
  const { signedURL: signed } = await parseBoundedObject(response, MAX_REPLY_BYTES, invalidReply);
  // The storage leaves out its own prefix, depending on its version.
  const address =
    typeof signed === 'string' && /^(?:\/storage\/v1)?\/object\/sign\//.test(signed)
      ? `/storage/v1${signed.replace(/^\/storage\/v1/, '')}`
      : null;
  // Either form of the reply now has the prefix exactly once. The comparison needs `calls.origin`
  // to be written as `URL` prints an origin, without a trailing slash or path; otherwise every
  // address would be refused.
  const url = address === null ? null : URL.parse(address, calls.origin);
  if (url?.origin !== calls.origin || url.pathname !== path || !url.searchParams.has('token')) {
    throw new CloudSupabaseError('unavailable', invalidReply);
  }
  // Added after the checks, and `set` encodes the name and replaces any `download` already there.
  // The storage then offers the file under this name. The address was requested for 300 seconds.
  url.searchParams.set('download', fileName);
  return url.href;
}
