import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import type { NativeAttachmentSelection } from '../../../main/contracts/ipc/attachments.ts';
import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import { shownFileName } from '../../../main/contracts/values/text.ts';

const MAX_FILES = 20;
const MAX_FILE_BYTES = 50 * 1024 * 1024;

type AttachmentHandle = NativeAttachmentSelection['attachmentHandleId'];

/** A file that the member wants to send along. It has a handle once the runtime has taken it. */
export interface ChosenFile {
  readonly key: string;
  readonly name: string;
  readonly byteSize: number;
  readonly handle: AttachmentHandle | null;
}

type ChoiceFault =
  | { readonly kind: 'tooMany' | 'addFailed' }
  | { readonly kind: 'tooLarge'; readonly name: string };

/** The files of a comment that is still being written. */
export class ChosenFiles {
  readonly #files: Pick<DesktopApi['files'], 'attach' | 'release'>;
  readonly #organizationId: NativeOrganizationId;
  readonly #listeners = new ListenerSet<null>();
  #chosen: readonly ChosenFile[] = [];

  constructor(files: Pick<DesktopApi['files'], 'attach' | 'release'>, organizationId: string) {
    this.#files = files;
    this.#organizationId = organizationId as NativeOrganizationId;
  }

  readonly get = (): readonly ChosenFile[] => this.#chosen;
  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  /** Returns why not everything could be added, or null. */
  async add(files: readonly File[]): Promise<ChoiceFault | null> {
    if (this.#chosen.length + files.length > MAX_FILES) return { kind: 'tooMany' };
    const large = files.find(({ size }) => size > MAX_FILE_BYTES);
    if (large) return { kind: 'tooLarge', name: shownFileName(large.name) };
    const added = files.map((file) => ({ file, key: crypto.randomUUID() }));
    this.#show([
      ...this.#chosen,
      ...added.map(({ file: { name, size }, key }) => ({
        key,
        name: shownFileName(name),
        byteSize: size,
        handle: null,
      })),
    ]);
    const results = await Promise.all(added.map(({ file, key }) => this.#attach(file, key)));
    return results.every(Boolean) ? null : { kind: 'addFailed' };
  }

  remove(key: string): void {
    this.release(this.#chosen.filter((file) => file.key === key));
    this.#show(this.#chosen.filter((file) => file.key !== key));
  }

  /** Hands the files over to whoever sends them. */
  take(): readonly ChosenFile[] {
    const chosen = this.#chosen;
    this.#show([]);
    return chosen;
  }

  putBack(files: readonly ChosenFile[]): void {
    this.#show([...files, ...this.#chosen]);
  }

  /** Nobody needs these any more. */
  release(files: readonly ChosenFile[]): void {
    const attachmentHandleIds = files.flatMap(({ handle }) => handle ?? []);
    if (attachmentHandleIds.length === 0) return;
    const request = { organizationId: this.#organizationId, attachmentHandleIds };
    // While the runtime is shutting down it no longer replies, and releases everything itself.
    this.#files.release(request).catch(() => undefined);
  }

  async #attach(file: File, key: string): Promise<boolean> {
    const answer = await this.#files.attach(this.#organizationId, [file]);
    const [selection] = answer.ok ? answer.value : [];
    const handle = selection?.attachmentHandleId ?? null;
    const isWanted = this.#chosen.some((chosen) => chosen.key === key);
    // The same file chosen again has the same handle, and goes along once.
    const isThere = handle !== null && this.#chosen.some((chosen) => chosen.handle === handle);
    if (!isWanted || isThere) this.release([{ key, name: file.name, byteSize: file.size, handle }]);
    this.#show(
      this.#chosen.flatMap((chosen) => {
        if (chosen.key !== key) return chosen;
        return handle === null || isThere ? [] : { ...chosen, handle };
      }),
    );
    return !isWanted || handle !== null;
  }

  #show(chosen: readonly ChosenFile[]): void {
    this.#chosen = chosen;
    this.#listeners.notify(null);
  }
}

type NativeOrganizationId = Parameters<DesktopApi['files']['release']>[0]['organizationId'];
