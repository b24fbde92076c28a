/*
 * Takes in and hands out skill archives for the storage routes. Storing needs an earlier
 * reservation by the same member for exactly this path, and the bytes must have the digest that
 * was reserved. Reading does not look at reservations at all: it depends on a skill record that
 * names the path and that the member sees.
 */
import { sha256 } from '../../../main/support/digest.ts';
import { type Call, type Reply, jsonReply } from '../http/calls.ts';
import { Refusal } from '../http/errors.ts';
import type { Objects } from '../storage/objects.ts';
import type { Database } from '../store/database.ts';
import { seen, sightOf } from '../tables/sight.ts';
import { findUpload, SKILL_BUCKET } from './uploads.ts';

export const ZIP_TYPE = 'application/zip';

/** An archive's path holds its digest, so it is stored once and never replaced. */
export function putSkillPackage(
  database: Database,
  objects: Objects,
  member: string,
  path: string,
  call: Call,
): Reply {
  const reservation = findUpload(database, member, 'path', path)?.reservation;
  if (!reservation) throw new Refusal(403, { message: 'No place is reserved for this file.' });
  // Checked before type and content, so sending a stored archive again gives 409 whatever the body
  // holds.
  if (objects.find(SKILL_BUCKET, path)) {
    throw new Refusal(409, { error: 'Duplicate', message: 'The resource already exists' });
  }
  if (call.headers['content-type'] !== ZIP_TYPE)
    throw new Refusal(415, { message: 'Only ZIP archives are taken.' });
  if (sha256(call.body) !== reservation.skill_archive_sha256) {
    throw new Refusal(400, { message: 'The content is not what the place was reserved for.' });
  }
  objects.keep(SKILL_BUCKET, path, ZIP_TYPE, call.body);
  return jsonReply({ Key: `${SKILL_BUCKET}/${path}` });
}

/** Only for members who see a skill that is stored there. */
export function getSkillPackage(database: Database, objects: Objects, member: string, path: string): Reply {
  // An archive that is uploaded but not yet published has no such record, so even its uploader
  // gets 404.
  const isSeen = database.get(
    `SELECT 1 FROM records WHERE collection = 'skills' AND payload ->> '$.storage_object_path' = :path
     AND ${seen('skills', 'records')}`,
    { ...sightOf(database, member), path },
  );
  // Unseen and absent end in the same answer, which does not tell the member which it was.
  const object = isSeen === undefined ? undefined : objects.find(SKILL_BUCKET, path);
  if (!object) throw new Refusal(404, { message: 'Object not found' });
  const headers = { 'content-type': object.mime_type, 'content-length': String(object.byte_size) };
  return { status: 200, headers, body: objects.read(object) };
}
