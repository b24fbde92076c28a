/*
 * Gives windows previews of attachments and lets them read, save, open, reveal and close these by
 * an opaque id. `prepare` resolves the attachment, reads the file and stores a session under a new
 * id; the other calls look that session up and, apart from closing, check that the member who
 * opened it is still signed in. Sessions are counted, so an unchanged file that is prepared again
 * joins the one it has. As sign-in and sessions can change during slow steps, `#prepare` checks
 * both the scope and the epoch again before it stores anything.
 */
import { randomUUID } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { signedInScope, type MemberSession } from '../../cloud/session.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { OpaqueAttachmentHandleIdSchema } from '../../contracts/harness/identifiers.ts';
import {
  ArtifactPreviewServiceError,
  type ArtifactPreviewChunk,
  type ArtifactPreviewContent,
  type ArtifactPreviewHandle,
} from '../../contracts/ipc/artifact-preview.ts';
import { DESKTOP_IPC_SCHEMA_VERSION as schemaVersion } from '../../contracts/ipc/envelope.ts';
import { MAX_ARTIFACT_PREVIEW_CHUNK_BYTES } from '../../contracts/ipc/limits.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { FOLDER_MIME_TYPE, type HarnessOpaqueResourceRegistry } from '../../harness-state/resources.ts';
import { guardScope } from '../../local-data/member-guard.ts';
import { hasLaunchableName, isFinderAlias } from '../../support/launchable.ts';
import { isMissing } from '../../support/missing-file.ts';
import { SteadyFile } from '../../support/steady-file.ts';
import { prepareArtifactContent } from './content.ts';
import { replaceText, revisionOf } from './save-text.ts';

/**
 * Counts sessions, not their users: joining one that is open takes no further place.
 */
const MAX_ACTIVE_ARTIFACT_PREVIEWS = 16;
/**
 * Bounds the walk along `cause`, which also ends a chain that loops.
 */
const MAX_CAUSES = 8;

interface ArtifactPreviewOptions {
  readonly resources: HarnessOpaqueResourceRegistry;
  readonly session: Pick<MemberSession, 'snapshot'>;
  readonly openExternalPath: (path: string) => Promise<void>;
  readonly revealExternalPath: (path: string) => Promise<void>;
}

interface PreviewSession {
  /**
   * Remembers who opened the preview, for the check on later calls.
   */
  readonly attachment: LocalDataScope & { readonly attachmentHandleId: string };
  readonly descriptor: ArtifactPreviewHandle;
  /** Null for a folder. */
  readonly revision: string | null;
  /** Kept open while the window reads the bytes itself. */
  readonly file: SteadyFile | null;
  /** The pictures inside a Markdown text, by their ids. */
  readonly images: ReadonlyMap<string, Uint8Array>;
  /**
   * Starts at 1, and one more for each `prepare` that joins; at zero the session goes.
   */
  references: number;
}

interface ChunkRequest {
  readonly previewHandleId: string;
  readonly offset: number;
  readonly length: number;
}

interface SaveRequest {
  readonly previewHandleId: string;
  /**
   * The digest of the content, from the descriptor or the last save. It is not the `revision` of a
   * `PreviewSession`, which also changes when a file is merely touched.
   */
  readonly expectedRevision: string;
  readonly text: string;
}

/**
 * An unknown id, a lost sign-in and a range outside the file all get this same code.
 */
const unavailable = (cause?: unknown) => new ArtifactPreviewServiceError('unavailable', { cause });
const newId = (prefix: string) => `${prefix}_${randomUUID().replaceAll('-', '')}`;

/** Opens the files behind attachment handles for the window's viewers. Each `prepare` needs one `close`. */
export class ArtifactPreviewService {
  readonly #options: ArtifactPreviewOptions;
  readonly #sessions = new Map<string, PreviewSession>();
  /** Counts the calls of `closeAll`, so that a `prepare` that overlaps one leaves nothing open. */
  #epoch = 0;
  #disposed = false;

  constructor(options: ArtifactPreviewOptions) {
    this.#options = options;
  }

  /** A file that is open already and unchanged keeps its preview handle. */
  prepare(attachmentHandleId: string): Promise<ArtifactPreviewHandle> {
    // Errors from other modules become codes here, a malformed handle id included.
    return this.#prepare(attachmentHandleId).catch(unavailableOrMissing);
  }

  async readChunk({ previewHandleId, offset, length }: ChunkRequest): Promise<ArtifactPreviewChunk> {
    // An embedded picture has no session of its own, so the text that contains it is found and
    // authorized instead.
    const owner = this.#sessions.values().find(({ images }) => images.has(previewHandleId));
    const { file, images } = this.#authorized(owner?.descriptor.previewHandleId ?? previewHandleId);
    const image = images.get(previewHandleId);
    // With neither a picture nor an open file the size is -1, so no offset fits and the read is
    // refused.
    const size = image?.length ?? file?.size ?? -1;
    if (
      !isWholeNumberWithin(offset, 0, size) ||
      !isWholeNumberWithin(length, 1, MAX_ARTIFACT_PREVIEW_CHUNK_BYTES)
    ) {
      throw unavailable();
    }
    // For a size of 100, offset 64 and length 64 end at 100: 36 bytes, and `eof` is true.
    const end = Math.min(size, offset + length);
    // A picture's bytes are copied, so the caller gets no view into the stored ones.
    const bytes = file
      ? await file.read(offset, end - offset).catch(unavailableOrMissing)
      : new Uint8Array(image?.subarray(offset, end) ?? []);
    return { schemaVersion, previewHandleId, offset, bytes, eof: end === size };
  }

  /** Returns the revision that the next save must name. */
  async saveText(request: SaveRequest): Promise<string> {
    const authorize = () => this.#authorized(request.previewHandleId);
    const { attachment, descriptor } = authorize();
    // A text without a revision was prepared as read-only.
    if (descriptor.content.kind !== 'text' || descriptor.content.revision === undefined) throw unavailable();
    const { resources } = this.#options;
    // Asked again for each save, since the answer given during `prepare` may no longer hold.
    const target = await resources.resolveEditableAttachmentPath(attachment).catch(unavailableOrMissing);
    if (target === null) throw unavailable();
    // A save outlasts the viewer that asked for it, but not the member's session.
    return replaceText(target, request, () => this.#assertScope(attachment)).catch(unavailableOrMissing);
  }

  async openExternally(previewHandleId: string): Promise<void> {
    const place = await this.#externalPath(previewHandleId);
    // An agent or a web site may have made it, and opening a program runs it.
    if (hasLaunchableName(place) || (await isFinderAlias(place)))
      throw new ArtifactPreviewServiceError('open-failed');
    await this.#options.openExternalPath(place).catch((cause: unknown) => {
      throw new ArtifactPreviewServiceError('open-failed', { cause });
    });
  }

  async revealInFolder(previewHandleId: string): Promise<void> {
    await this.#options.revealExternalPath(await this.#externalPath(previewHandleId));
  }

  /** Also works after a sign-out. */
  async close(previewHandleId: string): Promise<void> {
    const session = this.#sessions.get(previewHandleId);
    if (!session) throw unavailable();
    if (--session.references > 0) return;
    // Removed before the wait below, so that no `prepare` can join a session whose file is
    // closing.
    this.#sessions.delete(previewHandleId);
    await session.file?.close();
  }

  /** For a page that was left or has crashed, and will never close what it opened. */
  async closeAll(): Promise<void> {
    const files = Array.from(this.#sessions.values(), ({ file }) => file);
    // Raised before the first wait: a `prepare` under way then fails its next check and closes its
    // own file.
    this.#epoch += 1;
    this.#sessions.clear();
    await Promise.all(files.map(async (file) => file?.close()));
  }

  dispose(): Promise<void> {
    // Set first, so that a `prepare` started afterwards fails as well, although it would see the
    // new epoch.
    this.#disposed = true;
    return this.closeAll();
  }

  async #prepare(handleId: string): Promise<ArtifactPreviewHandle> {
    const { resources, session } = this.#options;
    const scope = signedInScope(session.snapshot);
    if (!scope) throw unavailable();
    // Taken before the first wait, so that a `closeAll` at a later point is noticed.
    const epoch = this.#epoch;
    const assertCurrent = () => {
      this.#assertScope(scope);
      if (epoch !== this.#epoch) throw unavailable();
    };
    const attachment = { ...scope, attachmentHandleId: OpaqueAttachmentHandleIdSchema.parse(handleId) };
    const { uri, displayName, mimeType, byteSize } = await resources.resolvePreviewAttachment(attachment);
    assertCurrent();
    // A folder has nothing to read; it gets an `unsupported` preview of size 0, which can still be
    // revealed.
    const file = mimeType === FOLDER_MIME_TYPE ? null : await SteadyFile.open(fileURLToPath(uri));
    // Stays false on each early way out, so that `finally` closes the file after a join, a refusal
    // or an error.
    let isFileKept = false;
    try {
      assertCurrent();
      if (file && file.size !== byteSize) throw unavailable();
      const revision = file && revisionOf(file.status);
      // Both must match: a changed file gets a session of its own, while the old one lives until
      // it is closed. Folders compare null with null and so are shared too.
      const existing = this.#sessions
        .values()
        .find((open) => open.attachment.attachmentHandleId === handleId && open.revision === revision);
      if (existing) {
        // Nothing is awaited between the search and this line, so the session found cannot have
        // been closed.
        existing.references += 1;
        return existing.descriptor;
      }
      if (this.#sessions.size >= MAX_ACTIVE_ARTIFACT_PREVIEWS) {
        throw new ArtifactPreviewServiceError('capacity-exceeded');
      }

      // Filled while the content is read, then kept by the session, so the pictures go when it
      // does.
      const images = new Map<string, Uint8Array>();
      const content: ArtifactPreviewContent = file
        ? await this.#readContent(attachment, { file, displayName, mimeType }, images)
        : { kind: 'unsupported', reasonCode: 'unsupported-format' };
      // Reading may outlast the sign-in or the page. From here to the `set` nothing waits, so the
      // check still holds when the session is stored.
      assertCurrent();
      const previewHandleId = newId('artifact');
      const descriptor: ArtifactPreviewHandle = {
        schemaVersion,
        previewHandleId,
        displayName,
        mimeType,
        byteSize: file?.size ?? 0,
        content,
      };
      // Only `binary` content is read later, through `readChunk`; other kinds are complete in the
      // descriptor.
      isFileKept = content.kind === 'binary';
      const kept = isFileKept ? file : null;
      this.#sessions.set(previewHandleId, {
        attachment,
        descriptor,
        revision,
        file: kept,
        images,
        references: 1,
      });
      return descriptor;
    } finally {
      if (!isFileKept) await file?.close();
    }
  }

  async #readContent(
    attachment: PreviewSession['attachment'],
    source: { readonly file: SteadyFile; readonly displayName: string; readonly mimeType: string },
    images: Map<string, Uint8Array>,
  ): Promise<ArtifactPreviewContent> {
    const content = await prepareArtifactContent({
      ...source,
      registerImage(mimeType, bytes) {
        const id = newId('embedded');
        images.set(id, bytes);
        return { kind: 'image', id, mimeType, byteSize: bytes.length };
      },
    });
    // Comes before the hash below, which must belong to the text that was shown.
    await source.file.assertUnchanged();
    if (content.kind !== 'text' || content.revision === undefined) return content;
    // The revision set so far only marks a text that could be edited. It gives way to the file's
    // hash, which `replaceText` compares with the bytes on disk.
    const { revision: _marker, ...readOnly } = content;
    // A failed lookup counts as not editable, so the text is still shown.
    const place = await this.#options.resources.resolveEditableAttachmentPath(attachment).catch(() => null);
    return place === null ? readOnly : { ...readOnly, revision: await source.file.hash() };
  }

  async #externalPath(previewHandleId: string): Promise<string> {
    const { attachment } = this.#authorized(previewHandleId);
    const place = await this.#options.resources
      .resolveExternalAttachmentPath(attachment)
      .catch((cause: unknown) => {
        throw unavailable(cause);
      });
    // The lookup takes time, in which the preview may be closed or the member signed out.
    this.#authorized(previewHandleId);
    return place;
  }

  #authorized(previewHandleId: string): PreviewSession {
    const session = this.#sessions.get(previewHandleId);
    if (!session) throw unavailable();
    this.#assertScope(session.attachment);
    return session;
  }

  /** By the sign-in alone: a viewer stays open when the local data are repaired. */
  #assertScope(scope: LocalDataScope): void {
    const { session } = this.#options;
    // Once disposed, the service counts as signed out, whoever the member is.
    const now = () => (this.#disposed ? null : signedInScope(session.snapshot));
    guardScope(scope, now, () => unavailable()).check();
  }
}

/**
 * Gives callers a known code for whatever went wrong. The service's own errors pass unchanged; a
 * missing file among the first eight errors of the cause chain gives `missing`, and the rest
 * `unavailable`. The full error is kept as the cause.
 */
function unavailableOrMissing(error: unknown): never {
  if (error instanceof ArtifactPreviewServiceError) throw error;
  let link = error;
  for (let depth = 0; depth < MAX_CAUSES && link instanceof Error; depth += 1, link = link.cause) {
    if (isMissing(link)) {
      throw new ArtifactPreviewServiceError('missing', { cause: error });
    }
  }
  throw unavailable(error);
}
