import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import { isInside } from '../../support/contained-path.ts';
import { downloadsFolderFiles } from '../../support/downloads-folder.ts';
import { ignoreMissing } from '../../support/missing-file.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { ATTACHMENT_MAX_BYTES, attachmentReader, type MessageKey } from './attachments.ts';
import type { ServiceContext } from './context.ts';
import type { MailLists } from './mail-lists.ts';

/** A letter that nobody has sent or discarded for so long has lost its files. */
const KEPT_DAYS = 30;

/** Copies of the attachments that a forward takes along, each in a folder of its own until its mail has gone out. */
export class ForwardedFiles {
  readonly #context: ServiceContext;
  readonly #lists: MailLists;

  constructor(context: ServiceContext, lists: MailLists) {
    this.#context = context;
    this.#lists = lists;
  }

  get #root(): string {
    return this.#context.options.forwardedRoot;
  }

  /** The names of those that could not be fetched come in `missing`. */
  async copy(request: MessageKey) {
    const context = this.#context;
    const { attachments = [] } =
      context.store.mail.message(request.accountId, request.messageId)?.message ?? {};
    const readAttachment = await attachmentReader(context, this.#lists, request);
    const paths: string[] = [];
    const missing: string[] = [];
    for (const { id, name } of attachments) {
      try {
        if (paths.length === LIMITS.attachmentPaths) throw new RangeError('A mail takes no more files.');
        const file = await readAttachment(id, ATTACHMENT_MAX_BYTES);
        const folder = path.join(this.#root, randomUUID());
        await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
        paths.push(await downloadsFolderFiles(folder, async () => undefined).saveDownload({ ...file, name }));
      } catch (error) {
        context.signal.throwIfAborted();
        context.report(error);
        missing.push(name);
      }
    }
    return { paths, missing };
  }

  /** The member's own files stay where they are. */
  async release(paths: readonly string[]): Promise<void> {
    for (const file of paths) {
      const folder = path.dirname(file);
      if (isInside(this.#root, folder)) await rm(folder, { recursive: true, force: true });
    }
  }

  async prune(): Promise<void> {
    const { options, store } = this.#context;
    const needed = new Set(store.outbox.attachmentPaths().map((file) => path.dirname(file)));
    for (const name of (await readdir(this.#root).catch(ignoreMissing)) ?? []) {
      const folder = path.join(this.#root, name);
      const isOld = options.now() - (await stat(folder)).mtimeMs > KEPT_DAYS * DAY_MS;
      if (isOld && !needed.has(folder)) await rm(folder, { recursive: true, force: true });
    }
  }
}
