import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { AttachmentSourceResultSchema, type MediaBridge } from '../../contracts/media/requests.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import type { OwnAttachmentReads } from './own-attachments.ts';

const DURABLE_COPY = /[\\/]attachment_[0-9a-f]{32}[\\/](?:content|tool-source(?:\.[a-z\d]{1,16})?)$/;
const SOURCE_TIMEOUT_MS = 180_000;
const MAX_REMEMBERED_PATHS = 10_000;

/** Finds the file that an agent may open for an attachment: never the immutable copy, but one made for tools. */
export class SavedFiles {
  readonly #bridge: MediaBridge;
  readonly #directory: string;
  readonly #ownAttachments: OwnAttachmentReads;
  /** Every model request of a chat asks again for all of its attachments. */
  readonly #paths = new BoundedMap<string, string>(MAX_REMEMBERED_PATHS);

  constructor(bridge: MediaBridge, directory: string, ownAttachments: OwnAttachmentReads) {
    this.#bridge = bridge;
    this.#directory = directory;
    this.#ownAttachments = ownAttachments;
  }

  /** Relative to the chat's folder, which it may leave. Null when it cannot be had now; the next call tries again. */
  async savedPath(sessionId: string, uri: string, signal: AbortSignal): Promise<string | null> {
    const key = `${sessionId}\0${uri}`;
    const known = this.#paths.get(key);
    if (known !== undefined) return known;
    try {
      const named = fileURLToPath(uri);
      const file = DURABLE_COPY.test(named) ? await this.#toolCopy(sessionId, uri, signal) : named;
      const saved = path.relative(this.#directory, file);
      this.#paths.set(key, saved);
      return saved;
    } catch {
      return null;
    }
  }

  async #toolCopy(sessionId: string, uri: string, signal: AbortSignal): Promise<string> {
    const response = await fetch(this.#bridge.url, {
      method: 'POST',
      redirect: 'error',
      headers: { authorization: `Bearer ${this.#bridge.token}`, 'content-type': 'application/json' },
      body: JSON.stringify({ action: 'attachment-source', sessionId, uri }),
      signal: deadlineSignal(SOURCE_TIMEOUT_MS, [signal]),
    });
    if (!response.ok) throw new Error('Attachment source unavailable');
    const file = fileURLToPath(AttachmentSourceResultSchema.parse(await response.json()).uri);
    await this.#ownAttachments.add(sessionId, file);
    return file;
  }
}
