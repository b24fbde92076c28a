/*
 * Keeps file contents as pieces in database tables and lets them in against reservations. Bytes
 * arrive whole through put or in steps through begin and append; both ways end in #admit, which
 * hashes the stored pieces and only then inserts the objects row that find looks for. redeem ends
 * a reservation once its file is used, and whatever is still reserved past its time is cleared at
 * the next reserve. keep stands apart: it needs no reservation and skips these checks.
 */
import { createHash, randomUUID } from 'node:crypto';
import type { Clock } from '../clock.ts';
import { Refusal } from '../http/errors.ts';
import type { Database } from '../store/database.ts';

const RESERVATION_LIFETIME = 24 * 60 * 60 * 1000;
/** The database is slow with values of many megabytes. */
const PIECE_BYTES = 64 * 1024;

interface NewReservation {
  readonly id: string;
  readonly bucket: string;
  readonly path: string;
  readonly file_name: string;
  readonly mime_type: string;
  readonly byte_size: number;
  readonly sha256: string;
  /** What the upload must bring along as its own metadata; null where it brings none. */
  readonly metadata: string | null;
}

interface Reservation extends NewReservation {
  readonly account_id: string;
  readonly expires_at: number;
}

interface StoredObject {
  readonly bucket: string;
  readonly path: string;
  /**
   * Key of the file's rows in object_pieces. For a file uploaded in steps it is the id of the
   * resumable upload.
   */
  readonly content_id: string;
  readonly mime_type: string;
  readonly byte_size: number;
}

interface ResumableUpload {
  readonly id: string;
  readonly account_id: string;
  readonly bucket: string;
  readonly path: string;
  readonly byte_size: number;
}

const refuse = (status: number, message: string) => new Refusal(status, { message });

/** Stored files. Each has a place reserved for it first, and only the bytes it was reserved for get in. */
export class Objects {
  readonly #database: Database;
  readonly #clock: Clock;

  constructor(database: Database, clock: Clock) {
    this.#database = database;
    this.#clock = clock;
  }

  /**
   * Expired places are cleared first, since path is UNIQUE in the table and a stale row would
   * still block its path. The new row runs out 86,400,000 ms after the clock's present time.
   */
  reserve(accountId: string, reservation: NewReservation): Reservation {
    this.#forgetExpired();
    const row = {
      ...reservation,
      account_id: accountId,
      expires_at: this.#clock.now() + RESERVATION_LIFETIME,
    };
    this.#database.run(
      `INSERT INTO reservations VALUES
       (:id, :account_id, :bucket, :path, :file_name, :mime_type, :byte_size, :sha256, :metadata, :expires_at)`,
      row,
    );
    return row;
  }

  /**
   * A place counts only while expires_at is later than now; #forgetExpired takes those at or
   * before now, so the two conditions leave no gap and no overlap.
   */
  reservation(accountId: string, bucket: string, path: string): Reservation | undefined {
    return this.#database.get<Reservation>(
      `SELECT * FROM reservations
       WHERE account_id = :accountId AND bucket = :bucket AND path = :path AND expires_at > :now`,
      { accountId, bucket, path, now: this.#clock.now() },
    );
  }

  /** Ends a reservation whose file has found its use, and returns whether there was one with its file in place. */
  redeem(accountId: string, bucket: string, path: string): Reservation | undefined {
    const reservation = this.reservation(accountId, bucket, path);
    if (!reservation || !this.find(bucket, path)) return undefined;
    // Deleting the row does two things: a second redeem of this path gets undefined, and
    // #forgetExpired no longer meets the path, so the file outlasts the reservation's lifetime.
    this.#database.run('DELETE FROM reservations WHERE id = :id', { id: reservation.id });
    return reservation;
  }

  find(bucket: string, path: string): StoredObject | undefined {
    return this.#database.get<StoredObject>('SELECT * FROM objects WHERE bucket = :bucket AND path = :path', {
      bucket,
      path,
    });
  }

  read({ content_id: id }: StoredObject): Buffer {
    return Buffer.concat(this.#pieces(id));
  }

  /**
   * Writes the pieces before #admit checks them, and relies on the transaction to undo them when
   * it refuses.
   */
  put(accountId: string, bucket: string, path: string, bytes: Uint8Array): void {
    const id = randomUUID();
    this.#database.transaction(() => {
      this.#write(id, 0, bytes);
      this.#admit(accountId, bucket, path, id);
    });
  }

  /** Stores a file that its bucket has checked by rules of its own. */
  keep(bucket: string, path: string, type: string, bytes: Uint8Array): void {
    // No reservation is asked for here, so a bucket and path already taken are stopped by the
    // primary key of objects, which makes the insert fail.
    const id = randomUUID();
    this.#database.transaction(() => {
      this.#write(id, 0, bytes);
      const row = { bucket, path, id, type, size: bytes.byteLength };
      this.#database.run('INSERT INTO objects VALUES (:bucket, :path, :id, :type, :size)', row);
    });
  }

  /**
   * Refuses a wrong size before any bytes are sent. The id returned here also becomes the
   * content_id of the pieces, which is how upload counts them and #admit finds them.
   */
  begin(accountId: string, bucket: string, path: string, byteSize: number): string {
    const reservation = this.#assertReserved(accountId, bucket, path);
    if (reservation.byte_size !== byteSize) throw refuse(400, 'The size is not the reserved one.');
    const id = randomUUID();
    this.#database.run('INSERT INTO resumable_uploads VALUES (:id, :accountId, :bucket, :path, :byteSize)', {
      id,
      accountId,
      bucket,
      path,
      byteSize,
    });
    return id;
  }

  /**
   * The offset is not stored but summed from the pieces written so far, with 0 for none. Inside
   * the subquery, id means the upload's id, as object_pieces has no such column. An upload of
   * another account gets the same 404 as an unknown one.
   */
  upload(accountId: string, id: string): ResumableUpload & { readonly offset: number } {
    const upload = this.#database.get<ResumableUpload & { readonly offset: number }>(
      `SELECT *, (SELECT coalesce(sum(length(bytes)), 0) FROM object_pieces WHERE content_id = id) AS offset
       FROM resumable_uploads WHERE id = :id AND account_id = :accountId`,
      { id, accountId },
    );
    if (!upload) throw refuse(404, 'There is no such upload.');
    return upload;
  }

  /** Returns how much of the file is here now. */
  append(accountId: string, id: string, position: number, bytes: Uint8Array): number {
    // With a size of 150,000 and 100,000 bytes here, 50,000 more at position 100,000 complete the
    // file and admit it in the same transaction; 50,001 give 413, and position 90,000 gives 409. A
    // file of 0 bytes needs one empty append to be admitted.
    return this.#database.transaction(() => {
      const { bucket, path, offset, byte_size: size } = this.upload(accountId, id);
      if (offset !== position) throw refuse(409, 'The upload stands elsewhere.');
      const end = offset + bytes.byteLength;
      if (end > size) throw refuse(413, 'The upload is larger than it said.');
      this.#write(id, position, bytes);
      if (end === size) this.#admit(accountId, bucket, path, id);
      return end;
    });
  }

  /**
   * The content id must be read before the objects row goes. For an absent object it is null, and
   * a comparison with NULL matches no row in SQL, so nothing is deleted.
   */
  remove(bucket: string, path: string): void {
    const id = this.find(bucket, path)?.content_id ?? null;
    this.#database.run('DELETE FROM object_pieces WHERE content_id = :id', { id });
    this.#database.run('DELETE FROM objects WHERE bucket = :bucket AND path = :path', { bucket, path });
  }

  /**
   * Cuts the content into pieces of 65,536 bytes, stored under their offset in the whole file.
   * 150,000 bytes from start 0 give positions 0, 65,536 and 131,072, the last with 18,928 bytes.
   * Empty content writes no row.
   */
  #write(id: string, start: number, content: Uint8Array): void {
    for (let offset = 0; offset < content.byteLength; offset += PIECE_BYTES) {
      const bytes = content.subarray(offset, offset + PIECE_BYTES);
      const position = start + offset;
      this.#database.run('INSERT INTO object_pieces VALUES (:id, :position, :bytes)', {
        id,
        position,
        bytes,
      });
    }
  }

  /**
   * Looks the reservation up anew, because it may have run out since begin. The type and size that
   * are stored come from the reservation, not from the upload.
   */
  #admit(accountId: string, bucket: string, path: string, contentId: string): void {
    const { mime_type: type, byte_size: size, sha256 } = this.#assertReserved(accountId, bucket, path);
    if (this.find(bucket, path)) throw refuse(409, 'The resource already exists');
    const digest = createHash('sha256');
    let length = 0;
    for (const bytes of this.#pieces(contentId)) {
      digest.update(bytes);
      length += bytes.byteLength;
    }
    if (length !== size || digest.digest('hex') !== sha256) {
      throw refuse(400, 'The content is not what the place was reserved for.');
    }
    this.#database.run('INSERT INTO objects VALUES (:bucket, :path, :contentId, :type, :size)', {
      bucket,
      path,
      contentId,
      type,
      size,
    });
  }

  #assertReserved(accountId: string, bucket: string, path: string): Reservation {
    const reservation = this.reservation(accountId, bucket, path);
    if (!reservation) throw refuse(403, 'No place is reserved for this file.');
    return reservation;
  }

  /**
   * The order by position matters: both the hash in #admit and the bytes from read are wrong if
   * pieces come out of sequence.
   */
  #pieces(id: string): Uint8Array[] {
    return this.#database
      .all<{ bytes: Uint8Array }>(
        'SELECT bytes FROM object_pieces WHERE content_id = :id ORDER BY position',
        {
          id,
        },
      )
      .map(({ bytes }) => bytes);
  }

  /**
   * Pieces of unfinished uploads are found through resumable_uploads, so they have to go before
   * those rows do. Pieces of an admitted file go with remove.
   */
  #forgetExpired(): void {
    const expired = this.#database.all<Reservation>('SELECT * FROM reservations WHERE expires_at <= :now', {
      now: this.#clock.now(),
    });
    for (const { id, bucket, path } of expired) {
      this.remove(bucket, path);
      this.#database.run(
        `DELETE FROM object_pieces WHERE content_id IN
         (SELECT id FROM resumable_uploads WHERE bucket = :bucket AND path = :path)`,
        { bucket, path },
      );
      this.#database.run('DELETE FROM resumable_uploads WHERE bucket = :bucket AND path = :path', {
        bucket,
        path,
      });
      this.#database.run('DELETE FROM reservations WHERE id = :id', { id });
    }
  }
}
