/*
 * Routes storage requests to the object store and the skill bucket. Apart from downloads by signed
 * address, a request needs the publishable key and a session. Files arrive in one request, through
 * a signed address or in resumable pieces. Signed addresses carry a token that names right,
 * bucket, path and expiry, which #sign makes and #assertSigned checks, so no list of issued
 * addresses is kept.
 */
import { randomBytes } from 'node:crypto';
import type { Clock } from '../clock.ts';
import { type Call, type Reply, bearerOf, jsonBody, jsonReply } from '../http/calls.ts';
import { Refusal, refuse } from '../http/errors.ts';
import type { Sessions } from '../sign-in/sessions.ts';
import { TokenSigner } from '../sign-in/tokens.ts';
import { getSkillPackage, putSkillPackage } from '../skills/bucket.ts';
import { SKILL_BUCKET } from '../skills/uploads.ts';
import type { RowStore } from '../store/rows.ts';
import { Settings } from '../store/settings.ts';
import { isVisible, sightOf } from '../tables/sight.ts';
import { COMMENT_BUCKET } from './comment-attachments.ts';
import { Objects } from './objects.ts';

export const STORAGE_PATH = '/storage/v1/';

const RESUMABLE = 'upload/resumable';
const TUS_VERSION = '1.0.0';
/**
 * 7,200 seconds, the lifetime of an upload address.
 */
const UPLOAD_SIGNATURE_SECONDS = 2 * 60 * 60;

interface StorageOptions {
  readonly sessions: Sessions;
  readonly store: RowStore;
  readonly clock: Clock;
  readonly publishableKey: string;
}

interface Place {
  readonly bucket: string;
  readonly path: string;
}

const notThere = () => new Refusal(404, { message: 'Object not found' });

/** Stored files over HTTP: at once, in pieces that can be taken up again, and by addresses that carry their own right. */
export class StorageCalls {
  readonly #options: StorageOptions;
  readonly #objects: Objects;
  readonly #signer: TokenSigner;

  constructor(options: StorageOptions) {
    const { database } = options.store;
    // Offers 32 random bytes for when the settings hold no key yet. A different key would void the
    // signed addresses already given out.
    const key = new Settings(database).getOrMake('storage_key', () => randomBytes(32).toString('hex'));
    this.#options = options;
    this.#objects = new Objects(database, options.clock);
    this.#signer = new TokenSigner(key);
  }

  answer(call: Call): Reply {
    const route = call.path.slice(STORAGE_PATH.length);
    try {
      return this.#answer(call, route);
    } catch (error) {
      // As the hosted storage does; only uploads in pieces follow a protocol with statuses of its own.
      if (!(error instanceof Refusal) || route.startsWith(RESUMABLE)) throw error;
      // Every refusal leaves as 400 with the real status in the body: a 404 becomes 400 with
      // statusCode "404".
      throw new Refusal(400, { ...error.body, statusCode: String(error.status) });
    }
  }

  #answer(call: Call, route: string): Reply {
    // Matched ahead of the key and session checks, because a signed download brings neither.
    const signed = /^object\/sign\/(.+)$/.exec(route);
    // The address is all that its reader has.
    if (signed && call.method === 'GET') return this.#download(call, placeOf(signed[1]));
    if (call.headers.apikey !== this.#options.publishableKey) throw refuse.unknownKey();
    const member = this.#options.sessions.verify(bearerOf(call) ?? '').account.id;
    // Checked before any resumable route runs, so a wrong protocol version changes nothing.
    if (route.startsWith(RESUMABLE)) assertResumable(call);
    if (route === RESUMABLE && call.method === 'POST') return this.#begin(call, member);
    const upload = new RegExp(`^${RESUMABLE}/([^/]+)$`).exec(route)?.[1];
    if (upload !== undefined) return this.#resume(call, member, upload);
    const toSign = /^object\/upload\/sign\/(.+)$/.exec(route);
    if (toSign) return this.#signedUpload(call, member, placeOf(toSign[1]));
    if (signed && call.method === 'POST') return this.#signDownload(call, member, placeOf(signed[1]));
    // Must come before the general object route, which would otherwise store a skill archive
    // without the checks of its bucket.
    const skill = new RegExp(`^object/(authenticated/)?${SKILL_BUCKET}/(.+)$`).exec(route);
    if (skill) {
      const { database } = this.#options.store;
      const [, reads, path = ''] = skill;
      if (reads && call.method === 'GET') return getSkillPackage(database, this.#objects, member, path);
      if (!reads && call.method === 'POST')
        return putSkillPackage(database, this.#objects, member, path, call);
    }
    const object = /^object\/(.+)$/.exec(route);
    if (object && call.method === 'POST') return this.#put(call, member, placeOf(object[1]));
    throw notThere();
  }

  #put(call: Call, member: string, place: Place): Reply {
    const { bucket, path } = place;
    // Null when there is no reservation or it names no metadata, and then the header is not
    // compared.
    const expected = this.#objects.reservation(member, bucket, path)?.metadata ?? null;
    const given = call.headers['x-metadata'];
    // The header arrives in base64 and is compared as decoded text.
    const metadata = typeof given === 'string' ? Buffer.from(given, 'base64').toString('utf8') : null;
    if (expected !== null && metadata !== expected) {
      throw new Refusal(400, { message: 'The metadata is not the reserved one.' });
    }
    this.#objects.put(member, bucket, path, call.body);
    return jsonReply({ Key: `${bucket}/${path}` });
  }

  #signedUpload(call: Call, member: string, place: Place): Reply {
    if (call.method === 'POST') {
      // An address is only signed for a place that this member has reserved.
      if (!this.#objects.reservation(member, place.bucket, place.path)) throw notThere();
      const token = this.#sign('upload', place, UPLOAD_SIGNATURE_SECONDS);
      // The address is given relative to the storage root: "/storage/v1/object/upload/sign/b/p"
      // becomes "/object/upload/sign/b/p" plus the token.
      return jsonReply({ url: `${call.path.replace('/storage/v1', '')}?token=${token}` });
    }
    // Any method but POST is taken as the upload itself. The token comes on top of the member's
    // session and does not replace it.
    this.#assertSigned(call, 'upload', place);
    return this.#put(call, member, place);
  }

  #signDownload(call: Call, member: string, place: Place): Reply {
    const { store } = this.#options;
    const seconds = Number(jsonBody(call)['expiresIn']);
    // Written this way round because a missing field gives NaN, which "seconds <= 0" would let
    // through.
    if (!(seconds > 0)) throw new Refusal(400, { message: 'The lifetime "expiresIn" is missing.' });
    // The second part of the path is the task: "a/b/c.png" gives "b".
    const [, taskId = ''] = place.path.split('/');
    // Visibility is settled here, at signing, since the download later knows no member.
    const isSeen = isVisible(store.database, sightOf(store.database, member), 'tasks', taskId);
    const isStored = place.bucket === COMMENT_BUCKET && this.#objects.find(place.bucket, place.path);
    if (!isSeen || !isStored) throw notThere();
    const path = `/object/sign/${place.bucket}/${place.path}`;
    return jsonReply({ signedURL: `${path}?token=${this.#sign('download', place, seconds)}` });
  }

  #download(call: Call, place: Place): Reply {
    this.#assertSigned(call, 'download', place);
    const object = this.#objects.find(place.bucket, place.path);
    if (!object) throw notThere();
    // Percent-encoded as the filename* form requires: "Söner.png" becomes "S%C3%B6ner.png".
    const name = encodeURIComponent(call.query.get('download') ?? 'download');
    return {
      status: 200,
      headers: {
        'content-type': object.mime_type,
        'content-length': String(object.byte_size),
        'content-disposition': `attachment; filename*=UTF-8''${name}`,
      },
      body: this.#objects.read(object),
    };
  }

  #begin(call: Call, member: string): Reply {
    // The header lists pairs of a key and a base64 value: "bucketName YQ==,objectName Yg==" gives
    // bucket "a" and object "b". A missing header leaves both names empty.
    const metadata = new Map(
      String(call.headers['upload-metadata'])
        .split(',')
        .map((pair) => pair.trim().split(' '))
        .map(([key = '', value = '']) => [key, Buffer.from(value, 'base64').toString('utf8')]),
    );
    const id = this.#objects.begin(
      member,
      metadata.get('bucketName') ?? '',
      metadata.get('objectName') ?? '',
      Number(call.headers['upload-length']),
    );
    return {
      status: 201,
      headers: { location: `${STORAGE_PATH}${RESUMABLE}/${id}`, 'tus-resumable': TUS_VERSION },
    };
  }

  #resume(call: Call, member: string, id: string): Reply {
    // PATCH adds a piece and answers with the new offset. Other methods only report the offset,
    // from which a client can go on after a break.
    const offset =
      call.method === 'PATCH'
        ? this.#objects.append(member, id, Number(call.headers['upload-offset']), call.body)
        : this.#objects.upload(member, id).offset;
    return {
      status: call.method === 'PATCH' ? 204 : 200,
      headers: { 'tus-resumable': TUS_VERSION, 'upload-offset': String(offset) },
    };
  }

  #sign(right: 'upload' | 'download', { bucket, path }: Place, seconds: number): string {
    // The clock counts milliseconds and "exp" seconds: at 1,000,000 ms, 7,200 seconds of life give
    // 8,200. #assertSigned multiplies by 1000 again and refuses from 8,200,000 ms on.
    return this.#signer.jwt({ right, bucket, path, exp: this.#options.clock.now() / 1000 + seconds });
  }

  #assertSigned(call: Call, right: 'upload' | 'download', { bucket, path }: Place): void {
    const claims = this.#signer.claims(call.query.get('token') ?? '');
    // All three must agree, so an upload token opens no download and no token fits another file.
    const isSigned = claims?.['right'] === right && claims['bucket'] === bucket && claims['path'] === path;
    if (!isSigned || Number(claims['exp']) * 1000 <= this.#options.clock.now()) {
      throw new Refusal(400, { error: 'InvalidJWT', message: 'The signature is not valid any more.' });
    }
  }
}

/** What the protocol for uploads in pieces asks of every request. */
function assertResumable({ method, headers }: Call): void {
  if (headers['tus-resumable'] !== TUS_VERSION) {
    throw new Refusal(412, { message: 'The header "Tus-Resumable" names no supported version.' });
  }
  // Only PATCH carries a piece, so the other methods need no such type.
  if (method === 'PATCH' && headers['content-type'] !== 'application/offset+octet-stream') {
    throw new Refusal(415, { message: 'A piece must be sent as "application/offset+octet-stream".' });
  }
}

function placeOf(route = ''): Place {
  // Split first and decoded afterwards, so an encoded slash cannot move the border between bucket
  // and path: "b/x%20y/z.png" gives bucket "b" and path "x y/z.png".
  const [bucket = '', ...path] = route.split('/').map(decodeURIComponent);
  return { bucket, path: path.join('/') };
}
