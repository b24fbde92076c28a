/*
 * Carries files between web sites and a chat's attachments by way of folders made fresh under one
 * root. A download follows redirects, asks for approval, writes the body while counting its bytes,
 * and then becomes an attachment persisted for the chat's session. Uploads and copies for the
 * agent go the other way, and begin by looking the attachment up for that session and account. A
 * staged folder belongs to whoever receives it, who must call its cleanup; a direct download and a
 * failed upload copy clean up after themselves.
 */
import { randomUUID } from 'node:crypto';
import { constants, createReadStream, mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { copyFile, lstat, open, realpath, rename } from 'node:fs/promises';
import path from 'node:path';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { PublicAttachment } from '../../contracts/harness/private-records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { HarnessOpaqueResourceRegistry } from '../../harness-state/resources.ts';
import type { Scheduler } from '../../support/deadline.ts';
import { atExactPath } from '../../support/exact-path.ts';
import { suggestedFileName } from '../../support/file-names.ts';
import { ignoreMissing } from '../../support/missing-file.ts';
import { writeNewFile } from '../../support/new-file.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { discardBody } from '../../support/response-body.ts';
import { limitSilence } from '../../support/silence-limit.ts';
import { browserUrl } from './addresses.ts';

/** Past this a download needs an approval of its own, which no standing grant gives. */
export const BROWSER_LARGE_DOWNLOAD_BYTES = 500_000_000;

/** A site may work on an export for minutes before its first byte. */
export const MAX_DOWNLOAD_SILENCE_MS = 5 * 60_000;

/**
 * Covers the extension too. An extension is at most 17 characters with its dot, so the stem has at
 * least 183.
 */
const MAX_NAME_LENGTH = 200;
const MAX_ADDRESS_NAME_LENGTH = 100;
/**
 * Counts requests, not redirects: the first address and nine redirects are tried, and a redirect
 * in the tenth answer ends in failure.
 */
const MAX_REQUESTS = 10;
/**
 * Other 3xx answers, such as 304, count as final, and then fail because they are not ok.
 */
const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const UNKNOWN_TYPE = 'application/octet-stream';

/**
 * What an approval is asked about. A totalBytes of 0 means that the response announced no usable
 * length, so large starts out false and is settled while the body arrives.
 */
export interface DownloadFacts {
  readonly filename: string;
  readonly totalBytes: number;
  readonly large: boolean;
}

/**
 * The path is a folder from stageNative but the copied file itself from stageUpload. Either way
 * cleanup removes the whole folder, and it does not throw.
 */
export interface Staged {
  readonly path: string;
  readonly cleanup: () => void;
}

interface Chat {
  readonly scope: LocalDataScope;
  readonly owner: string;
}

interface DirectDownload {
  readonly address: string;
  /** With the browser's cookies, and without following redirects. */
  readonly fetch: (address: string, signal: AbortSignal) => Promise<Response>;
  /**
   * May be asked twice for one download: before the body is read, and again when an unannounced
   * size passes the large limit.
   */
  readonly approve: (download: DownloadFacts) => Promise<boolean>;
  readonly silenceTimer: Scheduler;
}

/** A web site's name for a file, as one that is safe on every disk. A long one keeps its extension. */
export function downloadFilename(suggested: string): string {
  // Leading dots become one underscore, so "..notes.txt" turns into "_notes.txt" and cannot name a
  // parent folder or a hidden file.
  const name = suggested.trim().replace(/^\.+/, '_');
  // Only the last dot counts, and only with 1 to 16 characters after it that are neither dots nor
  // spaces: "archive.tar.gz" gives ".gz", "v1.final draft" gives none.
  const extension = /\.[^. ]{1,16}$/.exec(name)?.[0] ?? '';
  // A 300-character name ending in ".pdf" keeps up to 196 characters of its stem, then gets the 4
  // of its extension back.
  const stem = cutWhole(name.slice(0, name.length - extension.length), MAX_NAME_LENGTH - extension.length);
  return suggestedFileName(stem + extension || 'download');
}

/** Moves files between web sites and a chat's attachments, through private staging folders. */
export class BrowserFiles {
  readonly #root: string;
  readonly #resources: HarnessOpaqueResourceRegistry;

  constructor(root: string, resources: HarnessOpaqueResourceRegistry) {
    this.#root = root;
    this.#resources = resources;
  }

  /** An empty folder for downloads. */
  stageNative(): Staged {
    return this.#stage('transfer-', 'Unsafe download staging directory.');
  }

  /** Without a media type the registry goes by the name. */
  async publish(
    { scope: { organizationId }, owner }: Chat,
    file: { readonly path: string; readonly filename: string; readonly mimeType?: string | undefined },
    signal: AbortSignal,
  ): Promise<PublicAttachment> {
    signal.throwIfAborted();
    // lstat does not follow links, so a link at this path is refused just as a folder is.
    if (!(await lstat(file.path)).isFile()) throw new Error('Invalid download size.');
    const displayName = downloadFilename(file.filename);
    const [attachment] = await this.#resources.registerInputAttachments([
      { organizationId, path: file.path, mimeType: file.mimeType || UNKNOWN_TYPE, displayName },
    ]);
    const { attachmentHandleId } = attachment!;
    try {
      await this.#resources.persistInputForPrompt({
        organizationId,
        attachmentHandleId,
        sessionId: owner,
        skipPreviewBundle: true,
        // Lets the registry notice a cancelled transfer in the middle of its own work.
        assertCurrent: () => signal.throwIfAborted(),
      });
    } catch (error) {
      // The handle exists by now but the chat does not hold it. Without this release a failed
      // publish would leave it registered.
      this.#resources.releaseInputAttachments({ organizationId, attachmentHandleIds: [attachmentHandleId] });
      throw error;
    }
    return attachment!;
  }

  async stageUpload(chat: Chat, attachmentHandleId: string, signal: AbortSignal): Promise<Staged> {
    const attachment = await this.#attached(chat, attachmentHandleId, signal);
    const { path: folder, cleanup } = this.#stage('upload-', 'Unsafe upload staging directory.');
    try {
      const copy = path.join(folder, downloadFilename(attachment.displayName));
      // Refuses to overwrite, although the folder is new and should hold nothing.
      await copyFile(attachment.canonicalPath, copy, constants.COPYFILE_EXCL);
      // copyFile takes no signal, so a cancellation during the copy first shows here and leads to
      // the cleanup below.
      signal.throwIfAborted();
      return { path: copy, cleanup };
    } catch (error) {
      cleanup();
      throw error;
    }
  }

  /** A copy that the agent may read and change, in its temporary folder. Once made it stays. */
  async copyForAgent(
    chat: Chat,
    attachmentHandleId: string,
    temporaryFolder: string,
    signal: AbortSignal,
  ): Promise<string> {
    const { canonicalPath, displayName } = await this.#attached(chat, attachmentHandleId, signal);
    // A folder for each handle keeps two attachments with the same name apart. Links in the
    // temporary folder's own path are resolved first, because the path is then held to exactly as
    // written.
    const folder = path.join(await realpath(temporaryFolder), 'downloads', attachmentHandleId);
    const name = downloadFilename(displayName);
    // The agent's commands write here too, and may have put a link in a folder's place.
    await atExactPath(
      folder,
      async (place) => {
        const copy = path.join(place, name);
        // An earlier copy is kept, with any changes that the agent made to it. A link is not a
        // regular file to lstat, so it does not count as a copy and the rename replaces it.
        if ((await lstat(copy).catch(ignoreMissing))?.isFile()) return;
        // Written under a random name and renamed within the same folder, so a broken write is
        // never taken for the finished copy and two callers do not share a partial file.
        const partial = path.join(place, `.${randomUUID()}.partial`);
        await writeNewFile(partial, createReadStream(canonicalPath), signal);
        await rename(partial, copy);
      },
      { makeFolders: true },
    );
    return path.join(folder, name);
  }

  async download(chat: Chat, download: DirectDownload, signal: AbortSignal): Promise<PublicAttachment> {
    const staged = this.stageNative();
    let response: Response | undefined;
    try {
      const reached = await followRedirects(download, signal);
      response = reached.response;
      const { ok, body, headers } = response;
      if (!ok || body === null) throw new Error('Download failed.');
      const filename = filenameOf(reached.address);
      const length = Number(headers.get('content-length'));
      // A missing, malformed or negative length becomes 0, which stands for unknown.
      const totalBytes = Number.isSafeInteger(length) && length > 0 ? length : 0;
      // Exactly 500,000,000 bytes is not yet large; one more is.
      const facts = { filename, totalBytes, large: totalBytes > BROWSER_LARGE_DOWNLOAD_BYTES };
      if (!(await download.approve(facts))) throw new Error('Download was denied.');
      // A fixed name on disk: the name taken from the address serves only for display.
      const file = path.join(staged.path, 'content');
      await save(body, file, facts, download.approve, signal);
      // "text/csv; charset=utf-8" becomes "text/csv".
      const mimeType = headers.get('content-type')?.split(';')[0]?.trim();
      // The await matters: without it the finally block would delete the staged file while the
      // registry may still be reading it.
      return await this.publish(chat, { path: file, filename, mimeType }, signal);
    } finally {
      // After a refusal or an early failure the body is still unread and has to be let go.
      if (response) discardBody(response);
      staged.cleanup();
    }
  }

  async #attached({ scope, owner }: Chat, attachmentHandleId: string, signal: AbortSignal) {
    const { organizationId, accountId } = scope;
    const store = this.#resources.attachmentStore;
    const attachment = await store.loadForSession({ organizationId, attachmentHandleId, sessionId: owner });
    signal.throwIfAborted();
    // An attachment that was not found has no account either, so it ends in the same error as one
    // of another account.
    if (attachment?.accountId !== accountId) {
      throw new Error('Attach this file to the current task before uploading it.');
    }
    return attachment;
  }

  #stage(prefix: string, refusal: string): Staged {
    mkdirSync(this.#root, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    // The root must be its own real path; one that is reached through a link is refused before
    // anything is created in it.
    if (realpathSync(this.#root) !== this.#root) throw new Error(refusal);
    const folder = mkdtempSync(path.join(this.#root, prefix));
    const cleanup = () => {
      try {
        rmSync(folder, { recursive: true, force: true });
      } catch {
        // A file that the browser still holds open goes at the next start.
      }
    };
    return { path: folder, cleanup };
  }
}

/**
 * Returns the address that finally answered along with the response, since the file is named after
 * that one and not after the first.
 */
async function followRedirects({ address: first, fetch, silenceTimer }: DirectDownload, signal: AbortSignal) {
  const send = limitSilence((url, init) => fetch(url, init.signal ?? signal), silenceTimer);
  let address = browserUrl(first);
  for (let requests = 0; requests < MAX_REQUESTS; requests += 1) {
    signal.throwIfAborted();
    const response = await send(address, { signal, silenceLimitMs: MAX_DOWNLOAD_SILENCE_MS });
    if (!REDIRECTS.has(response.status)) return { address, response };
    discardBody(response);
    const location = response.headers.get('location');
    if (location === null) throw new Error('Download redirect has no location.');
    // A relative location is resolved against the address that sent it, and each target passes the
    // same browserUrl check as the first address.
    address = browserUrl(URL.parse(location, address)?.href ?? '');
  }
  throw new Error('Download failed.');
}

/**
 * "/exports/Q1%20report.csv" gives "Q1_20report.csv". An address that ends at the root has no last
 * segment and gives "download".
 */
function filenameOf(address: string): string {
  const segment = path.posix.basename(new URL(address).pathname);
  return segment.replace(/[^\w.-]/g, '_').slice(0, MAX_ADDRESS_NAME_LENGTH) || 'download';
}

async function save(
  body: ReadableStream<Uint8Array>,
  file: string,
  facts: DownloadFacts,
  approve: DirectDownload['approve'],
  signal: AbortSignal,
): Promise<void> {
  signal.throwIfAborted();
  // The flag makes an existing file an error, and the handle is closed on every way out, including
  // a refusal halfway.
  await using handle = await open(file, 'wx', PRIVATE_FILE_MODE);
  // An announced large size was approved before the body was read, so it is not asked about again.
  let isLargeApproved = facts.large;
  let bytes = 0;
  for await (const chunk of body) {
    bytes += chunk.byteLength;
    // Checked before the write, so the chunk that crosses the limit reaches the disk only after a
    // yes. A download announced at 1,000 bytes that goes on past the limit is asked about with the
    // count so far.
    if (bytes > BROWSER_LARGE_DOWNLOAD_BYTES && !isLargeApproved) {
      isLargeApproved = await approve({
        ...facts,
        totalBytes: Math.max(bytes, facts.totalBytes),
        large: true,
      });
      if (!isLargeApproved) throw new Error('Large download was denied.');
    }
    // The approval may have taken a while, and the transfer may have been cancelled in that time.
    signal.throwIfAborted();
    await handle.appendFile(chunk);
  }
}
