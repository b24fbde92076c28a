import path from 'node:path';
import { fileURLToPath } from 'node:url';
import type { EngineFilePart } from '../../contracts/engine/parts.ts';
import { attachmentReferenceHeading } from '../../contracts/media/prompt-files.ts';
import { isMediaMime, mediaMimeForName } from '../../contracts/media/types.ts';
import { isAbortError } from '../../contracts/values/errors.ts';
import type { MediaBridgeClient } from './bridge.ts';
import { MediaMemo } from './memo.ts';
import type { OwnAttachmentReads } from './own-attachments.ts';

const DURABLE_COPY = /[\\/]attachment_[0-9a-f]{32}[\\/](?:content|tool-source(?:\.[a-z\d]{1,16})?)$/;
const MAX_REMEMBERED_CHARACTERS = 16 * 1024 * 1024;

type AttachedFile = Pick<EngineFilePart, 'sessionID' | 'mime' | 'url' | 'filename' | 'source'>;

export const nameOf = ({ filename }: AttachedFile) => filename ?? 'attachment';

/** Finds the file that an agent may open for an attachment: never the immutable copy, but one made for tools. */
export class SavedFiles {
  readonly #bridge: MediaBridgeClient;
  readonly #directory: string;
  readonly #ownAttachments: OwnAttachmentReads;
  /** Every model request of a chat asks again for all of its attachments. */
  readonly #paths = new MediaMemo<string>(MAX_REMEMBERED_CHARACTERS);

  constructor(bridge: MediaBridgeClient, directory: string, ownAttachments: OwnAttachmentReads) {
    this.#bridge = bridge;
    this.#directory = directory;
    this.#ownAttachments = ownAttachments;
  }

  /** Relative to the chat's folder, which it may leave. Undefined when it cannot be had now; the next call tries again. */
  async savedPath({ sessionID, source, url }: AttachedFile): Promise<string | undefined> {
    const uri = source?.path ?? url;
    if (!uri.startsWith('file:')) return undefined;
    const known = this.#paths.get(sessionID, uri);
    if (known !== undefined) return known;
    try {
      let file = fileURLToPath(uri);
      if (DURABLE_COPY.test(file)) {
        file = fileURLToPath(await this.#bridge.attachmentSource(sessionID, uri));
        await this.#ownAttachments.add(sessionID, file).catch(() => undefined);
      }
      const saved = path.relative(this.#directory, file);
      this.#paths.set(sessionID, uri, saved, saved.length);
      return saved;
    } catch (error) {
      if (isAbortError(error)) throw error;
      return undefined;
    }
  }

  /** Tells the model where the file lies and how to open it. */
  async savedReference(file: AttachedFile): Promise<string | undefined> {
    const filePath = await this.savedPath(file);
    if (filePath === undefined) return undefined;
    const mime = isMediaMime(file.mime) ? file.mime : mediaMimeForName(nameOf(file));
    const howToOpen = mime
      ? `Read it with read_media(${JSON.stringify({ filePath, mime })}).`
      : 'Use an appropriate file-reading tool to inspect it.';
    return `${attachmentReferenceHeading(nameOf(file))}\nThe original file is saved locally. Path relative to this chat's workspace: ${JSON.stringify(filePath)}. ${howToOpen}`;
  }

  async reference(file: AttachedFile): Promise<string> {
    return (
      (await this.savedReference(file)) ??
      `${attachmentReferenceHeading(nameOf(file))}\nThe original local path is unavailable in this historical message.`
    );
  }

  forget(sessionId: string): void {
    this.#paths.forget(sessionId);
    this.#ownAttachments.forget(sessionId);
  }
}
