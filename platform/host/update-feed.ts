/*
 * Asks a feed over HTTP for the newest release, fetches the package for this system and starts an
 * installer. `check` gives the release that `download` takes, and `download` returns the path of
 * the finished package. In between, the bytes gather in a partial file that a later call can
 * continue. Digest, signature and record follow in that order, so a record exists only for a
 * package that passed both checks.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import { open, readdir, rename, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import {
  INVALID_UPDATE_SIGNATURE,
  isPackageName,
  PENDING_UPDATE_DIRECTORY,
  publishedFileName,
  RELEASE_METADATA_NAME,
  UPDATE_RECORD,
  type UpdateRelease,
  updateRelease,
} from '../../main/contracts/desktop/update-feed.ts';
import { isNewerVersion } from '../../main/contracts/desktop/versions.ts';
import { deadlineSignal } from '../../main/support/deadline.ts';
import { sha256 } from '../../main/support/digest.ts';
import {
  ensurePrivateFolder,
  PRIVATE_FILE_MODE,
  replacePrivateFile,
} from '../../main/support/private-file.ts';
import { discardBody, readBodyWithin } from '../../main/support/response-body.ts';
import { raceSignal } from '../../main/support/wait.ts';
import type { FeedSettings, HostSystem, UpdateFeed } from '../ports.ts';

const CHECK_TIMEOUT_MS = 60_000;
const MAX_METADATA_BYTES = 64 * 1024;
const PACKAGE_ENDINGS: Readonly<Record<HostSystem, string>> = { darwin: '.zip', win32: '.exe' };

type PublishedFile = UpdateRelease['files'][number];

/** A whole file must never be appended as if it were the missing rest. */
class RangeRequestIgnoredError extends Error {
  override readonly name = 'RangeRequestIgnoredError';

  constructor(status: number) {
    super(`Byte-range request answered with HTTP ${status} instead of 206`);
  }
}

interface FeedOptions extends FeedSettings {
  readonly system: HostSystem;
  readonly version: string;
  readonly cacheFolder: string;
  readonly quit: () => void;
}

/** Reads the feed, and keeps the one package that was downloaded from it. */
export class HttpUpdateFeed implements UpdateFeed {
  readonly cacheFolder: string;
  readonly #options: FeedOptions;

  constructor(options: FeedOptions) {
    this.#options = options;
    this.cacheFolder = options.cacheFolder;
  }

  async check(signal: AbortSignal): Promise<{ release: UpdateRelease; isNewer: boolean }> {
    const response = await this.#get(RELEASE_METADATA_NAME, deadlineSignal(CHECK_TIMEOUT_MS, [signal]));
    const body = await readBodyWithin(response, MAX_METADATA_BYTES);
    if (body === null) throw new Error('The update metadata is too large.');
    const release = updateRelease.parse(JSON.parse(Buffer.from(body).toString()));
    return { release, isNewer: isNewerVersion(release.version, this.#options.version) };
  }

  async download(
    release: UpdateRelease,
    signal: AbortSignal,
    onProgress: (percent: number) => void,
  ): Promise<string> {
    const { published, name } = this.#packageOf(release);
    const pending = path.join(this.cacheFolder, PENDING_UPDATE_DIRECTORY);
    const file = path.join(pending, name);
    // Named by its digest, so that the beginning of another package is never continued.
    const partial = path.join(pending, `${sha256(published.sha512)}.partial`);
    await ensurePrivateFolder(pending);
    const isKept = await hasDigest(file, published, signal);
    for (const other of await readdir(pending)) {
      const place = path.join(pending, other);
      // Leaves one file at most: the finished package if its digest matches, otherwise the
      // beginning of this same package. The old record goes too, so none describes a package while
      // it is being replaced.
      if (place !== (isKept ? file : partial)) await rm(place, { recursive: true, force: true });
    }
    if (!isKept) {
      // When this throws for a lost connection or an abort, the partial file stays and the next
      // call goes on from there.
      await this.#fetchRest(published, partial, signal, onProgress);
      const isWhole = await hasDigest(partial, published, signal);
      // A full-sized file with a wrong digest must go. `#fetchRest` would take it for complete
      // next time and request nothing, so each later try would fail too.
      await (isWhole ? rename(partial, file) : rm(partial));
      if (!isWhole) throw new Error('The downloaded update does not have the published digest.');
    }
    // A kept package skips the download, and this is its only progress report.
    onProgress(100);
    await this.#verifySignature(file, signal);
    await replacePrivateFile(
      path.join(pending, UPDATE_RECORD),
      JSON.stringify({ fileName: name, sha512: published.sha512 }),
    );
    return file;
  }

  async quitAndInstall(installer: string, switches: readonly string[]): Promise<void> {
    const child = spawn(installer, switches, { detached: true, stdio: 'ignore' });
    // Rejects when the installer cannot be started, and then the program does not quit.
    await once(child, 'spawn');
    // Lets this process end while the installer goes on running.
    child.unref();
    this.#options.quit();
  }

  #packageOf({ files }: UpdateRelease): { published: PublishedFile; name: string } {
    for (const published of files) {
      const name = publishedFileName(published.url) ?? '';
      if (isPackageName(name) && name.endsWith(PACKAGE_ENDINGS[this.#options.system]))
        return { published, name };
    }
    throw new Error('The release has no package for this system.');
  }

  async #fetchRest(
    { url, size }: PublishedFile,
    partial: string,
    signal: AbortSignal,
    onProgress: (percent: number) => void,
  ): Promise<void> {
    // A missing partial file counts as 0 bytes, which asks for the whole package.
    let written = (await stat(partial).catch(() => null))?.size ?? 0;
    // All bytes are there already; the caller's digest check decides whether they are the right
    // ones.
    if (written >= size) return;
    // With 400 of 1000 bytes on disk, the header is `bytes=400-`.
    const response = await this.#get(url, signal, written > 0 ? { range: `bytes=${written}-` } : {});
    // Status 200 would bring all 1000 bytes, and appending them to the 400 would spoil the file.
    // The partial is removed, so the next call starts from nothing.
    if (written > 0 && response.status !== 206) {
      discardBody(response);
      await rm(partial);
      throw new RangeRequestIgnoredError(response.status);
    }
    await using output = await open(partial, 'a', PRIVATE_FILE_MODE);
    for await (const chunk of response.body ?? []) {
      written += chunk.byteLength;
      // Checked before the write, so the file on disk does not grow beyond the published size.
      if (written > size) throw new Error('The update is larger than its published size.');
      await output.appendFile(chunk);
      // Counts the bytes of earlier calls as well: after 400 of 1000, a first chunk of 100 reports
      // 50.
      onProgress((written / size) * 100);
    }
    if (written < size) throw new Error('The download of the update ended early.');
  }

  async #verifySignature(file: string, signal: AbortSignal): Promise<void> {
    // Without a verifier the problem is null, and the package passes on its digest alone.
    const problem = await raceSignal(this.#options.verifySignature?.(file) ?? Promise.resolve(null), signal);
    if (problem === null) return;
    // Otherwise the next call would find a matching digest and keep the refused package.
    await rm(file);
    throw Object.assign(new Error(problem), { code: INVALID_UPDATE_SIGNATURE });
  }

  async #get(address: string, signal: AbortSignal, headers: Record<string, string> = {}): Promise<Response> {
    // The closing slash makes a relative address resolve inside the feed's folder. Without it, the
    // last part of the feed's path would be replaced.
    const feed = new URL(`${this.#options.url}/`);
    const response = await fetch(new URL(address, feed), {
      signal,
      headers,
      cache: 'no-store',
      credentials: 'omit',
    });
    // Neither the metadata nor a redirect may lead from HTTPS to plain HTTP.
    const isDowngraded = feed.protocol === 'https:' && !response.url.startsWith('https:');
    if (response.ok && !isDowngraded) return response;
    discardBody(response);
    throw new Error(
      isDowngraded
        ? 'The update feed led away from HTTPS.'
        : `The update feed answered HTTP ${response.status}.`,
    );
  }
}

/** False also for a file that is not there. */
async function hasDigest(file: string, { sha512 }: PublishedFile, signal: AbortSignal): Promise<boolean> {
  if (!(await stat(file).catch(() => null))?.isFile()) return false;
  const hash = createHash('sha512');
  // Read as a stream, so that a large package is never in memory as a whole. An abort makes the
  // loop throw.
  for await (const chunk of createReadStream(file, { signal })) hash.update(chunk as Buffer);
  return hash.digest('base64') === sha512;
}
