/*
 * Reserves places for files bound for a connector and hands their bytes out a single time. The
 * reserve procedure asks for membership in the target organization and returns the id and path for
 * the upload. takeOutgoingFile later finds the path by that id, ends the reservation, reads the
 * bytes and deletes the object. It returns undefined when this user has no unexpired reservation
 * with a file in place.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { SHA256_HEX_PATTERN } from '../../../main/contracts/values/text-forms.ts';
import { timestamp, type Clock } from '../clock.ts';
import { assertMember, procedure, uuid } from '../procedures/procedure.ts';
import type { Database } from '../store/database.ts';
import { Objects } from './objects.ts';

const BUCKET = 'connector-outgoing-files';
const MAX_FILE_BYTES = 150 * 1024 * 1024;

/** Hands a connector the bytes that a member uploaded for it, once. */
export function takeOutgoingFile(
  database: Database,
  clock: Clock,
  userId: string,
  id: string,
): Buffer | undefined {
  const objects = new Objects(database, clock);
  const { path = '' } =
    database.get<{ path: string }>('SELECT path FROM reservations WHERE id = :id', { id }) ?? {};
  // The lookup above goes by id alone. Owner, bucket and expiry are checked here, inside redeem.
  const stored = objects.redeem(userId, BUCKET, path) && objects.find(BUCKET, path);
  if (!stored) return undefined;
  // Reading has to come before remove, which deletes the very pieces these bytes are joined from.
  const bytes = objects.read(stored);
  objects.remove(BUCKET, path);
  return bytes;
}

export const CONNECTOR_FILE_PROCEDURES = {
  reserve_connector_outgoing_file: procedure(
    {
      target_organization_id: uuid,
      target_mcp_server_id: uuid,
      file_name: z.string().min(1).max(255),
      file_mime_type: z.string().max(255),
      file_byte_size: z.int().min(0).max(MAX_FILE_BYTES),
      file_sha256: z.string().regex(SHA256_HEX_PATTERN),
    },
    (context, input) => {
      const { store, caller, clock } = context;
      assertMember(context, input.target_organization_id);
      const id = randomUUID();
      const reservation = new Objects(store.database, clock).reserve(caller.id, {
        id,
        bucket: BUCKET,
        path: [input.target_organization_id, input.target_mcp_server_id, id].join('/'),
        file_name: input.file_name,
        mime_type: input.file_mime_type,
        byte_size: input.file_byte_size,
        sha256: input.file_sha256,
        metadata: null,
      });
      const { path: objectPath, expires_at: expiresAt } = reservation;
      return { fileId: id, bucketId: BUCKET, objectPath, expiresAt: timestamp(expiresAt) };
    },
  ),
};
