/*
 * Decides whether a stored skill archive may be published. It finds the member's upload and its
 * archive, compares the archive with the reservation, applies the content rules to each file and
 * records the outcome as the state of the upload. Findings are returned as diagnostics, while a
 * missing upload or archive is a Refusal.
 */
import { z } from 'zod';
import { SkillPackageAdapterError } from '../../../main/skills/failures.ts';
import {
  decodeSkillPackageZip,
  isSameSkillJson,
  NATIVE_SKILL_PACKAGE_LIMITS as LIMITS,
  validateSkillPackage,
  type SkillDiagnostic,
} from '../../../main/skills/package.ts';
import type { Clock } from '../clock.ts';
import { Refusal } from '../http/errors.ts';
import { uuid } from '../procedures/procedure.ts';
import { Objects } from '../storage/objects.ts';
import type { Database } from '../store/database.ts';
import { findUpload, type Reservation, setUploadState, SKILL_BUCKET } from './uploads.ts';

const MAX_DIAGNOSTICS = 64;
/**
 * These formats are ZIP files themselves, so the rule against nested archives has to let them
 * pass.
 */
const OFFICE_DOCUMENT = /\.(?:docx|xlsx|pptx)$/i;

/** What the cloud refuses beyond the package format. Each rule sees the path, and the bytes one character each. */
const CONTENT_RULES: readonly (readonly [string, string, (path: string, bytes: string) => boolean])[] = [
  [
    'credential_file_detected',
    'Files for passwords or keys are not accepted.',
    (path) => /(?:^|\/)(?:\.env|\.netrc|\.npmrc|id_rsa|id_ed25519)$/i.test(path),
  ],
  [
    'secret_detected',
    'This file seems to contain a password or key.',
    (_path, bytes) => /-----BEGIN [A-Z ]*PRIVATE KEY-----|\bsk-[\w-]{24}/.test(bytes),
  ],
  [
    'disallowed_executable',
    'Programs are not accepted.',
    (path, bytes) => bytes.startsWith('\x7fELF') || /\.(?:exe|dll|dylib|so)$/i.test(path),
  ],
  [
    'nested_archive_detected',
    'Archives inside a skill are not accepted.',
    (path, bytes) => /^(?:PK\x03\x04|\x1f\x8b)/.test(bytes) && !OFFICE_DOCUMENT.test(path),
  ],
];

/** Reads the stored archive itself, and trusts nothing that the member said of it. */
export function validateSkillUpload(
  database: Database,
  clock: Clock,
  member: string,
  input: unknown,
): object {
  // Malformed input leaves the id undefined and ends in the same 404 as an unknown upload.
  const intentId = z.strictObject({ intentId: uuid }).safeParse(input).data?.intentId;
  const upload = intentId && findUpload(database, member, 'id', intentId);
  if (!upload) throw new Refusal(404, { message: 'There is no such upload.' });
  const objects = new Objects(database, clock);
  const object = objects.find(SKILL_BUCKET, upload.path);
  if (!object) throw new Refusal(409, { message: 'The archive has not been uploaded.' });

  const diagnostics = examine(objects.read(object), upload.reservation).slice(0, MAX_DIAGNOSTICS);
  const readiness = diagnostics.length === 0 ? 'ready' : 'rejected';
  // A repeated call examines the archive again but leaves the state alone, so a published upload
  // does not fall back to "ready".
  const replayed = upload.state !== 'reserved';
  if (!replayed) setUploadState(database, upload.id, readiness);
  // The first finding stands for the whole result.
  const validationCode = diagnostics[0]?.code ?? 'approved';
  return { schemaVersion: 1, intentId, readiness, replayed, validationCode, diagnostics };
}

function examine(archive: Buffer, reserved: Reservation): readonly SkillDiagnostic[] {
  const mismatch = (code: string) => [{ code, message: 'The archive is not the reserved one.' }];
  // The cheapest check comes first, before anything is unpacked.
  if (archive.length !== reserved.skill_byte_size) return mismatch('archive_size_mismatch');
  try {
    const checked = validateSkillPackage(decodeSkillPackageZip(archive, reserved.skill_slug, LIMITS), LIMITS);
    if (!checked.ok) return checked.diagnostics;
    const { manifest, packageHash, files } = checked.package;
    // The manifest is worked out from the archive and then compared with the one the member
    // announced.
    if (!isSameSkillJson(manifest, reserved.skill_package_manifest))
      return mismatch('package_manifest_mismatch');
    if (packageHash !== reserved.skill_package_hash) return mismatch('package_hash_mismatch');
    return files.flatMap(({ path, content }) => {
      // Latin-1 maps each byte to one character, so a pattern such as \x1f\x8b matches raw bytes.
      // UTF-8 would replace the invalid ones.
      const bytes = Buffer.from(content).toString('latin1');
      // One file can break several rules: an ".env" that holds a private key gives two
      // diagnostics.
      return CONTENT_RULES.filter(([, , holds]) => holds(path, bytes)).map(([code, message]) => ({
        code,
        message,
        path,
      }));
    });
  } catch (error) {
    // A package that cannot be read is a finding about the archive; any other error is a fault of
    // the program and goes on.
    if (error instanceof SkillPackageAdapterError) return [{ code: error.code, message: error.message }];
    throw error;
  }
}
